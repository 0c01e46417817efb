// Wire protocol of the direct-rendering extension between the GL library and the X server; both are part of this
// project. A request starts with a WireRequest, whose length is in 4-byte units. A reply is a record of 32 bytes and
// the data that the record announces, padded to 4 bytes and counted in `length`. The byte order is the host's.
#pragma once
#include <cstdint>

inline constexpr char driExtensionName[] = "DIRECT-RENDERING";

enum DriRequestCode : uint8_t {
  DriQueryDirectRenderingCapable,  // DriScreenRequest -> DriCapableReply
  DriOpenConnection,               // DriScreenRequest -> DriConnectionReply, bus id
  DriCloseConnection,              // DriScreenRequest, no reply
  DriAuthConnection,               // DriAuthRequest -> DriResultReply, after the magic was authenticated
  DriGetClientDriverName,          // DriScreenRequest -> DriDriverNameReply, name
  DriGetDeviceInfo,                // DriScreenRequest -> DriDeviceInfoReply, device-private block
  DriCreateContext,                // DriCreateContextRequest -> DriResultReply (hardware context)
  DriDestroyContext,               // DriIdRequest, no reply
  DriCreateDrawable,               // DriIdRequest -> DriResultReply (hardware drawable)
  DriDestroyDrawable,              // DriIdRequest, no reply
  DriGetDrawableInfo,              // DriIdRequest -> DriDrawableInfoReply, clip rectangles, back clip rectangles
  DriOpenFullScreen,               // DriIdRequest -> DriResultReply (1: the drawable now covers the screen)
  DriCloseFullScreen,              // DriIdRequest -> DriResultReply
  DriRequestCodes
};

struct WireRequest {
  uint8_t major;  // the extension's opcode
  uint8_t minor;  // which request
  uint16_t length;
};

struct DriScreenRequest {
  WireRequest head;
  uint32_t screen;
};

struct DriAuthRequest {
  WireRequest head;
  uint32_t screen;
  uint32_t magic;
};

// `id` is a drawable, or for DriDestroyContext the context id.
struct DriIdRequest {
  WireRequest head;
  uint32_t screen;
  uint32_t id;
};

struct DriCreateContextRequest {
  WireRequest head;
  uint32_t screen;
  uint32_t visual;
  uint32_t context;  // a new id from the client's own range
};

struct WireReply {
  uint8_t type;  // 1
  uint8_t detail;
  uint16_t sequence;
  uint32_t length;
};

struct DriCapableReply {
  WireReply head;
  uint32_t capable;
  uint32_t zero[5];
};

struct DriResultReply {
  WireReply head;
  uint32_t result;
  uint32_t zero[5];
};

struct DriConnectionReply {
  WireReply head;
  uint64_t sareaHandle;
  uint32_t busIdLength;  // bytes, without a terminating zero
  uint32_t zero[3];
};

struct DriDriverNameReply {
  WireReply head;
  uint32_t major;
  uint32_t minor;
  uint32_t patch;
  uint32_t nameLength;  // bytes, without a terminating zero
  uint32_t zero[2];
};

struct DriDeviceInfoReply {
  WireReply head;
  uint64_t frameBufferHandle;
  uint32_t origin;
  uint32_t size;
  uint32_t stride;
  uint32_t privateSize;  // bytes of the device-private block
};

// `head.detail` is the drawable's index in the SAREA's stamp table.
struct DriDrawableInfoReply {
  WireReply head;
  uint32_t stamp;
  int16_t x, y, width, height;
  int16_t backX, backY;
  uint32_t clipCount;
  uint32_t backClipCount;
};

struct WireClip {
  uint16_t x1, y1, x2, y2;  // x2 and y2 are exclusive
};

static_assert(sizeof(DriCapableReply) == 32 && sizeof(DriResultReply) == 32 && sizeof(DriConnectionReply) == 32);
static_assert(sizeof(DriDriverNameReply) == 32 && sizeof(DriDeviceInfoReply) == 32 &&
              sizeof(DriDrawableInfoReply) == 32);
