/*
 * Collects the functions of a stage by name and lists those that main and the global scopes reach.
 * addFunctionSet must have run for all shaders before resolve, which looks up every callee. The
 * lists hold pointers to the caller's functions, so these must stay in place while the graph is
 * used.
 */
#include "client/shaders/glsl/call_graph.h"

namespace glsl {

void CallGraphAnalyser::clear() {
  byName_.clear();
  functions_.clear();
}

bool CallGraphAnalyser::addFunctionSet(std::deque<ZOXFunction>& functions, TInfoSink& sink) {
  for (ZOXFunction& function : functions) {
    if (byName_.try_emplace(function.name, Node{&function}).second) continue;
    sink.info += "function " + function.name + " defined twice.\n";
    return false;
  }
  return true;
}

void CallGraphAnalyser::enter(Node& node) {
  node.index = static_cast<int>(functions_.size());
  node.isOpen = true;
  functions_.push_back(node.function);
}

bool CallGraphAnalyser::resolve(const std::vector<ZOXFunction*>& globalScopes, TInfoSink& sink) {
  // Names include the parameter list, so this finds the main without parameters.
  const auto main = byName_.find("main(");
  if (main == byName_.end()) {
    sink.info += "There was no main in the program.\n";
    return false;
  }
  enter(main->second);
  if (!traverse(main->second.function, sink)) return false;
  // main has no node in the chain of traverse, so it is opened and closed here; in between, a call
  // of main counts as recursion.
  main->second.isOpen = false;
  for (ZOXFunction* scope : globalScopes)
    if (!traverse(scope, sink)) return false;
  return true;
}

// A chain of calls can be as long as the source, so it is traversed without recursion.
bool CallGraphAnalyser::traverse(ZOXFunction* function, TInfoSink& sink) {
  struct Open {
    ZOXFunction* function;
    Node* node;
    std::size_t next = 0;
  };
  std::vector<Open> chain = {{function, nullptr}};
  while (!chain.empty()) {
    // This reference is invalid after the push_back below, which may move the chain.
    Open& open = chain.back();
    if (open.next == open.function->calls.size()) {
      if (open.node) open.node->isOpen = false;
      chain.pop_back();
      continue;
    }
    CallEntry& call = open.function->calls[open.next++];
    const auto callee = byName_.find(call.callee);
    if (callee == byName_.end()) {
      sink.info += "Function " + call.callee + " is not implemented.\n";
      return false;
    }
    Node& node = callee->second;
    if (call.resultRegisters != node.function->resultRegisters) {
      sink.info += "Function " + call.callee + " is defined with at least 2 different types.\n";
      return false;
    }
    // Only a callee that is still on the chain is recursive. If a and b both call c, c is closed
    // again when b reaches it.
    if (node.isOpen) {
      sink.info += "Function " + call.callee + " called recursively.\n";
      return false;
    }
    const bool isNew = node.index < 0;
    if (isNew) enter(node);
    call.index = node.index;
    if (isNew) chain.push_back({node.function, &node});
  }
  return true;
}

}  // namespace glsl
