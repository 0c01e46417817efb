// A vertex shader's instructions become a program in the shader language.
#include <algorithm>

#include "client/shaders/il/tokens.h"
#include "client/shaders/vertex/compiled_program.h"
#include "client/shaders/vertex_programs/il_variant.h"

namespace {

constexpr std::uint32_t temporaries = 256, noRegister = ~0u;  // the interpreter has them all

struct OperationRow {
  GLenum op;
  ILOpcode opcode;
  std::uint32_t control;
  unsigned sources;
};
// What is missing has its own way below.
constexpr OperationRow operations[] = {{GL_OP_DOT3_EXT, IL_DP3, 0, 2},
                                       {GL_OP_DOT4_EXT, IL_DP4, 0, 2},
                                       {GL_OP_MUL_EXT, IL_MUL, 0, 2},
                                       {GL_OP_ADD_EXT, IL_ADD, 0, 2},
                                       {GL_OP_MADD_EXT, IL_MAD, 0, 3},
                                       {GL_OP_FRAC_EXT, IL_FRC, 0, 1},
                                       {GL_OP_MAX_EXT, IL_MAX, 0, 2},
                                       {GL_OP_MIN_EXT, IL_MIN, 0, 2},
                                       {GL_OP_SET_GE_EXT, IL_SET, IL_GE, 2},
                                       {GL_OP_SET_LT_EXT, IL_SET, IL_LT, 2},
                                       {GL_OP_CLAMP_EXT, IL_CLAMP, 0, 3},
                                       {GL_OP_FLOOR_EXT, IL_FLR, 0, 1},
                                       {GL_OP_ROUND_EXT, IL_ROUND, 0, 1},
                                       {GL_OP_EXP_BASE_2_EXT, IL_EXP2, 0, 1},
                                       {GL_OP_LOG_BASE_2_EXT, IL_LOG2, 0, 1},
                                       {GL_OP_POWER_EXT, IL_POW, 0, 2},
                                       {GL_OP_RECIP_EXT, IL_RCP, IL_ZERO_LARGE, 1},
                                       {GL_OP_RECIP_SQRT_EXT, IL_RSQ, IL_ZERO_LARGE, 1},
                                       {GL_OP_SUB_EXT, IL_SUB, 0, 2},
                                       {GL_OP_CROSS_PRODUCT_EXT, IL_CRS, 0, 2},
                                       {GL_OP_MOV_EXT, IL_MOV, 0, 1},
                                       {OP_SWIZZLE, IL_MOV, 0, 1},
                                       {OP_WRITE_MASK, IL_MOV, 0, 1},
                                       {OP_LIT, IL_LIT, 0, 1},
                                       {OP_DST, IL_DST, 0, 2},
                                       {OP_EXP, IL_EXPP, 0, 1},
                                       {OP_ARL, IL_MOVA, 0, 1}};

struct Place {
  ILRegisterType type;
  std::uint32_t number;         // a matrix takes the next three too, a row each
  std::uint32_t component = 0;  // of a scalar
};

// Which of the temporaries hold what.
class Temporaries {
 public:
  // 4: the register is taken whole.
  std::uint32_t take(int registers, std::uint32_t components, std::uint32_t& component) {
    component = 0;
    if (components == 1)
      for (std::uint32_t i = 0; i < temporaries; ++i)
        if (used_[i] && used_[i] < 4) return component = used_[i]++, i;
    for (std::uint32_t i = 0; i + static_cast<std::uint32_t>(registers) <= temporaries; ++i) {
      if (std::any_of(used_ + i, used_ + i + registers, [](std::uint32_t u) { return u; })) continue;
      std::fill_n(used_ + i, registers, components);
      return i;
    }
    return noRegister;
  }
  void release(std::uint32_t first, int registers) { std::fill_n(used_ + first, registers, 0u); }

 private:
  std::uint32_t used_[temporaries] = {};  // components
};

class Translator {
 public:
  Translator(ContextRecord* ctx, const VertexShaderObject& object, ILVertexShaderVariant& variant)
      : ctx_(ctx), object_(object), variant_(variant), stream_(variant.program.stream) {}

