// Atoms: strings that clients refer to by number.
#pragma once
#include <string>
#include <string_view>

#include "platform/xserver/server.h"

namespace xserver {

uint32_t internAtom(std::string_view name, bool onlyIfExists = false);  // 0: it does not exist
const std::string& atomName(uint32_t atom);                             // throws BadAtom if it does not exist
inline void checkAtom(uint32_t atom) { atomName(atom); }

}  // namespace xserver
