// The server's video layer, and linear off-screen memory.
#include "platform/driver_host/driver_host.h"

extern "C" {

std::uint32_t xf86InternName(const char* name) {
  auto& names = DriverHost::now().names;
  return names.try_emplace(name, static_cast<std::uint32_t>(names.size()) + 1).first->second;
}
int xf86XVListGenericAdaptors(XServerScreen*, XVideoAdaptor***) { return 0; }
int xf86XVScreenInit(XServerScreen*, XVideoAdaptor** adaptors, int count) {
  DriverHost::now().adaptors.assign(adaptors, adaptors + count);
  return 1;
}
int xf86XVRegisterOffscreenImages(XServerScreen*, const XVideoOffscreenImage* images, int) {
  DriverHost::now().offscreenImage = images;
  return 1;
}

XLinearArea* xf86AllocateLinear(XServerScreen* screen, int size, int granularity) {
  const int width = screen->driver->displayWidth;
  XOffscreenArea* lines = xf86AllocateOffscreen(screen, width, (size + width - 1) / width, granularity);
  return lines ? new XLinearArea{screen, size, lines->box.y1 * width, lines} : nullptr;
}
int xf86ResizeLinear(XLinearArea* area, int size) {
  const int width = area->screen->driver->displayWidth;
  if (size > (area->lines->box.y2 - area->lines->box.y1) * width) return 0;
  area->size = size;
  return 1;
}
void xf86FreeLinear(XLinearArea* area) {
  xf86FreeOffscreen(area->lines);
  delete area;
}
int xf86LargestLinear(XServerScreen* screen, int) {
  int width = 0, height = 0;
  return xf86LargestOffscreen(screen, &width, &height) ? width * height : 0;
}
void xf86PurgeUnlocked(XServerScreen*) {}
}
