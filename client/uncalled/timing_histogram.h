// Histogram of measured times, with one bin per clock.
#pragma once

#include <cstdio>

#include "client/core/forward.h"

struct TimingHistogram {
  std::uint32_t* bins;
  std::uint32_t binCount;
  std::uint32_t latency;  // of the measurement itself, subtracted from each sample
  float mean;
  std::uint32_t mode;
  std::uint32_t totalSamples, acceptedSamples;
  std::uint32_t minBin, maxBin;
};

extern "C" {
TimingHistogram* __glHistogramCreate(ContextRecord* ctx, std::uint32_t binCount, std::uint32_t latency);
void __glHistogramStoreTiming(TimingHistogram* histogram, std::uint32_t clocks);
void __glHistogramSummarize(TimingHistogram* histogram);
void __glHistogramPrint(const TimingHistogram* histogram, std::FILE* stream, float threshold);
void __glHistogramDestroy(ContextRecord* ctx, TimingHistogram* histogram);
std::uint32_t __RDTSC();
std::uint64_t __RDTSC_64();
}
