#include "client/shaders/vertex/vertex_check.h"

#include <string>

#include "client/core/self_check.h"
#include "client/shaders/vertex/compiled_program.h"

void checkVertexProgram(const char* whose, const ILVertexProgram& kept, const ILVertexProgram& now) {
  if (kept.stream.failed || now.stream.failed) return;
  const auto compare = [whose](const char* what, std::span<const std::uint32_t> a, std::span<const std::uint32_t> b) {
    checkSameWords((std::string(whose) + ", " + what).c_str(), a, b);
  };
  compare("tokens", kept.stream.program(), now.stream.program());
  if (!kept.compiledProgram || !now.compiledProgram) {
    if (kept.compiledProgram) failSelfCheck("%s has code, and would now have none", whose);
    return;
  }
  const CompiledVertexProgram &a = *kept.compiledProgram, &b = *now.compiledProgram;
  const auto instructions = [](const CompiledVertexProgram& program) {
    return std::span(program.instructions[0].word, std::size(program.instructions[0].word) * program.instructionCount);
  };
  const std::uint32_t outputs[][2] = {{a.outputFormat0, a.outputFormat1}, {b.outputFormat0, b.outputFormat1}};
  compare("instructions", instructions(a), instructions(b));
  compare("outputs", outputs[0], outputs[1]);
  compare("input registers", a.inputRemap, b.inputRemap);
}
