// Where the vertex stage of a program finds its attributes: what glBegin's road latches, and which array else.
#pragma once

#include <span>

#include "client/chip/stream_control.h"

struct GLSLProgramObject;

struct ProgramInput {
  std::uint32_t input;  // register of the vertex program; unusedInput: none
  int latch;            // of the chip's immediate mode
  int array;            // ArrayIndex
  int attribute;        // generic; -1: one of GL's own
};
constexpr std::uint32_t unusedInput = 22;

struct ProgramInputs {
  ProgramInput inputs[maxStreams];
  std::size_t count = 0;
  bool complete = true;  // all that the program reads have found a place

  const ProgramInput* begin() const { return inputs; }
  const ProgramInput* end() const { return inputs + count; }
};

// The position comes first, read or not.
ProgramInputs programInputs(const GLSLProgramObject& program);

extern "C" {
void __TavikGLSLVertexShaderSetAttribValues(ContextRecord* ctx, GLuint attribute);
void __TavikGLSLVertexShaderUpdateAttribState(ContextRecord* ctx);  // all that the program reads
}
