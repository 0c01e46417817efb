// Helpers with which the steps of ffx.h emit instructions.
#pragma once

#include <algorithm>

#include "client/context/shaders/ffx_state.h"
#include "client/shaders/vertex/ffx.h"

// ---- Sources: swizzles on top of the operand's own ------------------------------------------------------------------

constexpr FfxSource ffxLanes(const FfxSource& from, int x, int y, int z, int w) {
  FfxSource result = {from.file, from.index, {}, {}};
  const int picks[] = {x, y, z, w};
  for (int i = 0; i < 4; ++i) {
    const int pick = picks[i];
    result.select[i] = pick < 4 ? from.select[pick] : pick;
    result.negate[i] = pick < 4 && from.negate[pick];
  }
  return result;
}
enum { FFX_0 = 4, FFX_1 = 5 };  // constants, besides components 0 to 3
constexpr FfxSource ffxEach(const FfxSource& from, int lane) { return ffxLanes(from, lane, lane, lane, lane); }
constexpr FfxSource ffxXyz0(const FfxSource& from) { return ffxLanes(from, 0, 1, 2, FFX_0); }
constexpr FfxSource ffxXyz1(const FfxSource& from) { return ffxLanes(from, 0, 1, 2, FFX_1); }
constexpr FfxSource ffxNegated(FfxSource from) {
  for (bool& negate : from.negate) negate = !negate;
  return from;
}

enum FfxMask : unsigned { FFX_X = 1, FFX_Y = 2, FFX_Z = 4, FFX_W = 8, FFX_XYZ = 7, FFX_XYZW = 15 };
constexpr unsigned ffxLane(int lane) { return 1u << lane; }

const FfxBackendProcs& ffxEncoders(const ContextRecord* ctx);

class FfxWriter {
 public:
  explicit FfxWriter(FfxProgram* program)
      : program(program), state(program->state), procs_(ffxEncoders(program->context)) {}

  FfxProgram* const program;
  const FfxVertexState& state;

  bool hardware() const { return program->kind == FFX_HARDWARE; }

  bool hasInput(int input) const { return program->inputs[input] >= 0; }
  bool hasOutput(int output) const { return program->outputs[output] >= 0; }
  bool hasConstant(int item) const { return program->constants[item] >= 0; }
  bool has(FfxShared shared) const { return program->shared[shared].index >= 0; }

  FfxSource input(int input) const { return source(file(PVS_SRC_INPUT, IL_REG_INPUT), program->inputs[input]); }
  FfxSource constant(int item, int row = 0) const {
    return source(file(PVS_SRC_CONSTANT, IL_REG_CONST), program->constants[item] + row);
  }
  FfxSource read(const FfxTempDescriptor& temp) const {
    FfxSource result = source(temporaries(), temp.index);
    std::copy_n(temp.select, 4, result.select);
    return result;
  }
  FfxSource read(FfxShared shared) const { return read(program->shared[shared]); }

  FfxDestination to(const FfxTempDescriptor& temp) const {
    return {temporaries(), temp.index, {temp.write[0], temp.write[1], temp.write[2], temp.write[3]}};
  }
  FfxDestination to(const FfxTempDescriptor& temp, unsigned mask) const {
    return masked({temporaries(), temp.index, {}}, mask);
  }
  FfxDestination to(FfxShared shared) const { return to(program->shared[shared]); }
  FfxDestination output(int output, unsigned mask = FFX_XYZW) const {
    return masked({hardware() ? hardwareFile(output) : languageFile(output), program->outputs[output], {}}, mask);
  }
  FfxDestination address() const { return masked({file(PVS_DST_ADDRESS, IL_REG_ADDRESS), 0, {}}, FFX_XYZW); }

  FfxResult allocate(FfxShared shared, FfxTempKind kind) const {
    return static_cast<FfxResult>(program->allocateTemp(program, kind, &program->shared[shared]));
  }

#define OP(name)                                                                                                    \
  void name(const FfxDestination& to, const FfxSource& a, const FfxSource& b = {}, const FfxSource& c = {}) const { \
    procs_.name(program, to, a, b, c);                                                                              \
  }
  FFX_OPCODES(OP)
#undef OP

 private:
  static FfxSource source(std::int32_t file, std::int32_t index) { return {file, index, {0, 1, 2, 3}, {}}; }
  std::int32_t file(std::int32_t ofEngine, std::int32_t ofLanguage) const { return hardware() ? ofEngine : ofLanguage; }
  std::int32_t temporaries() const { return file(PVS_SRC_TEMP, IL_REG_TEMP); }
  // The fog output shares a colour's register. This type writes the x result to every component of the mask, here w.
  static std::int32_t hardwareFile(int output) { return PVS_DST_OUTPUT + (output == FFX_OUT_FOG); }
  static std::int32_t languageFile(int output) {
    constexpr std::int32_t files[] = {IL_REG_POSITION, IL_REG_POINT_SIZE, IL_REG_FOG,      IL_REG_COLOR,
                                      IL_REG_COLOR,    IL_REG_SECONDARY,  IL_REG_SECONDARY};
    return output < FFX_OUT_TEXTURE ? files[output] : std::int32_t{IL_REG_TEXCOORD};
  }
  static FfxDestination masked(FfxDestination to, unsigned mask) {
    for (unsigned i = 0; i < 4; ++i) to.write[i] = mask >> i & 1;
    return to;
  }

  const FfxBackendProcs& procs_;
};

// A temporary, allocated while this object lives. Check `ok` before using it. If it is not `needed`, it takes no
// register.
class FfxScratch {
 public:
  FfxScratch(const FfxWriter& writer, FfxTempKind kind, bool needed = true)
      : program_(writer.program), writer_(writer), needed_(needed) {
    if (needed) program_->allocateTemp(program_, kind, &temp);
  }
  ~FfxScratch() {
    if (temp.index >= 0) program_->freeTemp(program_, &temp);
  }
  FfxScratch(const FfxScratch&) = delete;
  FfxScratch& operator=(const FfxScratch&) = delete;

  bool ok() const { return temp.index >= 0 || !needed_; }
  operator FfxSource() const { return writer_.read(temp); }
  operator FfxDestination() const { return writer_.to(temp); }
  FfxDestination lanes(unsigned mask) const { return writer_.to(temp, mask); }

  FfxTempDescriptor temp = {FFX_TEMP_WHOLE, -1, {}, {}};

 private:
  FfxProgram* program_;
  const FfxWriter& writer_;
  bool needed_;
};

inline bool ffxOk(std::initializer_list<const FfxScratch*> scratches) {
  return std::ranges::all_of(scratches, &FfxScratch::ok);
}

// FFX_STEP begins each step; FFX_TRY returns the error of a nested one.
#define FFX_STEP(program)                \
  if (!(program)) return FFX_NO_PROGRAM; \
  const FfxWriter w(program)
#define FFX_TRY(step) \
  if (const int result = (step); result != FFX_OK) return result

// ---- Shared results, each computed at most once ---------------------------------------------------------------------

inline int ffxEyePosition(const FfxWriter& w) { return FFX_TransformVertexModelToEye(w.program); }
int ffxSquaredDistance(const FfxWriter& w);
int ffxReflection(const FfxWriter& w);
// The normal that lighting and texture generation use.
int ffxNormal(const FfxWriter& w, FfxSource& normal);

// Emits the fog factor for the current mode.
int ffxFog(FfxProgram* program);
// Distance for the fog, in all lanes: the fog coordinate of the vertex, or its depth. FFX_MISSING: no register for it.
int ffxFogDistance(const FfxWriter& w, FfxSource& distance);
