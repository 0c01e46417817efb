#include "client/uncalled/timing_histogram.h"

#include <x86intrin.h>

#include "client/context/context.h"

extern "C" {

TimingHistogram* __glHistogramCreate(ContextRecord* ctx, std::uint32_t binCount, std::uint32_t latency) {
  auto* histogram = static_cast<TimingHistogram*>(ctx->imports.calloc(1, sizeof(TimingHistogram)));
  if (!histogram) return nullptr;
  histogram->bins = static_cast<std::uint32_t*>(ctx->imports.calloc(binCount, sizeof(std::uint32_t)));
  if (!histogram->bins) {
    ctx->imports.free(histogram);
    return nullptr;
  }
  histogram->binCount = binCount;
  histogram->latency = latency;
  return histogram;
}

void __glHistogramStoreTiming(TimingHistogram* histogram, std::uint32_t clocks) {
  if (!histogram) return;
  ++histogram->totalSamples;
  const std::uint32_t bin = clocks - histogram->latency;  // a sample below the latency wraps past every bin
  if (bin >= histogram->binCount) return;
  ++histogram->bins[bin];
  ++histogram->acceptedSamples;
}

void __glHistogramSummarize(TimingHistogram* histogram) {
  if (!histogram || !histogram->acceptedSamples) return;
  bool found = false;
  double sum = 0;
  for (std::uint32_t i = 0; i < histogram->binCount; ++i) {
    const std::uint32_t count = histogram->bins[i];
    if (!count) continue;
    if (!found) histogram->minBin = histogram->mode = i;
    found = true;
    histogram->maxBin = i;
    if (count > histogram->bins[histogram->mode]) histogram->mode = i;
    sum += double(i) * count;
  }
  histogram->mean = float(sum / histogram->acceptedSamples);
}

void __glHistogramPrint(const TimingHistogram* histogram, std::FILE* stream, float threshold) {
  if (!histogram) {
    std::fputs("__glHistogramPrint() -- h == NULL\n", stream);
    return;
  }
  if (!histogram->totalSamples) return;
  const int min = int(histogram->minBin), max = int(histogram->maxBin);
  std::fprintf(stream, "latency:          %d\n", int(histogram->latency));
  std::fprintf(stream, "total samples:    %d\n", int(histogram->totalSamples));
  std::fprintf(stream, "accepted samples: %d\n", int(histogram->acceptedSamples));
  std::fprintf(stream, "min:              %d\n", min);
  std::fprintf(stream, "max:              %d\n", max);
  std::fprintf(stream, "max allowable:    %d\n", int(histogram->binCount));
  std::fprintf(stream, "median:           %d\n", min + (max - min) / 2);
  std::fprintf(stream, "mode:             %d\n", int(histogram->mode));
  std::fprintf(stream, "mean:             %.2f\n", histogram->mean);
  std::fprintf(stream, "\nclocks            %%\n");
  for (int i = min; i <= max && i < int(histogram->binCount); ++i) {
    const float fraction = float(histogram->bins[i]) / float(histogram->totalSamples);
    if (fraction > threshold) std::fprintf(stream, "%-4d              %.2f\n", i, fraction * 100.0);
  }
}

void __glHistogramDestroy(ContextRecord* ctx, TimingHistogram* histogram) {
  if (!histogram) return;
  ctx->imports.free(histogram->bins);
  ctx->imports.free(histogram);
}

std::uint32_t __RDTSC() { return std::uint32_t(__rdtsc()); }

std::uint64_t __RDTSC_64() { return __rdtsc(); }

}  // extern "C"
