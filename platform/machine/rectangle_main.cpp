// A direct rendering client without OpenGL: fills a rectangle of the screen through the command ring and waits until
// the chip has done it.
//   mirvo-rectangle X Y WIDTH HEIGHT COLOUR
#include <X11/Xlib.h>

#include <cstdio>
#include <cstdlib>

#include "abi/ddx_parameter_block.h"
#include "abi/dri_protocol.h"
#include "platform/machine/test_ring.h"

using namespace machine;

static int fail(const char* what) {
  std::fprintf(stderr, "mirvo-rectangle: %s\n", what);
  return 1;
}

int main(int count, char** arguments) {
  if (count != 6) return fail("X Y WIDTH HEIGHT COLOUR");
  std::uint32_t numbers[5];
  for (int i = 0; i < 5; i++) numbers[i] = std::strtoul(arguments[i + 1], nullptr, 0);

  Display* display = XOpenDisplay(nullptr);
  Word sarea, frameBuffer;
  char* busId;
  if (!display || !XF86DRIOpenConnection(display, 0, &sarea, &busId)) return fail("no direct rendering");
  const int file = drmOpen(nullptr, busId);
  drm_magic_t magic;
  if (file < 0 || drmGetMagic(file, &magic) || !XF86DRIAuthConnection(display, 0, magic))
    return fail("the device is closed to us");
  int origin, size, stride, blockSize;
  void* record;
  if (!XF86DRIGetDeviceInfo(display, 0, &frameBuffer, &origin, &size, &stride, &blockSize, &record) ||
      blockSize != sizeof(DDXParameterBlock))
    return fail("the X server does not describe the card");
  const auto& block = *static_cast<DDXParameterBlock*>(record);

  const auto handle = [](Word word) { return static_cast<std::uint32_t>(word); };
  TestRing ring(file,
                {handle(block.registerHandle), handle(sarea), handle(block.ringControlHandle), handle(block.ringHandle),
                 handle(block.bufferAreaHandle), handle(block.bufferAreaOffset), block.bufferCount, block.bufferSize});
  const std::uint32_t surface = block.frontBuffer.offset / 1024 | block.frontBuffer.pitch / 64 << 22;
  const Stamp stamp = ring.submit(fillRectangle(surface, numbers[0], numbers[1], numbers[2], numbers[3], numbers[4]));
  return ring.waitFor(stamp) ? 0 : fail("the chip does not answer");
}
