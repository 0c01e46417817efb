// Loading the text of a fragment program, and what the rest of the context must know of the bound one.
#include <algorithm>
#include <bit>
#include <utility>

#include "client/core/context.h"
#include "client/entry/context_updates.h"
#include "client/shaders/arb/program_table.h"
#include "client/shaders/fragment/arb_program.h"
#include "client/state/fragment_key.h"

namespace {

constexpr std::string_view tokenHeader = "!!ILfs1.0\n";

// False after the report is written.
bool readText(ContextRecord* ctx, std::string_view text, ParsedFragmentProgram& parsed) {
  if (text.starts_with(tokenHeader)) {
    const std::string_view words = text.substr(tokenHeader.size());
    parsed.tokens.resize(words.size() / 4);
    std::copy_n(words.data(), parsed.tokens.size() * 4, reinterpret_cast<char*>(parsed.tokens.data()));
    parsed.valid = scanTokenProgram(ctx, parsed);
    if (!parsed.valid) ctx->arbPrograms.errorPosition = static_cast<std::int32_t>(text.size());
    return parsed.valid;
  }
  const ProgramTextReport report = __glParseFragmentProgram(text, ctx->fragmentPrograms.limits, ctx->limits, parsed);
  char message[programReportSize];
  report.format(message, sizeof message);
  ctx->arbPrograms.errorPosition = report.position;
  setProgramErrorString(ctx, message);
  return parsed.valid;
}

struct TargetRow {
  std::uint32_t enable;
  int index;
};
constexpr TargetRow targets[] = {{0, 0},
                                 {TEXTURE_ENABLE_1D, TEXTURE_1D},
                                 {TEXTURE_ENABLE_2D, TEXTURE_2D},
                                 {TEXTURE_ENABLE_3D, TEXTURE_3D},
                                 {TEXTURE_ENABLE_CUBE, TEXTURE_CUBE_MAP},
                                 {TEXTURE_ENABLE_RECTANGLE, TEXTURE_RECTANGLE},
                                 {TEXTURE_ENABLE_1D, TEXTURE_1D},
                                 {TEXTURE_ENABLE_2D, TEXTURE_2D},
                                 {TEXTURE_ENABLE_RECTANGLE, TEXTURE_RECTANGLE}};

// glPushAttrib saves only what may have been changed of a unit's textures.
void recordTarget(ContextRecord* ctx, int unit, int target) {
  std::uint16_t& record = ctx->misc.enables.texturePushRecord[unit];
  if (record >> target & 1) return;
  __glZOXUpdatePushAttribForTextureBit(ctx, unit, target);
  record = static_cast<std::uint16_t>(record | 1 << target);
}

}  // namespace

extern "C" {

// A text that is refused leaves everything as it was but for the error position and string.
void __glFragmentProgramString(ContextRecord* ctx, GLenum format, std::string_view text) {
  ArbProgramState& programs = ctx->arbPrograms;
  ProgramEntry& entry = *programs.currentFragment;
  FragmentProgramObject& object = *entry.fragment;
  ParsedFragmentProgram parsed;
  if (!readText(ctx, text, parsed)) return __glSetError(GL_INVALID_OPERATION);
  std::string copy(text);
  if (object.compiled.size() <= programs.contextSlot) object.compiled.resize(programs.contextSlot + 1);

  std::swap(object.parsed, parsed);
  const NativeProgramCounts nativeBefore = object.native;
  ProgramPrivateData* before = std::exchange(object.compiled[programs.contextSlot], nullptr);
  if (ctx->chip.fragment.compileProgram && !ctx->chip.fragment.compileProgram(ctx, 1)) {
    std::swap(object.parsed, parsed);
    object.native = nativeBefore;
    object.compiled[programs.contextSlot] = before;
    programs.errorPosition = static_cast<std::int32_t>(text.size());
    return __glSetError(GL_INVALID_OPERATION);
  }
  // Everybody else's was made from the old text.
  ProgramPrivateData* made = std::exchange(object.compiled[programs.contextSlot], before);
  retireCompiled(ctx, object);
  object.compiled[programs.contextSlot] = made;
  freeRetired(ctx);

  entry.format = format;
  entry.length = static_cast<std::int32_t>(text.size());
  entry.text = std::move(copy);
  __glSetupFragmentProgramDerivedState(ctx);
  programs.programChanged = true;
  if (ctx->misc.sharing) __glZOXUpdateContexts(ctx, UPDATE_FRAGMENT_PROGRAM, reinterpret_cast<std::uintptr_t>(&entry));
}

void __glSetupFragmentProgramDerivedState(ContextRecord* ctx) {
  static const ParsedFragmentProgram nothing;
  const ParsedFragmentProgram& bound = ctx->arbPrograms.currentFragment->fragment->parsed;
  if (!ctx->glsl.fragmentShader)
    deriveFragmentState(ctx, bound.valid ? bound : nothing, ctx->attribs.enables.flags[ENABLE_FRAGMENT_PROGRAM]);
}

}  // extern "C"

