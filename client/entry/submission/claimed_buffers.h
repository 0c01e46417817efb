// Indirect buffers for the time in which packets or vertices are written into them: of the pool that all programs
// share, or of this program's own memory while others hold the whole pool. One that the chip still reads is passed by,
// so that claiming does not wait while there is memory.
#pragma once

#include "client/entry/submission/qs_connection.h"

IndirectBuffer* claimBuffer(QSConnection* qs);  // null: others hold all, and there is no memory
void giveBackBuffer(const QSConnection* qs, IndirectBuffer* buffer);
void freeOwnBuffers(QSConnection* qs);
