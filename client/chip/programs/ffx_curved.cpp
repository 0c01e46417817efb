#include "client/chip/programs/ffx_curved.h"

#include <algorithm>

#include "client/chip/programs/ffx_load.h"
#include "client/context/chip/hook_routines.h"
#include "client/context/chip/packets.h"
#include "client/shaders/vertex/engine_registers.h"
#include "client/shaders/vertex/ffx.h"
#include "client/shaders/vertex/ffx_cache.h"

namespace {

constexpr std::uint32_t engineInputs = 16, engineConstants = 256, maxPatchStreams = 5;
constexpr std::uint32_t prologueTemporaries = 11;

enum Corner : std::uint32_t { FIRST, SECOND, THIRD };
constexpr std::uint32_t xyz0 = pvsSelects(PVS_X, PVS_Y, PVS_Z, PVS_0), xyz1 = pvsSelects(PVS_X, PVS_Y, PVS_Z, PVS_1);
constexpr std::uint32_t nothing = pvsSource(15, 0, pvsZeros);

constexpr std::uint32_t temporary(std::uint32_t index, std::uint32_t selects = xyz0) {
  return pvsSource(PVS_SRC_TEMP, index, selects);
}
constexpr std::uint32_t scratch(std::uint32_t selects = xyz0) { return pvsSource(PVS_SRC_ALT_TEMP, 0, selects); }
constexpr std::uint32_t negated(std::uint32_t source) { return source | 15u << 25; }

// Temporaries: the patch's edges are in t4 to t6, their projections onto the corners' normals in t7 and t8, the result
// in t10.
class PrologueWriter {
 public:
  PrologueWriter(const HosShaderControl& record, bool cubic, bool quadratic)
      : record_(record), out_(record.code), cubic_(cubic), quadratic_(quadratic) {}

  void write() {
    const std::uint32_t sample = pvsSource(PVS_SRC_INPUT, 3 * record_.streamCount);
    emit(PVS_FLT2FIX_DX_RND, {PVS_DST_ADDRESS, 0, 1}, sample);
    if (cubic_ || quadratic_) writeEdges();
    for (std::uint32_t stream = 0; stream < record_.streamCount; ++stream) {
      if (cubic_ && stream == record_.positionStream)
        writePosition();
      else if (quadratic_ && stream == record_.normalStream)
        writeNormal();
      else
        writeLinear(stream);
      if (stream == record_.normalStream) normalize();
    }
  }
  std::uint32_t length() const { return static_cast<std::uint32_t>(out_ - record_.code); }

 private:
  struct To {
    std::uint32_t type, index, mask;
  };
  static To t(std::uint32_t index, std::uint32_t mask = 7) { return {PVS_DST_TEMP, index, mask}; }
  static To alt() { return {PVS_DST_ALT_TEMP, 0, 7}; }
  static To input(std::uint32_t stream) { return {PVS_DST_INPUT, stream, 15}; }

  void emit(PvsOperation operation, To to, std::uint32_t a, std::uint32_t b = nothing, std::uint32_t c = nothing) {
    *out_++ = {{pvsDestination(operation, to.type, to.index, to.mask), a, b, c}};
  }

  std::uint32_t attribute(std::uint32_t stream, Corner corner, std::uint32_t selects = xyz0) const {
    return pvsSource(PVS_SRC_INPUT, stream + corner * record_.streamCount, selects);
  }
  std::uint32_t point(Corner corner) const { return attribute(record_.positionStream, corner); }
  std::uint32_t normal(Corner corner) const { return attribute(record_.normalStream, corner); }
  std::uint32_t weights(std::uint32_t group, std::uint32_t selects) const {
    return pvsSource(PVS_SRC_CONSTANT, record_.constantBase + group, selects) | pvsAddressRelative;
  }
  // With cubic positions the corners' weights are the last component of each group.
  std::uint32_t weight(Corner corner) const {
    return cubic_ ? weights(corner, pvsReplicate(PVS_W)) : weights(0, pvsReplicate(corner));
  }

