// Constant attributes of a recorded primitive are stored once, before its first vertex. If they differ in a later
// frame, they are overwritten.
#include <cstring>
#include <utility>

#include "client/context/timmo/routines.h"
#include "client/entry/submission/drm_ring.h"
#include "client/entry/submission/qs_connection.h"

namespace {

struct Constants {
  std::uint32_t *normal, *color, *coordinates;  // null: in the vertices, or not needed
};

Constants constantsOf(const TimmoState& timmo, const std::uint32_t* position) {
  std::uint32_t* word = dataAddress(timmo, position + 1);
  if (dataAddress(timmo, position) == word) return {};  // a primitive without vertices
  const TimmoFormat format{word[-4]};
  std::uint32_t* const end = word + format.constantDwords();
  Constants constants{};
  if (format.constantNormal()) constants.normal = word, word += 3;
  if (format.constantColor()) constants.color = word, word += 4;
  if (word < end) constants.coordinates = word;
  return constants;
}

void copy(std::uint32_t* to, const void* from, std::size_t dwords) {
  if (to) std::memcpy(to, from, 4 * dwords);
}
bool differs(const std::uint32_t* recorded, const void* now, std::size_t dwords) {
  return recorded && std::memcmp(recorded, now, 4 * dwords);
}

}  // namespace

void waitForLastFrame(ContextRecord* ctx) {
  if (const Stamp frame = std::exchange(ctx->timmo->lastFrame, 0)) waitUntilCompleted(ctx->entry.qs->connection, frame);
}

void patchRecordedConstants(ContextRecord* ctx, std::uint32_t* position) {
  const Constants constants = constantsOf(*ctx->timmo, position);
  const CurrentAttributes& current = ctx->attribs.current;
  if (differs(constants.normal, current.streamNormal[0], 3) || differs(constants.color, current.color, 4) ||
      differs(constants.coordinates, current.texCoord[0], 4))
    __TavikTCLPatchStateTIMMO(ctx, position);
}

void followState(ContextRecord* ctx, std::uint32_t* position) {
  if (position[1] == TIMMO_MERGED_STATE) return;
  const std::uint32_t word = currentStateWord(ctx);
  if (position[1] == word) return;
  __TavikTCLPatchStateTIMMO(ctx, position);
  position[1] = word;
}

extern "C" {

void __TavikTCLPatchStateTIMMO(ContextRecord* ctx, std::uint32_t* position) {
  waitForLastFrame(ctx);
  const Constants constants = constantsOf(*ctx->timmo, position);
  const CurrentAttributes& current = ctx->attribs.current;
  copy(constants.normal, current.streamNormal[0], 3);
  copy(constants.color, current.color, 4);
  copy(constants.coordinates, current.texCoord[0], 4);
}
}
