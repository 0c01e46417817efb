// The screen's display driver: the module mirvo_drv for the cards that it knows, a stand-in for all others.
#pragma once
#include "platform/driver_host/driver_host.h"
#include "platform/mainboard/display_output.h"
#include "platform/xserver/server.h"

namespace xserver {

// Has the driver find the card, set a mode of this size and put the server's screen into its memory. Throws
// std::runtime_error. The options are the driver's, as a configuration file would name them.
using DriverOptions = std::vector<std::pair<std::string, std::string>>;
void startDisplay(int width, int height, const DriverOptions& options = {});
void stopDisplay();
HostScreen* display();  // null: the screen lies in plain memory

// The driver of the cards that no module knows.
extern XModuleData standInModule;

// Drawing on the screen with the card's engine. False: the server has to do it itself.
bool fillOnCard(const std::vector<Box>& boxes, uint32_t pixel, uint8_t function, uint32_t planes);
struct CardLine {
  int x1, y1, x2, y2;
  bool withoutLast;  // pixel
  int dash;          // which pixel of the dashes it begins with
};
bool drawLinesOnCard(const std::vector<CardLine>& lines, uint32_t pixel, uint8_t function, uint32_t planes);
constexpr int seeThrough = -1;  // as the background of patterns and dashes
// A pattern's rows from the top, four in a word; a row's leftmost pixel is its lowest bit.
struct CardPattern {
  uint32_t rows[2];
  int foreground, background;
  int originX, originY;  // where one begins
};
bool fillPatternOnCard(const std::vector<Box>& boxes, const CardPattern& pattern, uint8_t function, uint32_t planes);
// A bit for each pixel that the dashes go on with, the lowest first.
struct CardDashes {
  uint32_t bits;
  int length;  // a power of two, up to 32
  int foreground, background;
};
bool drawDashesOnCard(const std::vector<CardLine>& lines, const CardDashes& dashes, uint8_t function, uint32_t planes);
bool copyOnCard(const Region& target, int dx, int dy, uint8_t function, uint32_t planes);

// What windows show goes along with them, in the picture and in the buffers of their clients.
void moveContents(const Region& target, int dx, int dy);

// The console has the card while the server is away.
bool isAway();
void leaveTerminal();
void enterTerminal();

// The pointer's image at a place of the screen; null: none.
void showPointer(const Cursor* cursor, int x, int y);
// The same for pictures of the screen, in the coordinates of what the display shows. Empty while the card shows it.
SoftwarePointer softwarePointer();

void addDriverExtensions();

}  // namespace xserver
