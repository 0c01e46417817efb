// A graphics board in a computer, for tests of the display driver: its BIOS, its chip with memory and I2C devices, and
// the host's bridges on PCI bus 0. It is the machine under the driver's host. Time only counts. One exists at a time.
#pragma once

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "display/testing/bios_image.h"
#include "display/testing/edid_display.h"
#include "platform/chip/chip.h"
#include "platform/chip/scan_out.h"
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

// One run of an I2C engine.
struct Transfer {
  bool start, stop, receives;
  std::vector<std::uint8_t> sent;  // with the address, when there was one
  std::uint32_t length;
};

class Machine {
 public:
  explicit Machine(const BoardSetup& setup = {});
  ~Machine();
  Machine(const Machine&) = delete;
  static Machine& now() { return *current; }

  // The registers as a program sees them. Through a mapping that has gone, the test fails.
  std::uint32_t read(std::uint32_t offset);
  void write(std::uint32_t offset, std::uint32_t value);
  std::uint32_t& pll(std::uint32_t reg);
  std::uint32_t readAperture(volatile std::uint32_t* aperture, std::uint32_t index);
  void writeAperture(volatile std::uint32_t* aperture, std::uint32_t index, std::uint32_t value);
  volatile std::uint32_t* mapRegisters();  // anew, at another address

  void makeCold();  // as after power-on, or a complete reset

  void unmap(void* mapping);
  void* map(bool registers, unsigned long base, unsigned long size);
  // What its controllers show.
  chip::ScreenPicture picture(unsigned controller) const {
    return chip::scanOut(chip->registers, chip->memory, controller);
  }
  bool logged(const std::string& text) const;

  const BoardSetup setup;
  BiosImage bios;
  std::map<XPciTag, std::array<std::uint8_t, 256>> config;
  static constexpr std::uint32_t registerBase = 0xFE000000;
  static constexpr XPciTag north = 0, vga = 1 << 11, chipTag = 1 << 16;
  void setConfig(XPciTag tag, std::uint32_t reg, std::uint32_t value, std::uint32_t bytes = 4);
  std::uint32_t getConfig(XPciTag tag, std::uint32_t reg, std::uint32_t bytes = 4);

  // What hangs on its analogue outputs.
  bool crtOnFirstDac = false, crtOnSecondDac = false;
  std::uint32_t tvBits = 0;

  // Its BIOS lies at 0xC0000, or in its own ROM when that of another card lies there.
  unsigned long ownRom = 0;
  std::optional<BiosImage> systemBios;

  // What may be wrong with it.
  bool stuck = false;  // the engine stays busy, and the memory controller too
  bool memoryAnswers = true;
  bool bridgeChip = false;  // AGP registers lie in a chip between the bus and this one
  bool i2cHalted = false;
  int biosBytesServed = 0x10000;

  // Displays on the DDC lines, by register: 0x60 VGA, 0x64 DVI, 0x68 monitor id, 0x6C second CRT; and on pins.
  std::map<std::uint32_t, EdidDisplay> ddc;
  struct Pins {
    std::uint32_t first;  // offset of their three registers
    int clock, data;
    EdidDisplay display;
  };
  std::optional<Pins> pins;

  std::vector<std::string> log;
  std::vector<Transfer> transfers;
  std::vector<std::uint32_t> writes;  // offsets, in order
  int allocations = 0;                // open ones
  std::uint64_t microseconds = 0, accesses = 0;

  std::array<std::uint32_t, 256> palettes[2]{};      // of its controllers
  std::array<std::uint32_t, 256> widePalettes[2]{};  // as last written with ten bits a part

  std::array<std::uint32_t, 512> tvMemory{};  // the TV encoder's program

  std::vector<std::byte> chipMemory;
  std::unique_ptr<chip::Chip> chip;

 private:
  struct Engine {
    std::uint32_t control0 = 0, control1 = 0, status = 0;
    std::vector<std::uint8_t> sent;
    std::vector<std::uint8_t> received;
  };
  bool touchEngine(std::uint32_t offset, std::uint32_t& value, bool writes);
  void runEngine(Engine& engine);
  std::uint32_t* memoryCell(std::uint32_t offset);  // null: nobody answers there

  static Machine* current;
  std::uint32_t& paletteEntry(int shift);
  void moveLines(std::uint32_t offset, std::uint32_t value);
  Engine engines[2];
  std::map<std::uint64_t, std::uint32_t> memory;
  std::map<std::uint32_t, std::uint32_t> bridge;
  std::uintptr_t mapping = 0x10000000;
  std::set<std::uintptr_t> mappings;
};
