// A computer's mainboard, as programs see it on the bus: the graphics chip with its clocks, colour tables, DDC lines
// and displays, its video BIOS, and the configuration space of the chip and the bridges.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "platform/chip/chip.h"
#include "platform/mainboard/bios_image.h"
#include "platform/mainboard/edid_display.h"

// A transfer by an I2C engine.
struct Transfer {
  bool start, stop, receives;
  std::vector<std::uint8_t> sent;  // starts with the address, if there was one
  std::uint32_t length;
};

class Mainboard {
 public:
  using Tag = std::uint32_t;  // bus << 16 | device << 11 | function << 8
  static constexpr Tag north = 0, vga = 1 << 11, chipTag = 1 << 16;
  static constexpr std::uint32_t registerBase = 0xFE000000;

  // The device ID of the chip model can differ from the one in the configuration space, within a family.
  Mainboard(std::uint16_t deviceId, const chip::ChipSetup& setup, BiosImage bios);

  // Register access by programs, with all side effects.
  std::uint32_t readRegister(std::uint32_t offset);
  void writeRegister(std::uint32_t offset, std::uint32_t value);
  std::uint32_t& pll(std::uint32_t reg);
  void makeCold();  // as after power-on or a complete reset

  // Missing devices read as all ones.
  std::uint32_t getConfig(Tag tag, std::uint32_t reg, std::uint32_t bytes = 4) const;
  void setConfig(Tag tag, std::uint32_t reg, std::uint32_t value, std::uint32_t bytes = 4);
  void writeConfig(Tag tag, std::uint32_t reg, std::uint32_t value, std::uint32_t bytes);  // with side effects

  BiosImage bios;
  std::map<Tag, std::array<std::uint8_t, 256>> config;
  std::unique_ptr<chip::Chip> chip;

  // Displays on its analogue outputs.
  bool crtOnFirstDac = false, crtOnSecondDac = false;
  std::uint32_t tvBits = 0;

  // Displays on the DDC lines, by register: regDdcVga, regDdcDvi, regDdcMonitorId, regDdcCrt2; and on pins.
  std::map<std::uint32_t, EdidDisplay> ddc;
  struct Pins {
    std::uint32_t first;  // offset of their three registers
    int clock, data;
    EdidDisplay display;
  };
  std::optional<Pins> pins;

  bool bridgeChip = false;  // a bridge chip between the bus and this one has the AGP registers
  bool i2cHalted = false;
  std::vector<Transfer> transfers;

  std::array<std::uint32_t, 256> palettes[2]{};      // by controller
  std::array<std::uint32_t, 256> widePalettes[2]{};  // as last written, with ten bits per component
  std::array<std::uint32_t, 512> tvMemory{};         // the TV encoder's program

 private:
  struct Engine {
    std::uint32_t control0 = 0, control1 = 0, status = 0;
    std::vector<std::uint8_t> sent;
    std::vector<std::uint8_t> received;
  };
  bool touchEngine(std::uint32_t offset, std::uint32_t& value, bool writes);
  void runEngine(Engine& engine);
  std::uint32_t& paletteEntry(int shift);
  void moveLines(std::uint32_t offset, std::uint32_t value);

  Engine engines[2];
  std::map<std::uint32_t, std::uint32_t> bridge;
};
