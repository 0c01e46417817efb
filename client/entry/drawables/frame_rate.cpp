#include "client/entry/drawables/frame_rate.h"

#include <cpuid.h>
#include <x86intrin.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "client/entry/screens/dri_util.h"

namespace {

enum class Counting { off, armed, on };

struct FrameRate {
  Counting state;
  std::uint32_t frames;
  std::uint64_t start, last;
  unsigned long megahertz;
} tnxX11FpsState;

unsigned long cpuClock() {
  std::FILE* file = std::fopen("/proc/cpuinfo", "r");
  if (!file) return 0;
  unsigned long clock = 0;
  char line[1024];
  while (std::fgets(line, sizeof line, file)) {
    const char* text = std::strstr(line, "cpu MHz");
    if (!text) continue;
    if (const char* digit = std::strpbrk(text, "0123456789")) clock = std::strtoul(digit, nullptr, 10);
    break;
  }
  std::fclose(file);
  return clock;
}

}  // namespace

extern "C" std::uint64_t __tnx_rdtsc() {
  unsigned int a, b, c, d;
  __cpuid(0, a, b, c, d);  // serialises: earlier instructions complete first
  return __rdtsc();
}

void armFrameRate() {
  if (!std::getenv("LIBGL_FPS")) return;
  tnxX11FpsState.megahertz = cpuClock();
  std::fprintf(stderr, "\rmirvo: %luMHz\n", tnxX11FpsState.megahertz);
  tnxX11FpsState.state = tnxX11FpsState.megahertz ? Counting::armed : Counting::off;
}

void countFrame() {
  FrameRate& rate = tnxX11FpsState;
  if (rate.state == Counting::off) return;
  if (rate.state == Counting::armed) {
    rate = {Counting::on, 0, __tnx_rdtsc(), 0, rate.megahertz};
    return;
  }
  rate.frames++;
  rate.last = __tnx_rdtsc();
  const double seconds = static_cast<double>(static_cast<std::int64_t>(rate.last - rate.start)) /
                         static_cast<double>(rate.megahertz) / 1e6;
  if (seconds <= 1) return;
  std::fprintf(stderr, "\rmirvo: %1.1f fps\n", rate.frames / seconds);
  rate.start = rate.last;
  rate.frames = 0;
}