void deriveFragmentState(ContextRecord* ctx, const ParsedFragmentProgram& program, bool on) {
  ArbProgramState& programs = ctx->arbPrograms;
  EnableFlags& flags = ctx->attribs.enables.flags;
  const auto change = [&](EnableFlag flag, bool value) {
    const bool changed = flags[flag] != value;
    flags.set(flag, value);
    return changed;
  };

  programs.fragmentTexCoords = program.texCoordMask;
  programs.fragmentUnits = program.unitMask;
  programs.fragmentNeedsFog = program.needsFogCoord;

  if (change(ENABLE_FRAGMENT_PROGRAM_WRITES_DEPTH, on && program.writesDepth)) {
    markGroup(ctx, DIRTY_REVERSE_HIZ);
    markGroup(ctx, DIRTY_DEPTH);
  }
  const bool readsSecondary = on && program.readsSecondaryColor;
  if (change(ENABLE_FRAGMENT_PROGRAM_READS_SECONDARY, readsSecondary)) markGroup(ctx, DIRTY_VERTEX_PROGRAM);
  if (change(ENABLE_FRAGMENT_READS_SECONDARY, on ? readsSecondary : flags[ENABLE_FRAGMENT_SHADER_READS_SECONDARY]))
    markGroup(ctx, DIRTY_LIGHTING);
  if (change(ENABLE_FRAGMENT_PROGRAM_KILLS, on && program.usesKill)) markProcs(ctx);

  // The two have no varying of their own on the chip and travel in texture sets that the program leaves free.
  const bool fog = on && program.needsFogCoord, position = on && program.readsPosition;
  const VaryingSets sets =
      assignVaryingSets({.named = static_cast<std::uint8_t>(program.texCoordMask), .fog = fog, .position = position});
  VertexProgramState& vertex = ctx->vertexPrograms;
  const bool fogChanged = change(ENABLE_FOG_THROUGH_TEX_COORD, fog);
  const bool positionChanged = change(ENABLE_POSITION_THROUGH_TEX_COORD, position);
  if (fogChanged || positionChanged || vertex.fogSet != sets.fog || vertex.positionSet != sets.position)
    markGroup(ctx, DIRTY_VERTEX_PROGRAM);
  vertex.fogSet = sets.fog;
  vertex.positionSet = sets.position;
  setFfxBit(vertex.ffxKey.flags[2], FFX_FRAGMENT_READS_FOG, fog);
  setFfxBit(vertex.ffxKey.flags[2], FFX_FRAGMENT_READS_POSITION, position);

  if (updateFogInEffect(ctx)) {
    markGroup(ctx, DIRTY_FOG);
    if (flags[ENABLE_FRAGMENT_READS_SECONDARY] || flags[ENABLE_LIGHTING] || flags[ENABLE_COLOR_SUM] ||
        flags[ENABLE_COMBINER_READS_SECONDARY])
      markGroup(ctx, DIRTY_LIGHTING);
  }

  for (int unit = 0; unit < ctx->limits.textureImageUnits; unit++) {
    const TargetRow& target = targets[program.unitTarget[unit]];
    if (target.enable) recordTarget(ctx, unit, target.index);
    std::uint32_t& enables = ctx->attribs.enables.effectiveTextureEnables[unit];
    if (on) enables = (enables & ~TEXTURE_ENABLE_TARGETS) | target.enable;
  }
  if (on) {
    std::uint32_t inUse = program.texCoordMask | program.unitMask;
    for (const std::int8_t set : {sets.fog, sets.position})
      if (set >= 0) inUse |= 1u << set;
    ctx->misc.enables.textureUnitsInUse =
        std::max(ctx->misc.enables.textureUnitsInUse, static_cast<int>(std::bit_width(inUse)));
    markGroup(ctx, DIRTY_FRAGMENT_PROGRAM);
    ctx->dirty.dirtyFragmentProgramParts |= FRAGMENT_PROGRAM_ALL;
    markGroup(ctx, DIRTY_TEXTURE);
    ctx->dirty.dirtyTextureUnits |= (1u << ctx->limits.textureImageUnits) - 1;
    markChanged(ctx);  // other textures need other procedures
  } else {
    markGroup(ctx, DIRTY_DRAW_BUFFER);
  }
  markGroup(ctx, DIRTY_COLOR);
}