  void writeEdges() {
    const std::pair<Corner, Corner> edges[] = {{SECOND, FIRST}, {THIRD, SECOND}, {FIRST, THIRD}};
    for (std::uint32_t i = 0; i < 3; ++i) {
      emit(PVS_ADD, t(4 + i), point(edges[i].first), nothing);
      emit(PVS_ADD, t(4 + i), temporary(4 + i), negated(point(edges[i].second)));
    }
    const std::uint32_t before[] = {6, 4, 5}, after[] = {4, 5, 6};
    for (std::uint32_t i = 0; i < 3; ++i)
      emit(PVS_DOT_PRODUCT, t(7, 1u << i), normal(static_cast<Corner>(i)), temporary(before[i]));
    for (std::uint32_t i = 0; i < 3; ++i)
      emit(PVS_DOT_PRODUCT, t(8, 1u << i), normal(static_cast<Corner>(i)), temporary(after[i]));
  }

  void writePosition() {
    emit(PVS_MULTIPLY, alt(), weights(0, xyz0), temporary(7));
    emit(PVS_MULTIPLY_ADD, alt(), weights(1, xyz0), temporary(8), scratch());
    emit(PVS_MULTIPLY, t(10, 15), point(FIRST), weight(FIRST));
    emit(PVS_MULTIPLY_ADD, t(10), point(SECOND), weight(SECOND), temporary(10));
    emit(PVS_MULTIPLY_ADD, t(10), point(THIRD), weight(THIRD), temporary(10));
    emit(PVS_MULTIPLY_ADD, t(10), normal(FIRST), scratch(pvsReplicate(PVS_X)), temporary(10));
    emit(PVS_MULTIPLY_ADD, t(10), normal(SECOND), scratch(pvsReplicate(PVS_Y)), temporary(10));
    emit(PVS_MULTIPLY_ADD, input(record_.positionStream), normal(THIRD), scratch(pvsReplicate(PVS_Z)),
         temporary(10, xyz1));
  }

  void writeNormal() {
    for (std::uint32_t i = 0; i < 3; ++i) emit(PVS_DOT_PRODUCT, t(9, 1u << i), temporary(4 + i), temporary(4 + i));
    for (std::uint32_t i = 0; i < 3; ++i) emit(PVS_RECIP_DX, t(9, 1u << i), temporary(9, pvsReplicate(i)));
    emit(PVS_ADD, alt(), temporary(7, pvsSelects(PVS_Y, PVS_Z, PVS_X, PVS_0)), temporary(8));
    emit(PVS_MULTIPLY, alt(), scratch(), temporary(9));
    emit(PVS_MULTIPLY, alt(), scratch(), weights(cubic_ ? 2 : 1, xyz0));
    emit(PVS_MULTIPLY, t(10, 15), normal(FIRST), weight(FIRST));
    emit(PVS_MULTIPLY_ADD, t(10), normal(SECOND), weight(SECOND), temporary(10));
    emit(PVS_MULTIPLY_ADD, t(10), normal(THIRD), weight(THIRD), temporary(10));
    for (std::uint32_t i = 0; i < 3; ++i)
      emit(PVS_MULTIPLY_ADD, t(10, i == 2 ? 15 : 7), temporary(4 + i), scratch(pvsReplicate(i)), temporary(10));
  }

  void writeLinear(std::uint32_t stream) {
    const std::uint32_t sum = temporary(10, pvsXyzw);
    emit(PVS_MULTIPLY, t(10, 15), attribute(stream, FIRST, pvsXyzw), weight(FIRST));
    emit(PVS_MULTIPLY_ADD, t(10, 15), attribute(stream, SECOND, pvsXyzw), weight(SECOND), sum);
    emit(PVS_MULTIPLY_ADD, stream == record_.normalStream ? t(10, 15) : input(stream),
         attribute(stream, THIRD, pvsXyzw), weight(THIRD), sum);
  }

  void normalize() {
    const std::uint32_t length = temporary(10, pvsReplicate(PVS_W));
    emit(PVS_DOT_PRODUCT, t(10, 8), temporary(10), temporary(10));
    emit(PVS_RECIP_SQRT_FF, t(10, 8), length);
    emit(PVS_MULTIPLY_ADD, input(record_.normalStream), temporary(10), length);
  }

