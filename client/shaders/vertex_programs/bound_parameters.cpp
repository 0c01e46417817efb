// Symbols that are bound to GL's state, and the values of symbols.
#include <algorithm>

#include "client/context/state/setter.h"
#include "client/context/state/shared_objects.h"
#include "client/context/vertex/texture_units.h"
#include "client/dispatch/gl_routines.h"
#include "client/shaders/vertex/shader_variant.h"
#include "client/shaders/vertex_programs/vertex_shader.h"

VertexShaderSymbol* __glBindParameterSymbol(ContextRecord* ctx, std::uint32_t code, std::uint32_t index,
                                            GLenum dataType, GLenum storage) {
  const SharedObjects shared(ctx);
  VertexShaderTable& table = *shaderState(ctx).table;
  const auto known = table.boundParameters.find({code, index});
  if (known != table.boundParameters.end()) return known->second;
  VertexShaderSymbol* symbol = __glVertexShaderAddSymbol(table, table.symbols, dataType, storage, false, 1);
  if (!symbol) return nullptr;
  symbol->bound = true;
  symbol->code = code;
  symbol->index = index;
  return table.boundParameters[{code, index}] = symbol;
}

namespace {

struct BoundRow {
  GLenum name;
  std::uint32_t code;
  GLenum dataType, storage;
};
constexpr std::uint32_t itself = ~0u;
constexpr BoundRow parameterRows[] = {{GL_CURRENT_VERTEX_EXT, VARIANT_VERTEX, GL_VECTOR_EXT, GL_VARIANT_EXT},
                                      {GL_CURRENT_NORMAL, VARIANT_NORMAL, GL_VECTOR_EXT, GL_VARIANT_EXT},
                                      {GL_CURRENT_COLOR, VARIANT_COLOR, GL_VECTOR_EXT, GL_VARIANT_EXT},
                                      {GL_LIGHT_MODEL_AMBIENT, itself, GL_VECTOR_EXT, GL_INVARIANT_EXT},
                                      {GL_FOG_DENSITY, itself, GL_SCALAR_EXT, GL_INVARIANT_EXT},
                                      {GL_FOG_START, itself, GL_SCALAR_EXT, GL_INVARIANT_EXT},
                                      {GL_FOG_END, itself, GL_SCALAR_EXT, GL_INVARIANT_EXT},
                                      {GL_FOG_COLOR, itself, GL_VECTOR_EXT, GL_INVARIANT_EXT},
                                      {GL_MODELVIEW_MATRIX, itself, GL_MATRIX_EXT, GL_INVARIANT_EXT},
                                      {GL_PROJECTION_MATRIX, itself, GL_MATRIX_EXT, GL_INVARIANT_EXT},
                                      {GL_MVP_MATRIX_EXT, itself, GL_MATRIX_EXT, GL_INVARIANT_EXT}};
constexpr BoundRow lightRows[] = {{GL_AMBIENT, itself, GL_VECTOR_EXT, GL_INVARIANT_EXT},
                                  {GL_DIFFUSE, itself, GL_VECTOR_EXT, GL_INVARIANT_EXT},
                                  {GL_SPECULAR, itself, GL_VECTOR_EXT, GL_INVARIANT_EXT},
                                  {GL_POSITION, itself, GL_VECTOR_EXT, GL_INVARIANT_EXT},
                                  {GL_SPOT_DIRECTION, itself, GL_VECTOR_EXT, GL_INVARIANT_EXT},
                                  {GL_SPOT_EXPONENT, itself, GL_SCALAR_EXT, GL_INVARIANT_EXT},
                                  {GL_SPOT_CUTOFF, itself, GL_SCALAR_EXT, GL_INVARIANT_EXT},
                                  {GL_CONSTANT_ATTENUATION, itself, GL_SCALAR_EXT, GL_INVARIANT_EXT},
                                  {GL_LINEAR_ATTENUATION, itself, GL_SCALAR_EXT, GL_INVARIANT_EXT},
                                  {GL_QUADRATIC_ATTENUATION, itself, GL_SCALAR_EXT, GL_INVARIANT_EXT}};
// Codes of the front material; those of the back material follow.
constexpr BoundRow materialRows[] = {{GL_AMBIENT, VARIANT_MATERIAL, GL_VECTOR_EXT, GL_VARIANT_EXT},
                                     {GL_DIFFUSE, VARIANT_MATERIAL + 1, GL_VECTOR_EXT, GL_VARIANT_EXT},
                                     {GL_SPECULAR, VARIANT_MATERIAL + 2, GL_VECTOR_EXT, GL_VARIANT_EXT},
                                     {GL_EMISSION, VARIANT_MATERIAL + 3, GL_VECTOR_EXT, GL_VARIANT_EXT},
                                     {GL_SHININESS, VARIANT_SHININESS, GL_SCALAR_EXT, GL_VARIANT_EXT}};

GLuint refuse() { return __glSetError(GL_INVALID_ENUM), 0; }

template <std::size_t count>
GLuint bindRow(const BoundRow (&rows)[count], GLenum name, std::uint32_t index, std::uint32_t codeOffset = 0) {
  const auto row = std::ranges::find(rows, name, &BoundRow::name);
  if (row == std::end(rows)) return refuse();
  const VertexShaderSymbol* symbol = __glBindParameterSymbol(
      currentContext(), (row->code == itself ? name : row->code) + codeOffset, index, row->dataType, row->storage);
  return symbol ? symbol->id : 0;
}

GLuint bindUnit(std::uint32_t code, GLuint unit, GLenum dataType, GLenum storage) {
  ContextRecord* ctx = currentContext();
  const GLuint number = textureUnitOf(unit);
  if (unit < textureUnitEnumTable[2] || number >= static_cast<GLuint>(ctx->limits.textureCoords)) return refuse();
  const VertexShaderSymbol* symbol = __glBindParameterSymbol(ctx, code, number, dataType, storage);
  return symbol ? symbol->id : 0;
}

}  // namespace

