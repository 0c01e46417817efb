#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "client/on_machine/program.h"
#include "platform/machine/machine.h"

int main(int count, char** arguments) {
  if (std::getenv("MIRVO_MACHINE")) {
    if (count == 2 && std::string(arguments[1]) == "draw") return drawForever(), 0;
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
  }
  for (const char* card : {"0x4E44", "0x5B60"}) {
    std::vector<std::string> command(arguments, arguments + count);
    command[0] = std::filesystem::read_symlink("/proc/self/exe");
    machine::Machine machine({.card = card});
    if (const int result = machine.run(command)) {
      std::printf("On the card %s:\n%s", card, machine.deviceLog().c_str());
      return result;
    }
    // What the chip does not understand is a fault, whatever the tests saw.
    if (machine.deviceLog().find("chip: ") != std::string::npos) {
      std::printf("On the card %s:\n%s", card, machine.deviceLog().c_str());
      return 1;
    }
  }
}