  bool run() {
    ilAppend(stream_, ctx_, ilVersionToken);
    ilAppend(stream_, ctx_, ilVertexHeader);
    assignInputs();
    assignConstants();
    indexesLocals_ = std::ranges::any_of(object_.instructions, [](const VertexShaderInstruction& i) {
      return i.op == GL_OP_INDEX_EXT && i.source[1].symbol && i.source[1].symbol->storage == GL_LOCAL_EXT;
    });
    const std::uint32_t fogMode = variant_.key & VARIANT_KEY_FOG_MODE;
    const bool fog = object_.writes(SHADER_OUT_FOG) && (fogMode || variant_.key & VARIANT_KEY_FOG_PASSED);
    if (fog) fog_ = internalTemporary();
    if (fog && fogMode) variant_.constants.fogConstant = static_cast<std::int32_t>(constants_++);
    for (std::uint32_t set = 0; set < 8; ++set) {
      if (!(variant_.key >> (variantKeyRectangles + set) & 1) || !object_.writes(SHADER_OUT_TEXCOORD + int(set)))
        continue;
      texels_[set] = internalTemporary();
      variant_.constants.rectangleScaleConstant[set] = static_cast<std::int32_t>(constants_++);
    }
    for (std::size_t i = 0; ok_ && i < object_.instructions.size(); ++i) {
      const VertexShaderInstruction& instruction = object_.instructions[i];
      if (instruction.result.symbol) placeLocal(*instruction.result.symbol);
      for (const VertexShaderSource& source : instruction.source)
        if (source.symbol) placeLocal(*source.symbol);
      emit(instruction);
      variant_.counts.locals = std::max(variant_.counts.locals, liveLocals_);
      releaseDead(i);
    }
    if (object_.instructions.empty()) drawNothing();
    if (fog) finishFog(fogMode);
    finishTexels();
    ilEmit(stream_, ctx_, ilOpcodeToken(IL_END));
    variant_.values.resize(constants_);
    variant_.program.constantCount = std::min(constants_, vsConstants);
    variant_.program.failed = constants_ > vsConstants || !variant_.inputs.complete;
    variant_.constants.fromArbProgram = object_.fromProgram;
    variant_.counts.instructions = static_cast<std::int32_t>(object_.instructions.size());
    return ok_ && !stream_.failed;
  }

 private:
  // ---- Inputs -----------------------------------------------------------------------------------------------------

  template <class Do>
  void forEachRead(Do run) const {
    for (const VertexShaderInstruction& instruction : object_.instructions)
      for (const VertexShaderSource& source : instruction.source)
        if (source.symbol) run(source);
  }

  // GL's own attributes come by latches of their own; the others take what is left.
  void assignInputs() {
    InputLatches latches;
    std::uint32_t next = 1;
    latches.own(0, 0, ARRAY_VERTEX);
    std::vector<const VertexShaderSymbol*> others;
    forEachRead([&](const VertexShaderSource& source) {
      const VertexShaderSymbol& symbol = *source.symbol;
      if (symbol.storage != GL_VARIANT_EXT || places_.contains(&symbol)) return;
      variant_.counts.variants++;
      const bool vertex = symbol.bound && symbol.code == VARIANT_VERTEX;
      places_[&symbol] = {IL_REG_INPUT, vertex ? 0 : next};
      if (vertex) return;
      if (!ownLatch(latches, symbol, next)) others.push_back(&symbol);
      next += static_cast<std::uint32_t>(symbol.registers());
    });
    for (const VertexShaderSymbol* symbol : others) addOther(latches, *symbol, places_[symbol].number);
    variant_.inputs = latches.finish();
    variant_.program.inputCount = std::max(next, 2u);
    for (std::uint32_t i = 0; i < next; ++i)
      ilEmit(stream_, ctx_, ilOpcodeToken(IL_DCLINPUT, i), {ilDestination(IL_REG_INPUT, i)});
    for (const auto& [symbol, place] : places_) noteKind(*symbol, place.number);
    variant_.program.inputKinds[0] = IL_INPUT_POSITION;
  }

