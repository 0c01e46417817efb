// Resources that clients create: windows, pixmaps, graphics contexts and others.
#pragma once
#include <X11/X.h>
#include <X11/Xproto.h>

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/driver_host/region.h"
#include "platform/xserver/surface.h"

namespace xserver {

using Id = uint32_t;
struct Client;

// The X error that a request handler throws, and that its client gets.
struct ProtocolError {
  uint8_t code;
  uint32_t value = 0;
};

enum class Kind { Window, Pixmap, Gc, Font, Cursor, Colormap, DriContext };

struct Pixmap {
  static constexpr Kind kind = Kind::Pixmap;
  static constexpr uint8_t missing = BadPixmap;
  Surface surface;
  std::unique_ptr<uint8_t, void (*)(void*)> memory{nullptr, nullptr};
  // Pixmap memory of the client, in bytes. A tile stays allocated after its id has been freed, so the destructor
  // updates it.
  std::shared_ptr<size_t> account;
  size_t size = 0;
  ~Pixmap() {
    if (account) *account -= size;
  }
};

// Background or border of a window.
struct Fill {
  enum Source { Nothing, Parent, Pixel, Tile } source = Nothing;
  uint32_t pixel = 0;
  std::shared_ptr<Pixmap> tile;
};

struct Visual {
  Id id;
  int depth;
  uint32_t red, green, blue;  // masks
  int bitsPerColour;
  int visualClass = TrueColor;
};

struct Colormap {
  static constexpr Kind kind = Kind::Colormap;
  static constexpr uint8_t missing = BadColor;
  Id id;
  const Visual* visual;
  std::shared_ptr<struct ColourTable> table;  // null: TrueColor, a pixel is its colour
};

struct Cursor {
  static constexpr Kind kind = Kind::Cursor;
  static constexpr uint8_t missing = BadCursor;
  int width = 0, height = 0, hotX = 0, hotY = 0;
  std::vector<uint8_t> pixels;  // 0 and 1 transparent, 2 background, 3 foreground
  uint32_t foreground = 0, background = 0;
};

struct Property {
  uint32_t type = 0;
  uint8_t format = 8;
  std::vector<uint8_t> data;
};

struct Interest {
  Client* client;
  uint32_t mask;
};

// A grab that a key or button press starts. `detail` and `modifiers` may be AnyKey/AnyButton and AnyModifier.
struct PassiveGrab {
  Client* client;
  bool key;
  uint8_t detail;
  uint16_t modifiers;
  bool ownerEvents;
  uint32_t mask;
  bool freezes = false;  // pointer events after the press are queued until the client calls AllowEvents
};

struct Window {
  static constexpr Kind kind = Kind::Window;
  static constexpr uint8_t missing = BadWindow;
  Id id = 0;
  Window* parent = nullptr;
  std::vector<Window*> children;  // in stacking order, the lowest first

  int x = 0, y = 0;  // outer corner of the border, in the parent's coordinates
  int width = 0, height = 0, border = 0;
  bool inputOnly = false, mapped = false, overrideRedirect = false, saveUnder = false;
  int depth = 0;
  const Visual* visual = nullptr;
  Fill background, edge{Fill::Pixel};
  uint8_t bitGravity = ForgetGravity, winGravity = NorthWestGravity, backingStore = NotUseful;
  uint32_t backingPlanes = ~0u, backingPixel = 0;
  Id colormap = 0;
  std::shared_ptr<Cursor> cursor;
  uint32_t doNotPropagate = 0;
  std::vector<Interest> interests;
  std::vector<PassiveGrab> grabs;
  std::map<uint32_t, Property> properties;
  std::optional<std::array<int, 5>> windowed;  // x, y, width, height, border before full screen

  // Position and visible regions on the screen, as of the last refreshScreen(). In screen coordinates.
  struct Place {
    bool viewable = false;
    int x = 0, y = 0;  // top left corner inside the border
    int width = 0, height = 0;
    Region outside;  // with the border and the children
    Region inside;   // without the border
    Region clip;     // without border and children
  } place;
  static constexpr uint8_t notViewable = 3;  // in addition to the states of VisibilityNotify
  uint8_t visibility = notViewable;

  struct Direct {
    uint32_t drawable = 0;         // the kernel's id; 0: no client renders to the window directly
    int index = -1;                // in the shared table of stamps; -1: none
    uint32_t asked = 0;            // number of the last clip list query, the highest is the latest
    std::vector<Client*> clients;  // one entry for each time that a client has created the drawable
  } direct;

  uint32_t selected(const Client* client) const;
  uint32_t selectedByAll() const;
};

struct Font {
  static constexpr Kind kind = Kind::Font;
  static constexpr uint8_t missing = BadFont;
};

struct Gc {
  static constexpr Kind kind = Kind::Gc;
  static constexpr uint8_t missing = BadGC;
  int depth = 0;
  uint8_t function = GXcopy;
  uint32_t planes = ~0u, foreground = 0, background = 1;
  int lineWidth = 0;
  uint8_t lineStyle = LineSolid, capStyle = CapButt, joinStyle = JoinMiter;
  uint8_t fillStyle = FillSolid, fillRule = EvenOddRule, arcMode = ArcPieSlice;
  std::shared_ptr<Pixmap> tile, stipple;
  int originX = 0, originY = 0;  // of tile and stipple
  uint8_t subwindowMode = ClipByChildren;
  bool graphicsExposures = true;
  bool clipped = false;
  Region clip;  // relative to (clipX, clipY)
  int clipX = 0, clipY = 0;
  int dashOffset = 0;
  std::vector<uint8_t> dashes{4, 4};
};

// The target of a drawing request: a window's area on the screen, or a pixmap.
struct Canvas {
  Surface surface;
  int x = 0, y = 0;  // the drawable's origin on the surface
  Region clip;       // in surface coordinates
  Window* window = nullptr;
  int width = 0, height = 0;
};

}  // namespace xserver
