// Growable array of IL tokens.
#include <cstring>

#include "client/context/context.h"
#include "client/context/shaders/tokens.h"

namespace {
constexpr std::uint32_t growth = 128;

bool grow(ILTokenStream& stream, ContextRecord* context) {
  const std::size_t capacity = std::size_t{stream.capacity} + growth;
  auto* const tokens = static_cast<std::uint32_t*>(context->imports.malloc(capacity * sizeof(std::uint32_t)));
  if (!tokens) return false;
  if (stream.tokens) {
    std::memcpy(tokens, stream.tokens, stream.count * sizeof(std::uint32_t));
    context->imports.free(stream.tokens);
  }
  stream.tokens = tokens;
  stream.capacity = static_cast<std::uint32_t>(capacity);
  return true;
}
}  // namespace

void __glZOXILInitTokenStream(ILTokenStream& stream) { stream = {}; }

void ilAppend(ILTokenStream& stream, ContextRecord* context, std::uint32_t token) {
  if (stream.count == stream.capacity && !grow(stream, context)) {
    stream.failed = true;
    return;
  }
  stream.tokens[stream.count++] = token;
}

void ilEmitOperand(ILTokenStream& stream, ContextRecord* context, const ILOperand& operand) {
  ilAppend(stream, context, operand.token);
  if (operand.token & ilHasModifier) ilAppend(stream, context, operand.modifier);
  if (operand.token & ilHasRelative) ilAppend(stream, context, operand.relative);
}

void ilEmit(ILTokenStream& stream, ContextRecord* context, std::uint32_t opcodeToken,
            std::initializer_list<ILOperand> operands) {
  ilAppend(stream, context, opcodeToken);
  for (const ILOperand& operand : operands) ilEmitOperand(stream, context, operand);
}

void ilRelease(ILTokenStream& stream, ContextRecord* context) {
  context->imports.free(stream.tokens);
  __glZOXILInitTokenStream(stream);
}
