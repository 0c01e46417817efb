// GL functions of ARB program objects.
#include <algorithm>
#include <new>
#include <optional>

#include "client/context/shaders/program_table.h"
#include "client/context/state/setter.h"
#include "client/context/state/shared_objects.h"
#include "client/dispatch/gl_routines.h"
#include "client/entry/contexts/context_updates.h"

namespace {

// The current context. Null: called between glBegin and glEnd, or invalid target; the error has been raised.
ContextRecord* contextFor(GLenum target) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx || target == GL_VERTEX_PROGRAM_ARB || target == GL_FRAGMENT_PROGRAM_ARB) return ctx;
  __glSetError(GL_INVALID_ENUM);
  return nullptr;
}

ProgramEntry* current(const ContextRecord* ctx, GLenum target) {
  return target == GL_FRAGMENT_PROGRAM_ARB ? ctx->arbPrograms.currentFragment : ctx->arbPrograms.currentVertex;
}

void notifyContexts(ContextRecord* ctx, ContextUpdate update, const ProgramEntry* entry) {
  if (ctx->misc.sharing) __glZOXUpdateContexts(ctx, update, reinterpret_cast<std::uintptr_t>(entry));
}

enum ParameterSet { ENV, LOCAL };

struct ParameterRoutines {
  void (*set)(ContextRecord* ctx, GLuint index, const ProgramParameter& value);
  const ProgramParameter* (*get)(ContextRecord* ctx, GLuint index);
};
constexpr ParameterRoutines vertexParameters[] = {
    {__glSetVertexProgramEnvParameter, __glGetVertexProgramEnvParameter},
    {__glSetVertexProgramLocalParameter, __glGetVertexProgramLocalParameter}};
constexpr ParameterRoutines fragmentParameters[] = {
    {__glSetFragmentProgramEnvParameter, __glGetFragmentProgramEnvParameter},
    {__glSetFragmentProgramLocalParameter, __glGetFragmentProgramLocalParameter}};

const ParameterRoutines& routinesOf(GLenum target, ParameterSet set) {
  return (target == GL_FRAGMENT_PROGRAM_ARB ? fragmentParameters : vertexParameters)[set];
}

// Contexts share the local parameters of a program, so only these need the lock.
template <ParameterSet set>
void setParameter(GLenum target, GLuint index, const ProgramParameter& value) {
  ContextRecord* ctx = contextFor(target);
  if (!ctx) return;
  std::optional<SharedObjects> shared;
  if (set == LOCAL) shared.emplace(ctx);
  routinesOf(target, set).set(ctx, index, value);
}

template <ParameterSet set, class Value>
void getParameter(GLenum target, GLuint index, Value* params) {
  ContextRecord* ctx = contextFor(target);
  if (!ctx) return;
  std::optional<SharedObjects> shared;
  if (set == LOCAL) shared.emplace(ctx);
  if (const ProgramParameter* stored = routinesOf(target, set).get(ctx, index)) std::ranges::copy(*stored, params);
}

template <class Value>
ProgramParameter parameterOf(Value x, Value y, Value z, Value w) {
  return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z), static_cast<float>(w)};
}

// -1: invalid `pname`.
std::int64_t fragmentQuery(const ProgramEntry& entry, const ArbProgramLimits& limits, GLenum pname) {
  const FragmentProgramObject& object = *entry.fragment;
  const ParsedFragmentProgram& parsed = object.parsed;
  const NativeProgramCounts& native = object.native;
  switch (pname) {
    case GL_PROGRAM_ALU_INSTRUCTIONS_ARB:
      return parsed.aluInstructionCount;
    case GL_PROGRAM_TEX_INSTRUCTIONS_ARB:
      return parsed.texInstructionCount;
    case GL_PROGRAM_TEX_INDIRECTIONS_ARB:
      return parsed.texIndirections;
    case GL_PROGRAM_NATIVE_ALU_INSTRUCTIONS_ARB:
      return native.aluInstructions;
    case GL_PROGRAM_NATIVE_TEX_INSTRUCTIONS_ARB:
      return native.texInstructions;
    case GL_PROGRAM_NATIVE_TEX_INDIRECTIONS_ARB:
      return native.texIndirections;
    case GL_MAX_PROGRAM_ALU_INSTRUCTIONS_ARB:
      return limits.aluInstructions;
    case GL_MAX_PROGRAM_TEX_INSTRUCTIONS_ARB:
      return limits.texInstructions;
    case GL_MAX_PROGRAM_TEX_INDIRECTIONS_ARB:
      return limits.texIndirections;
    case GL_MAX_PROGRAM_NATIVE_ALU_INSTRUCTIONS_ARB:
      return limits.nativeAluInstructions;
    case GL_MAX_PROGRAM_NATIVE_TEX_INSTRUCTIONS_ARB:
      return limits.nativeTexInstructions;
    case GL_MAX_PROGRAM_NATIVE_TEX_INDIRECTIONS_ARB:
      return limits.nativeTexIndirections;
    case GL_PROGRAM_INSTRUCTIONS_ARB:
      return parsed.instructionCount();
    case GL_PROGRAM_NATIVE_INSTRUCTIONS_ARB:
      return native.aluInstructions + native.texInstructions;
    case GL_PROGRAM_TEMPORARIES_ARB:
      return parsed.temporaryCount;
    case GL_PROGRAM_NATIVE_TEMPORARIES_ARB:
      return native.temporaries;
    case GL_PROGRAM_PARAMETERS_ARB:
      return static_cast<std::int64_t>(parsed.parameters.size());
    case GL_PROGRAM_NATIVE_PARAMETERS_ARB:
      return native.parameters;
    case GL_PROGRAM_ATTRIBS_ARB:
      return static_cast<std::int64_t>(parsed.attributes.size());
    case GL_PROGRAM_NATIVE_ATTRIBS_ARB:
      return native.attributes;
    case GL_PROGRAM_UNDER_NATIVE_LIMITS_ARB:
      return native.underLimits;
    default:
      return -1;
  }
}