extern "C" {

GLuint __glim_BindParameterEXT(GLenum value) {
  if (value - GL_CLIP_PLANE0 >= static_cast<GLenum>(maxClipPlanes)) return bindRow(parameterRows, value, 0);
  const VertexShaderSymbol* symbol =
      __glBindParameterSymbol(currentContext(), value, value - GL_CLIP_PLANE0, GL_VECTOR_EXT, GL_INVARIANT_EXT);
  return symbol ? symbol->id : 0;
}

GLuint __glim_BindLightParameterEXT(GLenum light, GLenum value) {
  if (light - GL_LIGHT0 >= static_cast<GLenum>(currentContext()->limits.lights)) return refuse();
  return bindRow(lightRows, value, light - GL_LIGHT0);
}

GLuint __glim_BindMaterialParameterEXT(GLenum face, GLenum value) {
  if (face != GL_FRONT && face != GL_BACK) return refuse();
  return bindRow(materialRows, value, 0, face == GL_FRONT ? 0 : value == GL_SHININESS ? 1 : 4);
}

GLuint __glim_BindTexGenParameterEXT(GLenum unit, GLenum coordinate, GLenum value) {
  if (coordinate - GL_S > GL_Q - GL_S || (value != GL_EYE_PLANE && value != GL_OBJECT_PLANE)) return refuse();
  const std::uint32_t first = value == GL_EYE_PLANE ? BOUND_EYE_PLANES : BOUND_OBJECT_PLANES;
  return bindUnit(first + coordinate - GL_S, unit, GL_VECTOR_EXT, GL_INVARIANT_EXT);
}

GLuint __glim_BindTextureUnitParameterEXT(GLenum unit, GLenum value) {
  if (value == GL_CURRENT_TEXTURE_COORDS) return bindUnit(VARIANT_TEXCOORD, unit, GL_VECTOR_EXT, GL_VARIANT_EXT);
  if (value == GL_TEXTURE_MATRIX) return bindUnit(GL_TEXTURE_MATRIX, unit, GL_MATRIX_EXT, GL_INVARIANT_EXT);
  return refuse();
}
}

const float* symbolValue(ContextRecord* ctx, const VertexShaderSymbol& symbol, float (&state)[16]) {
  if (!symbol.bound) return symbol.value;
  std::fill_n(state, 16, 0.0f);
  const CurrentAttributes& current = ctx->attribs.current;
  const MaterialRecord &front = ctx->attribs.lighting.front, &back = ctx->attribs.lighting.back;
  const auto vector = [&state](const auto& from) { return std::ranges::copy(from, state), state; };
  switch (symbol.code) {
    case VARIANT_NORMAL:
      return vector(current.streamNormal[0]);
    case VARIANT_TEXCOORD:
      return vector(current.texCoord[symbol.index]);
    case VARIANT_COLOR:
      return vector(current.color);
    case VARIANT_SECONDARY:
      return vector(current.secondaryColor);
    case VARIANT_FOGCOORD:
      return *state = current.fogCoord, state;
    case VARIANT_WEIGHTS:
      return vector(current.weight);
    case VARIANT_ATTRIBUTE:
      return vector(current.genericAttrib[symbol.index]);
    case VARIANT_SHININESS:
      return *state = front.shininess, state;
    case VARIANT_SHININESS + 1:
      return *state = back.shininess, state;
    default:
      break;
  }
  if (const std::uint32_t part = symbol.code - VARIANT_MATERIAL; part < 8) {
    const MaterialRecord& face = part < 4 ? front : back;
    constexpr decltype(&MaterialRecord::ambient) parts[] = {&MaterialRecord::ambient, &MaterialRecord::diffuse,
                                                            &MaterialRecord::specular, &MaterialRecord::emission};
    return vector(face.*parts[part % 4]);
  }
  boundState(ctx, symbol.code, symbol.index, state);
  return state;
}
