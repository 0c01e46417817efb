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

TEST(ServerFiles, ReadsVersionAndConfigurationFromTheLog) {
  const struct {
    const char* log;
    int version;
    const char* configuration;  // null: unknown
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

TEST(ServerFiles, RejectsLongPaths) {
  const ServerLog log("Using config file: \"" + std::string(300, 'a') + "\"");
  char path[256];
  EXPECT_EQ(getXF86ConfigFileName(path), -1);
}

TEST(ServerFiles, ReplacesOneLine) {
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

}  // namespace
