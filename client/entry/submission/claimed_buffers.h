// Claims indirect buffers for writing packets or vertices: from the pool that all programs share, or from this
// program's own memory while others hold the whole pool. Buffers that the chip still reads are skipped, so that
// claiming rarely waits.
#pragma once

#include "client/entry/submission/qs_connection.h"

IndirectBuffer* claimBuffer(QSConnection* qs);  // null: others hold the pool, and no memory is left
void giveBackBuffer(const QSConnection* qs, IndirectBuffer* buffer);
void freeOwnBuffers(QSConnection* qs);