  bool ownLatch(InputLatches& latches, const VertexShaderSymbol& symbol, std::uint32_t input) const {
    if (!symbol.bound) return false;
    switch (symbol.code) {
      case VARIANT_NORMAL:
        return latches.own(input, 1, ARRAY_NORMAL);
      case VARIANT_TEXCOORD:
        return latches.own(input, 10 + static_cast<int>(symbol.index),
                           ARRAY_TEX_COORD + static_cast<int>(symbol.index));
      case VARIANT_COLOR:
        return latches.own(input, 2, ARRAY_COLOR);
      case VARIANT_SECONDARY:
        return latches.own(input, 3, ARRAY_SECONDARY_COLOR);
      case VARIANT_FOGCOORD:
        return latches.own(input, 18, ARRAY_FOG_COORD);
      case VARIANT_WEIGHTS:
        return latches.own(input, 19, ARRAY_WEIGHT);
      default:
        break;
    }
    // Where glMaterial writes them: ambient, diffuse, specular and emission of the front, then of the back.
    constexpr int materialLatches[] = {3, 4, 5, 0, 7, 8, 9, 6};
    const std::uint32_t part = symbol.code - VARIANT_MATERIAL;
    return part < 8 && materialLatches[part] && latches.material(input, materialLatches[part], valueOf(symbol));
  }

  const float* valueOf(const VertexShaderSymbol& symbol) const {
    if (!symbol.bound) return symbol.value;
    const LightingAttribs& lighting = ctx_->attribs.lighting;
    if (symbol.code >= VARIANT_SHININESS)
      return symbol.code == VARIANT_SHININESS ? &lighting.front.shininess : &lighting.back.shininess;
    constexpr decltype(&MaterialRecord::ambient) parts[] = {&MaterialRecord::ambient, &MaterialRecord::diffuse,
                                                            &MaterialRecord::specular, &MaterialRecord::emission};
    const std::uint32_t part = symbol.code - VARIANT_MATERIAL;
    return (part < 4 ? lighting.front : lighting.back).*parts[part % 4];
  }

  void addOther(InputLatches& latches, const VertexShaderSymbol& symbol, std::uint32_t input) {
    if (symbol.bound && symbol.code == VARIANT_ATTRIBUTE) {
      latches.generic(input, static_cast<int>(symbol.index));
      return;
    }
    const int components = std::min(symbol.components(), 4);
    for (int row = 0; row < symbol.registers(); ++row)
      latches.variant(input + static_cast<std::uint32_t>(row), symbol.bound ? 0 : symbol.id, valueOf(symbol) + 4 * row,
                      components);
  }

  // For the interpreter
  void noteKind(const VertexShaderSymbol& symbol, std::uint32_t input) {
    if (input >= std::size(variant_.program.inputKinds)) return;
    std::uint32_t& kind = variant_.program.inputKinds[input];
    // What is nobody's but the shader's has its register's number, as the vertices are filled.
    kind = IL_INPUT_GENERIC + input;
    if (!symbol.bound) return;
    switch (symbol.code) {
      case VARIANT_NORMAL:
        kind = IL_INPUT_NORMAL;
        return;
      case VARIANT_TEXCOORD:
        kind = IL_INPUT_TEXCOORD + symbol.index;
        return;
      case VARIANT_COLOR:
        kind = IL_INPUT_COLOR;
        return;
      case VARIANT_SECONDARY:
        kind = IL_INPUT_SECONDARY;
        return;
      case VARIANT_FOGCOORD:
        kind = IL_INPUT_FOG;
        return;
      case VARIANT_WEIGHTS:
        kind = IL_INPUT_WEIGHTS;
        return;
      case VARIANT_ATTRIBUTE:
        kind = IL_INPUT_GENERIC + symbol.index;
        return;
      default:
        return;
    }
  }