  const HosShaderControl& record_;
  PvsInstruction* out_;
  bool cubic_, quadratic_;
};

// Writes the instructions that compute a vertex's attributes from corners and sample; `record.code` has room for them.
std::uint32_t ffxWriteHosPrologueCode(const ContextRecord* ctx, const HosShaderControl& record) {
  const HosControl& surface = ctx->vertex.curved;
  PrologueWriter prologue(record, surface.posModeIndex != 0, surface.normalModeIndex != 0);
  prologue.write();
  return prologue.length();
}

std::uint32_t keyOf(const HosControl& surface) {
  return static_cast<std::uint32_t>(surface.level | surface.posModeIndex << 3 | (surface.normalModeIndex >> 1) << 4);
}

const float* sampleTable(ContextRecord* ctx, HosShaderControl& record, const HosControl& surface) {
  float*& table = record.sampleTables[3 * surface.level + surface.stride() - 1];
  if (!table) {
    table = static_cast<float*>(ctx->imports.calloc(static_cast<std::size_t>(surface.vertexCount), sizeof(float)));
    for (int i = 0; table && i < surface.vertexCount; ++i) table[i] = static_cast<float>(i * surface.stride());
  }
  return table;
}

// Updates the program's prologue for the current tessellation. False: this program cannot have a prologue.
bool prepare(ContextRecord* ctx, FfxCacheEntry& entry) {
  FfxProgram& program = *entry.program;
  const StreamControlList& streams = ctx->chipContext.streams;
  const std::uint32_t key = keyOf(ctx->vertex.curved);
  if (program.curvedValid && program.curved->key == key && program.curved->streamCount == streams.arrayCount)
    return true;
  program.curvedValid = false;
  const std::int32_t normal = streams.arrayStreamOf[STREAM_NORMAL];
  if (!program.curved) program.curved = __TavikTCLInitHosShaderControl(ctx);
  if (!program.curved || normal < 0) return false;
  HosShaderControl& record = *program.curved;
  record.program = program.instructions;
  record.programCount = program.instructionCount;
  record.programConstants = entry.constantCount;
  record.programTemporaries = entry.temporaries;
  record.positionInstruction = entry.positionInstruction;
  record.lastInputInstruction = entry.lastInputInstruction;
  record.positionStream = 0;
  record.normalStream = static_cast<std::uint32_t>(normal);
  record.streamCount = streams.arrayCount;
  __TavikTCLCreateHosPrePendProgram(ctx, &record, 0);
  if (!record.valid) return false;
  record.key = key;
  ctx->vertexPrograms.ffx.cache.current = nullptr;  // the engine holds another program
  return program.curvedValid = true;
}

void installLoaders(ContextRecord* ctx, bool curved) {
  FfxBackendProcs& ffx = ctx->chip.ffx;
  if (ctx->options.preTransformStubs) {
    ffx.loadProgram = __TavikLoadProgram_StubPreTCL;
    ffx.loadConstants = __TavikLoadConstants_StubPreTCL;
  } else {
    ffx.loadProgram = curved ? __TavikLoadProgramWithPrePendHosShader : __TavikLoadProgram;
    ffx.loadConstants = curved ? __TavikLoadConstantsWithPrePendHosConstants : __TavikLoadConstants;
  }
}

}  // namespace

void ffxUsePlainLoaders(ContextRecord* ctx) {
  FfxState& state = ctx->vertexPrograms.ffx;
  if (!state.curvedLoaders) return;
  state.curvedLoaders = false;
  state.cache.current = nullptr;
  state.curved = nullptr;
  installLoaders(ctx, false);
}

void ffxChooseLoaders(ContextRecord* ctx, FfxCacheEntry* entry) {
  const TransformPath& path = ctx->chipContext.path;
  const bool wanted = path.pnTessellation && path.vertexFeed == FEED_PATCHES && ctx->vertex.curved.currentGrid;
  if (!wanted || !prepare(ctx, *entry)) return ffxUsePlainLoaders(ctx);
  FfxState& state = ctx->vertexPrograms.ffx;
  if (!state.curvedLoaders) {
    state.curvedLoaders = true;
    state.cache.current = nullptr;
    installLoaders(ctx, true);
  }
  state.curved = entry->program->curved;
}

