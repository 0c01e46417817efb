// No request may harm the server or another client, whatever it says.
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

TEST(Requests, WrongOnesGetTheirErrorAndNothingElse) {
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
      {"a window that is none", X_MapWindow, 0, {gc}, -1, BadWindow},
      {"no size", X_CreateWindow, 24, {mine + 9, root, 0, 0, 1 << 16, 0, 0}, -1, BadValue},
      {"a depth without visual", X_CreateWindow, 8, {mine + 9, root, 0, 1 | 1 << 16, 1 << 16, 0, 0}, -1, BadMatch},
      {"a parent below itself", X_ReparentWindow, 0, {mine, mine, 0}, -1, BadMatch},
      {"more memory than there is", X_CreatePixmap, 32, {mine + 9, root, 0xFFFF | 0xFFFFu << 16}, -1, BadAlloc},
      {"a context of another depth", X_PolyFillRectangle, 0, {bitmap, gc, 0, 4 | 4 << 16}, -1, BadMatch},
      {"half a rectangle", X_PolyFillRectangle, 0, {mine, gc, 0}, -1, BadLength},
      {"an image without its data", X_PutImage, ZPixmap, {mine, gc, 500 | 500 << 16, 0, 24 << 8}, -1, BadLength},
      {"pixels beside the window", X_GetImage, ZPixmap, {mine, 0, 500 | 500 << 16, ~0u}, -1, BadMatch},
      {"a name longer than the request", X_InternAtom, 0, {0xFFFF, 0}, -1, BadLength},
      {"units that overflow", X_ChangeProperty, 0, {mine, 39, 31, 32, 0x40000001, 0}, -1, BadLength},
      {"an atom that is none", X_GetProperty, 0, {mine, 0x7FFFFFFF, 0, 0, 1}, -1, BadAtom},
      {"a property's end passed", X_ChangeProperty, PropModeReplace, {mine, 39, 31, 8, 0}, -1, 0},
      {"behind a property's end", X_GetProperty, 0, {mine, 39, 0, 1, 1}, -1, BadValue},
      {"the redirect of two managers",
       X_ChangeWindowAttributes,
       0,
       {root, CWEventMask, SubstructureRedirectMask},
       -1,
       0},
      {"who may connect", X_SetAccessControl, 0, {}, -1, BadAccess},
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

TEST(Requests, AClientThatDiesLeavesNothing) {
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
    client.send(X_MapWindow, 0, {mine, mine, mine}, 9);  // dies in the middle of a request
  }
  watcher.send(X_GetGeometry, 0, {mine});
  EXPECT_EQ(watcher.receive()[1], BadDrawable);
  watcher.send(X_GetSelectionOwner, 0, {1});
  EXPECT_EQ(watcher.receiveAs<xGetSelectionOwnerReply>().owner, 0u);
  watcher.send(X_GrabPointer, 0, {root, GrabModeAsync, 0, 0, 0});
  EXPECT_EQ(watcher.receive()[1], GrabSuccess);
}

TEST(Requests, LongOnesNeedTheExtension) {
  TestServer server;
  WireClient client(server.display);
  client.send(X_QueryExtension, 0, {12, 0x2D474942, 0x55514552, 0x53545345});  // "BIG-REQUESTS"
  auto extension = client.receiveAs<xQueryExtensionReply>();
  ASSERT_TRUE(extension.present);
  client.send(extension.major_opcode, 0, {});
  uint32_t longest = client.receiveAs<xGenericReply>().data00;
  EXPECT_GT(longest, 0xFFFFu);
  // A property of 100,000 words: the length follows the head, which says 0.
  std::vector<uint32_t> body{100007, root, 39, 31, 32, 100000};
  body.resize(100006, 7);
  client.send(X_ChangeProperty, PropModeReplace, body, 0);
  client.send(X_GetProperty, 0, {root, 39, 0, 99999, 1});
  EXPECT_EQ(client.receiveAs<xGetPropertyReply>().nItems, 1u);
  // Beyond the limit there is no way back into step.
  client.send(X_NoOperation, 0, {longest + 1}, 0);
  EXPECT_TRUE(client.receive().empty());
  EXPECT_EQ(WireClient(server.display).error(), 0);
}

}  // namespace
