// Display timings, with the standard ones for common sizes.
#pragma once

#include <cstdint>

// Display controllers count columns in characters of 8 pixels, so the width is a multiple of that.
constexpr int wholeCharacters(int width) { return (width + 7) / 8 * 8; }

struct DisplayTiming {
  const char* name;
  int clock;                       // kHz
  int horizontal[4], vertical[4];  // visible, start and end of the sync pulse, total
  bool positiveSync;               // of both sync pulses
  // The bit in the EDID's established timings. The machine's displays support one timing for each size; the others have
  // 0 here.
  std::uint16_t established = 0;
};

constexpr DisplayTiming standardTimings[] = {
    {"640x480", 25175, {640, 656, 752, 800}, {480, 490, 492, 525}, false, 0x2000},
    {"640x480", 31500, {640, 656, 720, 840}, {480, 481, 484, 500}, false},
    {"800x600", 40000, {800, 840, 968, 1056}, {600, 601, 605, 628}, true, 0x0100},
    {"800x600", 49500, {800, 816, 896, 1056}, {600, 601, 604, 625}, true},
    {"1024x768", 65000, {1024, 1048, 1184, 1344}, {768, 771, 777, 806}, false, 0x0008},
    {"1024x768", 78750, {1024, 1040, 1136, 1312}, {768, 769, 772, 800}, true},
    {"1280x1024", 108000, {1280, 1328, 1440, 1688}, {1024, 1025, 1028, 1066}, true},
    {"1280x1024", 135000, {1280, 1296, 1440, 1688}, {1024, 1025, 1028, 1066}, true, 0x0001},
};

// The first standard timing of a size, or one at 60 Hz with reduced blanking.
constexpr DisplayTiming timingFor(int width, int height) {
  for (const DisplayTiming& timing : standardTimings)
    if (timing.horizontal[0] == width && timing.vertical[0] == height) return timing;
  const int columns = width + 160, lines = height + height / 20 + 10;
  return {.name = nullptr,
          .clock = columns * lines / 1000 * 60,
          .horizontal = {width, width + 48, width + 80, columns},
          .vertical = {height, height + 3, height + 9, lines},
          .positiveSync = true};
}
