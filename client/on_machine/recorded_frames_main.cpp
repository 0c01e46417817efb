// Runs the tests on a machine whose display driver allows clients to record frames.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <utility>

#include "client/on_machine/program.h"
#include "platform/machine/machine.h"

//   test_recorded_frames values        calls are compared by their values
//   test_recorded_frames references    arrays are identified by address, as long as nothing has been written there
int main(int count, char** arguments) {
  if (std::getenv("MIRVO_MACHINE")) {
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
  }
  if (count > 1 && !std::strcmp(arguments[1], "references")) setenv("lnx_TimmoReferences", "1", 1);
  setenv("lnx_TimmoBuffers", "16384", 0);  // dwords: tests fill several buffers
  std::vector<std::string> command(arguments, arguments + count);
  command[0] = std::filesystem::read_symlink("/proc/self/exe");
  // Size of the groups that are clipped or skipped as one: nearly one for each primitive, or many in one.
  const char* const group = std::getenv("lnx_TimmoSize");
  for (const auto& [card, dwords] : {std::pair{"0x4E44", "64"}, {"0x5B60", "32768"}}) {
    setenv("lnx_TimmoSize", group ? group : dwords, 1);
    machine::Machine machine({.card = card, .driverOptions = {"Capabilities=0x80000000"}});
    int result = machine.run(command);
    // A report of the chip is a failure, even if all tests have passed.
    if (machine.deviceLog().find("chip: ") != std::string::npos) result = 1;
    if (!result) continue;
    std::printf("On the card %s:\n%s", card, machine.deviceLog().c_str());
    return result;
  }
}
