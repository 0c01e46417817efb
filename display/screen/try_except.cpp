// Do the CPU and the kernel support a kind of instruction? 0: yes.
#include <csetjmp>
#include <csignal>
#include <cstring>

#include "display/pieces.h"

namespace {
sigjmp_buf refused;
void onIllegalInstruction(int) { siglongjmp(refused, 1); }
}  // namespace

extern "C" int tryexcept(const char* kind) {
  struct sigaction trial {
  }, before;
  trial.sa_handler = onIllegalInstruction;
  if (sigaction(SIGILL, &trial, &before)) return 1;
  const bool trapped = sigsetjmp(refused, 1) != 0;
  if (!trapped) {
    if (!std::strcmp(kind, "SSE2"))
      asm volatile("xorpd %%xmm0, %%xmm0" ::: "xmm0");
    else
      asm volatile("xorps %%xmm0, %%xmm0" ::: "xmm0");
  }
  sigaction(SIGILL, &before, nullptr);
  return trapped;
}
