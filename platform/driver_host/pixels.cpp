// Pixel format, default visual and gamma of a screen.
#include "platform/driver_host/driver_host.h"

extern "C" {

int xf86SetDepthBpp(XScreen* screen, int depth, int) {
  const int configured = DriverHost::now().setup.depth;
  screen->depth = configured ? configured : depth;
  screen->bitsPerPixel = screen->depth > 16 ? 32 : screen->depth > 8 ? 16 : 8;
  return 1;
}
void xf86PrintDepthBpp(XScreen* screen) {
  xf86DrvMsg(screen->index, X_INFO, "Depth %d, %d bits per pixel\n", screen->depth, screen->bitsPerPixel);
}
int xf86PixmapBitsPerPixel(XScreen*, int depth) { return depth > 16 ? 32 : depth > 8 ? 16 : 8; }
int xf86SetWeight(XScreen* screen) {
  if (screen->depth >= 24) {
    screen->rgbBits = 8;
    screen->mask = {0xFF0000, 0xFF00, 0xFF};
    screen->offset = {16, 8, 0};
  } else {
    screen->rgbBits = 6;
    screen->mask = {0xF800, 0x7E0, 0x1F};
    screen->offset = {11, 5, 0};
  }
  return 1;
}
int xf86SetDefaultVisual(XScreen* screen, int visual) {
  screen->defaultVisual = visual >= 0 ? visual : screen->depth > 8 ? X_TRUE_COLOR : X_PSEUDO_COLOR;
  return 1;
}
const char* xf86VisualName(int visual) {
  const char* const names[] = {"StaticGray", "GrayScale", "StaticColor", "PseudoColor", "TrueColor", "DirectColor"};
  return visual >= 0 && visual < 6 ? names[visual] : "unknown";
}
int xf86SetGamma(XScreen* screen, float red, float green, float blue) {
  const float given[] = {red, green, blue};
  for (int i = 0; i < 3; i++) {
    float& gamma = screen->monitor->gamma[i];
    if (given[i] > 0) gamma = given[i];
    if (gamma <= 0) gamma = 1;
  }
  return 1;
}
void xf86SetDpi(XScreen* screen) { screen->xDpi = screen->yDpi = 75; }
}
