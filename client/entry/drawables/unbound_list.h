// Packets for a drawable that no context needs to be bound to: they go to the ring in a buffer of their own, with
// nothing of the window cut away.
#pragma once

#include "client/context/entry/drawable.h"
#include "client/core/forward.h"
#include "client/entry/submission/claimed_buffers.h"

// `write` gets the position of the first word and returns the one behind the last. Nothing happens without a buffer.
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
