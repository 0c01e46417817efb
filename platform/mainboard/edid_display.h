// A display on an I2C bus, which sends its EDID block.
#pragma once

#include <array>
#include <cstdint>

class EdidDisplay {
 public:
  EdidDisplay() = default;
  // Its native mode has this size, with the width rounded up to whole characters. It also supports smaller standard
  // modes.
  EdidDisplay(int width, int height, bool digital);

  // Sets the levels that the host puts on the lines.
  void setLines(bool clock, bool data);
  bool dataIsHigh() const { return lastData; }

  std::array<std::uint8_t, 128> block{};
  int transfers = 0;  // start conditions with its address

 private:
  enum State { IDLE, ADDRESS, PLACE, SENDING };
  void clockRose(bool data);
  void clockFell();
  bool pullsBit() const { return !(block[place & 127] >> (7 - bits) & 1); }

  State state = IDLE;
  int bits = 0;  // of this byte, with the acknowledge bit
  std::uint32_t byte = 0, place = 0;
  bool lastClock = true, lastData = true, pulls = false, acknowledged = false;
};
