// CPU features, as reported to the client drivers, and CPU speed.
#include <cpuid.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "display/pieces.h"

std::uint32_t gulCPUSpeedMHz = 0;

extern "C" {

std::uint32_t TNX_get_cpuflags() {
  enum Feature : std::uint32_t { mmx = 1, threeDNow = 2, sse = 4, conditionalMoves = 8, sse2 = 16 };
  constexpr std::uint32_t amd = 0x40000000, intel = 0x80000000, firstExtended = 0x80000000;
  std::uint32_t a, b, c, d, flags = 0;
  if (!__get_cpuid(0, &a, &b, &c, &d)) return 0;
  char vendor[13] = {};
  for (int i = 0; i < 3; i++) std::memcpy(vendor + 4 * i, i == 0 ? &b : i == 1 ? &d : &c, 4);
  if (!std::strcmp(vendor, "AuthenticAMD")) flags |= amd;
  if (!std::strcmp(vendor, "GenuineIntel")) flags |= intel;
  if (__get_cpuid(1, &a, &b, &c, &d)) {
    if (d >> 15 & 1) flags |= conditionalMoves;
    if (d >> 23 & 1) flags |= mmx;
    if (d >> 25 & 1 && !tryexcept("SSE")) flags |= sse;
    if (d >> 26 & 1 && !tryexcept("SSE2")) flags |= sse2;
  }
  if (__get_cpuid(firstExtended + 1, &a, &b, &c, &d) && d >> 31) flags |= threeDNow;
  return flags;
}

std::uint64_t TNXQueryTickCount() { return __builtin_ia32_rdtsc(); }

std::uint32_t TNXCalculateCPUSpeed() {
  constexpr unsigned long sample = 1 << 20;  // microseconds
  char line[1024];
  std::uint32_t speed = 0;
  using File = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;
  if (const File info{std::fopen("/proc/cpuinfo", "r"), std::fclose}) {
    while (std::fgets(line, sizeof line, info.get())) {
      if (!std::strstr(line, "cpu MHz")) continue;
      speed = static_cast<std::uint32_t>(std::strtoul(line + std::strcspn(line, "0123456789"), nullptr, 10));
      break;
    }
  }
  if (speed) return speed;
  const std::uint64_t start = TNXQueryTickCount();
  xf86usleep(sample);
  return static_cast<std::uint32_t>((TNXQueryTickCount() - start) >> 20);
}
}
