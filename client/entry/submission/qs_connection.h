// The road of a screen's packets to the ring.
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
  std::uint32_t deviceId;     // the chip of the screen's AsicInfo: some take other packets
  SubmitRoutine* submit;      // null: nothing reaches the ring
  DrawablePrivate* drawable;  // cuts the packet lists, or null
  ScreenPrivate* screen;
  OwnBuffer* ownBuffers;  // for when others hold all of the pool
  // Where the ring ended after the last markRing.
  struct {
    std::uint32_t writeIndex;
    Stamp stamp;
  } mark;
};

extern "C" {

// Both write the submission's stamp into the request. The caller holds the hardware lock.
SubmitRoutine __tnxDRMSubmit;
SubmitRoutine __TavikDRMSubmitPM4;
}

// A stamp that the chip reaches when it is done with all that the ring holds now, the X server's packets too. The
// caller holds the hardware lock, and waits when it has let go of it.
Stamp markRing(QSConnection* qs);
