// Finds the functions that a stage's program needs, in all of its shaders.
#pragma once

#include "client/shaders/glsl/handles.h"

namespace glsl {

class CallGraphAnalyser {
 public:
  void clear();
  // False: a function is defined twice.
  bool addFunctionSet(std::deque<ZOXFunction>& functions, TInfoSink& sink);
  // Finds all functions that main and the initialisers of globals call, and sets the index of each call's callee.
  // False: a function is missing, recursive, or declared with another result.
  bool resolve(const std::vector<ZOXFunction*>& globalScopes, TInfoSink& sink);
  // Main first, the others in the order of their first call.
  const std::vector<ZOXFunction*>& getFunctions() const { return functions_; }

 private:
  struct Node {
    ZOXFunction* function;
    int index = -1;       // in functions_; -1: not called yet
    bool isOpen = false;  // in the current chain of calls
  };
  bool traverse(ZOXFunction* function, TInfoSink& sink);
  void enter(Node& node);

  std::map<std::string, Node> byName_;
  std::vector<ZOXFunction*> functions_;
};

}  // namespace glsl
