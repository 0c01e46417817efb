#include "platform/chip/setup_state.h"

#include <algorithm>
#include <bit>

namespace chip {

namespace {

enum : std::uint32_t {
  regViewport = 0x1D98,  // scale and offset of x, then of y
  regViewportControl = 0x20B0,
  regGenerated = 0x4008,
  regTileConfiguration = 0x4018,
  regInterpolation = 0x401C,
  regQuiskGenerated = 0x4120,
  regPointS = 0x4200,
  regPointT = 0x4204,
  regPointSEnd = 0x4208,
  regPointTEnd = 0x420C,
  regPointSize = 0x421C,
  regPointLimits = 0x4230,
  regLine = 0x4234,
  regLineStep = 0x4238,
  regLineT = 0x4260,
  regLineS = 0x4264,
  regLineSEnd = 0x4268,
  regShading = 0x4278,
  regPolygonMode = 0x4288,
  regFogScale = 0x4294,
  regFogBias = 0x4298,
  regOffsets = 0x42A4,
  regOffsetOn = 0x42B4,
  regCull = 0x42B8,
  regDepthScale = 0x42C0,
  regDepthBias = 0x42C4,
};

}  // namespace

SetupState readSetup(const Chip& chip, const VertexFormat& format) {
  const Registers& registers = chip.registers;
  SetupState state{};
  state.grid = registers.read(regTileConfiguration) >> 16 & 1 ? 16 : 12;

  const std::uint32_t codes = registers.read(regGenerated) >> 16;
  const std::uint32_t moreCodes = chip.generation == Generation::quisk ? registers.read(regQuiskGenerated) : 0;
  for (unsigned u = 0; u < 8; ++u)
    state.generated[u] = static_cast<std::uint8_t>(std::max(codes >> (2 * u) & 3, moreCodes >> (2 * u) & 3));

  const std::uint32_t interpolation = registers.read(regInterpolation);
  state.linear = interpolation >> 4 & 1;
  const std::uint32_t shading = registers.read(regShading);
  const auto kind = [&](unsigned colour, bool alpha) {
    constexpr std::uint32_t smooth = 2;
    return (shading >> (4 * colour + 2 * alpha) & 3) == smooth ? SetupState::Source::smooth : SetupState::Source::flat;
  };
  unsigned next = 0;
  const bool twoSided = format.hasColour(2) && format.hasColour(3);
  for (unsigned colour = 0; colour < 2; ++colour) {
    if (!format.hasColour(colour)) continue;
    ++state.components.colours;
    for (unsigned i = 0; i < 4; ++i) {
      const auto visible = static_cast<std::uint8_t>(format.colourPlace(colour) + i);
      const auto hidden = static_cast<std::uint8_t>(format.colourPlace(colour + 2) + i);
      state.sources[next++] = {kind(colour, i == 3), {visible, twoSided ? hidden : visible}};
    }
  }
  auto place = static_cast<std::uint8_t>(format.texturePlace());
  for (unsigned u = 0; u < 8; ++u) {
    if (state.generated[u]) {
      const unsigned size = state.generated[u] == 1 ? 2 : 3;
      state.components.inSet[u] = static_cast<std::uint8_t>(size);
      for (unsigned i = 0; i < size; ++i)
        state.sources[next++].kind = static_cast<SetupState::Source::Kind>(SetupState::Source::generatedS + i);
      place = static_cast<std::uint8_t>(place + format.setSize(u));
    } else {
      state.components.inSet[u] = static_cast<std::uint8_t>(format.setSize(u));
      for (unsigned i = 0; i < format.setSize(u); ++i, ++place) state.sources[next++].place = {place, place};
    }
    state.components.texture = static_cast<std::uint8_t>(state.components.texture + state.components.inSet[u]);
  }
  state.components.fog = (interpolation & 7) == 1;
  state.hasFogFactor = format.hasColour(1);
  if (state.components.fog && state.hasFogFactor) {
    // The front colour carries the factor for both faces.
    const auto factor = static_cast<std::uint8_t>(format.colourPlace(1) + 3);
    state.sources[next] = {kind(1, true), {factor, factor}};
  }
  state.fogScale = registers.readFloat(regFogScale);
  state.fogBias = registers.readFloat(regFogBias);

  const std::uint32_t cull = registers.read(regCull), modes = registers.read(regPolygonMode);
  const std::uint32_t offsets = registers.read(regOffsetOn);
  for (const unsigned face : {front, back}) {
    state.culled[face] = cull >> face & 1;
    state.offsets[face] = offsets >> face & 1;
    state.offsetFactor[face] = registers.readFloat(regOffsets + 8 * face);
    state.offsetUnits[face] = registers.readFloat(regOffsets + 8 * face + 4) / 4;
    state.modes[face] =
        (modes & 3) == 1 ? static_cast<SetupState::Mode>(std::min(modes >> (4 + 3 * face) & 7, 2u)) : SetupState::fill;
  }
  state.positiveIsFront = cull >> 2 & 1;
  state.depthScale = registers.readFloat(regDepthScale);
  state.depthBias = registers.readFloat(regDepthBias);

  const std::uint32_t size = registers.read(regPointSize), limits = registers.read(regPointLimits);
  state.sizeFromVertex = format.hasPointSize();
  state.halfHeight = static_cast<std::int32_t>(size & 0xFFFF);
  state.halfWidth = static_cast<std::int32_t>(size >> 16);
  state.smallestHalf = static_cast<std::int32_t>(limits & 0xFFFF);
  state.largestHalf = static_cast<std::int32_t>(limits >> 16);
  state.pointS = {registers.readFloat(regPointS), registers.readFloat(regPointSEnd)};
  state.pointT = {registers.readFloat(regPointT), registers.readFloat(regPointTEnd)};

  const std::uint32_t view = registers.read(regViewportControl);
  state.dividesByW = !(view >> 8 & 1);
  for (unsigned i = 0; i < 2; ++i) state.viewport[i] = view >> 2 * i & 1 ? registers.readFloat(regViewport + 8 * i) : 1;
  const std::uint32_t line = registers.read(regLine), step = registers.read(regLineStep);
  state.lineHalfWidth = static_cast<std::int32_t>(line & 0xFFFF);
  state.perpendicularEnds = (line >> 16 & 3) == 3;
  state.lineS = {registers.readFloat(regLineS), registers.readFloat(regLineSEnd)};
  state.lineT = registers.readFloat(regLineT);
  state.lineStep = std::bit_cast<float>(step & ~3u);
  state.stippleContinues = (step & 3) == 2;
  return state;
}

}  // namespace chip
