// What a name of a shader, or a value that the compiler makes, is to the back end: its shape and the kind of register
// it lives in. No type of the front end reaches this file: symbols outlive the parse, and the linker works on them
// alone.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "client/shaders/il/tokens.h"

namespace glsl {

enum SymbolDimension : std::int32_t {
  DIMENSION_SCALAR,
  DIMENSION_VEC2,
  DIMENSION_VEC3,
  DIMENSION_VEC4,
  DIMENSION_MAT2,
  DIMENSION_MAT3,
  DIMENSION_MAT4,
  DIMENSION_SAMPLER_1D,
  DIMENSION_SAMPLER_2D,
  DIMENSION_SAMPLER_3D,
  DIMENSION_SAMPLER_CUBE,
  DIMENSION_SAMPLER_1D_SHADOW,
  DIMENSION_SAMPLER_2D_SHADOW,
  DIMENSION_SAMPLER_RECT,
  DIMENSION_STRUCT,
};
constexpr bool isSampler(SymbolDimension d) { return d >= DIMENSION_SAMPLER_1D && d <= DIMENSION_SAMPLER_RECT; }
constexpr bool isMatrix(SymbolDimension d) { return d >= DIMENSION_MAT2 && d <= DIMENSION_MAT4; }
// Components of one register: of a matrix its rows, of a structure all.
constexpr int componentsOf(SymbolDimension d) {
  return d <= DIMENSION_VEC4 ? d + 1 : isMatrix(d) ? d - DIMENSION_MAT2 + 2 : 4;
}

// No program needs as many registers, and the tokens could not number them. Counts stop here instead of overflowing.
inline constexpr std::int32_t registerLimit = 0x8000;

struct SymbolType {
  SymbolDimension dimension = DIMENSION_SCALAR;
  std::int32_t count = 1;  // elements
  bool isArray = false;
  // One structure: all members in registers of their own, and with scalars sharing registers, as uniforms are stored.
  std::int32_t structRegisters = 0, structPackedRegisters = 0;

  std::int32_t GetRegisterUsed() const;
  std::int32_t GetPackedRegisterUsed() const;
  SymbolType element() const;  // of an array, or a matrix's column
  // Whether two declarations of one name can mean the same; arrays may differ in size.
  bool matches(const SymbolType& other) const {
    return dimension == other.dimension && structRegisters == other.structRegisters &&
           structPackedRegisters == other.structPackedRegisters;
  }
};

// The kind of register that a value lives in.
enum SymbolFreq : std::uint8_t {
  FREQ_LITERAL,
  FREQ_UNIFORM,  // samplers too
  FREQ_ATTRIBUTE,
  FREQ_VARYING,           // declared by the shader
  FREQ_BUILT_IN_VARYING,  // see sBuiltInVaryings
  FREQ_VARIABLE,          // of a function: what the shader declares, and its parameters
  FREQ_GLOBAL,            // shared by all functions of a stage under one name
  FREQ_TEMPORARY,         // made by the compiler; written before it is read on every path
  FREQ_FRAGMENT_COLOR,
  FREQ_FRAGMENT_DEPTH,
  FREQ_POSITION,
  FREQ_POINT_SIZE,
  FREQ_CLIP_VERTEX,
  FREQ_FRAGMENT_POSITION,
  FREQ_FACE,
  FREQ_ARGUMENT,  // a parameter or the result of the function that is called
};

struct BuiltInVarying {
  const char* name;
  ILRegisterType type;
  std::int32_t number;
  std::int32_t code;  // ShVaryingInfo::varyingCode
};
inline constexpr BuiltInVarying sBuiltInVaryings[] = {
    {"gl_TexCoord", IL_REG_TEXCOORD, 0, 8},
    {"gl_FrontColor", IL_REG_COLOR, 0, 3},
    {"gl_BackColor", IL_REG_COLOR, 1, 4},
    {"gl_FrontSecondaryColor", IL_REG_SECONDARY, 0, 5},
    {"gl_BackSecondaryColor", IL_REG_SECONDARY, 1, 6},
    {"gl_Color", IL_REG_COLOR, 0, 1},
    {"gl_SecondaryColor", IL_REG_SECONDARY, 0, 2},
    {"gl_FogFragCoord", IL_REG_FOG, 0, 7},
};
int builtInVarying(std::string_view name);  // its row, or -1

// Where a value starts: a register and, for a scalar that shares one, the component.
struct RegisterPlace {
  std::int32_t number = 0, component = 0;
};

// Gives uniforms, and the members of a uniform structure, their places. Scalars fill what vectors left free, always in
// the register opened last that still has room.
class UniformPacker {
 public:
  explicit UniformPacker(std::int32_t first) : next_(first) {}
  RegisterPlace place(const SymbolType& type);
  RegisterPlace take(std::int32_t registers);  // nothing shares these
  std::int32_t end() const { return next_; }

 private:
  std::int32_t next_;
  std::vector<RegisterPlace> partial_;  // `component`: the next free one
};

// A member of a uniform structure, or an element of a member array; its place counts from the structure's start.
struct UniformMember {
  std::string name;  // as it follows the structure's: ".a", ".b[1]", ".c.d"
  std::string arrayName;
  std::int32_t type;  // GL type
  bool isArrayElement;
  std::int32_t size;
  RegisterPlace place;
};

using Words = std::array<std::uint32_t, 4>;

// The elements of an array that a shader reaches with constant indices, in the order of their first use.
class ElementList {
 public:
  void add(std::int32_t index);
  void add(const ElementList& more) {
    for (const std::int32_t index : more.list_) add(index);
  }
  const std::vector<std::int32_t>& list() const { return list_; }

 private:
  std::vector<std::int32_t> list_;
  std::vector<bool> used_;
};

struct Symbol {
  std::string name;
  SymbolType type;
  SymbolFreq freq = FREQ_TEMPORARY;
  std::int32_t arbType = 0;  // GL type
  std::int32_t number = 0;   // built-in varying: its row; argument: the parameter's place, -1 the result
  std::uint32_t call = 0;    // argument: the function's call site
  // Of a global: what it is moved into when the program ends. Shaders write an output, and read it back, in this copy.
  SymbolFreq output = FREQ_GLOBAL;

  std::vector<Words> values;           // literal: one for each register
  std::vector<UniformMember> members;  // uniform structure
  std::vector<RegisterPlace> places;   // of each register that a single structure would take unpacked
  ElementList elementsUsed;

  void AddArrayElementUsed(std::int32_t index) { elementsUsed.add(index); }
  void useAllElements() {
    for (std::int32_t i = 0; i < type.count; ++i) elementsUsed.add(i);
  }
};

}  // namespace glsl
