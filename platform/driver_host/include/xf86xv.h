// Video adaptors, which show clients' images and store them in memory that the server's windows do not use.
#pragma once

#include "xf86window.h"

constexpr std::uint32_t xImageName(char a, char b, char c, char d) {
  return static_cast<std::uint32_t>(a) | static_cast<std::uint32_t>(b) << 8 | static_cast<std::uint32_t>(c) << 16 |
         static_cast<std::uint32_t>(d) << 24;
}
enum : std::uint32_t {
  X_IMAGE_YUY2 = xImageName('Y', 'U', 'Y', '2'),
  X_IMAGE_UYVY = xImageName('U', 'Y', 'V', 'Y'),
  X_IMAGE_YV12 = xImageName('Y', 'V', '1', '2'),
  X_IMAGE_I420 = xImageName('I', '4', '2', '0'),
};
enum XVideoStatus : int { X_VIDEO_SUCCESS = 0, X_VIDEO_BAD_MATCH = 8, X_VIDEO_BAD_ALLOC = 11 };

struct XVideoFormat {
  int depth, visualClass;
};
enum XVideoAttributeFlags : int { X_VIDEO_SETTABLE = 1, X_VIDEO_GETTABLE = 2 };
struct XVideoAttribute {
  int flags, minimum, maximum;
  const char* name;
};
struct XVideoRectangle {
  int x, y, width, height;
};

struct XVideoAdaptor {
  int type, flags;
  const char* name;
  const char* encoding;
  int maxWidth, maxHeight;
  int formatCount;
  const XVideoFormat* formats;
  int attributeCount;
  const XVideoAttribute* attributes;
  int imageCount;
  const std::uint32_t* images;
  void* port;  // the driver's own

  void (*StopVideo)(XScreen*, void* port, int exit);
  int (*SetPortAttribute)(XScreen*, std::uint32_t attribute, int value, void* port);
  int (*GetPortAttribute)(XScreen*, std::uint32_t attribute, int* value, void* port);
  void (*QueryBestSize)(XScreen*, int motion, int sourceW, int sourceH, int drawableW, int drawableH, int* w, int* h);
  int (*PutImage)(XScreen*, const XVideoRectangle* source, const XVideoRectangle* drawable, std::uint32_t id,
                  const unsigned char* buffer, int width, int height, int sync, XRegion* clip, void* port);
  int (*QueryImageAttributes)(XScreen*, std::uint32_t id, int* width, int* height, int* pitches, int* offsets);
};

struct XVideoSurface {
  XScreen* screen;
  std::uint32_t id;
  int width, height;
  int *pitches, *offsets;
  void* own;
};
struct XVideoOffscreenImage {
  std::uint32_t image;
  int flags, maxWidth, maxHeight;
  int attributeCount;
  const XVideoAttribute* attributes;
  int (*AllocateSurface)(XScreen*, std::uint32_t id, int width, int height, XVideoSurface* surface);
  int (*FreeSurface)(XVideoSurface*);
  int (*DisplaySurface)(XVideoSurface*, const XVideoRectangle* source, const XVideoRectangle* drawable, XRegion* clip);
  int (*StopSurface)(XVideoSurface*);
  int (*GetAttribute)(XScreen*, std::uint32_t attribute, int* value);
  int (*SetAttribute)(XScreen*, std::uint32_t attribute, int value);
};

// A run of pixels in off-screen memory.
struct XLinearArea {
  XServerScreen* screen;
  int size, offset;
  struct XOffscreenArea* lines;  // the server's
};

extern "C" {
std::uint32_t xf86InternName(const char* name);
int xf86XVListGenericAdaptors(XServerScreen* screen, XVideoAdaptor*** adaptors);
int xf86XVScreenInit(XServerScreen* screen, XVideoAdaptor** adaptors, int count);
int xf86XVRegisterOffscreenImages(XServerScreen* screen, const XVideoOffscreenImage* images, int count);

XLinearArea* xf86AllocateLinear(XServerScreen* screen, int size, int granularity);
int xf86ResizeLinear(XLinearArea* area, int size);
void xf86FreeLinear(XLinearArea* area);
int xf86LargestLinear(XServerScreen* screen, int granularity);  // including memory that could be freed
void xf86PurgeUnlocked(XServerScreen* screen);
}
