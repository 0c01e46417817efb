// Submits packets for a drawable that need no bound context: in an indirect buffer of their own, without clip
// rectangles.
#pragma once

#include "client/context/entry/drawable.h"
#include "client/core/forward.h"
#include "client/entry/submission/claimed_buffers.h"

// `write` gets the start of the buffer and returns the end of its packets. Without a free buffer it is not called.
template <class Write>
void sendUnboundList(GLDrawable* drawable, Write write) {
  QSConnection* qs = drawable->getQSConnection(drawable);
  IndirectBuffer* list = claimBuffer(qs);
  if (!list) return;
  const std::uint32_t* end = write(list->address);
  SubmitRequest request{submitCompletedStamp,
                        list->address,
                        list->chipAddress,
                        static_cast<std::uint32_t>(end - list->address),
                        -1,
                        nullptr,
                        0};
  __tnxDRMSubmit(qs, &request);
  *list->age = request.stamp;
  giveBackBuffer(qs, list);
}
