// Symbols of the back end: type and kind of register, for names in the shader and for values that the compiler creates.
// They hold nothing of the front end, because the linker uses them after the syntax tree is freed.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "client/context/shaders/tokens.h"
#include "client/shaders/glsl/sh_records.h"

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
// Components per register of a value: for a matrix those of a column, for a structure four.
constexpr int componentsOf(SymbolDimension d) {
  return d <= DIMENSION_VEC4 ? d + 1 : isMatrix(d) ? d - DIMENSION_MAT2 + 2 : 4;
}
constexpr SymbolDimension vectorOf(int components) { return static_cast<SymbolDimension>(components - 1); }

// More registers than a program can have. Counts are clamped to it, so that they cannot overflow.
inline constexpr std::int32_t registerLimit = 0x8000;

struct StructMember;
using StructMembers = std::vector<StructMember>;

struct SymbolType {
  SymbolDimension dimension = DIMENSION_SCALAR;
  std::int32_t count = 1;  // array elements; 1 without an array
  bool isArray = false;
  // Registers of one structure: if each member has its own, and if scalars share registers, as in uniforms.
  std::int32_t structRegisters = 0, structPackedRegisters = 0;
  std::int32_t structSamplers = 0;           // samplers in one structure
  const StructMembers* structure = nullptr;  // owned by the compiler

  std::int32_t GetRegisterUsed() const;
  std::int32_t GetPackedRegisterUsed() const;
  std::int32_t samplers() const;                                             // in all elements
  bool isVector() const { return !isArray && dimension <= DIMENSION_VEC4; }  // or a scalar
  int parts() const;                                                         // elements, columns or members
  SymbolType element() const;  // type of an array element or a matrix column
};

struct StructMember {
  std::string name;
  std::int32_t arbType;
  SymbolType type;
};
// Registers of the first `count` members.
std::int32_t GetStructRegisterUsed(const StructMembers& members, std::size_t count);
std::int32_t GetPackedStructRegisterUsed(const StructMembers& members, std::size_t count);

// Kind of register that holds a value. It also determines the meaning of the symbol's IL id.
enum SymbolFreq : std::uint8_t {
  FREQ_LITERAL,
  FREQ_UNIFORM,  // samplers too
  FREQ_ATTRIBUTE,
  FREQ_VARYING,           // declared by the shader
  FREQ_BUILT_IN_VARYING,  // IL id: row of sBuiltInVaryings
  FREQ_TEXCOORDS,         // gl_TexCoord as an array; IL id: coordinate set
  FREQ_VARIABLE,          // declared by the shader
  FREQ_FRAGMENT_COLOR,
  FREQ_FRAGMENT_DEPTH,
  FREQ_POSITION,
  FREQ_POINT_SIZE,
  FREQ_TEMPORARY,  // created by the compiler
  FREQ_FRAGMENT_POSITION,
  FREQ_FACE,
  FREQ_CLIP_VERTEX,
};

// Register numbers in the code of a function, before linking.
inline constexpr std::uint32_t UNIFORM_MASK = 0x8000;    // marks a uniform among the constants
inline constexpr std::uint32_t SAMPLER_ARG_MASK = 128;   // marks a sampler parameter of the function
inline constexpr std::int32_t globalTemporaries = 4096;  // smaller numbers: arguments of calls
inline constexpr std::int32_t ownTemporaries = 8192;
inline constexpr std::uint32_t noILID = ~0u;

struct BuiltInVarying {
  const char* name;
  ILRegisterType type;
  std::int32_t number;
  std::int32_t code;  // ShVaryingCode
};
inline constexpr BuiltInVarying sBuiltInVaryings[] = {
    {"gl_TexCoord", IL_REG_TEXCOORD, 0, SH_TEX_COORD},
    {"gl_FrontColor", IL_REG_COLOR, 0, SH_FRONT_COLOR},
    {"gl_BackColor", IL_REG_COLOR, 1, SH_BACK_COLOR},
    {"gl_FrontSecondaryColor", IL_REG_SECONDARY, 0, SH_FRONT_SECONDARY_COLOR},
    {"gl_BackSecondaryColor", IL_REG_SECONDARY, 1, SH_BACK_SECONDARY_COLOR},
    {"gl_Color", IL_REG_COLOR, 0, SH_COLOR},
    {"gl_SecondaryColor", IL_REG_SECONDARY, 0, SH_SECONDARY_COLOR},
    {"gl_FogFragCoord", IL_REG_FOG, 0, SH_FOG_COORD},
    {"gl_TexCoord0", IL_REG_TEXCOORD, 0, SH_TEX_COORD},
    {"gl_TexCoord1", IL_REG_TEXCOORD, 1, SH_TEX_COORD + 1},
    {"gl_TexCoord2", IL_REG_TEXCOORD, 2, SH_TEX_COORD + 2},
    {"gl_TexCoord3", IL_REG_TEXCOORD, 3, SH_TEX_COORD + 3},
    {"gl_TexCoord4", IL_REG_TEXCOORD, 4, SH_TEX_COORD + 4},
    {"gl_TexCoord5", IL_REG_TEXCOORD, 5, SH_TEX_COORD + 5},
    {"gl_TexCoord6", IL_REG_TEXCOORD, 6, SH_TEX_COORD + 6},
    {"gl_TexCoord7", IL_REG_TEXCOORD, 7, SH_TEX_COORD + 7},
};
int builtInVarying(std::string_view name);  // its row, or -1