  // ---- Constants --------------------------------------------------------------------------------------------------

  // Symbols that were made together lie side by side. A relative address may point before the first one; the constants
  // then begin so much later.
  void assignConstants() {
    forEachRead([this](const VertexShaderSource& source) {
      const bool constant =
          source.symbol->storage == GL_INVARIANT_EXT || source.symbol->storage == GL_LOCAL_CONSTANT_EXT;
      if (!constant || places_.contains(source.symbol)) return;
      for (const VertexShaderSymbol& symbol : *source.symbol->block) {
        places_[&symbol] = {IL_REG_CONST, constants_};
        constants_ += static_cast<std::uint32_t>(symbol.registers());
        (symbol.storage == GL_INVARIANT_EXT ? variant_.counts.invariants : variant_.counts.localConstants)++;
      }
    });
    std::int32_t lowest = 0;
    forEachRead([&](const VertexShaderSource& source) {
      if (source.relative && places_.contains(source.symbol))
        lowest = std::min(lowest, static_cast<std::int32_t>(places_[source.symbol].number) + source.offset);
    });
    const auto shift = static_cast<std::uint32_t>(-lowest);
    constants_ += shift;
    for (auto& [symbol, place] : places_) {
      if (place.type != IL_REG_CONST) continue;
      place.number += shift;
      const bool follows = symbol->bound || symbol->binding;
      ShaderConstant constant = {.value = follows ? nullptr : symbol->value,
                                 .state = symbol->binding ? symbol->binding : symbol->code,
                                 .index = symbol->index,
                                 .components = static_cast<std::uint32_t>(symbol->components()),
                                 .slot = {}};
      for (std::uint32_t row = 0; row < 4; ++row) constant.slot[row] = place.number + row;
      variant_.constants.changing.push_back(constant);
    }
  }

  // ---- Temporaries ------------------------------------------------------------------------------------------------

  std::uint32_t internalTemporary() {
    std::uint32_t component;
    const std::uint32_t taken = temporaries_.take(1, 4, component);
    if (taken == noRegister) ok_ = false;
    return taken;
  }

  void placeLocal(const VertexShaderSymbol& symbol) {
    if (symbol.storage != GL_LOCAL_EXT || places_.contains(&symbol)) return;
    if (indexesLocals_) return placeBlock(*symbol.block);
    Place place = {IL_REG_TEMP, 0};
    place.number = temporaries_.take(symbol.registers(), symbol.dataType == GL_SCALAR_EXT ? 1 : 4, place.component);
    if (place.number == noRegister) {
      ok_ = false;
      place.number = 0;
    }
    places_[&symbol] = place;
    liveLocals_++;
  }

  // Relative addresses lead from one to the next.
  void placeBlock(const SymbolBlock& block) {
    std::uint32_t component;
    const int each = block[0].registers();
    std::uint32_t next = temporaries_.take(each * static_cast<int>(block.size()), 4, component);
    if (next == noRegister) ok_ = false;
    for (const VertexShaderSymbol& symbol : block) {
      places_[&symbol] = {IL_REG_TEMP, next};
      next += static_cast<std::uint32_t>(each);
      liveLocals_++;
    }
  }

  // Nobody reads it any more before it is written whole.
  bool isDead(const VertexShaderSymbol& symbol, std::size_t after) const {
    const std::uint32_t whole = symbol.dataType == GL_VECTOR_EXT ? 15 : 1;
    std::uint32_t written = 0;
    for (std::size_t i = after + 1; i < object_.instructions.size(); ++i) {
      const VertexShaderInstruction& next = object_.instructions[i];
      for (const VertexShaderSource& source : next.source)
        if (source.symbol == &symbol) return false;
      if (next.result.symbol != &symbol) continue;
      if (symbol.dataType == GL_MATRIX_EXT) return false;  // row by row
      written |= next.result.mask;
      if ((written & whole) == whole) return true;
    }
    return true;
  }

