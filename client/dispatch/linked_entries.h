// Tables whose routines may be missing, as tests link only some of them: the entry keeps what it has then.
#pragma once

#include <type_traits>

template <class Entry>
void putLinked(Entry& slot, std::type_identity_t<Entry> routine) {
  if (routine) slot = routine;
}
