// What the text of an ARB vertex program says, and its form as one array of words, in which it goes to whoever makes a
// program of it.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>
#include <vector>

// A field of a word: `KIND(3)` puts a value there, `KIND.of(word)` reads it.
struct WordField {
  unsigned first, width;

  constexpr std::uint32_t mask() const { return (1u << width) - 1; }
  constexpr std::uint32_t operator()(std::uint32_t value) const { return (value & mask()) << first; }
  constexpr std::uint32_t of(std::uint32_t word) const { return word >> first & mask(); }
};

// Attribute, parameter and output words
inline constexpr WordField BOUND_SLOT{0, 8}, ATTRIBUTE_KIND{12, 4}, ATTRIBUTE_MATERIAL{16, 4}, ATTRIBUTE_INDEX{27, 5};
inline constexpr WordField OUTPUT_KIND{12, 4}, OUTPUT_TEXCOORD{27, 5}, BOUND_BACK{31, 1};
inline constexpr WordField PARAMETER_KIND{11, 5}, PARAMETER_INDEX{24, 8};
inline constexpr WordField LIGHT_PROPERTY{21, 3}, PRODUCT_PROPERTY{21, 2}, PRODUCT_BACK{23, 1};
inline constexpr WordField MATERIAL_PROPERTY{28, 3}, TEXGEN_COORDINATE{24, 3}, TEXGEN_UNIT{27, 5};
inline constexpr WordField MATRIX_MODIFIER{16, 2}, MATRIX_ROW{18, 2}, MATRIX_NAME{21, 3};
inline constexpr WordField ARRAY_FIRST{16, 8}, ARRAY_LAST{24, 8}, OPTION_CODE{24, 8};

// Instructions
inline constexpr WordField SOURCE_COUNT{0, 2}, PREVIOUS_COUNT{2, 2}, INSTRUCTION_INDEX{4, 10}, BRANCH_TARGET{14, 10};
inline constexpr WordField UPDATES_CONDITION{24, 1}, SATURATES{25, 1}, OPCODE{26, 6};
inline constexpr WordField TEXTURE_TARGET{24, 3}, TEXTURE_UNIT{27, 5};
inline constexpr WordField CONDITION{7, 3}, CONDITION_SELECT{10, 8}, DESTINATION_FILE{18, 2}, WRITE_MASK{20, 4};
inline constexpr WordField REGISTER{24, 8};
inline constexpr WordField RELATIVE{0, 1}, RELATIVE_REGISTER{1, 1}, RELATIVE_COMPONENT{2, 2}, RELATIVE_OFFSET{4, 9};
inline constexpr WordField NEGATE{13, 1}, SOURCE_FILE{14, 2}, SOURCE_SELECT{16, 8}, EXTENDED_SELECT{16, 16};

enum AttributeKind : std::uint32_t {
  ATTRIBUTE_POSITION = 1,
  ATTRIBUTE_COLOR,
  ATTRIBUTE_SECONDARY,
  ATTRIBUTE_NORMAL,
  ATTRIBUTE_FOGCOORD,
  ATTRIBUTE_WEIGHT,
  ATTRIBUTE_TEXCOORD,
  ATTRIBUTE_GENERIC = 9,
  ATTRIBUTE_OF_MATERIAL,
};

enum ParameterKind : std::uint32_t {
  PARAMETER_LOCAL = 1,
  PARAMETER_ENV,
  PARAMETER_LIGHT,
  PARAMETER_LIGHT_PRODUCT,
  PARAMETER_MATERIAL,
  PARAMETER_MODEL_AMBIENT,
  PARAMETER_EYE_PLANE,
  PARAMETER_OBJECT_PLANE,
  PARAMETER_TEXENV_COLOR,
  PARAMETER_CLIP_PLANE,
  PARAMETER_FOG_COLOR,
  PARAMETER_FOG_PARAMS,
  PARAMETER_POINT_SIZE,
  PARAMETER_POINT_ATTENUATION,
  PARAMETER_DEPTH_RANGE,
  PARAMETER_MATRIX_ROW,
  PARAMETER_CONSTANT,
};

enum OutputKind : std::uint32_t {
  OUTPUT_POSITION = 1,
  OUTPUT_FOGCOORD,
  OUTPUT_POINT_SIZE,
  OUTPUT_COLOR,
  OUTPUT_SECONDARY,
  OUTPUT_OF_TEXCOORD,
  OUTPUT_DEPTH,
};

struct PPOperation {
  std::uint32_t operation = 0, destination = 0, source[3] = {};
  std::string label;  // where a branch goes

  bool operator==(const PPOperation& other) const {
    return operation == other.operation && destination == other.destination &&
           std::equal(source, source + 3, other.source);
  }
};

struct PPLabel {
  std::string name;
  std::uint32_t instruction;
};

struct PPStream {
  std::uint32_t temporaries = 0, addressRegisters = 0;
  std::vector<std::uint32_t> attributes, parameters, outputs, parameterArrays, options;
  std::vector<PPOperation> operations;
  std::vector<PPLabel> labels;
  std::vector<std::array<float, 4>> constants;
};

// Each appends one thing, with the number that it gets; `fields` are those behind the number and the kind.
void PPStreamAddParamBinding(PPStream& stream, ParameterKind kind, std::uint32_t fields = 0);
void PPStreamAddParamBindingArray(PPStream& stream, std::size_t first);  // of all parameters from this one on
void PPStreamAddAttribBinding(PPStream& stream, std::uint32_t kind, std::uint32_t fields = 0);
void PPStreamAddOutputBinding(PPStream& stream, std::uint32_t kind, std::uint32_t fields = 0);
void PPStreamAddConstant(PPStream& stream, const std::array<float, 4>& values);  // and the parameter that holds it
void PPStreamAddOption(PPStream& stream, std::uint32_t code);
void PPStreamAddLabel(PPStream& stream, std::string name);
void PPStreamAddOperation(PPStream& stream, PPOperation operation);
// So many registers are in use at least.
void PPStreamAddTempUsage(PPStream& stream, std::int64_t count);
void PPStreamAddAddressUsage(PPStream& stream, std::int64_t count);

// The block: eleven words that say where each section begins and how many entries it has, then the sections. Nothing
// ever writes labels or raster operations there, but the words for them exist.
enum PPSection : std::uint32_t {
  PP_TEMPORARIES,  // only a count
  PP_ADDRESS_REGISTERS,
  PP_ATTRIBUTES,
  PP_PARAMETERS,
  PP_OUTPUTS,
  PP_PARAMETER_ARRAYS,
  PP_OPTIONS,
  PP_INSTRUCTIONS,
  PP_LABELS,
  PP_RASTER_OPERATIONS,
  PP_CONSTANTS,
  PP_SECTIONS,
};
inline constexpr WordField SECTION_COUNT{4, 12}, SECTION_OFFSET{16, 16};

using PPStreamBlock = std::vector<std::uint32_t>;

// False: a branch names a label that does not exist.
bool PPStreamResolveBranches(PPStream& stream);
PPStreamBlock PPStreamGetStream(const PPStream& stream);
// Appends what a block holds. Labels are gone by then: branches have their targets.
void PPStreamAttachStream(PPStream& stream, const PPStreamBlock& block);

// Do two programs do the same? What their labels are called does not count.
bool PPStreamCompare(const PPStream& a, const PPStream& b);
std::size_t PPStreamGetTexOperationCount(const PPStream& stream);
// Two attribute, parameter or output words that stand for one value.
constexpr bool sameBinding(std::uint32_t a, std::uint32_t b) { return (a ^ b) >> 8 == 0; }