  void releaseDead(std::size_t instruction) {
    if (indexesLocals_) return;
    std::erase_if(places_, [&](const auto& entry) {
      const auto& [symbol, place] = entry;
      if (place.type != IL_REG_TEMP || symbol->dataType == GL_SCALAR_EXT || !isDead(*symbol, instruction)) return false;
      temporaries_.release(place.number, symbol->registers());
      liveLocals_--;
      return true;
    });
    // Scalars share a register, which goes with the last of them.
    for (std::uint32_t number = 0; number < temporaries; ++number) {
      const auto here = [&](const auto& entry) {
        return entry.second.type == IL_REG_TEMP && entry.first->dataType == GL_SCALAR_EXT &&
               entry.second.number == number;
      };
      if (std::ranges::none_of(places_, here) ||
          !std::ranges::all_of(places_, [&](const auto& e) { return !here(e) || isDead(*e.first, instruction); }))
        continue;
      liveLocals_ -= static_cast<std::int32_t>(std::erase_if(places_, here));
      temporaries_.release(number, 1);
    }
  }

  // ---- Operands ---------------------------------------------------------------------------------------------------

  ILOperand fail() { return ok_ = false, ILOperand{}; }

  // No register: nobody wants the output.
  ILOperand destination(const VertexShaderResult& result, std::uint32_t row = 0) {
    const auto to = [&](ILRegisterType type, std::uint32_t number) {
      return ilDestination(type, number, ilWriteMask(result.mask));
    };
    if (const VertexShaderSymbol* symbol = result.symbol) {
      if (symbol->storage == VS_STORAGE_ADDRESS) return ilDestination(IL_REG_ADDRESS, 0, ilWriteMask(1));
      const Place& place = places_[symbol];
      const std::uint32_t mask = symbol->dataType == GL_SCALAR_EXT ? 1u << place.component : result.mask;
      return ilDestination(place.type, place.number + row, ilWriteMask(mask));
    }
    if (const std::uint32_t set = result.output - GL_OUTPUT_TEXTURE_COORD0_EXT; set < 8)
      return texels_[set] == noRegister ? to(IL_REG_TEXCOORD, set) : to(IL_REG_TEMP, texels_[set]);
    switch (result.output) {
      case GL_OUTPUT_VERTEX_EXT:
        return to(IL_REG_POSITION, 0);
      case GL_OUTPUT_COLOR0_EXT:
        return to(IL_REG_COLOR, 0);
      case GL_OUTPUT_COLOR1_EXT:
        return to(IL_REG_SECONDARY, 0);
      case VSOUT_BACK_COLOR0:
        return variant_.key & VARIANT_KEY_BACK_COLORS ? to(IL_REG_COLOR, 1) : ILOperand{};
      case VSOUT_BACK_COLOR1:
        return variant_.key & VARIANT_KEY_BACK_COLORS ? to(IL_REG_SECONDARY, 1) : ILOperand{};
      case VSOUT_POINT_SIZE:
        return variant_.key & VARIANT_KEY_POINT_SIZE ? ilDestination(IL_REG_POINT_SIZE, 0, ilWriteMask(1))
                                                     : ILOperand{};
      case GL_OUTPUT_FOG_EXT:
        return fog_ == noRegister ? ILOperand{} : ilDestination(IL_REG_TEMP, fog_, ilWriteMask(1));
      default:
        return fail();
    }
  }

  // Selectors that are no constants, replaced.
  template <class Replace>
  static std::uint32_t replaced(std::uint32_t select, Replace replace) {
    std::uint32_t result = 0;
    for (unsigned shift = 0; shift < 16; shift += 4) {
      const std::uint32_t nibble = select >> shift & 15;
      result |= ((nibble & 7) < 4 ? replace(nibble & 3) | (nibble & 8) : nibble) << shift;
    }
    return result;
  }

