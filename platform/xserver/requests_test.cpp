// Invalid requests must not harm the server or other clients.
#include <random>

#include "platform/xserver/test_server.h"

namespace {

constexpr uint32_t root = 0x10;

struct Wrong {
  const char* what;
  uint8_t major, minor;
  std::vector<uint32_t> body;
  int length;
  uint8_t error;
};

TEST(Requests, InvalidOnesReturnErrors) {
  TestServer server;
  WireClient victim(server.display), client(server.display);
  uint32_t mine = client.idBase + 1, gc = client.idBase + 2, bitmap = client.idBase + 3, others = victim.idBase + 1;
  victim.send(X_CreateWindow, 24, {others, root, 0, 10 | 10 << 16, InputOutput << 16, 0, 0});
  ASSERT_EQ(victim.error(), 0);
  client.send(X_CreateWindow, 24, {mine, root, 0, 50 | 50 << 16, InputOutput << 16, 0, 0});
  client.send(X_CreateGC, 0, {gc, mine, 0});
  client.send(X_CreatePixmap, 1, {bitmap, root, 8 | 8 << 16});
  ASSERT_EQ(client.error(), 0);

  const Wrong table[] = {
      {"no such request", 126, 0, {}, -1, BadRequest},
      {"no such extension", 255, 0, {}, -1, BadRequest},
      {"too short", X_MapWindow, 0, {}, -1, BadLength},
      {"too long", X_MapWindow, 0, {mine, 0}, -1, BadLength},
      {"values missing", X_ChangeWindowAttributes, 0, {mine, CWBackPixel | CWBorderPixel, 0}, -1, BadLength},
      {"unknown attribute", X_ChangeWindowAttributes, 0, {mine, 1u << 20, 0}, -1, BadValue},
      {"another client's range",
       X_CreateWindow,
       24,
       {others + 5, root, 0, 1 | 1 << 16, 1 << 16, 0, 0},
       -1,
       BadIDChoice},
      {"an id in use", X_CreatePixmap, 24, {mine, root, 1 | 1 << 16}, -1, BadIDChoice},
      {"an id that is no window", X_MapWindow, 0, {gc}, -1, BadWindow},
      {"no size", X_CreateWindow, 24, {mine + 9, root, 0, 0, 1 << 16, 0, 0}, -1, BadValue},
      {"a depth without a visual", X_CreateWindow, 8, {mine + 9, root, 0, 1 | 1 << 16, 1 << 16, 0, 0}, -1, BadMatch},
      {"a window as its own parent", X_ReparentWindow, 0, {mine, mine, 0}, -1, BadMatch},
      {"a pixmap above the memory limit", X_CreatePixmap, 32, {mine + 9, root, 0xFFFF | 0xFFFFu << 16}, -1, BadAlloc},
      {"a context of another depth", X_PolyFillRectangle, 0, {bitmap, gc, 0, 4 | 4 << 16}, -1, BadMatch},
      {"half a rectangle", X_PolyFillRectangle, 0, {mine, gc, 0}, -1, BadLength},
      {"an image without its data", X_PutImage, ZPixmap, {mine, gc, 500 | 500 << 16, 0, 24 << 8}, -1, BadLength},
      {"pixels outside the window", X_GetImage, ZPixmap, {mine, 0, 500 | 500 << 16, ~0u}, -1, BadMatch},
      {"a name longer than the request", X_InternAtom, 0, {0xFFFF, 0}, -1, BadLength},
      {"units that overflow", X_ChangeProperty, 0, {mine, 39, 31, 32, 0x40000001, 0}, -1, BadLength},
      {"an unknown atom", X_GetProperty, 0, {mine, 0x7FFFFFFF, 0, 0, 1}, -1, BadAtom},
      {"an empty property", X_ChangeProperty, PropModeReplace, {mine, 39, 31, 8, 0}, -1, 0},
      {"an offset after a property's end", X_GetProperty, 0, {mine, 39, 0, 1, 1}, -1, BadValue},
      {"the first client that selects a redirect",
       X_ChangeWindowAttributes,
       0,
       {root, CWEventMask, SubstructureRedirectMask},
       -1,
       0},
      {"access control", X_SetAccessControl, 0, {}, -1, BadAccess},
  };
  for (const Wrong& row : table) {
    SCOPED_TRACE(row.what);
    client.send(row.major, row.minor, row.body, row.length);
    EXPECT_EQ(client.error(), row.error);
  }
  victim.send(X_ChangeWindowAttributes, 0, {root, CWEventMask, SubstructureRedirectMask});
  EXPECT_EQ(victim.error(), BadAccess);
  victim.send(X_GetWindowAttributes, 0, {others});
  EXPECT_EQ(victim.receive()[0], 1);
}

// Video players create their window with it and the root window's colormap.
TEST(Requests, FirstVisualIsThatOfTheRootWindow) {
  TestServer server;
  Display* display = XOpenDisplay(server.display.c_str());
  ASSERT_TRUE(display);
  XVisualInfo first;
  ASSERT_TRUE(XMatchVisualInfo(display, 0, DefaultDepth(display, 0), TrueColor, &first));
  EXPECT_EQ(first.visual, DefaultVisual(display, 0));
  XCloseDisplay(display);
}

TEST(Requests, DisconnectFreesResources) {
  TestServer server;
  WireClient watcher(server.display);
  uint32_t mine;
  {
    WireClient client(server.display);
    mine = client.idBase + 1;
    client.send(X_CreateWindow, 24, {mine, root, 0, 50 | 50 << 16, InputOutput << 16, 0, 0});
    client.send(X_MapWindow, 0, {mine});
    client.send(X_SetSelectionOwner, 0, {mine, 1, 0});
    client.send(X_GrabServer, 0, {});
    client.send(X_GrabPointer, 0, {mine, 0 | GrabModeAsync << 16, 0, 0, 0});
    ASSERT_EQ(client.error(), 0);
    client.send(X_MapWindow, 0, {mine, mine, mine}, 9);  // disconnects in the middle of a request
  }
  watcher.send(X_GetGeometry, 0, {mine});
  EXPECT_EQ(watcher.receive()[1], BadDrawable);
  watcher.send(X_GetSelectionOwner, 0, {1});
  EXPECT_EQ(watcher.receiveAs<xGetSelectionOwnerReply>().owner, 0u);
  watcher.send(X_GrabPointer, 0, {root, GrabModeAsync, 0, 0, 0});
  EXPECT_EQ(watcher.receive()[1], GrabSuccess);
}

struct Good {
  uint8_t major, minor;
  std::vector<uint32_t> body;
};

// Requests that succeed in this order and cover most of the server's features.
std::vector<Good> goodRequests(uint32_t base) {
  uint32_t w1 = base + 1, w2 = base + 2, pixmap = base + 3, bitmap = base + 4, gc = base + 5, gc1 = base + 6;
  uint32_t font = base + 7, cursor = base + 8, colours = base + 9, child = base + 10;
  auto at = [](int x, int y) { return uint32_t(uint16_t(x) | uint32_t(uint16_t(y)) << 16); };
  return {
      {X_CreateWindow,
       24,
       {w1, root, at(5, 5), at(60, 50), 2 | 1 << 16, 0, CWBackPixel | CWEventMask, 77, 0x1FFFFF & ~0x100004}},
      {X_CreateWindow, 24, {w2, root, at(30, 20), at(60, 50), 1 << 16, 0, CWBackPixel | CWBitGravity, 99, 5}},
      {X_CreateWindow,
       24,
       {child, w1, at(-5, 9), at(30, 20), 1 << 16, 0, CWBackPixmap | CWWinGravity, ParentRelative, 9}},
      {X_MapWindow, 0, {w1}},
      {X_MapWindow, 0, {w2}},
      {X_MapSubwindows, 0, {w1}},
      {X_CreatePixmap, 24, {pixmap, root, at(20, 16)}},
      {X_CreatePixmap, 1, {bitmap, root, at(20, 16)}},
      {X_CreateGC, 0, {gc, w1, GCForeground | GCLineWidth, 0xFF00FF, 3}},
      {X_CreateGC, 0, {gc1, bitmap, GCForeground, 1}},
      {X_OpenFont, 0, {font, 5, 0x65786966, 0x64}},
      {X_CreateCursor, 0, {cursor, bitmap, bitmap, 0, 0, 0, 0}},
      {X_CreateColormap, 0, {colours, w1, 0x25}},
      {X_PolyFillRectangle, 0, {bitmap, gc1, at(2, 2), at(9, 9)}},
      {X_ChangeGC,
       0,
       {gc, GCTile | GCStipple | GCTileStipXOrigin | GCFillStyle, FillOpaqueStippled, pixmap, bitmap, 3}},
      {X_ChangeGC, 0, {gc, GCClipMask | GCClipXOrigin, 4, bitmap}},
      {X_SetDashes, 0, {gc, 1 | 3 << 16, 0x00030201}},
      {X_SetClipRectangles, 0, {gc, 0, 0, at(70, 70), at(3, 3), at(5, 5)}},
      {X_PolyPoint, 1, {w1, gc, at(1, 1), at(5, 5), at(-3, 2)}},
      {X_ChangeGC,
       0,
       {gc, GCLineStyle | GCCapStyle | GCJoinStyle | GCFunction, GXxor, LineDoubleDash, CapRound, JoinRound}},
      {X_PolyLine, 0, {w1, gc, at(1, 1), at(50, 5), at(20, 40), at(1, 1)}},
      {X_PolySegment, 0, {w1, gc, at(1, 1), at(50, 5), at(20, 40), at(1, 1)}},
      {X_PolyRectangle, 0, {pixmap, gc, at(1, 1), at(12, 5)}},
      {X_PolyArc, 0, {w1, gc, at(1, 1), at(30, 25), at(100, 9000)}},
      {X_FillPoly, 0, {w1, gc, 0, at(1, 1), at(50, 5), at(20, 40)}},
      {X_PolyFillArc, 0, {w1, gc, at(1, 1), at(30, 25), at(0, 23040)}},
      {X_CopyArea, 0, {w1, pixmap, gc, at(3, 3), at(0, 0), at(20, 20)}},
      {X_CopyArea, 0, {w1, w2, gc, at(-3, 3), at(8, 8), at(40, 40)}},
      {X_CopyPlane, 0, {bitmap, w1, gc, at(0, 0), at(8, 8), at(15, 15), 1}},
      {X_PutImage, ZPixmap, {w1, gc, at(2, 1), at(3, 3), 24 << 8, 7, 8}},
      {X_PutImage, XYBitmap, {w1, gc, at(9, 2), at(3, 3), 3 | 1 << 8, 0xAAAA, 0x5555}},
      {X_GetImage, ZPixmap, {w1, at(0, 0), at(9, 9), ~0u}},
      {X_GetImage, XYPixmap, {bitmap, at(0, 0), at(9, 9), 1}},
      {X_PolyText8, 0, {w1, gc, at(3, 20), 0x62610002, 0}},
      {X_ImageText16, 2, {w1, gc, at(3, 20), 0x62006100}},
      {X_QueryTextExtents, 0, {font, 0x62006100}},
      {X_ListFontsWithInfo, 0, {3 | 1 << 16, 0x2A}},
      {X_ClearArea, 1, {w1, at(0, 0), at(0, 30)}},
      {X_ChangeProperty, 0, {w1, 39, 31, 8, 4, 0x64636261}},
      {X_GetProperty, 0, {w1, 39, 0, 0, 10}},
      {X_RotateProperties, 0, {w1, 1 | 1 << 16, 39}},
      {X_SetSelectionOwner, 0, {w1, 1, 0}},
      {X_ConvertSelection, 0, {w1, 1, 31, 39, 0}},
      {X_SendEvent, 1, {w1, 0, 33, 0, 0, 0, 0, 0, 0, 0}},
      {X_GrabButton, 1, {w1, 0xC | 1 << 16 | 1 << 24, 0, cursor, 1 | 0x8000u << 16}},
      {X_GrabKey, 1, {w1, 0x8000 | 38 << 16 | 1 << 24, 1}},
      {X_GrabPointer, 1, {w1, 0x4C | 1 << 16 | 1 << 24, 0, cursor, 0}},
      {X_WarpPointer, 0, {0, w2, 0, 0, at(4, 4)}},
      {X_UngrabPointer, 0, {0}},
      {X_SetInputFocus, 2, {w1, 0}},
      {X_TranslateCoords, 0, {w1, root, at(4, 4)}},
      {X_ConfigureWindow, 0, {w1, CWX | CWY | CWWidth | CWHeight | CWBorderWidth, 11, 12, 70, 40, 1}},
      {X_ConfigureWindow, 0, {w1, CWSibling | CWStackMode, w2, Opposite}},
      {X_CirculateWindow, 0, {root}},
      {X_ReparentWindow, 0, {w2, w1, at(10, 10)}},
      {X_ChangeKeyboardMapping, 1, {8 | 2 << 8, 65, 66}},
      {X_QueryColors, 0, {colours, 1, 2, 3}},
      {X_FreeColormap, 0, {colours}},
      {X_FreePixmap, 0, {pixmap}},
      {X_FreePixmap, 0, {bitmap}},
      {X_FreeGC, 0, {gc}},
      {X_FreeGC, 0, {gc1}},
      {X_CloseFont, 0, {font}},
      {X_FreeCursor, 0, {cursor}},
      {X_DestroySubwindows, 0, {w1}},
      {X_DestroyWindow, 0, {w1}},
  };
}

// REQUEST_SEED=n sets other random changes, REQUEST_ROUNDS=n more of them.
TEST(Requests, RandomChangesDoNoHarm) {
  TestServer server;
  WireClient client(server.display);
  const std::vector<Good> good = goodRequests(client.idBase);
  for (const Good& request : good) {
    client.send(request.major, request.minor, request.body);
    ASSERT_EQ(client.error(), 0) << "row " << &request - good.data();
  }
  auto setting = [](const char* name, unsigned otherwise) {
    const char* text = getenv(name);
    return text ? unsigned(atoi(text)) : otherwise;
  };
  std::mt19937 numbers(setting("REQUEST_SEED", 1));
  auto dice = [&] { return uint32_t(numbers()); };
  for (unsigned round = setting("REQUEST_ROUNDS", 60); round; --round) {
    for (Good request : good) {
      if (dice() % 4 == 0 && !request.body.empty()) {
        uint32_t& word = request.body[dice() % request.body.size()];
        const uint32_t changed[] = {dice(),
                                    word + 1,
                                    word - 1,
                                    word ^ 1u << dice() % 32,
                                    0x80008000u,
                                    0x7FFF7FFFu,
                                    ~0u,
                                    0,
                                    root,
                                    client.idBase + dice() % 12,
                                    word ^ 0x8000u << 16 * (dice() % 2)};
        word = changed[dice() % std::size(changed)];
      }
      if (dice() % 30 == 0) request.body.resize(dice() % 12);
      if (dice() % 30 == 0) request.minor = uint8_t(dice());
      client.send(request.major, request.minor, request.body);
      if (dice() % 10 == 0) server.play("motion " + std::to_string(dice() % 200) + " 30\nbutton 1\nkey a\n");
    }
    ASSERT_NE(client.error(), 255);
  }
  EXPECT_EQ(WireClient(server.display).error(), 0);
}

TEST(Requests, LongOnesNeedBigRequests) {
  TestServer server;
  WireClient client(server.display);
  client.send(X_QueryExtension, 0, {12, 0x2D474942, 0x55514552, 0x53545345});  // "BIG-REQUESTS"
  auto extension = client.receiveAs<xQueryExtensionReply>();
  ASSERT_TRUE(extension.present);
  client.send(extension.major_opcode, 0, {});
  uint32_t longest = client.receiveAs<xGenericReply>().data00;
  EXPECT_GT(longest, 0xFFFFu);
  // A property of 100,000 dwords: the length field is 0, and a 32-bit length follows it.
  std::vector<uint32_t> body{100007, root, 39, 31, 32, 100000};
  body.resize(100006, 7);
  client.send(X_ChangeProperty, PropModeReplace, body, 0);
  client.send(X_GetProperty, 0, {root, 39, 0, 99999, 1});
  EXPECT_EQ(client.receiveAs<xGetPropertyReply>().nItems, 1u);
  // The server cannot skip a request above the limit, so it disconnects the client.
  client.send(X_NoOperation, 0, {longest + 1}, 0);
  EXPECT_TRUE(client.receive().empty());
  EXPECT_EQ(WireClient(server.display).error(), 0);
}

TEST(Requests, ReportScreenSizes) {
  TestServer server;
  WireClient client(server.display);
  client.send(X_QueryExtension, 0, {5, 0x444E4152, 'R'});  // "RANDR"
  const auto extension = client.receiveAs<xQueryExtensionReply>();
  ASSERT_TRUE(extension.present);
  client.send(extension.major_opcode, 5, {root});
  const std::vector<uint8_t> answer = client.receive();
  ASSERT_EQ(answer.size(), 44u);
  EXPECT_EQ(answer[20], 1);  // one size
  EXPECT_EQ(answer[32] | answer[33] << 8, 200);
  EXPECT_EQ(answer[34] | answer[35] << 8, 100);
}

}  // namespace
