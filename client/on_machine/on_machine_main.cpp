#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "client/on_machine/program.h"
#include "platform/machine/machine.h"

int main(int count, char** arguments) {
  if (std::getenv("MIRVO_MACHINE")) {
    if (count == 2 && std::string(arguments[1]) == "draw") return drawForever(), 0;
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
  }
  // On an integrated chip the X server has the real display driver, and the processor transforms. With overlay planes
  // that driver also moves the windows' contents. A card for workstations has more to it, which a run of its own is
  // for. On two screens side by side the buffers' rows are longer than the 2D engine can name.
  const bool chosen = std::any_of(arguments, arguments + count,
                                  [](std::string_view argument) { return argument.starts_with("--gtest_filter"); });
  // Named first, one machine runs alone, so that all can run beside each other.
  const std::string_view only = count > 1 && arguments[1][0] != '-' ? arguments[1] : "";
  for (const auto& [name, card, options, driverOption, filter] :
       {std::tuple{"agp", "0x4E44", "", "", ""},
        {"express", "0x5B60", "", "", ""},
        {"integrated", "0x5A41", "", "",  // but what takes long, or that card lacks
         "--gtest_filter=-Arrays.DrawAny*:Arrays.May*:Accumulation.Reaches*:DepthPrePass*:FastPath*:TwoGpus*:Samples*:"
         "Imaging*:Curved*"},
        {"planes", "0x5A41", "", "PseudoColorVisuals=on", "--gtest_filter=Picture*"},
        {"workstation", "0x4E44", "caps=16", "",
         "--gtest_filter=Imaging*:*Clears*:PixelStorm*:ShadowVolumes*:*Samples*:Scenes*:StateTable*:"
         "BoundaryValues*:Textures.TakeTurns*"},
        {"wide", "0x4E44", "", "", "--gtest_filter=*BufferPairs*"}}) {
    if (!only.empty() && only != name) continue;
    std::vector<std::string> command(arguments + !only.empty(), arguments + count);
    command[0] = std::filesystem::read_symlink("/proc/self/exe");
    if (!chosen && *filter) command.push_back(filter);
    std::vector<std::string> driverOptions;
    if (*driverOption) driverOptions.push_back(driverOption);
    machine::Machine machine({.card = card,
                              .moduleOptions = options,
                              .driverOptions = driverOptions,
                              .screenSize = name == std::string_view("wide") ? "4096x400" : "1024x768"});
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