  ILOperand source(const VertexShaderSource& from, std::uint32_t row = 0) {
    const VertexShaderSymbol* symbol = from.symbol;
    if (!symbol) return ilSource(IL_REG_TEMP, 0, from.select);
    const auto found = places_.find(symbol);
    if (found == places_.end()) return fail();
    const Place& place = found->second;
    std::uint32_t select = from.select;
    if (symbol->bound && symbol->code == VARIANT_FOGCOORD) {
      select = replaced(select, [](std::uint32_t c) { return c == 0 ? 0u : c == 3 ? 5u : 4u; });
    } else if (symbol->dataType == GL_SCALAR_EXT) {
      select = replaced(select, [&](std::uint32_t) { return place.component; });
    } else if (symbol->bound && symbol->code == VARIANT_NORMAL) {
      select = replaced(select, [](std::uint32_t c) { return c < 3 ? c : 4u; });
    }
    const auto offset = static_cast<std::uint32_t>(from.relative ? from.offset : 0);
    ILOperand operand = ilSource(place.type, place.number + row + offset, select);
    if (from.relative) operand.token |= ilHasRelative;
    return operand;
  }

  void write(ILOpcode opcode, std::uint32_t control, const ILOperand& to, std::initializer_list<ILOperand> sources) {
    if (!to.token) return;
    ILOperand operands[4] = {to};
    std::ranges::copy(sources, operands + 1);
    const std::uint32_t token = ilOpcodeToken(opcode, control);
    if (sources.size() == 1)
      ilEmit(stream_, ctx_, token, {operands[0], operands[1]});
    else if (sources.size() == 2)
      ilEmit(stream_, ctx_, token, {operands[0], operands[1], operands[2]});
    else
      ilEmit(stream_, ctx_, token, {operands[0], operands[1], operands[2], operands[3]});
  }

  // ---- Instructions -----------------------------------------------------------------------------------------------

  bool writesMatrix(const VertexShaderInstruction& i) const {
    return i.result.symbol && i.result.symbol->dataType == GL_MATRIX_EXT;
  }

  void emit(const VertexShaderInstruction& i) {
    const VertexShaderSource(&s)[3] = i.source;
    switch (i.op) {
      case GL_OP_INDEX_EXT:
        return index(i);
      case GL_OP_NEGATE_EXT: {
        VertexShaderSource from = s[0];
        from.select ^= 0x8888;
        return write(IL_MOV, 0, destination(i.result), {source(from)});
      }
      case GL_OP_MULTIPLY_MATRIX_EXT:
        return write(IL_MMUL, 0, destination(i.result), {source(s[1]), source(s[0])});
      case OP_INSERT:
        return write(IL_MOV, 0, destination(i.result, writesMatrix(i) ? i.component : 0), {source(s[0])});
      case OP_EXTRACT: {
        VertexShaderSource from = s[0];
        const bool row = from.symbol && from.symbol->dataType == GL_MATRIX_EXT;
        if (!row) from.select = (from.select >> 4 * i.component & 15) * 0x1111;
        return write(IL_MOV, 0, destination(i.result), {source(from, row ? i.component : 0)});
      }
      case OP_LOG: {  // of the absolute value
        ILOperand from = source(s[0]);
        const std::uint32_t modifier = from.sourceModifier();
        from.token |= ilHasModifier;
        from.modifier = ilReplicate(ilSelectOf(modifier, 0)) | ilAbsolute;
        return write(IL_LOGP, 0, destination(i.result), {from});
      }
      default:
        break;
    }
    const auto* row = std::ranges::find(operations, i.op, &OperationRow::op);
    if (row == std::end(operations)) return void(fail());
    const ILOperand to = destination(i.result);
    if (row->sources == 1)
      write(row->opcode, row->control, to, {source(s[0])});
    else if (row->sources == 2)
      write(row->opcode, row->control, to, {source(s[0]), source(s[1])});
    else
      write(row->opcode, row->control, to, {source(s[0]), source(s[1]), source(s[2])});
  }

