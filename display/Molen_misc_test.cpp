#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <sstream>

#include "display/pieces.h"
#include "display/testing/board.h"

namespace {

class File {
 public:
  explicit File(const std::string& text) {
    close(mkstemp(path));
    std::ofstream(path, std::ios::binary) << text;
  }
  ~File() { unlink(path); }
  std::string text() const {
    std::stringstream all;
    all << std::ifstream(path, std::ios::binary).rdbuf();
    return all.str();
  }
  char path[32] = "/tmp/mirvo-test-XXXXXX";
};

// The server's standard input is its log.
class ServerLog {
 public:
  explicit ServerLog(const std::string& text) : file(text), before(dup(0)) {
    const int log = open(file.path, O_RDONLY);
    dup2(log, 0);
    close(log);
  }
  ~ServerLog() {
    dup2(before, 0);
    close(before);
  }

 private:
  File file;
  int before;
};

TEST(ServerFiles, LogTellsTheVersionAndTheConfiguration) {
  const struct {
    const char* log;
    int version;
    const char* configuration;  // null: it is not known
  } cases[] = {
      {"XFree86 Version 4.3.0\n(==) Using config file: \"/etc/X11/conf\"\n", 0, "/etc/X11/conf"},
      {"XFree86 Version\t4.4.0\n", 1, nullptr},
      {"XFree86 Version 4\nUsing config file: \"open", -4, nullptr},
      {"Another server\n", -3, nullptr},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.log);
    const ServerLog log(row.log);
    EXPECT_EQ(checkXF86Version(), row.version);
    char path[256] = "";
    EXPECT_EQ(getXF86ConfigFileName(path), row.configuration ? 0 : -1);
    EXPECT_STREQ(path, row.configuration ? row.configuration : "");
  }
}

TEST(ServerFiles, LongPathIsRefused) {
  const ServerLog log("Using config file: \"" + std::string(300, 'a') + "\"");
  char path[256];
  EXPECT_EQ(getXF86ConfigFileName(path), -1);
}

TEST(ServerFiles, OneLineIsReplaced) {
  const struct {
    const char *before, *key;
    int result;
    const char* after;
  } cases[] = {
      {"a\n# Mode2 x\nMode2 y\nb", "Mode2", 0, "a\nnew\nMode2 y\nb"},
      {"a\nMode2", "Mode2", 0, "a\nnew\n"},
      {"a\nb\n", "Mode2", -4, "a\nb\n"},
      {"Mo\nde2\n", "Mode2", -4, "Mo\nde2\n"},
      {"\xFF name\nMode2 with a long value\nrest\n", "Mode2", 0, "\xFF name\nnew\nrest\n"},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.before);
    const File file(row.before);
    EXPECT_EQ(UpdateFile(file.path, row.key, "new\n"), row.result);
    EXPECT_EQ(file.text(), row.after);
  }
  EXPECT_EQ(UpdateFile("/nowhere/at/all", "a", "b"), -1);
}

TEST(AgpBridge, CalibrationRunsOnOneBridgeOnly) {
  constexpr std::uint32_t drifting = 0x25528086, calibrates = 1 << 9;
  const struct {
    const char* name;
    std::uint32_t bridge, version;
    int mask, withoutFix, state;
    std::uint32_t control;
  } cases[] = {{"drifts", drifting, 0x00300002, 0, 0, 1, calibrates},
               {"fix is off", drifting, 0x00300002, 0, 1, 0, 0},
               {"another bridge", 0x25618086, 0x00300002, 0, 0, 0, 0},
               {"version 2", drifting, 0x00200002, 0, 0, 0, 0},
               {"masked", drifting, 0x00300002, 2, 0, 0, 0}};
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    Board board;
    board.setConfig(Machine::vga, 0, row.bridge);
    board.setConfig(Machine::north, 0x58, row.version);
    board.setConfig(Machine::north, 0x60, 0x100);
    board.entity.AGPv3Mask = row.mask;
    board.record.AGP8XDisableFix = row.withoutFix;
    MolenCalibrateAGPLevels(&board.screen);
    EXPECT_EQ(board.record.AGPCalibrationState, row.state);
    EXPECT_EQ(board.getConfig(Machine::vga, 0x70), row.control);
    MolenCalibrateAGPLevels(&board.screen);
    EXPECT_EQ(board.getConfig(Machine::vga, 0x70), row.control);
    EXPECT_EQ(board.microseconds, row.state ? 5000u : 0u);
  }
}

TEST(ChipRevision, DependsOnTheChip) {
  const struct {
    std::uint32_t device, external, internal, code;
    const char* name;
  } cases[] = {{0x5A41, 7, 9, 1, "A11"},
               {0x5974, 0, 0, 255, "unknown ASIC"},
               {0x3150, 0x80, 3, 4, "A23"},
               {0x3150, 1, 3, 255, "unknown"},
               {0x4964, 0x81, 0, 129, "A12 Workstation"},
               {0x4964, 2, 0, 3, "A13"},
               {0x5834, 0x80, 0, 255, "unknown"},
               {0x5837, 0, 1, 2, "A12"},
               {0x4E4A, 0, 1, 2, "unknown ASIC"},
               {0x4150, 0, 12, 3, "A13"},
               {0x5B60, 0, 4, 3, "A12"},
               {0x4242, 5, 5, 3, "A13"},
               {0x4A50, 9, 1, 2, "A12"}};
  for (const auto& row : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << row.device);
    EXPECT_EQ(asicHwRevID2chipRev(row.device, row.external, row.internal), row.code);
    char name[16];
    chipRev2string(row.device, row.code, name);
    EXPECT_STREQ(name, row.name);
  }
}

}  // namespace
