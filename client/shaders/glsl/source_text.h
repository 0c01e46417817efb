// The source as the front end is to see it. The front end was written for later versions of the language too: it keeps
// words for itself that are ordinary names here, knows extensions that this compiler does not have, and reads line
// continuations where there are none.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace glsl {

struct SourceToken {
  std::string_view text;  // empty: a line's end
  int line;
  bool isName, startsLine;
};

// Rewrites the strings, which are one text. Returns the number of the first line that is too much for the front end,
// or 0.
int prepareSource(std::vector<std::string>& strings);
// A name, or a message with names, as the application knows it.
std::string originalNames(std::string text);

}  // namespace glsl
