// Values of vertex shader symbols, and their queries.
#include <algorithm>
#include <cstring>
#include <span>

#include "client/context/state/setter.h"
#include "client/context/state/shared_objects.h"
#include "client/context/vertex/array_formats.h"
#include "client/context/vertex/attribute_elements.h"
#include "client/context/vertex/conversions.h"
#include "client/dispatch/gl_routines.h"
#include "client/shaders/vertex_programs/shader_types.h"
#include "client/shaders/vertex_programs/variant_types.h"

namespace {

// Reads tightly packed elements of the caller's type and writes as many floats as the target span
// holds. The bytes are copied into a local element first, so the address needs no particular
// alignment.
template <class T>
void convert(const void* from, std::span<float> to, bool normalized) {
  const auto* bytes = static_cast<const std::uint8_t*>(from);
  for (float& value : to) {
    T element;
    std::memcpy(&element, bytes, sizeof element);
    bytes += sizeof element;
    value = normalized ? AsClampedFraction::of(element) : AsNumber::of(element);
  }
}

using Converter = void (*)(const void* from, std::span<float> to, bool normalized);
// Indexed by type - GL_BYTE; null: not accepted here.
constexpr Converter converters[] = {convert<GLbyte>, convert<GLubyte>, convert<GLshort>, convert<GLushort>,
                                    convert<GLint>,  convert<GLuint>,  convert<GLfloat>, nullptr,
                                    nullptr,         nullptr,          convert<GLdouble>};

// Visits only the elements below the diagonal. Swapping over the full square would exchange each
// pair twice and leave the matrix as it was.
void transpose(float (&m)[16]) {
  for (int row = 0; row < 4; ++row)
    for (int column = 0; column < row; ++column) std::swap(m[4 * row + column], m[4 * column + row]);
}

// A matrix that is a variant is stored row by row, because each row is an input of the vertex engine.
bool isStoredByRows(const VertexShaderSymbol& symbol) {
  return symbol.storage == GL_VARIANT_EXT && symbol.dataType == GL_MATRIX_EXT;
}

// The type must be one that isValueType accepts, because the table is indexed without a check and
// has null entries. The new matrix is converted completely before it is turned, so old and new
// elements never mix.
void store(VertexShaderSymbol& symbol, GLenum type, const void* address) {
  converters[type - GL_BYTE](address, {symbol.value, static_cast<std::size_t>(symbol.components())}, symbol.normalized);
  if (isStoredByRows(symbol)) transpose(symbol.value);
}

using Setter = VertexShaderSetter VertexShaderHooks::*;
// Picks the hook by data type, with a matrix as the remaining case. A chip that leaves the hook
// null is not told; the value is stored in the symbol either way.
void notifyChip(ContextRecord* ctx, VertexShaderSymbol& symbol, Setter scalar, Setter vector, Setter matrix) {
  const Setter setter = symbol.dataType == GL_SCALAR_EXT ? scalar : symbol.dataType == GL_VECTOR_EXT ? vector : matrix;
  if (const auto set = ctx->chip.vertexShader.*setter) set(ctx, ctx->vertexPrograms.current, &symbol);
}

void setConstant(ContextRecord* ctx, VertexShaderSymbol& symbol, GLenum type, const void* address) {
  store(symbol, type, address);
  notifyChip(ctx, symbol, &VertexShaderHooks::setConstantScalar, &VertexShaderHooks::setConstantVector,
             &VertexShaderHooks::setConstantMatrix);
}

// Does not check the type, so callers must pass one that has a converter. It takes the current
// context without the test for glBegin that the invariants use, since variants may change from
// vertex to vertex.
void __glSetVariantValue(GLuint id, GLenum type, const void* address) {
  ContextRecord* ctx = currentContext();
  const SharedObjects shared(ctx);
  VertexShaderSymbol* symbol = shaderState(ctx).table->symbols.find(id);
  if (!symbol || symbol->storage != GL_VARIANT_EXT) return __glSetError(GL_INVALID_VALUE);
  // Of the bound variants only generic attributes can be set here; the others follow their own GL
  // state.
  if (symbol->bound && symbol->code != VARIANT_ATTRIBUTE) return __glSetError(GL_INVALID_OPERATION);
  store(*symbol, type, address);
  // A bound attribute has its value in the current vertex attributes, so it is passed on there and
  // the chip's variant hooks are left out.
  if (symbol->bound)
    return __glSetCurrentVertexAttrib(symbol->index, symbol->value[0], symbol->value[1], symbol->value[2],
                                      symbol->value[3]);
  notifyChip(ctx, *symbol, &VertexShaderHooks::setVariantScalar, &VertexShaderHooks::setVariantVector,
             &VertexShaderHooks::setVariantMatrix);
}

// ---- Queries: for symbols that the bound shader uses ----------------------------------------------------------------

template <class Value>
void answer(float value, Value& to) {
  // Converts by the type of the caller's array. The integer cast truncates, so a half is added
  // first: 2.6 becomes 3.1 and then 3.
  if constexpr (std::is_same_v<Value, GLboolean>)
    to = value != 0;
  else if constexpr (std::is_same_v<Value, GLint>)
    to = static_cast<GLint>(value + 0.5f);
  else
    to = value;
}
// For enums and strides, which are exact integers and need no rounding.
template <class Value>
void answerInteger(GLuint value, Value& to) {
  if constexpr (std::is_same_v<Value, GLboolean>)
    to = value != 0;
  else
    to = static_cast<Value>(value);
}

// Lets one query template serve three families of entry points. The storage also guards against
// asking for a symbol through the wrong family.
struct QueryNames {
  GLenum storage, value, dataType;
};
constexpr QueryNames ofVariants = {GL_VARIANT_EXT, GL_VARIANT_VALUE_EXT, GL_VARIANT_DATATYPE_EXT},
                     ofInvariants = {GL_INVARIANT_EXT, GL_INVARIANT_VALUE_EXT, GL_INVARIANT_DATATYPE_EXT},
                     ofConstants = {GL_LOCAL_CONSTANT_EXT, GL_LOCAL_CONSTANT_VALUE_EXT, GL_LOCAL_CONSTANT_DATATYPE_EXT};

template <class Value>
void query(const QueryNames& names, GLuint id, GLenum name, Value* data) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  // Looks only in the bound shader, not in the shared table that the setters of variants and
  // invariants use.
  const VertexShaderSymbol* symbol = shaderState(ctx).bound->find(id);
  if (!symbol || symbol->storage != names.storage) return __glSetError(GL_INVALID_VALUE);
  if (name == names.dataType) return answerInteger(symbol->dataType, *data);
  if (name == names.value) {
    // Sixteen floats hold the largest symbol, a matrix. The copy in value is needed because the
    // transposition below must not change the stored rows; it gives the caller back the order in
    // which the matrix was passed in.
    float state[16], value[16];
    std::copy_n(symbolValue(ctx, *symbol, state), symbol->components(), value);
    if (isStoredByRows(*symbol)) transpose(value);
    for (int i = 0; i < symbol->components(); ++i) answer(value[i], data[i]);
    return;
  }
  // Array names are valid for variants only. With the other families they end as GL_INVALID_ENUM,
  // like unknown names.
  const bool ofArray = name == GL_VARIANT_ARRAY_STRIDE_EXT || name == GL_VARIANT_ARRAY_TYPE_EXT;
  if (names.storage != GL_VARIANT_EXT || !ofArray) return __glSetError(GL_INVALID_ENUM);
  const auto array = shaderState(ctx).arrays.find(id);
  // An array without a slot is treated like one that was never specified.
  if (array == shaderState(ctx).arrays.end() || array->second.slot < 0) return __glSetError(GL_INVALID_VALUE);
  answerInteger(name == GL_VARIANT_ARRAY_TYPE_EXT ? array->second.type : static_cast<GLuint>(array->second.stride),
                *data);
}

}  // namespace

