// Compiles vertex programs in IL for the chip.
#include <algorithm>
#include <cstdio>

#include "client/context/chip/program_routines.h"
#include "client/context/context.h"
#include "client/shaders/vertex/compiled_program.h"
#include "client/shaders/vertex/engine_registers.h"
#include "client/shaders/vertex/il_program.h"

extern "C" {
// Set in a debugger: file for a log of the instruction indices in each program's control words.
std::FILE* outDump;
}

namespace {

// Index of the last instruction for which `matches` holds; 0: none.
template <class Matches>
std::uint32_t lastMatch(const CompiledVertexProgram& program, Matches matches) {
  for (std::uint32_t i = program.instructionCount; i-- > 0;)
    if (matches(program.instructions[i])) return i;
  return 0;
}

void describe(std::uint32_t position, std::uint32_t input) {
  if (!outDump) return;
  std::fprintf(outDump, "\nxyzValidInstruction:  %d\n", static_cast<int>(position));
  std::fprintf(outDump, "lastIVMInstruction:  %d\n", static_cast<int>(input));
  std::fflush(outDump);
}

}  // namespace

void vsFillControlWords(CompiledVertexProgram& program) {
  const std::uint32_t position = lastMatch(program, pvsWritesPosition), input = lastMatch(program, pvsReadsInput);
  program.codeControl0 = codeControl0(0, position, program.instructionCount - 1);
  program.codeControl1 = input & INSTRUCTION_INDEX;
  program.constantControl = constantCount(program.constantCount);
}

void __TavikReleaseILVS(ContextRecord* context, ILVertexProgram* program) {
  context->imports.free(program->compiledProgram);
  program->compiledProgram = nullptr;
  program->compiled = 0;
}

int __TavikCompileILVS(ContextRecord* context, ILVertexProgram* program) {
  __TavikReleaseILVS(context, program);
  if (program->stream.failed) return VS_INVALID;
  auto* const compiled = static_cast<CompiledVertexProgram*>(context->imports.malloc(sizeof(CompiledVertexProgram)));
  if (!compiled) return VS_INVALID;

  const bool newer = context->chipContext.flags & (CHIP_FERRON | CHIP_QUISK);
  const VsTranslateHeader header = {.tokens = program->stream.tokens,
                                    .tokenCount = program->stream.count,
                                    .reservedConstants = program->constantCount,
                                    .hardwareSine = newer,
                                    .hardwareCosine = newer,
                                    .keepPointSize = !program->withoutPointSize,
                                    .softPoints = program->softPoints != 0,
                                    .backColors = !program->withoutBackColors,
                                    .varyings = program->varyings};
  int result = __TranslateILtoTavikVS(context, &header, compiled);
  // Programs that are compiled here are loaded without flow-control records.
  if (!result && compiled->flowControlCount) result = VS_UNSUPPORTED;
  if (result) {
    context->imports.free(compiled);
    return result;
  }

  vsFillControlWords(*compiled);
  describe(positionInstruction(compiled->codeControl0), compiled->codeControl1);
  program->constantCount = compiled->constantCount;
  for (std::uint32_t i = 0; i < compiled->constantCount; ++i)
    if (compiled->constants[i].defined) std::ranges::copy(compiled->constants[i].value, program->constants[i]);
  program->compiledProgram = compiled;
  program->compiled = 1;
  return VS_OK;
}
