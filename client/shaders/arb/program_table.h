// The program names of a group of contexts. Whoever has an entry in his hands holds a reference on it: the table for
// its name, a context for what it has bound. A deleted program lives until the last one lets go. All of this happens
// under the hardware lock while contexts share (SharedObjects).
#pragma once

#include <memory>
#include <string>
#include <unordered_map>

#include "client/shaders/arb/fragment_program.h"

struct VertexProgramObject;

struct ProgramEntry {
  GLuint name = 0;  // 0: one of the table's own
  GLenum target = 0;
  GLenum format = 0;         // of the text
  std::int32_t length = -1;  // -1: no text was ever accepted
  std::string text;
  std::vector<std::array<float, 4>> localParameters;
  std::unique_ptr<FragmentProgramObject> fragment;
  VertexProgramObject* vertex = nullptr;  // of the area that runs vertex programs
  int references = 1;
};

struct ProgramNameTable {
  GLuint nextName = 1;
  std::unordered_map<GLuint, ProgramEntry*> entries;
  ProgramEntry *defaultVertex = nullptr, *defaultFragment = nullptr;  // bound by name 0
  ProgramEntry* emptyFragment = nullptr;  // draws in place of a program without an accepted text

  // One for each context. What a context has compiled only that context may free, because its chip state names it;
  // others put it here.
  struct Slot {
    ContextRecord* context;  // null: free
    std::vector<ProgramPrivateData*> retired;
  };
  std::vector<Slot> slots;
};

void releaseProgram(ContextRecord* ctx, ProgramEntry* entry);
// Makes the program the current one of its target and marks what follows from it.
void bindProgram(ContextRecord* ctx, ProgramEntry* entry);
// Takes the compiled programs of all contexts out of the object.
void retireCompiled(ContextRecord* ctx, FragmentProgramObject& object);
void freeRetired(ContextRecord* ctx);

// The object that draws: the bound one, or the empty program.
FragmentProgramObject& fragmentProgramInUse(const ContextRecord* ctx);

void setProgramErrorString(ContextRecord* ctx, const char* text);

// What GL tells of a loaded vertex program; -1: it has no such value.
std::int64_t vertexProgramValue(const ProgramEntry& entry, GLenum pname);

extern "C" {
// Both get the lock's protection from their caller and raise GL's errors.
void __glFragmentProgramString(ContextRecord* ctx, GLenum format, std::string_view text);
void __glVertexProgramString(ContextRecord* ctx, GLenum format, std::string_view text);
void __glim_ProgramEnvParameter4fvARBFastPathDoom3(GLenum target, GLuint index, const GLfloat* v);
void __glBindVertexProgramObject(ContextRecord* ctx, ProgramEntry* entry);
void __glFreeVertexProgramObject(ContextRecord* ctx, ProgramEntry* entry);
void __glVertexProgramParameterChanged(ContextRecord* ctx, int local, GLuint index);

// The four floats of a binding that follows GL's state or is set by the application; false for others.
bool __glUpdateFragmentProgramParameter(ContextRecord* ctx, const ProgramBinding& binding, float out[4]);
// The same for a parameter word of a vertex program's text.
bool __glVertexShaderLookupStateBinding(ContextRecord* ctx, std::uint32_t word, float out[4]);
}
