// Counts the pixels of a row for glHistogram, and keeps the minima and maxima for glMinmax. A sink passes nothing on:
// it is the last procedure of its transfer.
#include <algorithm>
#include <cstring>

#include "client/context/context.h"
#include "client/pixel/imaging_formats.h"
#include "client/pixel/span_procs.h"

namespace {

void pass(const PixelSpanInfo* info, const void* in, void* out) {
  std::memcpy(out, in, static_cast<std::size_t>(info->rowWidth) * 4 * sizeof(float));
}

template <GLenum baseFormat>
void count(HistogramRecord& record, const PixelSpanInfo* info, const void* in) {
  constexpr ImagingFormat format = *findImagingFormat(baseFormat);
  const int last = record.width - 1;
  const auto* pixel = static_cast<const float*>(in);
  for (int i = 0; i < info->rowWidth; ++i, pixel += 4)
    for (int k = 0; k < format.components; ++k) {
      const float place = pixel[format.channel[k]] * static_cast<float>(last) + 0.5f;
      const int bin = !(place > 0) ? 0 : place >= static_cast<float>(last) ? last : static_cast<int>(place);
      ++record.counts[bin * format.components + k];
    }
}

template <GLenum baseFormat>
void track(MinmaxRecord& record, const PixelSpanInfo* info, const void* in) {
  constexpr ImagingFormat format = *findImagingFormat(baseFormat);
  const auto* pixels = static_cast<const float*>(in);
  for (int k = 0; k < format.components; ++k) {
    float lowest = record.values[k], highest = record.values[format.components + k];
    for (int i = 0; i < info->rowWidth; ++i) {
      const float value = pixels[4 * i + format.channel[k]];
      if (value < lowest) lowest = value;
      if (value > highest) highest = value;
    }
    record.values[k] = std::clamp(lowest, 0.0f, 1.0f);
    record.values[format.components + k] = std::clamp(highest, 0.0f, 1.0f);
  }
}

}  // namespace

#define STATISTICS(name, baseFormat)                                                                 \
  void __glSpanHistogram##name(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void* out) { \
    count<baseFormat>(ctx->pixel.histogram, info, in);                                               \
    pass(info, in, out);                                                                             \
  }                                                                                                  \
  void __glSpanHistogramSink##name(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void*) { \
    count<baseFormat>(ctx->pixel.histogram, info, in);                                               \
  }                                                                                                  \
  void __glSpanMinmax##name(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void* out) {    \
    track<baseFormat>(ctx->pixel.minmax, info, in);                                                  \
    pass(info, in, out);                                                                             \
  }                                                                                                  \
  void __glSpanMinmaxSink##name(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void*) {    \
    track<baseFormat>(ctx->pixel.minmax, info, in);                                                  \
  }

extern "C" {
STATISTICS(A, GL_ALPHA)
STATISTICS(RGB, GL_RGB)
STATISTICS(RGBA, GL_RGBA)
STATISTICS(L, GL_LUMINANCE)
STATISTICS(LA, GL_LUMINANCE_ALPHA)
}
