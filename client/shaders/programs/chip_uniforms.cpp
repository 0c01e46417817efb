#include "client/shaders/programs/chip_uniforms.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "client/core/self_check.h"
#include "client/shaders/fragment/compile/constants.h"
#include "client/shaders/vertex/compiled_program.h"

// Copies the uniforms that the application has set, in any context. False: unchanged.
static bool __TavikGLSLUpdateUserDefinedUniforms(const UniformStore& store, StageValues& values) {
  if (std::exchange(values.revision, store.revision) == store.revision) return false;
  values.registers = store.registers;
  return true;
}

void takeValues(ContextRecord* ctx, const GLSLProgramObject& program, GLSLChipProgramData& data, int language) {
  if (data.generation != program.generation) return;
  const std::vector<BuiltInUniform>& builtIns = program.link.stage[static_cast<std::size_t>(language)].builtIns;
  StageValues& values = data.values[language];
  const std::uint32_t revision = ctx->glsl.stateRevision;
  const bool read =
      std::exchange(values.stateRevision, revision) != revision || values.builtIns.size() != builtIns.size();
  bool changed = (read || selfChecks) && readBuiltIns(ctx, builtIns, values.builtIns);
  if (changed && !read) failSelfCheck("state that uniforms read has changed, and none of its groups is marked");
  changed |= __TavikGLSLUpdateUserDefinedUniforms(program.store[language], values);
  if (!changed) return;
  storeBuiltIns(builtIns, values.builtIns, values.registers);
  values.waiting = true;
}

void __TavikGLSLVSLoadParameters(GLSLChipProgramData& data) {
  const std::vector<UniformRegister>& registers = data.values[SH_VERTEX].registers;
  const CompiledVertexProgram& compiled = *data.vertex.compiledProgram;
  for (std::size_t i = 0; i < std::min<std::size_t>(registers.size(), vsConstants); ++i)
    if (!compiled.constants[i].defined) std::ranges::copy(registers[i], data.vertex.constants[i]);
  data.values[SH_VERTEX].waiting = false;
}

void loadFragmentConstants(ContextRecord* ctx, GLSLChipProgramData& data) {
  const std::vector<UniformRegister>& registers = data.values[SH_FRAGMENT].registers;
  for (std::size_t i = 0; i < registers.size(); ++i) {
    const auto value = [&](std::size_t c) { return std::bit_cast<float>(registers[i][c]); };
    if (data.fragment && data.fragment->scan.definesConstant(static_cast<unsigned>(i))) continue;
    __TavikILFSLoadExternalConstantFloat(ctx, data.fragment ? &data.fragment->scan : nullptr,
                                         data.fragment ? &data.fragment->work : nullptr, data.fragment ? 1 : 0,
                                         static_cast<unsigned>(i), value(0), value(1), value(2), value(3));
  }
  data.values[SH_FRAGMENT].waiting = false;
}
