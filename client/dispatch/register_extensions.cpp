// The GL library has fixed slots for the first functions only. The driver registers its other functions when the
// library loads it, with name and slot, so that both have the same table layout.
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "abi/gl_library_records.h"
#include "client/context/current_context.h"
#include "client/context/dispatch/dispatch_table.h"
#include "client/dispatch/entry_points.h"

namespace {

struct EntryPoint {
  const char* name;
  void (*twin)();
};

const EntryPoint entryPoints[] = {
#define GL_ENTRY(slot, name, ...) {"gl" #name, reinterpret_cast<void (*)()>(__tnx_gl##name)},
#include "client/core/gl_entries.def"
#undef GL_ENTRY
};

}  // namespace

extern "C" void __driRegisterExtensions() {
  bool failed = false;
  for (uint32_t offset = glFixedEntryCount; offset < glEntryCount; ++offset) {
    const EntryPoint& entry = entryPoints[offset];
    if (tnx_glapi.addEntrypoint(entry.name, offset)) continue;
    // The library does not know the name: it gets the driver's own function.
    if (tnx_glapi.addEntrypoint2(entry.name, offset, entry.twin)) continue;
    const std::string message =
        "[mirvo] API ERROR: could not register entrypoint for " + std::string(entry.name + 2) + "\n";
    if (write(STDERR_FILENO, message.data(), message.size())) {
    }
    failed = true;
  }
  // With different table layouts, calls would reach wrong functions.
  if (failed) std::exit(-1);
}
