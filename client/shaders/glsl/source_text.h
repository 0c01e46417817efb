// Rewrites the source for the front end, which also supports later versions of GLSL: it reserves words that are
// ordinary names here, knows extensions that this compiler does not offer, and sees line continuations in comments.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace glsl {

struct SourceToken {
  std::string_view text;  // empty: end of line
  int line;
  bool isName, startsLine;
};

struct SourceFault {
  int line = 0;      // 0: no fault
  std::string text;  // message for the log
};

// Rewrites the strings, which form one source. If it returns a fault, the front end must not get the source.
SourceFault prepareSource(std::vector<std::string>& strings);
// The first line that has the name outside of comments; 0: none.
int lineOfName(const std::vector<std::string>& strings, std::string_view name);
// Restores the names that prepareSource has changed, in a name or a message.
std::string originalNames(std::string text);

}  // namespace glsl