extern "C" {

HosShaderControl* __TavikTCLInitHosShaderControl(ContextRecord* ctx) {
  auto* record = static_cast<HosShaderControl*>(ctx->imports.malloc(sizeof(HosShaderControl)));
  if (record) *record = {.stride = 3, .release = ctx->imports.free};
  return record;
}

void __TavikTCLFreeHosShaderControl(HosShaderControl* record) {
  if (!record) return;
  const auto release = record->release;
  for (float* table : record->sampleTables) release(table);
  release(record->code);
  release(record);
}

void __TavikTCLCreateHosPrePendProgram(ContextRecord* ctx, HosShaderControl* record, int) {
  if (!record || !record->programCount) return;
  const HosControl& surface = ctx->vertex.curved;
  const bool cubic = surface.posModeIndex, quadratic = surface.normalModeIndex;
  const std::uint32_t streams = record->streamCount;
  record->valid = false;
  record->stride = static_cast<std::uint32_t>(surface.stride());
  record->prologueLength = 1 + 3 * streams + 3 + (cubic || quadratic ? 12 : 0) + (cubic ? 5 : 0) + (quadratic ? 12 : 0);
  record->prologueConstants = static_cast<std::uint32_t>(surface.vertexCount) * record->stride;
  record->samples = sampleTable(ctx, *record, surface);
  if (streams > maxPatchStreams || 3 * streams + 1 > engineInputs || !record->samples ||
      record->prologueLength + record->programCount > ffxInstructionLimit ||
      record->prologueConstants + record->programConstants > engineConstants)
    return;

  record->combinedCount = record->prologueLength + record->programCount;
  ctx->imports.free(record->code);
  record->code = static_cast<PvsInstruction*>(ctx->imports.calloc(record->combinedCount, sizeof(PvsInstruction)));
  if (!record->code) return;
  record->constantBase = record->programConstants;
  record->inputCount = 3 * streams + 1;
  record->combinedConstants = record->programConstants + record->prologueConstants;
  record->combinedTemporaries = std::max(record->programTemporaries, prologueTemporaries);
  [[maybe_unused]] const std::uint32_t written = ffxWriteHosPrologueCode(ctx, *record);
  assert(written == record->prologueLength);
  std::copy_n(record->program, record->programCount, record->code + record->prologueLength);
  record->valid = true;
}

void __TavikLoadProgramWithPrePendHosShader(ContextRecord* ctx, FfxCacheEntry* entry) {
  const HosShaderControl& record = *entry->program->curved;
  RegisterShadow& shadow = ctx->chipContext.shadow;
  // The program uses the whole memory.
  ProgramMemory& memory = ctx->chipContext.programMemory;
  memory.mode = ALL_MEMORY;
  memory.shadersLost = memory.nullProgramLost = true;
  ctx->vertexPrograms.ffx.programStart = ctx->vertexPrograms.ffx.constantStart = 0;
  const std::uint32_t words = 4 * record.combinedCount, first = record.prologueLength;
  shadow.change(REG_CODE_CONTROL_0, CODE_CONTROL_0_BITS,
                codeControl0(0, first + record.positionInstruction, record.combinedCount - 1));
  shadow.change(REG_CODE_CONTROL_1, INSTRUCTION_INDEX, first + record.lastInputInstruction);
  shadow.change(REG_CONSTANT_CONTROL, FIRST_CONSTANT | CONSTANT_COUNT, constantCount(record.combinedConstants));
  if (PacketWriter out(ctx, words + 5); out) {
    out.reg(REG_VAP_WAIT, 0).reg(REG_ENGINE_INDEX, 0).word(portHeader(REG_ENGINE_DATA, words));
    out.at(std::copy_n(&record.code[0].word[0], words, out.position()));
  }
  ffxWriteControl(ctx);
  __TavikTCLConfigureVAP_CNTL(ctx, record.inputCount, entry->outputWord, record.combinedTemporaries);
}

void __TavikLoadConstantsWithPrePendHosConstants(ContextRecord* ctx, FfxCacheEntry* entry) {
  __TavikLoadConstants(ctx, entry);
  const HosShaderControl& record = *entry->program->curved;
  ffxWriteConstants(ctx, record.constantBase, ctx->vertex.curved.currentGrid, record.prologueConstants);
}

void __TavikTCLUpdatePointNormalTriangleState(ContextRecord* ctx) {
  if (!ctx->chipContext.path.pnTessellation) return;
  __glZOXTCLHosCalcTessLevelAndInterpModeParams(ctx);
  ctx->dirty.dirtyPNTriangleParts = 0;
}
}
