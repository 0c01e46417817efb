// Direct-rendering requests to the X server, which the GL library sends for the driver. They return non-zero on
// success. The caller must free() the pointers that they return.
#pragma once

#include "abi/word.h"

struct _XDisplay;

extern "C" {
int XF86DRIQueryDirectRenderingCapable(_XDisplay*, int screen, int* capable);
int XF86DRIOpenConnection(_XDisplay*, int screen, Word* sareaHandle, char** busId);
int XF86DRICloseConnection(_XDisplay*, int screen);
int XF86DRIAuthConnection(_XDisplay*, int screen, std::uint32_t magic);
int XF86DRIGetClientDriverName(_XDisplay*, int screen, int* major, int* minor, int* patch, char** name);
int XF86DRIGetDeviceInfo(_XDisplay*, int screen, Word* frameBufferHandle, int* origin, int* size, int* stride,
                         int* privateSize, void** privateBlock);
int XF86DRICreateContext(_XDisplay*, int screen, unsigned long visualId, unsigned long* contextId,
                         std::uint32_t* hardwareContext);
int XF86DRIDestroyContext(_XDisplay*, int screen, unsigned long contextId);
int XF86DRICreateDrawable(_XDisplay*, int screen, unsigned long drawable, std::uint32_t* hardwareDrawable);
int XF86DRIDestroyDrawable(_XDisplay*, int screen, unsigned long drawable);
int XF86DRIGetDrawableInfo(_XDisplay*, int screen, unsigned long drawable, std::uint32_t* index, std::uint32_t* stamp,
                           int* x, int* y, int* width, int* height, int* clipCount, ClipRect** clips, int* backX,
                           int* backY, int* backClipCount, ClipRect** backClips);
int XF86DRIOpenFullScreen(_XDisplay*, int screen, unsigned long drawable);
int XF86DRICloseFullScreen(_XDisplay*, int screen, unsigned long drawable);
}
