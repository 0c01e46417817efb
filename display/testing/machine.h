// A mainboard for tests of the display driver, and the machine under the driver's host. Its memory may be larger than
// what the chip's model has of it, it notes what is done to it, and time only counts. One exists at a time.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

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
  std::uint32_t pictureMegabytes = 1;  // of its memory that the chip's model has
};

// What xf86Exit throws.
struct ServerEnded {
  int code;
};

// The memory that the chip's model has; it is there before the chip.
struct PictureMemory {
  chip::FreshMemory chipMemory;
};

class Machine : public PictureMemory, public Mainboard {
 public:
  explicit Machine(const BoardSetup& setup = {});
  ~Machine();
  Machine(const Machine&) = delete;
  static Machine& now() { return *current; }

  // The registers as a program sees them. Through a mapping that has gone, the test fails.
  std::uint32_t read(std::uint32_t offset);
  void write(std::uint32_t offset, std::uint32_t value);
  std::uint32_t readAperture(volatile std::uint32_t* aperture, std::uint32_t index);
  void writeAperture(volatile std::uint32_t* aperture, std::uint32_t index, std::uint32_t value);
  volatile std::uint32_t* mapRegisters();  // anew, at another address

  void unmap(void* mapping);
  void* map(bool registers, unsigned long base, unsigned long size);
  // What its controllers show.
  chip::ScreenPicture picture(unsigned controller) const {
    return chip::scanOut(chip->registers, chip->memory, controller);
  }
  // What a person sees at the first display.
  chip::ScreenPicture shown() {
    return displayOutput(chip->registers, chip->memory, {.colours = palettes[0], .scalerClock = pll(8)}, 0);
  }
  bool logged(const std::string& text) const;

  const BoardSetup setup;

  // Its BIOS lies at 0xC0000, or in its own ROM when that of another card lies there.
  unsigned long ownRom = 0;
  std::optional<BiosImage> systemBios;

  // What may be wrong with it.
  bool stuck = false;  // the engine stays busy, and the memory controller too
  bool memoryAnswers = true;
  int biosBytesServed = 0x10000;

  std::vector<std::string> log;
  std::vector<std::uint32_t> writes;  // offsets, in order
  int allocations = 0;                // open ones
  std::uint64_t microseconds = 0, accesses = 0;

 private:
  std::uint32_t* memoryCell(std::uint32_t offset);  // null: no device has this address

  static Machine* current;
  std::map<std::uint64_t, std::uint32_t> memory;
  std::uintptr_t mapping = 0x10000000;
  std::set<std::uintptr_t> mappings;
};
