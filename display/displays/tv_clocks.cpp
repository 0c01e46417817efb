#include "display/displays/tv_clocks.h"

#include <algorithm>
#include <cstdlib>

extern "C" {

int SetClk(const TvClockRequest* request, TvClockResult* result) {
  constexpr std::int64_t nothingYet = 1'000'000, alike = 100;  // Hz
  const TvClockRequest& r = *request;
  const bool strict = r.gen3Rules && r.encoder == 3;
  std::int64_t minimum = r.fixedPost > 0 ? r.fixedPost : r.vcoMin / r.target + 1;
  std::int64_t maximum = r.fixedPost > 0 ? r.fixedPost : r.vcoMax / r.target;
  minimum = std::max<std::int64_t>(minimum, 1);
  maximum = strict ? 12 : std::min<std::int64_t>(maximum, r.maxPost);
  TvClockResult best = {.n = 0, .m = 0, .p = 0, .error = nothingYet, .vco = nothingYet};
  for (std::int64_t p = minimum; p <= maximum; p++) {
    if (strict && (p == 5 || p == 7)) continue;
    for (std::int64_t m = 4; m <= r.ref / r.minCompare; m++) {
      const std::int64_t nMax = strict ? r.target / 400000 : r.vcoMax * m / (r.mult * r.ref);
      const std::int64_t nMin = std::max<std::int64_t>((r.minCompare * m * 10 / (r.ref * r.mult) + 5) / 10, 4);
      const std::int64_t n = (r.target / 1000 * p * m * 10 / (r.ref / 1000 * r.mult) + 5) / 10;
      if (n > nMax && strict) break;
      if (n > nMax || n < nMin) continue;
      const std::int64_t error = r.mult * n * r.ref / (p * m) - r.target, vco = r.mult * n * r.ref / m;
      if (r.signWanted * error < 0) continue;
      const std::int64_t better = std::abs(best.error) - std::abs(error);
      const bool closer = std::abs(vco - r.vcoPreferred) < std::abs(best.vco - r.vcoPreferred);
      if (better > alike || (better >= -alike && closer)) best = {n, m, p, error, vco};
    }
  }
  if (best.m) best.vco = r.mult * r.ref / best.m * best.n;
  *result = best;
  return 1;
}

int SetCrtMN(const TvCrtcRequest* request, TvCrtcResult* result) {
  const TvCrtcRequest& r = *request;
  const std::int64_t frame = r.frameLines * r.lineClocks + r.frameAdjust;
  std::int64_t bestError = 100'000;
  *result = {};
  for (int i = 0; i <= r.vRange; i++)
    for (const int down : {-1, 1})
      for (int j = 0; j <= r.hRange; j++)
        for (const int right : {-1, 1}) {
          const std::int64_t v = r.vTotal + down * i, h = r.hTotal + right * j;
          const auto target =
              static_cast<std::int64_t>(static_cast<std::uint64_t>(r.ref2 * h * v * r.postDiv * r.tvN * 2) /
                                        static_cast<std::uint64_t>(frame * r.tvM * r.tvP));
          const TvClockRequest clock = {r.ref,
                                        target,
                                        r.minCompare,
                                        r.vcoMin / (2 - r.vcoMinSel),
                                        r.vcoMax,
                                        r.vcoPreferred,
                                        r.mult,
                                        r.fixedPost,
                                        r.maxPost,
                                        r.signWanted,
                                        1,
                                        r.encoder};
          TvClockResult found;
          SetClk(&clock, &found);
          const std::int64_t post = r.postDiv * found.p;
          if (!found.m || (r.encoder == 3 && (post == 9 || post > 12))) continue;
          const std::int64_t size = std::abs(found.error), scaled = size * frame / target;
          const bool fits = scaled <= r.tolerance;
          if (!fits && size >= std::abs(bestError)) continue;
          bestError = found.error;
          *result = {found.n, found.m, found.p, v, h, found.error < 0 ? -scaled : scaled, found.vco};
          if (fits) return 1;
        }
  return 0;
}

// Position of the display controller when the encoder starts a frame.
int VTMaster(const TvMasterRequest* request, TvMasterResult* result) {
  if (!request || !result) return 0;
  const TvMasterRequest& r = *request;
  const std::uint64_t tvClock = r.tvN * r.ref / (r.tvP * r.tvM), pixelClock = r.ref * r.pixN / (r.pixM * r.pixP * 3);
  // Steps of the scaler through the lines below the picture, with 14 fractional bits.
  constexpr std::uint64_t start = 16 << 8;
  std::uint64_t at = start, count = 0, lastLine = 0, fraction = 0;
  for (std::uint64_t line = r.vDisplay - 1 + 18; line < r.vTotal - 2; line++) {
    if (!count) {
      fraction = at * r.hTotal * 100 >> 14;
      at += r.vScale;
      lastLine = line + 1;
      count = at >> 14;
      at &= 0x3FFF;
    }
    count--;
  }
  const std::uint64_t frame = r.vTotal * r.hTotal;
  std::uint64_t place =
      (fraction + 50) / 100 + 9 + lastLine * r.hTotal -
      (r.hTotal / 2 + ((r.masterStart + 3) * pixelClock / tvClock - pixelClock * r.lineActiveEnd / tvClock / 2) -
       r.hDisplay / 2) +
      r.fields * frame;
  result->field = place / frame % r.fields;
  place %= frame;
  result->line = place / r.hTotal % r.vTotal;
  result->pixel = place % r.hTotal;
  return 1;
}
}
