// Where the vertex stage of a program finds its attributes: what glBegin's road latches, and which array else.
#pragma once

#include <algorithm>
#include <span>

#include "client/context/chip/stream_control.h"

struct ProgramPrivateData;
struct VaryingSets;

struct CompiledVertexProgram;
struct GLSLLinkInterface;

struct ProgramInput {
  std::uint32_t input;  // register of the vertex program; unusedInput: none
  int latch;            // of the chip's immediate mode
  int array;            // ArrayIndex
  int attribute;        // generic; -1: one of GL's own
  // Of a vertex shader's own variables
  const float* value = nullptr;  // while there is no array
  int components = 4;
  std::uint32_t variant = 0;  // 0: it never has an array

  bool operator==(const ProgramInput&) const = default;
};
constexpr std::uint32_t unusedInput = 22;

struct ProgramInputs {
  ProgramInput inputs[maxStreams];
  std::size_t count = 0;
  bool complete = true;  // all that the program reads have found a place

  const ProgramInput* begin() const { return inputs; }
  const ProgramInput* end() const { return inputs + count; }
  bool operator==(const ProgramInputs& other) const { return std::ranges::equal(*this, other); }
};

// Gives each input of a program its latch. GL's own attributes have theirs and must come first; all others take what
// these leave. `complete` is lost when there is none left.
class InputLatches {
 public:
  bool own(std::uint32_t input, int latch, int array);
  bool material(std::uint32_t input, int latch, const float* value);  // false: the latch is taken
  void generic(std::uint32_t input, int attribute);
  void variant(std::uint32_t input, std::uint32_t symbol, const float* value, int components);
  ProgramInputs finish();

 private:
  void add(const ProgramInput& input);
  int FindEmptyVector();
  ProgramInputs found_;
  std::uint32_t taken_ = 0;
};

// The position comes first, read or not.
ProgramInputs __TavikGLSLConfigureVapRegisters(const GLSLLinkInterface& link);
const ProgramInputs& linkedInputsInUse(const ContextRecord* ctx);  // of the program of the shading language in use
const ProgramPrivateData* linkedFragmentInUse(const ContextRecord* ctx);  // null: it has no fragment stage
const VaryingSets* linkedVaryingsInUse(const ContextRecord* ctx);         // null: nor does the chip run it
// Of the program or shader that the vertices go through now; none without one. The caller holds the lock.
ProgramInputs inputsInUse(ContextRecord* ctx);
// What the chip must know of a vertex of glBegin's road, and of what the program makes of it.
void loadProgramFormat(ContextRecord* ctx, const ProgramInputs& inputs, const CompiledVertexProgram& compiled);

extern "C" {
void __TavikGLSLVertexShaderSetAttribValues(ContextRecord* ctx, GLuint attribute);
void __TavikGLSLVertexShaderUpdateAttribState(ContextRecord* ctx);  // all that the program reads
void __TavikWriteVariant(ContextRecord* ctx, std::uint32_t symbol);
// Of vertex shaders: their own variables, and the material where they read it.
void __TavikTCLVSWriteVariantData(ContextRecord* ctx);
void __TavikTCLVSUpdateCurrentState(ContextRecord* ctx);  // the same, if one is in use
}
