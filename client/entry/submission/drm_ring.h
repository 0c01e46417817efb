// The drivers' connection to the command ring: opening and closing it, writing to it, waiting for the chip, claiming
// indirect buffers. Writers hold the hardware lock. Both drivers use it, so nothing here depends on a GL context.
#pragma once

#include "abi/drm_connection.h"

extern "C" {

// Both return 0 or a negated errno.
int tarnex_InitDRM(const DRMConnectionParams* params, DRMConnection** connection);
int tarnex_TermDRM(DRMConnection* connection);

// Returns where the next dwords are written. Null, with a message: the ring was never started, or is too small.
std::uint32_t* tarnex_PM4Alloc(DRMConnection* connection, std::uint32_t dwords);
// 1: the write index has moved, and the caller must call startRing.
int __tnxDRMPM4Queue(DRMConnection* connection, std::uint32_t* end);
int tarnex_PM4WaitForIdle(DRMConnection* connection);
// Claims a buffer for `client`. Null: others hold all of them.
IndirectBuffer* tarnex_DRMPoll(DRMConnection* connection, std::uint32_t client);
void __tnxDRMGetTimeStamps(DRMConnection* connection, Stamp* consumed, Stamp* completed);
}

// Like tarnex_PM4Alloc, but reads the chip's position only if the last known free space is too small.
std::uint32_t* reserveRing(DRMConnection* connection, std::uint32_t dwords);
void startRing(DRMConnection* connection);
// Like tarnex_DRMPoll, but does not wait: null also if the chip still reads all unclaimed buffers.
IndirectBuffer* claimReadBuffer(DRMConnection* connection, std::uint32_t client);

// Consumed: the chip has read the submission's packets. Completed: it has also drawn everything.
void waitUntilConsumed(DRMConnection* connection, Stamp stamp);
void waitUntilCompleted(DRMConnection* connection, Stamp stamp);
// Like waitUntilCompleted, for GL calls that may work on shared objects: these hold the hardware lock from beginning to
// end.
void waitInsideCall(DRMConnection* connection, Stamp stamp);
Stamp lastIssued(const DRMConnection* connection);
// Discards what the chip has prefetched for CPU reads, so that the next reads see current memory.
void renewHostPath(DRMConnection* connection);
