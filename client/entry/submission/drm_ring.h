// The drivers' connection to the command ring: opening and closing it, writing into it, waiting for the chip, claiming
// indirect buffers. Writers hold the hardware lock. Both drivers use it, so nothing here knows of a GL context.
#pragma once

#include "abi/drm_connection.h"

extern "C" {

// 0 or a negated errno.
int tarnex_InitDRM(const DRMConnectionParams* params, DRMConnection** connection);
int tarnex_TermDRM(DRMConnection* connection);

// Where n dwords may be written. Null, with a message: the ring was never started, or is too small.
std::uint32_t* tarnex_PM4Alloc(DRMConnection* connection, std::uint32_t dwords);
// 1: the write index moved, and the caller is to call startRing.
int __tnxDRMPM4Queue(DRMConnection* connection, std::uint32_t* end);
int tarnex_PM4WaitForIdle(DRMConnection* connection);
// A buffer that now belongs to `client`, or null when others hold them all.
IndirectBuffer* tarnex_DRMPoll(DRMConnection* connection, std::uint32_t client);
void __tnxDRMGetTimeStamps(DRMConnection* connection, Stamp* consumed, Stamp* completed);
}

// tarnex_PM4Alloc without a look at the chip while the last known room will do.
std::uint32_t* reserveRing(DRMConnection* connection, std::uint32_t dwords);
void startRing(DRMConnection* connection);
// tarnex_DRMPoll without a wait: null too while the chip still reads the free ones.
IndirectBuffer* claimReadBuffer(DRMConnection* connection, std::uint32_t client);

// The chip has read the submission's packets, or drawn all of it.
void waitUntilConsumed(DRMConnection* connection, Stamp stamp);
void waitUntilCompleted(DRMConnection* connection, Stamp stamp);
// The same inside a GL call that may work on shared objects: those have the hardware lock from its beginning to its
// end.
void waitInsideCall(DRMConnection* connection, Stamp stamp);
Stamp lastIssued(const DRMConnection* connection);
// The processor's next reads then go to memory and not to what was fetched before.
void renewHostPath(DRMConnection* connection);