  // The first source counts symbols, and a matrix has four registers.
  void index(const VertexShaderInstruction& i) {
    VertexShaderSource element = i.source[1];
    element.relative = true;
    const ILOperand address = ilDestination(IL_REG_ADDRESS, 0, ilWriteMask(1));
    if (!writesMatrix(i)) {
      write(IL_MOVA, 0, address, {source(i.source[0])});
      return write(IL_MOV, 0, destination(i.result), {source(element)});
    }
    const std::uint32_t scratch = internalTemporary();
    if (scratch == noRegister) return;
    const ILOperand to = ilDestination(IL_REG_TEMP, scratch, ilWriteMask(1)), from = ilSource(IL_REG_TEMP, scratch);
    write(IL_ADD, 0, to, {source(i.source[0]), source(i.source[0])});
    write(IL_ADD, 0, to, {from, from});
    write(IL_MOVA, 0, address, {from});
    temporaries_.release(scratch, 1);
    for (std::uint32_t row = 0; row < 4; ++row) write(IL_MOV, 0, destination(i.result, row), {source(element, row)});
  }

  // ---- What is left at the end -------------------------------------------------------------------------------------

  // Outside the view.
  void drawNothing() {
    write(IL_ADD, 0, ilDestination(IL_REG_POSITION, 0),
          {ilSource(IL_REG_TEMP, 0, 0x5555), ilSource(IL_REG_TEMP, 0, 0x4555)});
  }

  void finishFog(std::uint32_t mode) {
    const ILOperand value = ilDestination(IL_REG_TEMP, fog_, ilWriteMask(1)), fog = ilDestination(IL_REG_FOG, 0);
    const ILOperand x = ilSource(IL_REG_TEMP, fog_, ilReplicate(IL_X));
    if (!mode) return write(IL_MOV, 0, fog, {x});
    const auto constant = static_cast<std::uint32_t>(variant_.constants.fogConstant);
    if (mode == VARIANT_KEY_FOG_LINEAR)
      return write(IL_DP4, 0, fog,
                   {ilSource(IL_REG_TEMP, fog_, ilSelect(IL_0, IL_1, IL_X, IL_0)),
                    ilSource(IL_REG_CONST, constant, ilSelect(IL_0, IL_Y, IL_Z, IL_0))});
    if (mode == VARIANT_KEY_FOG_EXP2) write(IL_MUL, 0, value, {x, x});
    write(IL_MUL, 0, value, {x, ilSource(IL_REG_CONST, constant, ilReplicate(IL_Z))});
    write(IL_EXPE, 0, fog, {x});
  }

  // The fixed fragment stage wants fractions of a rectangle texture, not texels.
  void finishTexels() {
    for (std::uint32_t set = 0; set < 8; ++set) {
      if (texels_[set] == noRegister) continue;
      const auto constant = static_cast<std::uint32_t>(variant_.constants.rectangleScaleConstant[set]);
      write(IL_MUL, 0, ilDestination(IL_REG_TEXCOORD, set, ilWriteMask(object_.texCoordsWritten[set])),
            {ilSource(IL_REG_TEMP, texels_[set]), ilSource(IL_REG_CONST, constant, ilSelect(IL_X, IL_Y, IL_1, IL_1))});
    }
  }

  ContextRecord* ctx_;
  const VertexShaderObject& object_;
  ILVertexShaderVariant& variant_;
  ILTokenStream& stream_;
  std::unordered_map<const VertexShaderSymbol*, Place> places_;
  Temporaries temporaries_;
  std::uint32_t constants_ = 0;
  std::int32_t liveLocals_ = 0;
  std::uint32_t fog_ = noRegister;
  std::uint32_t texels_[8] = {noRegister, noRegister, noRegister, noRegister,
                              noRegister, noRegister, noRegister, noRegister};
  bool indexesLocals_ = false;
  bool ok_ = true;
};

}  // namespace

bool translateVertexShader(ContextRecord* ctx, const VertexShaderObject& object, ILVertexShaderVariant& variant) {
  return Translator(ctx, object, variant).run();
}