// First register of a value and, for a scalar that shares a register, the component.
struct RegisterPlace {
  std::int32_t number = 0, component = 0;
};

// Allocates registers for uniforms and for the members of uniform structures. Scalars fill the free components after
// vectors, in the latest register that has any.
class UniformPacker {
 public:
  explicit UniformPacker(std::int32_t first) : next_(first) {}
  RegisterPlace place(const SymbolType& type);
  RegisterPlace take(std::int32_t registers);  // not shared
  std::int32_t end() const { return next_; }

 private:
  std::int32_t next_;
  std::vector<RegisterPlace> partial_;  // `component`: next free one
};

// Owns strings that records point to; their addresses never change.
class Texts {
 public:
  const char* keep(std::string text) { return texts_.emplace_back(std::move(text)).c_str(); }
  void clear() { texts_.clear(); }

 private:
  std::deque<std::string> texts_;
};
std::string elementName(std::string_view name, int index);

// Creates records for a structure's members, with names that are appended to the structure's (".a", ".b[1]", ".c.d")
// and registers relative to its first.
void buildUniformInfo(std::vector<ShUniformInfo>& out, const StructMembers& members, Texts& texts);
// Appends these records for one structure. A base of -1: the stage does not use it.
void buildStructUniforms(std::vector<ShUniformInfo>& list, const std::string& prefix,
                         const std::vector<ShUniformInfo>& members, std::int32_t vertexBase, std::int32_t fragmentBase,
                         Texts& texts);

class Symbol;

// Position of a value with samplers in the structure variable that contains it.
struct SamplerPlace {
  const Symbol* structure = nullptr;
  std::int32_t registers = 0;
  std::int32_t parameter = -1;  // first sampler parameter of a structure that is itself a parameter; else -1
};

class Symbol {
 public:
  void SetName(std::string name) { name_ = std::move(name); }
  const std::string& GetName() const { return name_; }
  void SetType(const SymbolType& type) { type_ = type; }
  const SymbolType& GetType() const { return type_; }
  void SetFreq(SymbolFreq freq) { freq_ = freq; }
  SymbolFreq GetFreq() const { return freq_; }
  void SetILID(std::uint32_t id) { ilId_ = id; }
  std::uint32_t GetILID() const { return ilId_; }
  void SetField(std::int32_t component) { field_ = component; }
  std::int32_t GetField() const { return field_; }
  void SetIsArray(bool isArray) { type_.isArray = isArray; }
  bool GetIsArray() const { return type_.isArray; }
  void SetIsOutOrInOut(bool isOut) { isOutOrInOut_ = isOut; }
  bool GetIsOutOrInOut() const { return isOutOrInOut_; }
  std::int32_t GetRegisterUsed() const { return type_.GetRegisterUsed(); }
  std::int32_t GetPackedRegisterUsed() const { return type_.GetPackedRegisterUsed(); }

  // Elements of the array that the shader uses, in the order of their first use.
  void AddArrayElementUsed(std::int32_t index);
  const std::vector<std::int32_t>& GetArrayElementsUsed() const { return elementsUsed_; }
  void useAllElements();
  void useOnly(const std::vector<std::int32_t>& elements);

  Symbol element(int index) const;  // an array element or a matrix column

  ILRegisterType GetRegType() const;
  std::int32_t GetRegId() const;

  // Is it a variable of the shader or the temporary of an output? These can change while operands refer to them.
  bool isVariable() const;
  bool isGlobal() const;  // shared by all functions of a stage

  // Are two declarations of the same name compatible? Array sizes can differ.
  bool matches(const Symbol& other) const;

  std::int32_t arbType = 0;                // GL type
  std::vector<ShUniformInfo> uniformInfo;  // members of a uniform structure
  SamplerPlace samplerPlace;
  // For a global: its initialiser, which is executed before main.
  bool isInitialized = false;
  std::optional<std::vector<float>> initialValue;  // empty: not a constant

 private:
  std::string name_;
  SymbolType type_;
  std::uint32_t ilId_ = noILID;
  std::int32_t field_ = 0;  // component of a scalar that shares its register
  SymbolFreq freq_ = FREQ_LITERAL;
  bool isOutOrInOut_ = false;
  std::vector<std::int32_t> elementsUsed_;
  std::vector<bool> isUsed_;  // by element
};

}  // namespace glsl
