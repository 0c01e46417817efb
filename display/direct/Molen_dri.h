// Steps that set up direct rendering for a screen. Each logs why it has failed.
#pragma once

#include "display/pieces.h"

struct VisualPrivate {  // data of each GL visual, which clients can query
  std::uint32_t reserved, samples;
};

extern "C" {
int TNX_check_kernel_module(XScreen* screen);

int MolenAGPInit(XScreen* screen);
int MolenAllocateDRMBuffers(XScreen* screen);
int InitDRMConnection(XScreen* screen);
void MolenEnableZoxGart(XServerScreen* running);
std::uint32_t MolenDisableZoxGart(int index);
int MolenDRIInitZoxGart(XScreen* screen);

int MolenInitVisualConfigs(XServerScreen* running);

// Callbacks for the server's direct-rendering module.
int MolenCreateContext(XServerScreen* running, XVisual* visual, std::uint32_t context, void* privates, int type);
void MolenDestroyContext(XServerScreen* running, std::uint32_t context, void* privates, int type);
void MolenDRIInitBuffers(XWindow* window, XRegion* region, std::uint32_t index);
void MolenDRIMoveBuffers(XWindow* window, XPoint oldOrigin, XRegion* source, std::uint32_t index);
}

enum class BusResult { ready, failed, failedAndClose };
BusResult startPciExpress(XScreen* screen);
bool startMemoryManager(XScreen* screen, unsigned long frameBufferHandle);

// Returns null, or an error message for the log.
const char* allocateScreenBuffers(XScreen* screen);
void allocateMultisampleBuffers(XScreen* screen);
void releaseScreenBuffers(XScreen* screen);
