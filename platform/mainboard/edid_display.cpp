#include "platform/mainboard/edid_display.h"

#include "platform/mainboard/timings.h"

namespace {

// Every display supports the two small standard sizes, and larger ones that fit its native mode. X servers request
// these as well, and a display driver that lacks one of them does not use the native mode.
std::uint16_t establishedTimings(int width, int height) {
  constexpr int small = 800;
  std::uint16_t all = 0;
  for (const DisplayTiming& timing : standardTimings) {
    const int columns = timing.horizontal[0], lines = timing.vertical[0];
    const bool own = columns == width && lines == height;  // which has a detailed timing below
    if (columns <= small || (columns <= width && lines <= height && !own)) all |= timing.established;
  }
  return all;
}

}  // namespace

EdidDisplay::EdidDisplay(int wantedWidth, int height, bool digital) {
  const int width = wholeCharacters(wantedWidth);
  for (int i = 1; i < 7; i++) block[static_cast<std::size_t>(i)] = 0xFF;
  block[18] = 1, block[19] = 3;
  block[20] = digital ? 0x80 : 0x0E;
  const std::uint16_t established = establishedTimings(width, height);
  block[35] = static_cast<std::uint8_t>(established >> 8);
  block[36] = static_cast<std::uint8_t>(established);
  for (std::size_t i = 38; i < 54; i++) block[i] = 1;
  const DisplayTiming timing = timingFor(width, height);
  const auto &h = timing.horizontal, &v = timing.vertical;
  const int hBlank = h[3] - h[0], vBlank = v[3] - v[0], hStart = h[1] - h[0], hWidth = h[2] - h[1],
            vStart = v[1] - v[0], vWidth = v[2] - v[1];
  const int values[18] = {timing.clock / 10 & 255,
                          timing.clock / 10 >> 8,
                          width & 255,
                          hBlank & 255,
                          width >> 8 << 4 | hBlank >> 8,
                          height & 255,
                          vBlank & 255,
                          height >> 8 << 4 | vBlank >> 8,
                          hStart & 255,
                          hWidth & 255,
                          (vStart & 15) << 4 | (vWidth & 15),
                          hStart >> 8 << 6 | hWidth >> 8 << 4,
                          0,
                          0,
                          0,
                          0,
                          0,
                          timing.positiveSync ? 0x1E : 0x18};
  std::uint8_t* d = &block[54];
  for (const int value : values) *d++ = static_cast<std::uint8_t>(value);
  const std::uint8_t ranges[] = {0, 0, 0, 0xFD, 0, 50, 85, 30, 82, 14};
  for (std::size_t i = 0; i < sizeof ranges; i++) block[72 + i] = ranges[i];
  block[93] = block[111] = 0x10;
  std::uint8_t sum = 0;
  for (const std::uint8_t one : block) sum = static_cast<std::uint8_t>(sum + one);
  block[127] = static_cast<std::uint8_t>(-sum);
}

void EdidDisplay::setLines(bool clock, bool data) {
  const bool level = data && !pulls;
  if (lastClock && clock && level != lastData) {
    state = level ? IDLE : ADDRESS;  // a stop or a start condition
    bits = 0;
    byte = 0;
    pulls = false;
  } else if (!lastClock && clock) {
    clockRose(level);
  } else if (lastClock && !clock) {
    clockFell();
  }
  lastClock = clock;
  lastData = data && !pulls;
}

void EdidDisplay::clockRose(bool data) {
  if (bits < 8)
    byte = byte << 1 | data;
  else if (state == SENDING)
    acknowledged = !data;
  bits++;
}

void EdidDisplay::clockFell() {
  constexpr std::uint32_t own = 0xA0;
  if (state == IDLE) return;
  if (state == SENDING) {
    if (bits == 9) {
      bits = 0;
      place++;
      if (!acknowledged) state = IDLE;
    }
    pulls = state == SENDING && bits < 8 && pullsBit();
    return;
  }
  if (bits < 8) return;
  if (bits == 8) {
    const bool mine = state == PLACE || (byte & 0xFE) == own;
    if (!mine) state = IDLE;
    pulls = mine;
    return;
  }
  pulls = false;
  if (state == PLACE) place = byte;
  if (state == ADDRESS) transfers++;
  state = state == ADDRESS && byte & 1 ? SENDING : PLACE;
  bits = 0;
  byte = 0;
  if (state == SENDING) pulls = pullsBit();
}
