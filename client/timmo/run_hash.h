// A number for the values in a row of memory. Replay reads all arrays of a frame for it, and little else.
#pragma once

#include <cstddef>
#include <cstdint>

bool hasLongRegisters();  // 32 bytes. The number is the same without.

// `hash` is that of what comes before.
std::uint64_t hashRun(std::uint64_t hash, const void* run, std::size_t bytes, bool longRegisters = hasLongRegisters());
