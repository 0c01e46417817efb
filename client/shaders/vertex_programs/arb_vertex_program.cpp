// ARB vertex programs: a text becomes a vertex shader, which then is compiled and drawn with like any other.
#include "client/shaders/vertex_programs/arb_vertex_program.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "client/core/optional.h"
#include "client/shaders/arb/program_table.h"
#include "client/shaders/arb/vertex_text.h"
#include "client/shaders/vertex/shader_variant.h"
#include "client/state/errors.h"

namespace {

constexpr std::uint32_t negated = 0x8888, selectOne = 5;

struct OperationRow {
  std::uint32_t code;  // OPCODE of the text's instruction
  GLenum op;
};
constexpr OperationRow operations[] = {{0, GL_OP_MOV_EXT},
                                       {1, OP_LIT},
                                       {2, GL_OP_MAX_EXT},  // ABS
                                       {3, GL_OP_FRAC_EXT},
                                       {4, GL_OP_FLOOR_EXT},
                                       {6, GL_OP_RECIP_EXT},
                                       {7, GL_OP_RECIP_SQRT_EXT},
                                       {9, GL_OP_EXP_BASE_2_EXT},
                                       {10, OP_EXP},
                                       {11, GL_OP_LOG_BASE_2_EXT},
                                       {12, OP_LOG},
                                       {16, GL_OP_ADD_EXT},
                                       {17, GL_OP_SUB_EXT},
                                       {18, GL_OP_MUL_EXT},
                                       {19, GL_OP_DOT3_EXT},
                                       {20, GL_OP_DOT4_EXT},
                                       {21, GL_OP_DOT4_EXT},  // DPH
                                       {22, OP_DST},
                                       {23, GL_OP_MIN_EXT},
                                       {24, GL_OP_MAX_EXT},
                                       {25, GL_OP_CROSS_PRODUCT_EXT},
                                       {28, GL_OP_SET_GE_EXT},
                                       {31, GL_OP_SET_LT_EXT},
                                       {34, GL_OP_POWER_EXT},
                                       {37, GL_OP_MADD_EXT},
                                       {38, OP_SWIZZLE},  // SWZ
                                       {42, OP_ARL}};
constexpr std::uint32_t codeABS = 2, codeDPH = 21, codeSWZ = 38, codeARL = 42;

class Converter {
 public:
  Converter(ContextRecord* ctx, const PPStream& program, VertexShaderObject& object)
      : ctx_(ctx), program_(program), object_(object) {}

  bool run() {
    if (program_.temporaries) temporaries_ = make(GL_LOCAL_EXT, program_.temporaries);
    for (const std::uint32_t word : program_.attributes) attributes_.push_back(attribute(word));
    makeParameters();
    colorIsBlack();
    if (!std::ranges::all_of(program_.operations, [this](const PPOperation& o) { return convert(o); })) return false;
    if (std::ranges::find(program_.options, 0u, [](std::uint32_t word) { return OPTION_CODE.of(word); }) !=
        program_.options.end())
      invariantPosition();
    return true;
  }

 private:
  VertexShaderSymbol* make(GLenum storage, std::size_t count) {
    VertexShaderSymbol* made =
        __glVertexShaderAddSymbol(*object_.table, object_.symbols, GL_VECTOR_EXT, storage, false, count);
    if (!made) throw std::bad_alloc();
    return made;
  }

  VertexShaderSymbol* attribute(std::uint32_t word) {
    const std::uint32_t index = ATTRIBUTE_INDEX.of(word);
    const auto bound = [this](std::uint32_t code, std::uint32_t number = 0, GLenum dataType = GL_VECTOR_EXT) {
      return __glBindParameterSymbol(ctx_, code, number, dataType, GL_VARIANT_EXT);
    };
    switch (ATTRIBUTE_KIND.of(word)) {
      case ATTRIBUTE_POSITION:
        return bound(VARIANT_VERTEX);
      case ATTRIBUTE_COLOR:
        return bound(VARIANT_COLOR);
      case ATTRIBUTE_SECONDARY:
        return bound(VARIANT_SECONDARY);
      case ATTRIBUTE_NORMAL:
        return bound(VARIANT_NORMAL);
      case ATTRIBUTE_FOGCOORD:
        return bound(VARIANT_FOGCOORD, 0, GL_SCALAR_EXT);
      case ATTRIBUTE_WEIGHT:
        return bound(VARIANT_WEIGHTS);
      case ATTRIBUTE_TEXCOORD:
        return bound(VARIANT_TEXCOORD, index);
      case ATTRIBUTE_GENERIC:
        return index ? bound(VARIANT_ATTRIBUTE, index) : bound(VARIANT_VERTEX);
      default:
        return nullptr;
    }
  }

  // ---- Parameters: the elements of an array lie side by side, all others are there once --------------------------

