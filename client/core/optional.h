// Routines of areas that are not built yet. A file that calls some names each with OPTIONAL(name): without its area the
// name is then null, the call is left out and a slot that would hold the routine keeps `nop`. When the area is there
// the lines can go.
#pragma once

#include <type_traits>

#include "client/core/nop.h"

#define OPTIONAL_PRAGMA(text) _Pragma(#text)
#define OPTIONAL(name) OPTIONAL_PRAGMA(weak name)

template <class... Parameters>
inline void callOptional(void (*routine)(Parameters...), std::type_identity_t<Parameters>... arguments) {
  if (routine) routine(arguments...);
}

template <class Procedure>
inline void install(Procedure& slot, std::type_identity_t<Procedure> routine) {
  slot = routine ? routine : Procedure(nop);
}
