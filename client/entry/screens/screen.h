// The driver's record of one X screen, and of the window-system side of each context.
#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "abi/private_extension.h"
#include "client/context/entry/device.h"
#include "client/entry/contexts/context_updates.h"
#include "client/entry/memory/managed_surface.h"
#include "client/entry/screens/dri_util.h"
#include "client/entry/submission/qs_connection.h"
#include "client/entry/submission/turn_mutex.h"

// The buffers that the display driver provides, in the order of their descriptors.
enum ScreenBuffer : int {
  SCREEN_FRONT = 0,
  SCREEN_FRONT_RIGHT,
  SCREEN_BACK,
  SCREEN_BACK_RIGHT,
  SCREEN_DEPTH,
  SCREEN_FRONT_OVERLAY,
  SCREEN_BACK_OVERLAY,
  SCREEN_OVERLAY_DISPLAY,
  SCREEN_MULTISAMPLE_COLOR,
  SCREEN_MULTISAMPLE_DEPTH,
  SCREEN_MULTISAMPLE_RESOLVE,
  screenBufferCount,
};

inline constexpr BufferDescriptor DDXParameterBlock::*screenBufferDescriptors[screenBufferCount] = {
    &DDXParameterBlock::frontBuffer,       &DDXParameterBlock::frontRightBuffer,
    &DDXParameterBlock::backBuffer,        &DDXParameterBlock::backRightBuffer,
    &DDXParameterBlock::depthBuffer,       &DDXParameterBlock::frontOverlayBuffer,
    &DDXParameterBlock::backOverlayBuffer, &DDXParameterBlock::videoOverlayBuffer,
    &DDXParameterBlock::msColourBuffer,    &DDXParameterBlock::msDepthBuffer,
    &DDXParameterBlock::fsaaResolveBuffer,
};

// The lock word in the shared page distinguishes clients, but not their threads: a thread takes the mutex first. Nested
// locks only increment the count, whatever id they pass.
struct HardwareLock {
  TurnMutex mutex;
  std::atomic<int> thread;  // that holds it; 0 none
  std::uint32_t owner;      // the id in the word
  std::int32_t count;
};

// The connections of a process to one X server share this record, so that their contexts can share objects: memory can
// only be freed through the file descriptor with which it was allocated.
struct ScreenPrivate : DriverScreenHead {
  DRIUtilScreen* util;                // of the first connection, whose file stays open until the last one is closed
  std::vector<DRIUtilScreen*> users;  // one for each connection
  std::int32_t process;               // that opened the device; a forked child opens it again
  ScreenPrivate* another;             // next screen of this process; guarded by the process lock
  AsicInfo asic;
  volatile std::uint32_t* registers;
  DRMConnection* connection;
  HardwareLock lock;
  DDXParameterBlock* ddx;  // util's
  QSConnection qs;
  void* frameBuffer;
  void* maps[screenBufferCount];  // null: not mapped
  volatile std::uint8_t hostReads[2];
  std::uint32_t clientId;  // owner word of indirect buffers, and of the drawable lock
  std::uint32_t mutexId;   // id with which the screen itself takes the hardware lock
  struct {
    Word handle;  // 0: none
    void* cpuAddress;
    std::uint32_t chipAddress;
    std::uint32_t size;
  } staging;  // for fast read-back
  std::mutex stagingTurn;
  SurfaceManager surfaces;
  std::vector<Pbuffer*> pbuffers;  // also destroyed ones that are still in use
  DRIContextNode* contexts;
  bool stereo;
  std::int32_t visualCount;
  vavedarivuv::VisualPrivate* visuals;
  std::uint32_t magic;

  bool drawsIndexes() const { return asic.workstation; }  // supports colour-index windows
};

inline ScreenPrivate* DRIUtilScreen::driverPrivate() const { return static_cast<ScreenPrivate*>(driver); }

struct DRIContextNode {
  bool drawableChanged;  // applied when the context next takes the hardware lock
  DRIUtilContext* util;
  ContextRecord* context;
  GLModes modes;
  DrawablePrivate* draw;  // null: not bound
  DrawablePrivate* read;
  DRIContextNode* nextOfDrawable;
  DRIContextNode* nextOfScreen;
  Pace submissions;
  Stamp awaited;  // timestamp to wait for before the next submission
  bool bound;
  bool everBound;
  bool lackedMemory;  // the last bind failed: no memory for the drawable's buffers
  std::atomic<bool> hasPosted;
  PostedUpdate* posted;  // oldest first; under the hardware lock
  PostedUpdate* newestPosted;
  std::uint32_t postedDeletions;  // types of the queued updates that are for all deleted names
};

extern const struct ContextImports tnxX11Imports;  // without the node

extern "C" {
int tnxX11InitScreenPrivate(DRIUtilScreen* screen);
int tnxX11SwitchContext(DRIContextNode* node, DrawablePrivate* drawable);
int tnxX11CreateHWContext(DRIContextNode* node);
int tnxX11DestroyHWContext(DRIContextNode* node);
ContextRecord* __glZOXCreateContext(const struct ContextImports* imports, const GLModes* modes);

int tnxX11InitQSConnection(DRMConnection* connection, ScreenPrivate* screen);
void tnxX11TermQSConnection(ScreenPrivate* screen);
// Claims a buffer of at least *size bytes for a packet list. Null: not available. Sending the list releases it.
std::uint32_t* tnxX11GetQsList(QSConnection* qs, IndirectBuffer** buffer, std::uint32_t* size);
std::uint32_t tnxX11SendQsList(QSConnection* qs, IndirectBuffer** buffer, std::uint32_t bytes, Stamp* stamp);
}
// Submits without clip rectangles, for blits between surfaces.
std::uint32_t sendUnclipped(QSConnection* qs, IndirectBuffer* buffer, std::uint32_t bytes, Stamp* stamp);

// Called when a display has been closed. Threads may still have contexts of its screens, and the next display that the
// program opens can have the same address and the same window ids.
void forgetDisplay(const _XDisplay* display);

extern "C" {
// The display driver's extension of the X protocol
int tnxX11DRICheckExtension(DRIUtilScreen* screen);
int tnxX11GetVisualConfigPrivates(ScreenPrivate* screen);
int tnxX11DRIGetDrawableInfo(_XDisplay* display, int screen, unsigned long drawable, std::uint32_t* index,
                             std::uint32_t* stamp, int* x, int* y, int* width, int* height, int* clipCount,
                             ClipRect** clips);
}