  void fill(VertexShaderSymbol& symbol, std::uint32_t word) {
    if (PARAMETER_KIND.of(word) != PARAMETER_CONSTANT) {
      symbol.binding = word;
      return;
    }
    symbol.storage = GL_LOCAL_CONSTANT_EXT;
    symbol.set = true;
    std::ranges::copy(program_.constants[PARAMETER_INDEX.of(word)], symbol.value);
  }

  VertexShaderSymbol* single(std::uint32_t word) {
    const auto sameValue = [&](std::uint32_t other) {
      return PARAMETER_KIND.of(other) == PARAMETER_CONSTANT &&
             std::memcmp(&program_.constants[PARAMETER_INDEX.of(other)], &program_.constants[PARAMETER_INDEX.of(word)],
                         4 * sizeof(float)) == 0;
    };
    const bool constant = PARAMETER_KIND.of(word) == PARAMETER_CONSTANT;
    for (std::size_t i = 0; i < parameters_.size(); ++i) {
      const std::uint32_t other = program_.parameters[i];
      if (parameters_[i] && (constant ? sameValue(other) : sameBinding(word, other))) return parameters_[i];
    }
    VertexShaderSymbol* symbol = make(GL_INVARIANT_EXT, 1);
    fill(*symbol, word);
    return symbol;
  }

  void makeParameters() {
    const std::vector<std::uint32_t>& words = program_.parameters;
    parameters_.resize(words.size());
    for (const std::uint32_t array : program_.parameterArrays) {
      const std::uint32_t first = ARRAY_FIRST.of(array), last = ARRAY_LAST.of(array);
      if (last < first || last >= words.size()) continue;
      VertexShaderSymbol* block = make(GL_INVARIANT_EXT, last - first + 1);
      for (std::uint32_t i = first; i <= last; ++i) {
        parameters_[i] = &block[i - first];
        fill(*parameters_[i], words[i]);
      }
    }
    for (std::size_t i = 0; i < words.size(); ++i)
      if (!parameters_[i]) parameters_[i] = single(words[i]);
  }

  // ---- Instructions -----------------------------------------------------------------------------------------------

  VertexShaderResult output(std::uint32_t word) const {
    const bool back = BOUND_BACK.of(word);
    switch (OUTPUT_KIND.of(word)) {
      case OUTPUT_POSITION:
        return {.output = GL_OUTPUT_VERTEX_EXT};
      case OUTPUT_FOGCOORD:
        return {.output = GL_OUTPUT_FOG_EXT};
      case OUTPUT_POINT_SIZE:
        return {.output = VSOUT_POINT_SIZE};
      case OUTPUT_COLOR:
        return {.output = back ? GLenum{VSOUT_BACK_COLOR0} : GLenum{GL_OUTPUT_COLOR0_EXT}};
      case OUTPUT_SECONDARY:
        return {.output = back ? GLenum{VSOUT_BACK_COLOR1} : GLenum{GL_OUTPUT_COLOR1_EXT}};
      case OUTPUT_OF_TEXCOORD:
        return {.output = GL_OUTPUT_TEXTURE_COORD0_EXT + OUTPUT_TEXCOORD.of(word)};
      default:
        return {};
    }
  }

  static std::uint32_t maskOf(std::uint32_t destination) {
    const std::uint32_t mask = WRITE_MASK.of(destination);  // x first
    return (mask >> 3 & 1) | (mask >> 1 & 2) | (mask << 1 & 4) | (mask << 3 & 8);
  }

  // Without a target: the file or the output does not exist here.
  VertexShaderResult result(const PPOperation& operation, GLenum op) {
    enum { TEMPORARY = 1, OUTPUT = 3 };
    const std::uint32_t destination = operation.destination, number = REGISTER.of(destination);
    VertexShaderResult to;
    if (op == OP_ARL) {
      if (!address_) address_ = make(VS_STORAGE_ADDRESS, 1);
      return {.symbol = address_, .mask = 1};
    }
    if (DESTINATION_FILE.of(destination) == TEMPORARY && number < program_.temporaries)
      to.symbol = temporaries_ + number;
    else if (DESTINATION_FILE.of(destination) == OUTPUT && number < program_.outputs.size())
      to = output(program_.outputs[number]);
    to.mask = maskOf(destination);
    return to;
  }

