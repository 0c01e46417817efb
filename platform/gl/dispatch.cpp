// The GL functions that programs call, and the services with which the driver sets their dispatch table. Each thread
// has its own table: a call is one thread-local load and one jump.
#include <cstring>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <type_traits>

#include "abi/glapi.h"
#include "abi/later_queries.h"
#include "client/context/dispatch/dispatch_table.h"
#include "client/core/fork_safe_mutex.h"
#include "client/core/nop.h"
#include "platform/gl/pixmaps.h"
#include "platform/gl/proc_address.h"

namespace {

// Without a current context every call does nothing and returns 0.
constinit const DispatchTable harmless = {glFixedEntryCount,
#define GL_ENTRY(slot, name, ...) nop,
#include "client/core/gl_entries.def"
#undef GL_ENTRY
                                          nop};

// The initial-exec model avoids a function call for each access.
#define FAST_THREAD_LOCAL constinit thread_local __attribute__((tls_model("initial-exec")))
FAST_THREAD_LOCAL const DispatchTable* dispatch = &harmless;
FAST_THREAD_LOCAL void* context = nullptr;

}  // namespace

extern "C" {

// glFlush and glFinish also synchronise pixmaps: see pixmaps.cpp.
#define glFlush flushDriver
#define glFinish finishDriver
#define GL_ENTRY(slot, name, result, parameters, arguments, ...) \
  result gl##name parameters { return dispatch->name arguments; }
#include "client/core/gl_entries.def"
#undef GL_ENTRY
#undef glFinish
#undef glFlush

#define GL_ALIAS(core, name)                                             \
  static_assert(std::is_same_v<decltype(gl##core), decltype(gl##name)>); \
  decltype(gl##core) gl##core __attribute__((alias("gl" #name)));
#include "platform/gl/core_names.def"
#undef GL_ALIAS
#define FRAMEBUFFER(core) decltype(gl##core) gl##core __attribute__((alias("gl" #core "EXT")));
#include "platform/gl/framebuffer_names.def"
#undef FRAMEBUFFER

void _glapi_check_multithread() {}  // everything is per thread from the start
void _glapi_set_context(void* value) { context = value; }
void* _glapi_get_context() { return context; }
std::uint32_t _glapi_get_dispatch_table_size() { return glEntryCount; }

void _glapi_set_dispatch(void* table) {
  // The driver passes the address of the table's first function.
  dispatch = table
                 ? reinterpret_cast<const DispatchTable*>(static_cast<char*>(table) - offsetof(DispatchTable, NewList))
                 : &harmless;
}

}  // extern "C"

namespace {

struct Function {
  int offset;
  GlFunction address;
};
// An array: a map initialiser with a thousand strings takes the compiler a minute.
const struct {
  const char* name;
  Function function;
} ownFunctions[] = {
#define GL_ENTRY(slot, name, ...) {"gl" #name, {slot - 1, reinterpret_cast<GlFunction>(gl##name)}},
#include "client/core/gl_entries.def"
#undef GL_ENTRY
#define GL_ALIAS(core, name) {"gl" #core, {-1, reinterpret_cast<GlFunction>(gl##core)}},
#include "platform/gl/core_names.def"
#undef GL_ALIAS
#define QUERY(result, name, ...) {"gl" #name, {-1, reinterpret_cast<GlFunction>(gl##name)}},
    LATER_QUERIES(QUERY)
#undef QUERY
        {"glShaderSource", {-1, reinterpret_cast<GlFunction>(glShaderSource)}},
    {"glTexImage3DEXT", {-1, reinterpret_cast<GlFunction>(glTexImage3DEXT)}},
};

// All functions by name, including those that a driver has added.
ForkSafeMutex mutex;
std::map<std::string, Function>& functions() {
  static std::map<std::string, Function> all = [] {
    std::map<std::string, Function> own;
    for (const auto& [name, function] : ownFunctions) own.emplace(name, function);
    return own;
  }();
  return all;
}

bool isOffered(std::string_view name) {
#define FRAMEBUFFER(core) "gl" #core "EXT",
  static const std::set<std::string_view> others = {
#include "platform/gl/framebuffer_names.def"
  };
#undef FRAMEBUFFER
  return !others.contains(name);
}

}  // namespace

GlFunction findGlFunction(const char* name) {
  if (!isOffered(name)) return nullptr;
  std::lock_guard lock(mutex);
  auto found = functions().find(name);
  return found == functions().end() ? nullptr : found->second.address;
}

extern "C" {

// Does this library's function of that name call this slot of the dispatch table?
int _glapi_add_entrypoint(const char* name, std::uint32_t offset) {
  std::lock_guard lock(mutex);
  auto found = functions().find(name);
  return found != functions().end() && found->second.offset == int(offset);
}

// For a name that the library does not know, programs get the driver's own function.
int _glapi_add_entrypoint2(const char* name, std::uint32_t offset, void (*function)()) {
  std::lock_guard lock(mutex);
  auto [place, added] = functions().try_emplace(name, Function{int(offset), function});
  return added || place->second.offset == int(offset);
}

}  // extern "C"
