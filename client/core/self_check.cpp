#include "client/core/self_check.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

// Only defined in programs that are linked with a sanitizer.
extern "C" [[gnu::weak]] void __sanitizer_print_stack_trace();

void failSelfCheck(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  std::fputs("Self-check: ", stderr);
  std::vfprintf(stderr, format, arguments);
  std::fputc('\n', stderr);
  va_end(arguments);
  if (__sanitizer_print_stack_trace) __sanitizer_print_stack_trace();
  std::abort();
}

void checkSameWords(const char* what, std::span<const std::uint32_t> kept, std::span<const std::uint32_t> now) {
  const auto [k, n] = std::ranges::mismatch(kept, now);
  if (k != kept.end() && n != now.end())
    failSelfCheck("%s: word %td is %08X, and would now be %08X", what, k - kept.begin(), *k, *n);
  if (kept.size() != now.size()) failSelfCheck("%s: %zu words, and would now be %zu", what, kept.size(), now.size());
}