  VertexShaderSource source(std::uint32_t word) const {
    enum { ATTRIBUTE, TEMPORARY, PARAMETER };
    const std::uint32_t number = REGISTER.of(word), select = SOURCE_SELECT.of(word);
    VertexShaderSource from = {.present = true, .select = NEGATE.of(word) ? negated : 0};
    for (unsigned i = 0; i < 4; ++i) from.select |= (select >> 2 * i & 3) << 4 * i;
    switch (SOURCE_FILE.of(word)) {
      case ATTRIBUTE:
        from.symbol = number < attributes_.size() ? attributes_[number] : nullptr;
        break;
      case TEMPORARY:
        from.symbol = number < program_.temporaries ? temporaries_ + number : nullptr;
        break;
      case PARAMETER:
        from.symbol = number < parameters_.size() ? parameters_[number] : nullptr;
        break;
      default:
        break;
    }
    if (RELATIVE.of(word)) {
      from.relative = true;
      from.offset = static_cast<std::int32_t>(RELATIVE_OFFSET.of(word) << 23) >> 23;  // it has a sign
    }
    return from;
  }

  static std::uint32_t extendedSelect(std::uint32_t word) {
    constexpr std::uint8_t nibbles[16] = {0, 1, 2, 3, 8, 9, 10, 11, 5, 4, 13};
    std::uint32_t select = 0;
    for (unsigned i = 0; i < 4; ++i) select |= std::uint32_t{nibbles[EXTENDED_SELECT.of(word) >> 4 * i & 15]} << 4 * i;
    return select;
  }

  bool convert(const PPOperation& operation) {
    const std::uint32_t code = OPCODE.of(operation.operation);
    const auto* row = std::ranges::find(operations, code, &OperationRow::code);
    if (row == std::end(operations)) return false;
    VertexShaderInstruction instruction = {.op = row->op, .result = result(operation, row->op)};
    if (!instruction.result.symbol && !instruction.result.output) return false;
    const std::uint32_t sources = code == codeSWZ ? 1 : code == codeARL ? 1 : SOURCE_COUNT.of(operation.operation);
    for (std::uint32_t i = 0; i < std::min(sources, 3u); ++i) {
      instruction.source[i] = source(operation.source[i]);
      if (!instruction.source[i].symbol) return false;
    }
    if (code == codeABS) {
      instruction.source[1] = instruction.source[0];
      instruction.source[1].select ^= negated;
    }
    if (code == codeDPH) instruction.source[0].select = (instruction.source[0].select & 0xFFF) | selectOne << 12;
    if (code == codeSWZ) instruction.source[0].select = extendedSelect(operation.source[1]);
    __glVertexShaderProgramAddInstruction(object_, instruction);
    return true;
  }

  // What a program leaves out of the colour is black.
  void colorIsBlack() {
    std::uint32_t written = 0;
    for (const PPOperation& operation : program_.operations) {
      if (OPCODE.of(operation.operation) == codeARL) continue;
      const VertexShaderResult to = result(operation, GL_OP_MOV_EXT);
      if (to.output == GL_OUTPUT_COLOR0_EXT) written |= to.mask;
    }
    constexpr std::uint32_t black = 0x5444;
    if (written != 15)
      __glVertexShaderProgramAddInstruction(object_, {.op = GL_OP_MOV_EXT,
                                                      .result = {.output = GL_OUTPUT_COLOR0_EXT, .mask = 15},
                                                      .source = {{.present = true, .select = black}}});
  }

  // By the steps of the fixed-function programs, so that both draw the same pixels. The text's first attribute is the
  // position, and the first parameters are the matrix.
  void invariantPosition() {
    const auto each = [this](std::uint32_t component) {
      return VertexShaderSource{.present = true, .symbol = attributes_[0], .select = component * 0x1111};
    };
    const auto matrix = [this](std::size_t i) { return VertexShaderSource{.present = true, .symbol = parameters_[i]}; };
    const auto add = [this](const VertexShaderInstruction& i) { __glVertexShaderProgramAddInstruction(object_, i); };
    if (!ctx_->vertexPrograms.ffx.columns) {
      for (std::uint32_t row = 0; row < 4; ++row)
        add({.op = GL_OP_DOT4_EXT,
             .result = {.output = GL_OUTPUT_VERTEX_EXT, .mask = 1u << row},
             .source = {matrix(row), {.present = true, .symbol = attributes_[0]}}});
      return;
    }
    VertexShaderSymbol* sum = make(GL_LOCAL_EXT, 1);
    const VertexShaderSource last = {.present = true, .symbol = sum};
    add({.op = GL_OP_MUL_EXT, .result = {.symbol = sum, .mask = 15}, .source = {matrix(3), each(3)}});
    add({.op = GL_OP_MADD_EXT, .result = {.symbol = sum, .mask = 15}, .source = {matrix(2), each(2), last}});
    add({.op = GL_OP_MADD_EXT, .result = {.symbol = sum, .mask = 15}, .source = {matrix(1), each(1), last}});
    add({.op = GL_OP_MADD_EXT,
         .result = {.output = GL_OUTPUT_VERTEX_EXT, .mask = 15},
         .source = {matrix(0), each(0), last}});
  }

