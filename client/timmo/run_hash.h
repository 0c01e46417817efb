// Hash of contiguous memory. Replay hashes all arrays of a frame, and does little else.
#pragma once

#include <cstddef>
#include <cstdint>

bool hasAvx2();  // the hash is the same without

// `hash`: hash of the data before.
std::uint64_t hashRun(std::uint64_t hash, const void* run, std::size_t bytes, bool avx2 = hasAvx2());
