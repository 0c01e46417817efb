// The program names of a group of contexts. Each use of an entry holds a reference on it: the table for
// its name, a context for what it has bound. A deleted program lives until the last one lets go. All of this happens
// under the hardware lock while contexts share (SharedObjects).
#pragma once

#include <memory>
#include <string>
#include <unordered_map>

#include "client/context/context.h"
#include "client/context/shaders/fragment_program.h"
#include "client/context/state/errors.h"
#include "client/context/state/last_setter.h"

struct VertexProgramObject;

struct ProgramEntry {
  GLuint name;  // 0: one of the table's own
  GLenum target;
  GLenum format;        // of the text
  std::int32_t length;  // -1: no text was ever accepted
  std::string text;
  std::vector<ProgramParameter> localParameters;
  LastSetter setter;  // of them
  std::unique_ptr<FragmentProgramObject> fragment;
  VertexProgramObject* vertex;  // of the area that runs vertex programs
  int references;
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

// With one reference, which is the table's. Throws std::bad_alloc.
ProgramEntry* newProgram(ContextRecord* ctx, GLenum target, GLuint name);
void releaseProgram(ContextRecord* ctx, ProgramEntry* entry);
// Puts the program in the place of a bound one; false: it was there.
bool replaceBound(ContextRecord* ctx, ProgramEntry*& bound, ProgramEntry* entry);
void bindProgram(ContextRecord* ctx, ProgramEntry* entry);
void freeRetired(ContextRecord* ctx);

// What the context has made of the program; null: nothing yet, or it is out of date.
inline ProgramPrivateData*& compiledFor(const ContextRecord* ctx, FragmentProgramObject& object) {
  return object.compiled[ctx->arbPrograms.contextSlot];
}

// The object that draws: the bound one, or the empty program.
FragmentProgramObject& fragmentProgramInUse(const ContextRecord* ctx);

void setProgramErrorString(ContextRecord* ctx, const char* text);

inline const ArbProgramLimits& programLimits(const ContextRecord* ctx, GLenum target) {
  return target == GL_FRAGMENT_PROGRAM_ARB ? ctx->fragmentPrograms.limits : ctx->arbPrograms.vertexLimits;
}
// Many applications count the end of their text, too.
inline std::string_view withoutEnd(std::string_view text) { return text.substr(0, text.find('\0')); }
// The place of a parameter; null after GL's error.
inline ProgramParameter* parameterAt(ProgramParameter* parameters, int count, GLuint index) {
  if (index < static_cast<GLuint>(count)) return parameters + index;
  __glSetError(GL_INVALID_VALUE);
  return nullptr;
}

// What GL tells of a loaded vertex program; -1: it has no such value.
std::int64_t vertexProgramValue(const ProgramEntry& entry, GLenum pname);

extern "C" {
void __glInitProgramObject(ContextRecord* ctx, ProgramEntry* entry);  // it stands for nothing
void __glFreeProgramObject(ContextRecord* ctx, ProgramEntry* entry);  // and again

// Of each kind, the context's part in the life of the table; the first two throw std::bad_alloc.
void __glEarlyInitFragmentProgramObjects(ContextRecord* ctx);
void __glEarlyInitVertexProgramObjects(ContextRecord* ctx);
void __glFreeFragmentProgramObjects(ContextRecord* ctx);
void __glFreeVertexProgramObjects(ContextRecord* ctx);

// The object of an entry
void __glInitFragmentProgramObject(ContextRecord* ctx, FragmentProgramObject* object);
void __glInitVertexProgramObject(ContextRecord* ctx, ProgramEntry* entry);
// Takes the compiled programs of all contexts out of it; everything else goes with the record.
void __glFreeFragmentProgramObject(ContextRecord* ctx, FragmentProgramObject* object);
void __glFreeVertexProgramObject(ContextRecord* ctx, ProgramEntry* entry);
// Makes room for what a new context compiles.
void __glUpdateFragmentProgramObjects(ContextRecord* ctx, FragmentProgramObject* object);

// Makes the program the current one of its kind and marks what follows from it.
void __glBindFragmentProgramObject(ContextRecord* ctx, ProgramEntry* entry);
void __glBindVertexProgramObject(ContextRecord* ctx, ProgramEntry* entry);

// Both get the lock's protection from their caller and raise GL's errors.
void __glFragmentProgramString(ContextRecord* ctx, GLenum format, std::string_view text);
void __glVertexProgramString(ContextRecord* ctx, GLenum format, std::string_view text);

// Local parameters are those of the bound program. Null: GL's error is raised.
void __glSetFragmentProgramEnvParameter(ContextRecord* ctx, GLuint index, const ProgramParameter& value);
void __glSetFragmentProgramLocalParameter(ContextRecord* ctx, GLuint index, const ProgramParameter& value);
void __glSetVertexProgramEnvParameter(ContextRecord* ctx, GLuint index, const ProgramParameter& value);
void __glSetVertexProgramLocalParameter(ContextRecord* ctx, GLuint index, const ProgramParameter& value);
const ProgramParameter* __glGetFragmentProgramEnvParameter(ContextRecord* ctx, GLuint index);
const ProgramParameter* __glGetFragmentProgramLocalParameter(ContextRecord* ctx, GLuint index);
const ProgramParameter* __glGetVertexProgramEnvParameter(ContextRecord* ctx, GLuint index);
const ProgramParameter* __glGetVertexProgramLocalParameter(ContextRecord* ctx, GLuint index);
void __glim_ProgramEnvParameter4fvARBFastPathDoom3(GLenum target, GLuint index, const GLfloat* v);

// The four floats of a binding that follows GL's state or is set by the application; false for others.
bool __glUpdateFragmentProgramParameter(ContextRecord* ctx, const ProgramBinding& binding, float out[4]);
// The same for a parameter word of a vertex program's text.
bool __glVertexShaderLookupStateBinding(ContextRecord* ctx, std::uint32_t word, float out[4]);
}