  ContextRecord* ctx_;
  const PPStream& program_;
  VertexShaderObject& object_;
  VertexShaderSymbol *temporaries_ = nullptr, *address_ = nullptr;
  std::vector<VertexShaderSymbol*> attributes_, parameters_;
};

template <class Container>
std::int32_t countOf(const Container& container) {
  return static_cast<std::int32_t>(container.size());
}

}  // namespace

bool glrZOXVPConvertProgram(ContextRecord* ctx, const PPStream& program, VertexShaderObject& object) {
  object.fromProgram = true;
  return Converter(ctx, program, object).run();
}

VertexShaderObject* vertexProgramShader(const ContextRecord* ctx) {
  const ProgramEntry* entry = ctx->arbPrograms.currentVertex;
  return entry && entry->vertex ? entry->vertex->shader.get() : shaderState(ctx).table->emptyProgram.get();
}

std::int64_t vertexProgramValue(const ProgramEntry& entry, GLenum pname) {
  static const VertexProgramObject nothing = {};
  const VertexProgramObject& program = entry.vertex ? *entry.vertex : nothing;
  const ProgramCounts native = program.shader ? program.shader->counts : ProgramCounts{};
  switch (pname) {
    case GL_PROGRAM_INSTRUCTIONS_ARB:
      return program.instructions;
    case GL_PROGRAM_TEMPORARIES_ARB:
      return program.temporaries;
    case GL_PROGRAM_PARAMETERS_ARB:
      return program.parameters;
    case GL_PROGRAM_ATTRIBS_ARB:
      return program.attributes;
    case GL_PROGRAM_ADDRESS_REGISTERS_ARB:
    case GL_PROGRAM_NATIVE_ADDRESS_REGISTERS_ARB:
      return program.addressRegisters;
    case GL_PROGRAM_NATIVE_INSTRUCTIONS_ARB:
      return native.instructions;
    case GL_PROGRAM_NATIVE_TEMPORARIES_ARB:
      return native.locals;
    case GL_PROGRAM_NATIVE_PARAMETERS_ARB:
      return native.invariants + native.localConstants;
    case GL_PROGRAM_NATIVE_ATTRIBS_ARB:
      return native.variants;
    case GL_PROGRAM_UNDER_NATIVE_LIMITS_ARB:
      return program.shader && program.shader->optimized;
    default:
      return -1;
  }
}

extern "C" {

// A text that is refused leaves everything as it was but for the error position and string.
void __glVertexProgramString(ContextRecord* ctx, GLenum format, std::string_view text) {
  ProgramEntry& entry = *ctx->arbPrograms.currentVertex;
  if (entry.vertex && entry.format == format && entry.text == text) return;
  PPStream stream;
  if (!__glParseVertexProgramString(ctx, text, ctx->vertexPrograms.ffx.columns, stream))
    return __glSetError(GL_INVALID_OPERATION);
  auto made = std::make_unique<VertexProgramObject>();
  made->shader = std::make_unique<VertexShaderObject>(shaderState(ctx).table);
  if (!glrZOXVPConvertProgram(ctx, stream, *made->shader)) return __glSetError(GL_INVALID_OPERATION);
  made->instructions = countOf(stream.operations);
  made->temporaries = static_cast<std::int32_t>(stream.temporaries);
  made->parameters = countOf(stream.parameters);
  made->attributes = countOf(stream.attributes);
  made->addressRegisters = static_cast<std::int32_t>(stream.addressRegisters);
  std::string copy(text);

  const std::unique_ptr<VertexProgramObject> before(std::exchange(entry.vertex, made.release()));
  entry.format = format;
  entry.length = static_cast<std::int32_t>(text.size());
  entry.text = std::move(copy);
  VertexShaderObject& shader = *entry.vertex->shader;
  followCurrentShader(ctx);
  definitionChanged(ctx, shader);
  callOptional(ctx->chip.vertexShader.preOptimizeProgram, ctx, &shader);
  if (ctx->chip.vertexShader.compileProgram) ctx->chip.vertexShader.compileProgram(ctx, &shader);
  if (ctx->attribs.enables.flags[ENABLE_VERTEX_PROGRAM]) markVertexShader(ctx, VERTEX_PROGRAM_ALL);
}

void __glBindVertexProgramObject(ContextRecord* ctx, ProgramEntry*) { followCurrentShader(ctx); }

void __glFreeVertexProgramObject(ContextRecord*, ProgramEntry* entry) { delete std::exchange(entry->vertex, nullptr); }

void __glVertexProgramParameterChanged(ContextRecord* ctx, int, GLuint) {
  if (ctx->attribs.enables.flags[ENABLE_VERTEX_PROGRAM]) markVertexShader(ctx, VERTEX_PROGRAM_CONSTANTS);
}
}
