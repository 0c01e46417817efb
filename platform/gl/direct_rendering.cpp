// Client side of the direct-rendering extension.
#include <X11/Xlib.h>

#include <cstdlib>

#include "abi/dri_protocol.h"
#include "abi/dri_wire.h"
#include "platform/gl/displays.h"

namespace {

// Not present while the display is being closed: the server then frees by itself what the driver releases.
ServerExtension direct(Display* display) {
  const std::shared_ptr<DisplayRecord> record = findKnownDisplay(display);
  return record ? record->direct : ServerExtension{};
}

// Sends a request that has no reply. 0: the server lacks the extension.
template <class Request>
int tell(Display* display, uint8_t minor, const Request& request) {
  const ServerExtension extension = direct(display);
  ServerCall(display, extension, minor, request);
  return extension.present;
}

template <class Request>
int ask(Display* display, uint8_t minor, const Request& request, uint32_t* result) {
  ServerCall call(display, direct(display), minor, request);
  DriResultReply reply;
  if (!call.receive(&reply)) return 0;
  if (result) *result = reply.result;
  return 1;
}

// Reads the next `bytes` of the reply into a new block and appends a zero byte. Null: the server sent less.
void* readBlock(ServerCall* call, size_t bytes) {
  char* block = static_cast<char*>(std::calloc(1, bytes + 1));
  if (block && call->read(block, bytes)) return block;
  std::free(block);
  return nullptr;
}

static_assert(sizeof(ClipRect) == sizeof(WireClip));

bool readClips(ServerCall* call, uint32_t announced, int* count, ClipRect** clips) {
  *count = 0;
  *clips = nullptr;
  if (!announced) return true;
  *clips = static_cast<ClipRect*>(readBlock(call, announced * sizeof(WireClip)));
  if (!*clips) return false;
  *count = int(announced);
  return true;
}

uint32_t screenOf(int screen) { return uint32_t(screen); }

// The server only knows its own visuals. Contexts with one of the driver's pbuffer configurations are created with any
// of these.
unsigned long visualKnownToServer(Display* display, int screen, unsigned long visualId) {
  const GlxScreenConfigs& known = findDisplay(display)->screens[screen];
  for (int i = 0; i < known.count; ++i)
    if (known.configs[i].visualId == visualId) return visualId;
  return known.count ? known.configs[0].visualId : visualId;
}

}  // namespace

