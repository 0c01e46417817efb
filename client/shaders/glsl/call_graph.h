// Which functions of a stage its program is made of, wherever they are defined.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "client/shaders/glsl/handles.h"

namespace glsl {

class CallGraphAnalyser {
 public:
  // False: a function is defined twice.
  bool addFunctionSet(const std::deque<ZOXFunction>& functions, TInfoSink& sink);
  // Finds what main calls, and what the initialisers of globals call. False: a function is missing or calls itself.
  bool resolve(const std::vector<const ZOXFunction*>& globalScopes, TInfoSink& sink);
  // Main first, the others in the order of their first call.
  const std::vector<const ZOXFunction*>& getFunctions() const { return functions_; }
  const ZOXFunction* find(const std::string& name) const;

 private:
  enum class State { New, Open, Done };
  struct Node {
    const ZOXFunction* function;
    State state = State::New;
  };
  bool traverse(const ZOXFunction* from, TInfoSink& sink);

  std::map<std::string, Node> byName_;
  std::vector<const ZOXFunction*> functions_;
};

}  // namespace glsl