// Types below GL_BYTE wrap to large unsigned numbers and fail the size test. The null check
// rejects the gap between GL_FLOAT and GL_DOUBLE, offsets 7 to 9.
bool isValueType(GLenum type) { return type - GL_BYTE < std::size(converters) && converters[type - GL_BYTE]; }

extern "C" {

std::uint32_t __glVertexShaderSymbolValueSize(ContextRecord* ctx, GLuint id, GLenum type) {
  if (!isValueType(type)) return 0;
  const SharedObjects shared(ctx);
  // The bound shader is asked first, as it holds its own local constants; the shared table then
  // covers symbols that this shader does not have. A vector of GL_SHORT needs 2 * 4 = 8 bytes.
  const VertexShaderSymbol* symbol = shaderState(ctx).bound->find(id);
  if (!symbol) symbol = shaderState(ctx).table->symbols.find(id);
  return symbol ? __vaTypeSize[type - GL_BYTE] * static_cast<std::uint32_t>(symbol->components()) : 0;
}

void __glim_SetInvariantEXT(GLuint id, GLenum type, const void* address) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  if (!isValueType(type)) return __glSetError(GL_INVALID_ENUM);
  const SharedObjects shared(ctx);
  VertexShaderSymbol* symbol = shaderState(ctx).table->symbols.find(id);
  if (!symbol || symbol->storage != GL_INVARIANT_EXT) return __glSetError(GL_INVALID_VALUE);
  // A bound invariant takes its value from GL state, so it cannot be set directly.
  if (symbol->bound) return __glSetError(GL_INVALID_OPERATION);
  setConstant(ctx, *symbol, type, address);
}

void __glim_SetLocalConstantEXT(GLuint id, GLenum type, const void* address) {
  ContextRecord* ctx = currentContext();
  if (!isValueType(type)) return __glSetError(GL_INVALID_ENUM);
  const SharedObjects shared(ctx);
  // Local constants are looked up in the bound shader itself, not in the shared table.
  VertexShaderSymbol* symbol = shaderState(ctx).bound->symbols.find(id);
  if (!symbol || symbol->storage != GL_LOCAL_CONSTANT_EXT) return __glSetError(GL_INVALID_VALUE);
  // A local constant can be set once. The flag is raised only after all checks have passed, so a
  // rejected call does not use up that one chance.
  if (symbol->set) return __glSetError(GL_INVALID_OPERATION);
  symbol->set = true;
  setConstant(ctx, *symbol, type, address);
}

// The type enum comes from the list and not from the application, which is why the shared function
// can do without a check.
#define VARIANT(letter, type, name) \
  void __glim_Variant##letter##vEXT(GLuint id, const type* address) { __glSetVariantValue(id, name, address); }
VARIANT_TYPES(VARIANT)

#define QUERIES(name, names)                                                                                      \
  void __glim_Get##name##BooleanvEXT(GLuint id, GLenum value, GLboolean* data) { query(names, id, value, data); } \
  void __glim_Get##name##IntegervEXT(GLuint id, GLenum value, GLint* data) { query(names, id, value, data); }     \
  void __glim_Get##name##FloatvEXT(GLuint id, GLenum value, GLfloat* data) { query(names, id, value, data); }
QUERIES(Variant, ofVariants)
QUERIES(Invariant, ofInvariants)
QUERIES(LocalConstant, ofConstants)
}