extern "C" {

int XF86DRIQueryDirectRenderingCapable(Display* display, int screen, int* capable) {
  findDisplay(display);  // a program may begin here, without any GLX function
  ServerCall call(display, direct(display), DriQueryDirectRenderingCapable, DriScreenRequest{{}, screenOf(screen)});
  DriCapableReply reply;
  if (!call.receive(&reply)) return 0;
  *capable = int(reply.capable);
  return 1;
}

int XF86DRIOpenConnection(Display* display, int screen, Word* sareaHandle, char** busId) {
  findDisplay(display);  // or here
  ServerCall call(display, direct(display), DriOpenConnection, DriScreenRequest{{}, screenOf(screen)});
  DriConnectionReply reply;
  if (!call.receive(&reply)) return 0;
  *sareaHandle = Word(reply.sareaHandle);
  *busId = static_cast<char*>(readBlock(&call, reply.busIdLength));
  return *busId != nullptr;
}

int XF86DRICloseConnection(Display* display, int screen) {
  return tell(display, DriCloseConnection, DriScreenRequest{{}, screenOf(screen)});
}

int XF86DRIAuthConnection(Display* display, int screen, std::uint32_t magic) {
  uint32_t known = 0;
  return ask(display, DriAuthConnection, DriAuthRequest{{}, screenOf(screen), magic}, &known) && known;
}

int XF86DRIGetClientDriverName(Display* display, int screen, int* major, int* minor, int* patch, char** name) {
  ServerCall call(display, direct(display), DriGetClientDriverName, DriScreenRequest{{}, screenOf(screen)});
  DriDriverNameReply reply;
  if (!call.receive(&reply)) return 0;
  *major = int(reply.major);
  *minor = int(reply.minor);
  *patch = int(reply.patch);
  *name = static_cast<char*>(readBlock(&call, reply.nameLength));
  return *name != nullptr;
}

int XF86DRIGetDeviceInfo(Display* display, int screen, Word* frameBufferHandle, int* origin, int* size, int* stride,
                         int* privateSize, void** privateBlock) {
  ServerCall call(display, direct(display), DriGetDeviceInfo, DriScreenRequest{{}, screenOf(screen)});
  DriDeviceInfoReply reply;
  if (!call.receive(&reply)) return 0;
  *frameBufferHandle = Word(reply.frameBufferHandle);
  *origin = int(reply.origin);
  *size = int(reply.size);
  *stride = int(reply.stride);
  *privateSize = int(reply.privateSize);
  *privateBlock = readBlock(&call, reply.privateSize);
  return *privateBlock != nullptr;
}

int XF86DRICreateContext(Display* display, int screen, unsigned long visualId, unsigned long* contextId,
                         std::uint32_t* hardwareContext) {
  if (!__glXFindDRIScreen(display, screen)) return 0;
  XLockDisplay(display);
  *contextId = XAllocID(display);
  XUnlockDisplay(display);
  return ask(display, DriCreateContext,
             DriCreateContextRequest{
                 {}, screenOf(screen), uint32_t(visualKnownToServer(display, screen, visualId)), uint32_t(*contextId)},
             hardwareContext);
}

int XF86DRIDestroyContext(Display* display, int screen, unsigned long contextId) {
  return tell(display, DriDestroyContext, DriIdRequest{{}, screenOf(screen), uint32_t(contextId)});
}

int XF86DRICreateDrawable(Display* display, int screen, unsigned long drawable, std::uint32_t* hardwareDrawable) {
  return ask(display, DriCreateDrawable, DriIdRequest{{}, screenOf(screen), uint32_t(drawable)}, hardwareDrawable);
}

int XF86DRIDestroyDrawable(Display* display, int screen, unsigned long drawable) {
  return tell(display, DriDestroyDrawable, DriIdRequest{{}, screenOf(screen), uint32_t(drawable)});
}

int XF86DRIGetDrawableInfo(Display* display, int screen, unsigned long drawable, std::uint32_t* index,
                           std::uint32_t* stamp, int* x, int* y, int* width, int* height, int* clipCount,
                           ClipRect** clips, int* backX, int* backY, int* backClipCount, ClipRect** backClips) {
  ServerCall call(display, direct(display), DriGetDrawableInfo, DriIdRequest{{}, screenOf(screen), uint32_t(drawable)});
  DriDrawableInfoReply reply;
  if (!call.receive(&reply)) return 0;
  *index = reply.head.detail;
  *stamp = reply.stamp;
  *x = reply.x;
  *y = reply.y;
  *width = reply.width;
  *height = reply.height;
  *backX = reply.backX;
  *backY = reply.backY;
  if (!readClips(&call, reply.clipCount, clipCount, clips)) return 0;
  if (readClips(&call, reply.backClipCount, backClipCount, backClips)) return 1;
  std::free(*clips);
  *clips = nullptr;
  *clipCount = 0;
  return 0;
}

int XF86DRIOpenFullScreen(Display* display, int screen, unsigned long drawable) {
  uint32_t taken = 0;
  return ask(display, DriOpenFullScreen, DriIdRequest{{}, screenOf(screen), uint32_t(drawable)}, &taken) && taken;
}

int XF86DRICloseFullScreen(Display* display, int screen, unsigned long drawable) {
  return ask(display, DriCloseFullScreen, DriIdRequest{{}, screenOf(screen), uint32_t(drawable)}, nullptr);
}

}  // extern "C"
