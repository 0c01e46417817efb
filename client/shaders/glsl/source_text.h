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

struct SourceFault {
  int line = 0;      // 0: there is none
  std::string text;  // for the log
};

// Rewrites the strings, which are one text. The front end must not see a text with a fault.
SourceFault prepareSource(std::vector<std::string>& strings);
// A name, or a message with names, as the application knows it.
std::string originalNames(std::string text);

}  // namespace glsl
