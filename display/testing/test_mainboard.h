// A mainboard for tests of the display driver, also under the driver's host. Its video memory can be larger than the
// chip model's, it logs accesses, and time is simulated. Only one can exist at a time.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "display/dolm/chip_registers.h"
#include "platform/chip/fresh_memory.h"
#include "platform/chip/scan_out.h"
#include "platform/mainboard/display_output.h"
#include "platform/mainboard/mainboard.h"
#include "xf86screen.h"

struct BoardSetup {
  std::uint16_t deviceId = 0x4E44;
  bool cold = false;  // its BIOS has not run
  bool quarz = false;
  std::uint32_t megabytes = 128;
  int channels = 2;
  bool sizeInMisc = true;
  bool panel = false;
  std::uint32_t pictureMegabytes = 1;  // part of its memory that the chip model has
};

// Thrown by xf86Exit.
struct ServerEnded {
  int code;
};

// The chip model's memory, which must exist before the chip.
struct PictureMemory {
  chip::FreshMemory chipMemory;
};

class Machine : public PictureMemory, public Mainboard {
 public:
  explicit Machine(const BoardSetup& setup = {});
  ~Machine();
  Machine(const Machine&) = delete;
  static Machine& now() { return *current; }

  // Register accesses as the driver makes them. An old mapping fails the test.
  std::uint32_t read(std::uint32_t offset);
  void write(std::uint32_t offset, std::uint32_t value);
  std::uint32_t readAperture(volatile std::uint32_t* aperture, std::uint32_t index);
  void writeAperture(volatile std::uint32_t* aperture, std::uint32_t index, std::uint32_t value);
  volatile std::uint32_t* mapRegisters();  // again, at another address

  void unmap(void* mapping);
  void* map(bool registers, unsigned long base, unsigned long size);
  // Image that a display controller reads.
  chip::ScreenPicture picture(unsigned controller) const {
    return chip::scanOut(chip->registers, chip->memory, controller);
  }
  // Image on the first display, with palette and overlay.
  chip::ScreenPicture shown() {
    return displayOutput(chip->registers, chip->memory, {.colours = palettes[0], .scalerClock = pll(pllClocks1)}, 0);
  }
  bool logged(const std::string& text) const;

  const BoardSetup setup;

  // Its BIOS is at 0xC0000, or in its own ROM if another card's BIOS is there.
  unsigned long ownRom = 0;
  std::optional<BiosImage> systemBios;

  // Faults that tests can set.
  bool stuck = false;  // the engine stays busy, and the memory controller too
  bool memoryAnswers = true;
  int biosBytesServed = 0x10000;

  std::vector<std::string> log;
  std::vector<std::uint32_t> writes;  // offsets, in order
  int allocations = 0;                // not freed yet
  std::uint64_t microseconds = 0, accesses = 0;

 private:
  std::uint32_t* memoryCell(std::uint32_t offset);  // null: no device has this address

  static Machine* current;
  std::map<std::uint64_t, std::uint32_t> memory;
  std::uintptr_t mapping = 0x10000000;
  std::set<std::uintptr_t> mappings;
};
