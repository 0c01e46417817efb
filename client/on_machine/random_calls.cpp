// In a file of its own, as the compiler needs long for a separate call of each GL function.
#include "client/on_machine/random_calls.h"

void RandomCalls::makeCalls(int calls) {
  static const std::vector<void (*)(RandomCalls&, std::size_t)> table = {
#define GL_ENTRY(slot, name, result, parameters, ...) \
  [](RandomCalls& caller, std::size_t row) { caller.call<result parameters>(#name, "gl" #name, row); },
#include "client/core/gl_entries.def"
#undef GL_ENTRY
  };
  taken_.resize(table.size());
  for (int i = 0; i < calls; ++i) {
    const std::size_t row = random_() % table.size();
    table[row](*this, row);
    if (i % 16 == 0) glEnd();
    if (memory_ && i % 64 == 0) toggleList();
  }
  glEnd();
  if (makesList_) toggleList();
}
