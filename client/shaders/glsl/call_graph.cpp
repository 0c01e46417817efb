#include "client/shaders/glsl/call_graph.h"

namespace glsl {

bool CallGraphAnalyser::addFunctionSet(const std::deque<ZOXFunction>& functions, TInfoSink& sink) {
  for (const ZOXFunction& function : functions) {
    if (byName_.try_emplace(function.name, Node{&function}).second) continue;
    sink.info += "function " + function.name + " defined twice.\n";
    return false;
  }
  return true;
}

const ZOXFunction* CallGraphAnalyser::find(const std::string& name) const {
  const auto found = byName_.find(name);
  return found == byName_.end() ? nullptr : found->second.function;
}

bool CallGraphAnalyser::resolve(const std::vector<const ZOXFunction*>& globalScopes, TInfoSink& sink) {
  functions_.clear();
  for (auto& [name, node] : byName_) node.state = State::New;
  const auto main = byName_.find("main(");
  if (main == byName_.end()) {
    sink.info += "There was no main in the program.\n";
    return false;
  }
  main->second.state = State::Open;
  functions_.push_back(main->second.function);
  if (!traverse(main->second.function, sink)) return false;
  main->second.state = State::Done;
  for (const ZOXFunction* scope : globalScopes)
    if (!traverse(scope, sink)) return false;
  return true;
}

// A chain of calls can be as long as the source, so it is kept in a list and not on the stack.
bool CallGraphAnalyser::traverse(const ZOXFunction* from, TInfoSink& sink) {
  struct Open {
    const ZOXFunction* function;
    Node* node;
    std::size_t next = 0;
  };
  std::vector<Open> chain = {{from, nullptr}};
  while (!chain.empty()) {
    Open& open = chain.back();
    if (open.next == open.function->calls.size()) {
      if (open.node) open.node->state = State::Done;
      chain.pop_back();
      continue;
    }
    const CallSite& call = open.function->calls[open.next++];
    const std::string& name = call.callee;
    const auto callee = byName_.find(name);
    if (callee == byName_.end()) {
      sink.info += "Function " + name + " is not implemented.\n";
      return false;
    }
    Node& node = callee->second;
    const Symbol* const result = node.function->result;
    if (call.resultRegisters != (result ? result->type.GetRegisterUsed() : 0)) {
      sink.info += "Function " + name + " is defined with at least 2 different types.\n";
      return false;
    }
    if (node.state == State::Open) {
      sink.info += "Function " + name + " called recursively.\n";
      return false;
    }
    if (node.state == State::Done) continue;
    node.state = State::Open;
    functions_.push_back(node.function);
    chain.push_back({node.function, &node});
  }
  return true;
}

}  // namespace glsl
