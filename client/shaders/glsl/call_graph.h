// Which functions of a stage its program is made of, wherever they are defined.
#pragma once

#include "client/shaders/glsl/handles.h"

namespace glsl {

class CallGraphAnalyser {
 public:
  void clear();
  // False: a function is defined twice.
  bool addFunctionSet(std::deque<ZOXFunction>& functions, TInfoSink& sink);
  // Finds what main calls, and what the initialisers of globals call, and numbers their calls. False: a function is
  // missing or calls itself.
  bool resolve(const std::vector<ZOXFunction*>& globalScopes, TInfoSink& sink);
  // Main first, the others in the order of their first call.
  const std::vector<ZOXFunction*>& getFunctions() const { return functions_; }

 private:
  struct Node {
    ZOXFunction* function;
    int index = -1;       // in the list
    bool isOpen = false;  // on the chain of calls that is being walked
  };
  bool traverse(ZOXFunction* function, TInfoSink& sink);
  void enter(Node& node);

  std::map<std::string, Node> byName_;
  std::vector<ZOXFunction*> functions_;
};

}  // namespace glsl
