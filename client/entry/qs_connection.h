// The road of a screen's packets to the ring.
#pragma once

#include "abi/drm_connection.h"
#include "abi/submit_request.h"

struct DrawablePrivate;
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
};

extern "C" {

// Both write the submission's stamp into the request. The caller holds the hardware lock.
SubmitRoutine __tnxDRMSubmit;
SubmitRoutine __TavikDRMSubmitPM4;
}

void giveBackBuffer(const QSConnection* qs, IndirectBuffer* buffer);
