// Calls within the definition of a fragment shader. Rejected operations are not added to it.
#include <algorithm>
#include <bit>

#include "client/context/entry/drawable.h"
#include "client/context/shaders/shader_table.h"
#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"

namespace {

bool refuse(GLenum error) {
  __glSetError(error);
  return false;
}

// The current context. Null, with an error: it is not defining a shader.
ContextRecord* definingContext() {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx || ctx->fragmentPrograms.shader.draft) return ctx;
  __glSetError(GL_INVALID_OPERATION);
  return nullptr;
}

bool isDotProduct(GLenum op) { return op == SHADER_DOT3 || op == SHADER_DOT4 || op == SHADER_DOT2_ADD; }

// Does the swizzle read the fourth coordinate instead of the third? One source cannot be routed in both ways.
bool takesFourth(GLenum swizzle) { return swizzle == SHADER_SWIZZLE_STQ || swizzle == SHADER_SWIZZLE_STQ_DQ; }

}  // namespace

extern "C" {

bool __glSetFragmentShaderConfig(FragmentShaderDefinition* definition, int pass, GLuint destination, GLenum source,
                                 bool samples, GLenum swizzle) {
  ShaderRouting& entry = definition->routing[pass][destination];
  const auto clashes = [=](const ShaderRouting& other) {
    return other.set && other.source == source && takesFourth(other.swizzle) != takesFourth(swizzle);
  };
  if (entry.set) return false;
  for (const auto& routing : definition->routing)
    if (std::ranges::any_of(routing, clashes)) return false;
  entry = {true, samples, swizzle, source};
  return true;
}

// Validates an argument of an operation. Modifiers of GL_ZERO and GL_ONE are folded into the constant where possible.
bool __glFragmentShaderCheckArgument(FragmentShaderDefinition* definition, ShaderArgument* argument) {
  const GLenum source = argument->source;
  const bool zeroOrOne = source == GL_ZERO || source == GL_ONE;
  if (!zeroOrOne && !isShaderRegister(source) && !isShaderConstant(source) && source != GL_PRIMARY_COLOR &&
      source != SHADER_SECONDARY)
    return false;
  if (argument->replicate != GL_NONE && (argument->replicate < GL_RED || argument->replicate > GL_ALPHA)) return false;
  if (argument->modifier > 0xF) return false;
  if (source == SHADER_SECONDARY) definition->readsSecondary = true;
  if (!zeroOrOne) return true;
  GLuint& modifier = argument->modifier;
  argument->replicate = GL_NONE;
  if (modifier & ARGUMENT_COMPLEMENT) argument->source ^= 1;
  modifier &= ~GLuint{ARGUMENT_COMPLEMENT};
  if (!(modifier & ARGUMENT_BIAS) && argument->source == GL_ZERO) modifier = 0;
  constexpr GLuint signedRange = ARGUMENT_TWICE | ARGUMENT_BIAS;
  if ((modifier & signedRange) != signedRange) return true;
  modifier &= ~signedRange;
  if (argument->source == GL_ZERO) modifier ^= ARGUMENT_NEGATE;
  argument->source = GL_ONE;
  return true;
}

// Counts the operations of the current pass.
void __glFragmentShaderCountPassInstructions(const FragmentShaderDefinition* definition, int* colors, int* alphas) {
  *colors = *alphas = 0;
  for (const ShaderOperation& operation : definition->operations)
    if (operation.pass == definition->passes - 1) ++*(operation.alpha ? alphas : colors);
}

static bool checkOperation(FragmentShaderDefinition* definition, ShaderOperation& operation) {
  int colors, alphas;
  __glFragmentShaderCountPassInstructions(definition, &colors, &alphas);
  if ((operation.alpha ? alphas : colors) >= operationsPerPass) return refuse(GL_INVALID_OPERATION);
  if (operation.op != SHADER_MOV && (operation.op < SHADER_ADD || operation.op > SHADER_DOT2_ADD))
    return refuse(GL_INVALID_ENUM);
  auto& arguments = operation.arguments;
  for (ShaderArgument& argument : arguments)
    if (!__glFragmentShaderCheckArgument(definition, &argument)) return refuse(GL_INVALID_ENUM);
  if (!isShaderRegister(operation.destination)) return refuse(GL_INVALID_ENUM);
  const auto isConstant = [](const ShaderArgument& argument) { return isShaderConstant(argument.source); };
  const GLenum a = arguments[0].source, b = arguments[1].source, c = arguments[2].source;
  if (std::ranges::all_of(arguments, isConstant) && a != b && b != c && a != c) return refuse(GL_INVALID_OPERATION);
  const GLuint scale = operation.modifier & ~resultSaturate;
  if (scale > 0x20 || std::popcount(scale) > 1) return refuse(GL_INVALID_ENUM);
  operation.destination -= SHADER_REG_0;
  return true;
}

int __glFragmentShaderProgramAddColorInstruction(FragmentShaderDefinition* definition, ShaderOperation operation) {
  if (!checkOperation(definition, operation)) return 0;
  for (const ShaderArgument& argument : operation.arguments)
    if (argument.source == SHADER_SECONDARY && argument.replicate == GL_ALPHA) return refuse(GL_INVALID_OPERATION);
  for (int i = 0; i < 2; ++i)
    if (operation.op == SHADER_DOT4 && operation.arguments[i].source == SHADER_SECONDARY &&
        operation.arguments[i].replicate == GL_NONE)
      return refuse(GL_INVALID_OPERATION);
  if (operation.mask > 7) return refuse(GL_INVALID_ENUM);
  definition->operations.push_back(operation);
  return 1;
}

// An alpha dot product takes the result of the colour operation before it, which must be the same dot product. After a
// colour DOT4, no other alpha operation can follow directly.
int __glFragmentShaderProgramAddAlphaInstruction(FragmentShaderDefinition* definition, ShaderOperation operation) {
  if (!checkOperation(definition, operation)) return 0;
  const ShaderOperation* const last = definition->operations.empty() ? nullptr : &definition->operations.back();
  const GLenum half = last && !last->alpha && last->pass == operation.pass ? last->op : 0;
  if (isDotProduct(operation.op) && half != operation.op) return refuse(GL_INVALID_OPERATION);
  if (operation.op != SHADER_DOT4 && half == SHADER_DOT4) return refuse(GL_INVALID_OPERATION);
  for (const ShaderArgument& argument : operation.arguments)
    if (argument.source == SHADER_SECONDARY && (argument.replicate == GL_NONE || argument.replicate == GL_ALPHA))
      return refuse(GL_INVALID_OPERATION);
  definition->operations.push_back(operation);
  return 1;
}
}

