#include "client/shaders/programs/program_inputs.h"

#include <algorithm>

#include "client/chip/immediate/entries.h"
#include "client/chip/packets.h"
#include "client/shaders/programs/objects.h"
#include "client/state/shared_objects.h"

namespace {

struct OwnAttribute {
  const char* name;
  int latch, array;
};
constexpr OwnAttribute ownAttributes[] = {{"gl_Normal", 1, ARRAY_NORMAL},
                                          {"gl_Color", 2, ARRAY_COLOR},
                                          {"gl_SecondaryColor", 3, ARRAY_SECONDARY_COLOR},
                                          {"gl_MultiTexCoord0", 10, ARRAY_TEX_COORD},
                                          {"gl_MultiTexCoord1", 11, ARRAY_TEX_COORD + 1},
                                          {"gl_MultiTexCoord2", 12, ARRAY_TEX_COORD + 2},
                                          {"gl_MultiTexCoord3", 13, ARRAY_TEX_COORD + 3},
                                          {"gl_MultiTexCoord4", 14, ARRAY_TEX_COORD + 4},
                                          {"gl_MultiTexCoord5", 15, ARRAY_TEX_COORD + 5},
                                          {"gl_MultiTexCoord6", 16, ARRAY_TEX_COORD + 6},
                                          {"gl_MultiTexCoord7", 17, ARRAY_TEX_COORD + 7},
                                          {"gl_FogCoord", 18, ARRAY_FOG_COORD}};

// Latches that take generic attributes. First those that no other call of GL writes while a program transforms.
constexpr int genericLatches[] = {4, 5, 6, 7, 8, 9, 2, 3, 17, 16, 15, 14, 13, 12, 11, 10};

}  // namespace

ProgramInputs programInputs(const GLSLProgramObject& program) {
  const GLSLLinkInterface& link = program.link;
  ProgramInputs found;
  const auto add = [&found](int input, int latch, int array, int attribute) {
    if (found.count == maxStreams) {
      found.complete = false;
      return;
    }
    found.inputs[found.count++] = {input < 0 ? unusedInput : static_cast<std::uint32_t>(input), latch, array,
                                   attribute};
  };
  const int position = link.slotInput[0] >= 0 ? link.slotInput[0] : link.inputOf("gl_Vertex");
  add(position, 0, ARRAY_VERTEX, -1);
  std::uint32_t taken = 1;
  for (const OwnAttribute& own : ownAttributes) {
    const int input = link.inputOf(own.name);
    if (input < 0) continue;
    add(input, own.latch, own.array, -1);
    taken |= 1u << own.latch;
  }
  const int* latch = std::begin(genericLatches);
  for (int attribute = 1; attribute < GLSLLinkInterface::slots; ++attribute) {
    const int input = link.slotInput[static_cast<std::size_t>(attribute)];
    if (input < 0) continue;
    latch = std::find_if(latch, std::end(genericLatches), [taken](int candidate) { return !(taken >> candidate & 1); });
    if (latch == std::end(genericLatches)) {
      found.complete = false;
      break;
    }
    add(input, *latch++, ARRAY_GENERIC + attribute, attribute);
  }
  // A vertex is gathered in the order of its latches.
  std::ranges::sort(found.inputs, found.inputs + found.count, {}, &ProgramInput::latch);
  return found;
}

namespace {

void writeAttribute(ContextRecord* ctx, const ProgramInput& input) {
  constexpr std::uint32_t latches = 0x2300;
  std::uint32_t* const packet = ctx->chipContext.commands.write;
  packet[0] = registerHeader(latches + 16 * static_cast<std::uint32_t>(input.latch), 4);
  std::memcpy(packet + 1, ctx->attribs.current.genericAttrib[input.attribute], 16);
  immediate::advance(ctx, 5);
}

template <class Wanted>
void writeAttributes(ContextRecord* ctx, Wanted wanted) {
  if (!ctx->glsl.currentProgram || ctx->path.softwareTransform) return;
  const SharedObjects shared(ctx);
  for (const ProgramInput& input : programInputs(*ctx->glsl.currentProgram))
    if (input.attribute > 0 && wanted(input.attribute)) writeAttribute(ctx, input);
}

}  // namespace

extern "C" {

void __TavikGLSLVertexShaderSetAttribValues(ContextRecord* ctx, GLuint attribute) {
  writeAttributes(ctx, [attribute](int other) { return other == static_cast<int>(attribute); });
}

void __TavikGLSLVertexShaderUpdateAttribState(ContextRecord* ctx) {
  writeAttributes(ctx, [](int) { return true; });
}
}
