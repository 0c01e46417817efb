#include "client/entry/contexts/inherited_context.h"

#include "client/context/context.h"
#include "client/context/current_context.h"
#include "client/entry/screens/screen.h"

namespace {

struct Inherited {
  const DRIContextNode* node;
  const std::uint32_t* write;
  Stamp lastSubmitted;
} inherited;

}  // namespace

void noteInheritedContext() {
  const ContextRecord* ctx = currentContext();
  const CommandBuffer& commands = ctx->chipContext.commands;
  inherited = {ctx->imports.node, commands.write, commands.lastSubmitted};
}

bool belongsToParent(const DRIContextNode* node) {
  const CommandBuffer& commands = node->context->chipContext.commands;
  return node == inherited.node && commands.write == inherited.write &&
         commands.lastSubmitted == inherited.lastSubmitted;
}
