// The screen's display driver: the module mirvo_drv for cards that it supports, a stand-in for all others.
#pragma once
#include "platform/driver_host/driver_host.h"
#include "platform/mainboard/display_output.h"
#include "platform/xserver/server.h"

namespace xserver {

// Starts the display driver: it finds the card, sets a mode of this size and provides the memory of the server's
// screen. Throws std::runtime_error. `options`: the driver's options, as in a configuration file.
using DriverOptions = std::vector<std::pair<std::string, std::string>>;
void startDisplay(int width, int height, const DriverOptions& options = {});
void stopDisplay();
HostScreen* display();  // null: the screen is in system memory

// The driver for cards that mirvo_drv does not support.
extern XModuleData standInModule;

// Accelerated drawing on the screen. False: the CPU has to draw.
bool fillOnCard(const std::vector<Box>& boxes, uint32_t pixel, uint8_t function, uint32_t planes);
struct CardLine {
  int x1, y1, x2, y2;
  bool withoutLast;  // the last pixel is not drawn
  int dash;          // offset into the dash pattern, in pixels
};
bool drawLinesOnCard(const std::vector<CardLine>& lines, uint32_t pixel, uint8_t function, uint32_t planes);
constexpr int transparentBackground = -1;  // background of patterns and dashes: leaves pixels unchanged
// An 8x8 pattern with a byte per row, the top row in the lowest byte of rows[0], and the leftmost pixel in the lowest
// bit; set: foreground.
struct CardPattern {
  uint32_t rows[2];
  int foreground, background;
  int originX, originY;  // position of a pattern's top left corner
};
bool fillPatternOnCard(const std::vector<Box>& boxes, const CardPattern& pattern, uint8_t function, uint32_t planes);
// A dash pattern with a bit per pixel, the first pixel in the lowest bit; set: foreground.
struct CardDashes {
  uint32_t bits;
  int length;  // a power of two, up to 32
  int foreground, background;
};
bool drawDashesOnCard(const std::vector<CardLine>& lines, const CardDashes& dashes, uint8_t function, uint32_t planes);
bool copyOnCard(const Region& target, int dx, int dy, uint8_t function, uint32_t planes);

// Moves window contents by (dx, dy), on the screen and in the clients' back buffers. `target`: the destination.
void moveContents(const Region& target, int dx, int dy);

// Between leaveTerminal() and enterTerminal() the console uses the card.
bool consoleIsActive();
void leaveTerminal();
void enterTerminal();

// Shows the pointer's image at this position; null: hides it.
void showPointer(const Cursor* cursor, int x, int y);
// The pointer as screenshots need it, in coordinates of the visible part of the desktop. Empty while the card shows it.
SoftwarePointer softwarePointer();

void addDriverExtensions();

}  // namespace xserver