std::int64_t query(ContextRecord* ctx, GLenum target, GLenum pname) {
  const ProgramEntry& entry = *current(ctx, target);
  const bool fragment = target == GL_FRAGMENT_PROGRAM_ARB;
  const ArbProgramLimits& limits = programLimits(ctx, target);
  const int addressRegisters = !fragment;
  switch (pname) {
    case GL_PROGRAM_FORMAT_ARB:
      return entry.format;
    case GL_PROGRAM_BINDING_ARB:
      return entry.name;
    case GL_MAX_PROGRAM_INSTRUCTIONS_ARB:
      return limits.instructions;
    case GL_MAX_PROGRAM_NATIVE_INSTRUCTIONS_ARB:
      return limits.nativeInstructions;
    case GL_MAX_PROGRAM_TEMPORARIES_ARB:
      return limits.temporaries;
    case GL_MAX_PROGRAM_NATIVE_TEMPORARIES_ARB:
      return limits.nativeTemporaries;
    case GL_MAX_PROGRAM_PARAMETERS_ARB:
      return limits.parameters;
    case GL_MAX_PROGRAM_NATIVE_PARAMETERS_ARB:
      return limits.nativeParameters;
    case GL_MAX_PROGRAM_ATTRIBS_ARB:
      return limits.attributes;
    case GL_MAX_PROGRAM_NATIVE_ATTRIBS_ARB:
      return limits.nativeAttributes;
    case GL_MAX_PROGRAM_ADDRESS_REGISTERS_ARB:
    case GL_MAX_PROGRAM_NATIVE_ADDRESS_REGISTERS_ARB:
      return addressRegisters;
    case GL_MAX_PROGRAM_LOCAL_PARAMETERS_ARB:
      return limits.localParameters;
    case GL_MAX_PROGRAM_ENV_PARAMETERS_ARB:
      return limits.envParameters;
    case GL_PROGRAM_ADDRESS_REGISTERS_ARB:
    case GL_PROGRAM_NATIVE_ADDRESS_REGISTERS_ARB:
      if (fragment) return 0;
      break;
    default:
      // Only fragment programs have separate counts of ALU and texture instructions.
      if (!fragment && pname - GL_PROGRAM_ALU_INSTRUCTIONS_ARB < 12) return 0;
      break;
  }
  return fragment ? fragmentQuery(entry, limits, pname) : vertexProgramValue(entry, pname);
}

void deleteProgram(ContextRecord* ctx, GLuint name) {
  ProgramNameTable* table = ctx->arbPrograms.programTable;
  const auto found = table->entries.find(name);
  if (found == table->entries.end()) return;
  ProgramEntry* entry = found->second;
  table->entries.erase(found);
  const bool fragment = entry->target == GL_FRAGMENT_PROGRAM_ARB;
  if (current(ctx, entry->target) == entry) bindProgram(ctx, fragment ? table->defaultFragment : table->defaultVertex);
  if (fragment) __glFreeFragmentProgramObject(ctx, entry->fragment.get());
  notifyContexts(ctx, fragment ? FRAGMENT_PROGRAM_DELETED : VERTEX_PROGRAM_DELETED, entry);
  releaseProgram(ctx, entry);
}

}  // namespace

extern "C" {

void __glim_ProgramStringARB(GLenum target, GLenum format, GLsizei len, const void* string) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  ctx->arbPrograms.errorPosition = -1;
  setProgramErrorString(ctx, "");
  if (len <= 0) return __glSetError(GL_INVALID_OPERATION);
  if (format != GL_PROGRAM_FORMAT_ASCII_ARB) return __glSetError(GL_INVALID_ENUM);
  const std::string_view text{static_cast<const char*>(string), static_cast<std::size_t>(len)};
  const SharedObjects shared(ctx);
  try {
    if (target == GL_VERTEX_PROGRAM_ARB)
      __glVertexProgramString(ctx, format, text);
    else if (target == GL_FRAGMENT_PROGRAM_ARB)
      __glFragmentProgramString(ctx, format, text);
    else
      __glSetError(GL_INVALID_ENUM);
  } catch (const std::bad_alloc&) {
    __glSetError(GL_OUT_OF_MEMORY);
  }
}

