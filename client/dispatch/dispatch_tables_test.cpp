#include <gtest/gtest.h>

#include <map>
#include <type_traits>

#include "client/context/dispatch/dispatch_table.h"

namespace {

constexpr int words() { return 0; }
template <class First, class... Rest>
constexpr int words(First, Rest... rest) {
  return (std::is_same_v<First, GLdouble> ? 2 : 1) + words(rest...);
}
template <class Result, class... Arguments>
constexpr int argumentWords(Result (*)(Arguments...)) {
  return words(Arguments()...);
}

// Counts functions by the size of their argument lists. A row that loses or changes an argument changes the counts.
TEST(GlEntries, ArgumentSizesAddUp) {
  std::map<int, int> functions;
#define GL_ENTRY(slot, name, ...) ++functions[argumentWords(decltype(DispatchTable::name)())];
#include "client/core/gl_entries.def"
#undef GL_ENTRY
  const std::map<int, int> expected = {{0, 28}, {1, 215}, {2, 227}, {3, 211}, {4, 96}, {5, 38}, {6, 30}, {7, 15},
                                       {8, 13}, {9, 9},   {10, 7},  {11, 3},  {12, 3}, {13, 2}, {14, 1}};
  EXPECT_EQ(functions, expected);
}

}  // namespace
