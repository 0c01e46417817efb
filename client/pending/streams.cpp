// Stands in for the vertex fetcher's set-up.
#include "client/chip/stream_control.h"
#include "client/pending/pending.h"

extern "C" {
PENDING int __TavikSetPscReg(ContextRecord*, int, int, int, int, int, int, int) { return 0; }
PENDING void __TavikTCLConfigureVAP_CNTL(ContextRecord*, std::uint32_t, std::uint32_t, std::uint32_t) {}
}