namespace {

void route(GLuint destination, GLuint source, GLenum swizzle, bool samples) {
  ContextRecord* const ctx = definingContext();
  if (!ctx) return;
  FragmentShaderState& state = ctx->fragmentPrograms.shader;
  const int pass = state.draft->passes - 1 + state.operationInPass;
  if (pass >= shaderPasses) return __glSetError(GL_INVALID_OPERATION);
  if (!isShaderRegister(destination) || swizzle < SHADER_SWIZZLE_STR || swizzle > SHADER_SWIZZLE_STQ_DQ)
    return __glSetError(GL_INVALID_ENUM);
  const GLuint set = source - GL_TEXTURE0;
  if (isShaderRegister(source)) {
    if (pass == 0 || takesFourth(swizzle)) return __glSetError(GL_INVALID_OPERATION);
  } else if (set >= static_cast<GLuint>(std::min(ctx->limits.textureUnits, 8))) {
    return __glSetError(GL_INVALID_ENUM);
  }
  if (!__glSetFragmentShaderConfig(state.draft, pass, destination - SHADER_REG_0, source, samples, swizzle))
    return __glSetError(GL_INVALID_OPERATION);
  state.draft->passes = pass + 1;
  state.operationInPass = false;
}

constexpr ShaderArgument none{GL_ZERO, GL_NONE, 0};

// Workaround for programs that store a normal's x in the alpha of its texel, but read it from red of register 4.
// Applies to the first colour operation with two arguments, unless a colour MOV precedes it.
bool expectsNormalInRed(const ContextRecord* ctx, const ShaderOperation& operation) {
  const auto isMove = [](const ShaderOperation& other) { return !other.alpha && other.op == SHADER_MOV; };
  return !operation.alpha && operation.arguments[1].source != none.source &&
         operation.arguments[2].source == none.source && ctx->entry.draw && ctx->entry.draw->options.knownShaders &&
         std::ranges::none_of(ctx->fragmentPrograms.shader.draft->operations, isMove);
}

void addOperation(ShaderOperation operation) {
  ContextRecord* const ctx = definingContext();
  if (!ctx) return;
  FragmentShaderState& state = ctx->fragmentPrograms.shader;
  if (expectsNormalInRed(ctx, operation)) {
    constexpr GLuint normal = SHADER_REG_0 + 4, red = 1;
    addOperation({false, 0, SHADER_MOV, normal, red, 0, {{normal, GL_ALPHA, 0}, none, none}});
  }
  state.operationInPass = true;  // also if the operation is rejected
  operation.pass = state.draft->passes - 1;
  (operation.alpha ? __glFragmentShaderProgramAddAlphaInstruction : __glFragmentShaderProgramAddColorInstruction)(
      state.draft, operation);
}

}  // namespace

extern "C" {

void __glim_PassTexCoordZOX(GLuint destination, GLuint source, GLenum swizzle) {
  route(destination, source, swizzle, false);
}
void __glim_SampleMapZOX(GLuint destination, GLuint source, GLenum swizzle) {
  route(destination, source, swizzle, true);
}

#define ARGUMENT(n) GLuint source##n, GLuint replicate##n, GLuint modifier##n
#define GIVEN(n) \
  { source##n, replicate##n, modifier##n }
#define OPERATIONS(count, parameters, ...)                                                                         \
  void __glim_ColorFragmentOp##count##ZOX(GLenum op, GLuint destination, GLuint mask, GLuint modifier,             \
                                          PARAMETERS parameters) {                                                 \
    addOperation({false, 0, op, destination, mask, modifier, {__VA_ARGS__}});                                      \
  }                                                                                                                \
  void __glim_AlphaFragmentOp##count##ZOX(GLenum op, GLuint destination, GLuint modifier, PARAMETERS parameters) { \
    addOperation({true, 0, op, destination, 0, modifier, {__VA_ARGS__}});                                          \
  }
#define PARAMETERS(...) __VA_ARGS__
OPERATIONS(1, (ARGUMENT(1)), GIVEN(1), none, none)
OPERATIONS(2, (ARGUMENT(1), ARGUMENT(2)), GIVEN(1), GIVEN(2), none)
OPERATIONS(3, (ARGUMENT(1), ARGUMENT(2), ARGUMENT(3)), GIVEN(1), GIVEN(2), GIVEN(3))
}