void __glim_BindProgramARB(GLenum target, GLuint program) {
  ContextRecord* ctx = contextFor(target);
  if (!ctx) return;
  const SharedObjects shared(ctx);
  const ProgramNameTable* table = ctx->arbPrograms.programTable;
  if (!program)
    return bindProgram(ctx, target == GL_FRAGMENT_PROGRAM_ARB ? table->defaultFragment : table->defaultVertex);
  const auto found = table->entries.find(program);
  if (found != table->entries.end() && found->second->target != target) return __glSetError(GL_INVALID_OPERATION);
  try {
    bindProgram(ctx, found != table->entries.end() ? found->second : newProgram(ctx, target, program));
  } catch (const std::bad_alloc&) {
    __glSetError(GL_OUT_OF_MEMORY);
  }
}

void __glim_DeleteProgramsARB(GLsizei n, const GLuint* programs) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  for (GLsizei i = 0; i < n; i++) deleteProgram(ctx, programs[i]);
}

void __glim_GenProgramsARB(GLsizei n, GLuint* programs) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  ProgramNameTable* table = ctx->arbPrograms.programTable;
  for (GLsizei i = 0; i < n; i++) {
    while (!table->nextName || table->entries.contains(table->nextName)) table->nextName++;
    programs[i] = table->nextName++;
  }
}

GLboolean __glim_IsProgramARB(GLuint program) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return GL_FALSE;
  const SharedObjects shared(ctx);
  return ctx->arbPrograms.programTable->entries.contains(program);
}

#define PARAMETER_CALLS(set, set4f, set4d, set4fv, set4dv, getfv, getdv)                       \
  void set4f(GLenum target, GLuint index, GLfloat x, GLfloat y, GLfloat z, GLfloat w) {        \
    setParameter<set>(target, index, {x, y, z, w});                                            \
  }                                                                                            \
  void set4d(GLenum target, GLuint index, GLdouble x, GLdouble y, GLdouble z, GLdouble w) {    \
    setParameter<set>(target, index, parameterOf(x, y, z, w));                                 \
  }                                                                                            \
  void set4fv(GLenum target, GLuint index, const GLfloat* v) {                                 \
    setParameter<set>(target, index, {v[0], v[1], v[2], v[3]});                                \
  }                                                                                            \
  void set4dv(GLenum target, GLuint index, const GLdouble* v) {                                \
    setParameter<set>(target, index, parameterOf(v[0], v[1], v[2], v[3]));                     \
  }                                                                                            \
  void getfv(GLenum target, GLuint index, GLfloat* v) { getParameter<set>(target, index, v); } \
  void getdv(GLenum target, GLuint index, GLdouble* v) { getParameter<set>(target, index, v); }
PARAMETER_CALLS(ENV, __glim_ProgramEnvParameter4fARB, __glim_ProgramEnvParameter4dARB, __glim_ProgramEnvParameter4fvARB,
                __glim_ProgramEnvParameter4dvARB, __glim_GetProgramEnvParameterfvARB,
                __glim_GetProgramEnvParameterdvARB)
PARAMETER_CALLS(LOCAL, __glim_ProgramLocalParameter4fARB, __glim_ProgramLocalParameter4dARB,
                __glim_ProgramLocalParameter4fvARB, __glim_ProgramLocalParameter4dvARB,
                __glim_GetProgramLocalParameterfvARB, __glim_GetProgramLocalParameterdvARB)

void __glim_GetProgramivARB(GLenum target, GLenum pname, GLint* params) {
  ContextRecord* ctx = contextFor(target);
  if (!ctx) return;
  const SharedObjects shared(ctx);
  if (pname == GL_PROGRAM_LENGTH_ARB) {
    *params = current(ctx, target)->length;
    return;
  }
  const std::int64_t value = query(ctx, target, pname);
  if (value < 0) return __glSetError(GL_INVALID_ENUM);
  *params = static_cast<GLint>(value);
}

void __glim_GetProgramStringARB(GLenum target, GLenum pname, void* string) {
  ContextRecord* ctx = contextFor(target);
  if (!ctx) return;
  if (pname != GL_PROGRAM_STRING_ARB) return __glSetError(GL_INVALID_ENUM);
  const SharedObjects shared(ctx);
  const std::string& text = current(ctx, target)->text;
  std::ranges::copy(text, static_cast<char*>(string));
}

// Fast path of glProgramEnvParameter4fvARB: leaves invalid calls to the regular routine.
void __glim_ProgramEnvParameter4fvARBFastPathDoom3(GLenum target, GLuint index, const GLfloat* v) {
  if (currentContext()->dirty.inBeginEnd || (target != GL_VERTEX_PROGRAM_ARB && target != GL_FRAGMENT_PROGRAM_ARB))
    __glim_ProgramEnvParameter4fvARB(target, index, v);
  else
    routinesOf(target, ENV).set(currentContext(), index, {v[0], v[1], v[2], v[3]});
}

}  // extern "C"
