// Clocks of the TV encoder and of the display controller that feeds it. Both must finish their frames together.
#pragma once

#include <cstdint>

struct TvClockRequest {
  std::int64_t ref, target, minCompare, vcoMin, vcoMax, vcoPreferred;  // Hz
  int mult;
  int fixedPost;  // 0: search
  int maxPost;
  int signWanted;  // of the error; 0: any
  int gen3Rules;
  std::int64_t encoder;
};
struct TvClockResult {
  std::int64_t n, m, p, error, vco;
};

struct TvCrtcRequest {
  int vcoMinSel, mult;
  std::int64_t minCompare, vcoMin, vcoMax, vcoPreferred;
  std::int64_t vTotal, hTotal;
  int vRange, hRange;
  std::int64_t ref, ref2;
  std::int64_t tvM, tvN, tvP, lineClocks, frameLines;
  int postDiv, frameAdjust, maxPost, signWanted, tolerance, fixedPost;
  std::int64_t encoder;
};
struct TvCrtcResult {
  std::int64_t n, m, p, vTotal, hTotal, scaledError, vco;
};

struct TvMasterRequest {
  std::uint64_t masterStart, lineActiveEnd;
  std::uint64_t hTotal, vTotal, fields, hDisplay, vDisplay;
  std::uint64_t pixM, pixN, pixP, tvM, tvN, tvP;
  std::uint64_t vScale, ref;
};
struct TvMasterResult {
  std::uint64_t field, line, pixel;
};

extern "C" {
int SetClk(const TvClockRequest* request, TvClockResult* result);
int SetCrtMN(const TvCrtcRequest* request, TvCrtcResult* result);  // 0: no result within the tolerance
int VTMaster(const TvMasterRequest* request, TvMasterResult* result);
}
