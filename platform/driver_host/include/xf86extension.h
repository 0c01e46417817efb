// X extensions of a driver: the server calls the dispatcher for each of their requests.
#pragma once

#include "xf86window.h"

enum XStatus : int { X_SUCCESS = 0, X_BAD_REQUEST = 1, X_BAD_VALUE = 2, X_BAD_LENGTH = 16 };

struct XClient {
  const std::uint8_t* request;
  std::uint32_t requestBytes;  // as its header says
  std::uint16_t sequence;
  int isLocal;               // on this machine
  int status;                // X_SUCCESS: no error
  std::uint32_t errorValue;  // goes with an error
};
using XDispatch = int(XClient* client);

struct XExtensionModule {
  void (*initialise)();  // in each generation of the server
  const char* name;
};

struct XDriDrawable {
  std::uint32_t index, stamp;
  int x, y, width, height;
  int clipCount;
  XBox* clips;
};
struct XGlxVisuals {
  int count;                       // usable ones
  int listed;                      // including those without a visual
  const std::uint32_t* visualIds;  // 0: none
  void** privates;
};

extern "C" {
void LoadExtension(XExtensionModule* module);
int AddExtension(const char* name, int events, int errors, XDispatch* dispatch, XDispatch* swapped, void (*reset)());
void WriteToClient(XClient* client, std::uint32_t bytes, const void* data);
[[noreturn]] void FatalError(const char* format, ...);
int xf86ScreenCount();

XWindow* xf86LookupWindow(XClient* client, std::uint32_t id);  // with read access; null: there is none
int DRIGetDrawableInfo(XServerScreen* screen, XWindow* window, XDriDrawable* info);
int GlxGetVisuals(int screen, XGlxVisuals* visuals);
}
