// Tells packets that draw from those that load state.
#pragma once

#include <cstdint>

// Whether something is drawn, copied or cleared between two places of a command buffer. Unknown packets draw.
bool drawsAnything(const std::uint32_t* packets, const std::uint32_t* end);
