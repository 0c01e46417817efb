// A screen's connection to the command ring.
#pragma once

#include "abi/drm_connection.h"
#include "abi/submit_request.h"

struct DrawablePrivate;
struct OwnBuffer;
struct QSConnection;
struct ScreenPrivate;

using SubmitRoutine = std::uint32_t(QSConnection* qs, SubmitRequest* request);

struct QSConnection {
  DRMConnection* connection;
  std::uint32_t clientId;     // the owner word of the buffers that this process claims
  std::uint32_t deviceId;     // PCI device id: some chips take other packets
  SubmitRoutine* submit;      // null: submissions are discarded
  DrawablePrivate* drawable;  // clips the packet lists; null: no clipping
  ScreenPrivate* screen;
  OwnBuffer* ownBuffers;  // used while others hold the whole pool
  // End of the ring after the last markRing.
  struct {
    std::uint32_t writeIndex;
    Stamp stamp;
  } mark;
};

extern "C" {

// Both write the submission's timestamp into the request. The caller holds the hardware lock.
SubmitRoutine __tnxDRMSubmit;
SubmitRoutine __TavikDRMSubmitPM4;
}

// Returns a timestamp that the chip reaches when it has completed everything that is in the ring now, including the X
// server's packets. The caller holds the hardware lock, and waits after releasing it.
Stamp markRing(QSConnection* qs);
