// Compiles vertex shaders to native vertex-engine code. An instruction can read one register of each file, except
// temporaries; a second one is copied to a temporary first.
#include <algorithm>

#include "client/context/chip/register_fields.h"
#include "client/shaders/vertex/compiled_program.h"
#include "client/shaders/vertex/optimizer.h"
#include "client/shaders/vertex_programs/shader_registers.h"

namespace {

struct Target {
  std::uint32_t type = PVS_DST_TEMP, index = 0, mask = 0;  // mask 0: the output is not used
};

struct OperationRow {
  GLenum op;
  PvsOperation operation;
};
// Operations that have an equivalent in the vertex engine.
constexpr OperationRow __TavikTCLVSEmitterTable[] = {{GL_OP_DOT4_EXT, PVS_DOT_PRODUCT},
                                                     {GL_OP_MUL_EXT, PVS_MULTIPLY},
                                                     {GL_OP_ADD_EXT, PVS_ADD},
                                                     {GL_OP_MADD_EXT, PVS_MULTIPLY_ADD},
                                                     {GL_OP_FRAC_EXT, PVS_FRACTION},
                                                     {GL_OP_MAX_EXT, PVS_MAXIMUM},
                                                     {GL_OP_MIN_EXT, PVS_MINIMUM},
                                                     {GL_OP_SET_GE_EXT, PVS_SET_GREATER_THAN_EQUAL},
                                                     {GL_OP_SET_LT_EXT, PVS_SET_LESS_THAN},
                                                     {GL_OP_EXP_BASE_2_EXT, PVS_EXP_BASE2},
                                                     {GL_OP_LOG_BASE_2_EXT, PVS_LOG_BASE2},
                                                     {GL_OP_POWER_EXT, PVS_POWER_FUNC_FF},
                                                     {GL_OP_RECIP_EXT, PVS_RECIP_DX},
                                                     {GL_OP_RECIP_SQRT_EXT, PVS_RECIP_SQRT_DX},
                                                     {OP_DST, PVS_DISTANCE_VECTOR},
                                                     {OP_ARL, PVS_FLT2FIX_DX}};

// Swizzles a source word: 0 to 3 are its own lanes, 4 and 5 the constants 0 and 1.
std::uint32_t lanes(std::uint32_t source, std::uint32_t x, std::uint32_t y, std::uint32_t z, std::uint32_t w) {
  std::uint32_t selects = 0, negate = 0;
  const std::uint32_t wanted[] = {x, y, z, w};
  for (unsigned i = 0; i < 4; ++i) {
    selects |= (wanted[i] < 4 ? pvsSelectOf(source, wanted[i]) : wanted[i]) << 3 * i;
    if (wanted[i] < 4) negate |= (pvsNegate(source) >> wanted[i] & 1) << i;
  }
  return pvsWithLanes(source, selects, negate);
}
std::uint32_t negative(std::uint32_t source) { return source ^ 15u << 25; }

class Compiler {
 public:
  Compiler(ContextRecord* ctx, const VertexShaderObject& object, ILVertexShaderVariant& variant)
      : ctx_(ctx), object_(object), variant_(variant), registers_(ctx, object, variant, pvsTemporaries) {}

  bool run(CompiledVertexProgram& program) {
    const std::uint32_t fogMode = variant_.key & VARIANT_KEY_FOG_MODE;
    const bool fog = object_.writes(SHADER_OUT_FOG) && (fogMode || variant_.key & VARIANT_KEY_FOG_PASSED);
    if (fog && fogMode) {
      fog_ = registers_.AllocateInternalTemp();
      variant_.constants.fogConstant = static_cast<std::int32_t>(registers_.takeConstant());
    }
    for (std::uint32_t set = 0; set < 8; ++set) {
      if (!(variant_.key >> (variantKeyRectangles + set) & 1) || !writesSet(set)) continue;
      texels_[set] = registers_.AllocateInternalTemp();
      variant_.constants.rectangleScaleConstant[set] = static_cast<std::int32_t>(registers_.takeConstant());
    }
    __TavikTCLVSInitVertexFormat(program, fog);
    for (std::size_t i = 0; ok_ && i < object_.instructions.size(); ++i) {
      registers_.beginInstruction(i);
      emit(object_.instructions[i]);
      registers_.__TavikTCLVSReleaseDeadTemporaries(i);
    }
    if (object_.instructions.empty()) drawNothing();
    if (fog && fogMode) __TavikTCLVSEmitFogFactor(fogMode);
    __TavikTCLVSEmitRectangleScale();
    registers_.finish();
    return ok_ && registers_.ok && finish(program);
  }

  std::uint32_t slotOf(int output) const { return slots_[output] == noRegister ? pvsOutputs : slots_[output]; }
  std::uint32_t fogLane() const { return fogInSecondary_ ? 3 : 0; }

 private:
  bool writesSet(std::uint32_t set) const { return object_.writes(SHADER_OUT_TEXCOORD + static_cast<int>(set)); }

  // Assigns output slots without gaps, in the order that the chip expects.
  void __TavikTCLVSInitVertexFormat(CompiledVertexProgram& program, bool fog) {
    std::ranges::fill(slots_, noRegister);
    const VaryingRouting routing = varyingRouting(ctx_);
    std::uint32_t next = 0;
    const auto take = [&](int output, std::uint32_t bit) {
      program.outputFormat0 |= bit;
      slots_[output] = next++;
    };
    take(SHADER_OUT_POSITION, VERTEX_OUTPUT_POSITION);
    if (variant_.key & VARIANT_KEY_POINT_SIZE) take(SHADER_OUT_POINT_SIZE, VERTEX_OUTPUT_POINT_SIZE);
    fogInSecondary_ = fog && routing.fogInSecondary();
    const bool back = variant_.key & VARIANT_KEY_BACK_COLORS;
    const bool secondary = object_.writes(SHADER_OUT_SECONDARY) || fogInSecondary_ || back;
    if (object_.writes(SHADER_OUT_COLOR) || secondary) take(SHADER_OUT_COLOR, VERTEX_OUTPUT_COLOR);
    if (secondary) take(SHADER_OUT_SECONDARY, VERTEX_OUTPUT_SECONDARY);
    if (fogInSecondary_) slots_[SHADER_OUT_FOG] = slots_[SHADER_OUT_SECONDARY];
    if (back) {
      take(SHADER_OUT_BACK_COLOR, VERTEX_OUTPUT_BACK_COLOR);
      take(SHADER_OUT_BACK_SECONDARY, VERTEX_OUTPUT_BACK_SECONDARY);
    }
    for (int set = 0; set < 8; ++set) {
      const bool position = routing.position && set == routing.positionSet;
      const bool fogHere = routing.fog && set == routing.fogSet;  // 0 if the program does not write it
      if (!position && !fogHere && !writesSet(static_cast<std::uint32_t>(set))) continue;
      program.outputFormat1 |= outputOfSet(static_cast<std::uint32_t>(set));
      (position ? positionCopy_ : slots_[fogHere ? SHADER_OUT_FOG : SHADER_OUT_TEXCOORD + set]) = next++;
    }
    if (next == 1) {  // the engine needs two
      program.outputFormat1 |= outputOfSet(7);
      ++next;
    }
    program.outputVectorCount = next;
  }

  Target output(int output, std::uint32_t mask) const {
    return slots_[output] == noRegister ? Target{} : Target{PVS_DST_OUTPUT, slots_[output], mask};
  }

  Target fogTarget() const {
    const std::uint32_t slot = slots_[SHADER_OUT_FOG];
    return slot == noRegister ? Target{} : Target{PVS_DST_OUTPUT_X, slot, 1u << fogLane()};
  }

  Target __TavikTCLVSEncodeDestination(const VertexShaderResult& result, std::uint32_t row = 0) {
    if (const VertexShaderSymbol* symbol = result.symbol) {
      if (symbol->storage == VS_STORAGE_ADDRESS) return {PVS_DST_ADDRESS, 0, 1};
      const ShaderPlace* place = registers_.find(symbol);
      if (!place) return fail(), Target{};
      return {PVS_DST_TEMP, place->number + row,
              symbol->dataType == GL_SCALAR_EXT ? 1u << place->component : result.mask};
    }
    if (const std::uint32_t set = result.output - GL_OUTPUT_TEXTURE_COORD0_EXT; set < 8)
      return texels_[set] == noRegister ? output(SHADER_OUT_TEXCOORD + static_cast<int>(set), result.mask)
                                        : Target{PVS_DST_TEMP, texels_[set], result.mask};
    switch (result.output) {
      case GL_OUTPUT_VERTEX_EXT:
        return output(SHADER_OUT_POSITION, result.mask);
      case GL_OUTPUT_COLOR0_EXT:
        return output(SHADER_OUT_COLOR, result.mask);
      case GL_OUTPUT_COLOR1_EXT:
        return output(SHADER_OUT_SECONDARY, fogInSecondary_ ? result.mask & 7 : result.mask);
      case VSOUT_BACK_COLOR0:
        return output(SHADER_OUT_BACK_COLOR, result.mask);
      case VSOUT_BACK_COLOR1:
        return output(SHADER_OUT_BACK_SECONDARY, result.mask);
      case VSOUT_POINT_SIZE:
        return output(SHADER_OUT_POINT_SIZE, 1);
      case GL_OUTPUT_FOG_EXT:
        return fog_ == noRegister ? fogTarget() : Target{PVS_DST_TEMP, fog_, 1};
      default:
        return fail(), Target{};
    }
  }

  std::uint32_t __TavikTCLVSEncodeSource(const VertexShaderSource& from, std::uint32_t row = 0) {
    const ShaderPlace* place = from.symbol ? registers_.find(from.symbol) : nullptr;
    if (from.symbol && !place) return fail(), 0;
    const std::uint32_t select = registers_.select(from);
    std::uint32_t selects = 0, negate = 0;
    for (unsigned i = 0; i < 4; ++i) {
      selects |= (select >> 4 * i & 7) << 3 * i;
      negate |= (select >> (4 * i + 3) & 1) << i;
    }
    if (!place) return pvsSource(PVS_SRC_TEMP, 0, selects, negate);
    const std::uint32_t file = place->file == IL_REG_INPUT   ? PVS_SRC_INPUT
                               : place->file == IL_REG_CONST ? PVS_SRC_CONSTANT
                                                             : PVS_SRC_TEMP;
    const std::uint32_t number = place->number + row + static_cast<std::uint32_t>(from.relative ? from.offset : 0);
    if (number > 255 || (from.relative && file != PVS_SRC_CONSTANT)) return fail(), 0;
    return pvsSource(file, number, selects, negate) | (from.relative ? pvsAddressRelative : 0);
  }

  // ---- Emission -----------------------------------------------------------------------------------------------------

  void fail() { ok_ = false; }

  static bool conflict(std::uint32_t a, std::uint32_t b) {
    if (pvsSourceType(a) != pvsSourceType(b) || pvsSourceType(a) == PVS_SRC_TEMP) return false;
    return (a ^ b) & pvsRegisterBits || pvsIsRelative(a);
  }

  // Copies the whole register to a temporary, from which the instruction then selects its lanes.
  std::uint32_t throughTemporary(std::uint32_t source) {
    const std::uint32_t scratch = __TavikTCLVSFirstFreeTemporary();
    code_.push_back(pvsMove(PVS_DST_TEMP, scratch, 15, pvsWithLanes(source, pvsXyzw)));
    return pvsSource(PVS_SRC_TEMP, scratch, pvsSourceSelects(source), pvsNegate(source));
  }

  std::uint32_t __TavikTCLVSFirstFreeTemporary() {
    scratch_.push_back(registers_.AllocateInternalTemp());
    return scratch_.back();
  }

  void write(PvsOperation operation, const Target& to, std::uint32_t a, std::uint32_t b, std::uint32_t c) {
    if (!to.mask) return;
    if (conflict(a, b)) a = throughTemporary(a);
    if (conflict(a, c) || conflict(b, c)) c = throughTemporary(c);
    if (variant_.key & VARIANT_KEY_SOFT_POINTS && to.type == PVS_DST_OUTPUT &&
        to.index == slots_[SHADER_OUT_POINT_SIZE]) {
      const Value size = value(to.mask);
      code_.push_back(pvsOp3(operation, size.to.type, size.to.index, to.mask, a, b, c));
      operation = PVS_ADD;
      a = size.read;
      b = c = pvsWithLanes(size.read, pvsOnes);
    }
    code_.push_back(pvsOp3(operation, to.type, to.index, to.mask, a, b, c));
    if (to.type == PVS_DST_OUTPUT && to.index == 0 && positionCopy_ != noRegister)
      code_.push_back(pvsOp3(operation, to.type, positionCopy_, to.mask, a, b, c));
  }
  void write(PvsOperation operation, const Target& to, std::uint32_t a) { write(operation, to, a, a, a); }
  void write(PvsOperation operation, const Target& to, std::uint32_t a, std::uint32_t b) {
    if (conflict(a, b)) a = throughTemporary(a);
    write(operation, to, a, b, b);
  }
  void move(const Target& to, std::uint32_t a) { write(PVS_MULTIPLY, to, a, pvsWithLanes(a, pvsOnes)); }

  // An intermediate result. Its register is released after the instruction.
  struct Value {
    Target to;
    std::uint32_t read;
  };
  Value value(std::uint32_t mask = 15) {
    const std::uint32_t number = __TavikTCLVSFirstFreeTemporary();
    return {{PVS_DST_TEMP, number, mask}, pvsSource(PVS_SRC_TEMP, number)};
  }

  bool writesMatrix(const VertexShaderInstruction& i) const {
    return i.result.symbol && i.result.symbol->dataType == GL_MATRIX_EXT;
  }

  void emit(const VertexShaderInstruction& i) {
    std::uint32_t s[3] = {};
    for (unsigned n = 0; n < 3; ++n)
      if (i.source[n].present) s[n] = __TavikTCLVSEncodeSource(i.source[n]);
    const bool byRows = i.op == OP_INSERT && writesMatrix(i);
    const Target to = __TavikTCLVSEncodeDestination(i.result, byRows ? i.component : 0);
    emit(i, to, s);
    for (const std::uint32_t number : scratch_) registers_.releaseTemporary(number);
    scratch_.clear();
  }

  void emit(const VertexShaderInstruction& i, const Target& to, const std::uint32_t (&s)[3]) {
    switch (i.op) {
      case GL_OP_MOV_EXT:
      case OP_SWIZZLE:
      case OP_WRITE_MASK:
      case OP_INSERT:
        return move(to, s[0]);
      case GL_OP_NEGATE_EXT:
        return move(to, negative(s[0]));
      case GL_OP_SUB_EXT:
        return write(PVS_ADD, to, s[0], negative(s[1]));
      case GL_OP_DOT3_EXT:
        return write(PVS_DOT_PRODUCT, to, lanes(s[0], 0, 1, 2, PVS_0), lanes(s[1], 0, 1, 2, PVS_0));
      case OP_EXTRACT: {
        const bool row = i.source[0].symbol && i.source[0].symbol->dataType == GL_MATRIX_EXT;
        const std::uint32_t c = i.component;
        return move(to, row ? __TavikTCLVSEncodeSource(i.source[0], c) : lanes(s[0], c, c, c, c));
      }
      case GL_OP_CLAMP_EXT: {
        const Value larger = value();
        write(PVS_MAXIMUM, larger.to, s[0], s[1]);
        return write(PVS_MINIMUM, to, larger.read, s[2]);
      }
      case GL_OP_FLOOR_EXT: {
        const Value fraction = value();
        write(PVS_FRACTION, fraction.to, s[0]);
        return write(PVS_ADD, to, s[0], negative(fraction.read));
      }
      case GL_OP_ROUND_EXT: {  // 0.5 is 2 to the power of -1
        const Value sum = value(), fraction = value();
        write(PVS_EXP_BASE2, {PVS_DST_TEMP, sum.to.index, 1}, negative(pvsWithLanes(sum.read, pvsOnes)));
        write(PVS_ADD, sum.to, lanes(sum.read, 0, 0, 0, 0), s[0]);
        write(PVS_FRACTION, fraction.to, sum.read);
        return write(PVS_ADD, to, sum.read, negative(fraction.read));
      }
      case GL_OP_CROSS_PRODUCT_EXT: {
        const std::uint32_t a = conflict(s[0], s[1]) ? throughTemporary(s[0]) : s[0], b = s[1];
        const Value product = value();
        write(PVS_MULTIPLY, product.to, lanes(a, 2, 0, 1, PVS_0), lanes(b, 1, 2, 0, PVS_0));
        return write(PVS_MULTIPLY_ADD, to, lanes(a, 1, 2, 0, PVS_1), lanes(b, 2, 0, 1, PVS_1), negative(product.read));
      }
      case GL_OP_MULTIPLY_MATRIX_EXT:
        return multiplyMatrix(i, to, s[1]);
      case GL_OP_INDEX_EXT:
        return index(i, to, s[0]);
      case OP_LIT: {  // raises the base to at least 1 if the exponent is 0: the result must be 1
        const Value base = value();
        const std::uint32_t exponent = lanes(s[0], 3, 3, 3, 3);
        write(PVS_MULTIPLY, base.to, exponent, exponent);
        write(PVS_SET_GREATER_THAN_EQUAL, base.to, negative(base.read), lanes(base.read, PVS_0, PVS_0, PVS_0, PVS_0));
        write(PVS_MAXIMUM, base.to, lanes(s[0], 1, 1, 1, 1), base.read);
        return write(PVS_LIGHT_COEFF_DX, to, base.read, lanes(s[0], 0, 1, 2, 0), s[0]);
      }
      case OP_EXP:
        return write(PVS_EXP_BASE2_DX, to, lanes(s[0], 0, 1, 2, 0));
      case OP_LOG:
        return write(PVS_LOG_BASE2_DX, to, lanes(s[0], 0, 1, 2, 0));
      default:
        break;
    }
    const auto* row = std::ranges::find(__TavikTCLVSEmitterTable, i.op, &OperationRow::op);
    if (row == std::end(__TavikTCLVSEmitterTable)) return fail();
    const unsigned sources = pvsSourceCount(row->operation);
    if (sources == 1)
      write(row->operation, to, s[0]);
    else if (sources == 2)
      write(row->operation, to, s[0], s[1]);
    else
      write(row->operation, to, s[0], s[1], s[2]);
  }

  void multiplyMatrix(const VertexShaderInstruction& i, const Target& to, std::uint32_t vector) {
    const std::uint32_t first = __TavikTCLVSEncodeSource(i.source[0]);
    // The rows are read one after the other: the vector must not be overwritten meanwhile, nor need the same read port.
    const bool overwritten = i.result.symbol && i.result.symbol == i.source[1].symbol;
    if (overwritten || conflict(first, vector)) vector = throughTemporary(vector);
    for (std::uint32_t row = 0; row < 4; ++row)
      write(PVS_DOT_PRODUCT, {to.type, to.index, to.mask & 1u << row}, __TavikTCLVSEncodeSource(i.source[0], row),
            vector);
  }

  // The first source is an index that counts symbols, and a matrix has four registers.
  void index(const VertexShaderInstruction& i, const Target& to, std::uint32_t count) {
    const Target address = {PVS_DST_ADDRESS, 0, 1};
    VertexShaderSource element = i.source[1];
    element.relative = true;
    if (!writesMatrix(i)) {
      write(PVS_FLT2FIX_DX, address, count);
      return move(to, __TavikTCLVSEncodeSource(element));
    }
    const Value four = value(1);
    write(PVS_ADD, four.to, count, count);
    write(PVS_ADD, four.to, four.read, four.read);
    write(PVS_FLT2FIX_DX, address, four.read);
    for (std::uint32_t row = 0; row < 4; ++row)
      move(__TavikTCLVSEncodeDestination(i.result, row), __TavikTCLVSEncodeSource(element, row));
  }

  // ---- End of the program -------------------------------------------------------------------------------------------

  void drawNothing() {  // a position outside the view volume
    const std::uint32_t zero = pvsSource(PVS_SRC_TEMP, 0);
    write(PVS_ADD, output(SHADER_OUT_POSITION, 15), lanes(zero, PVS_1, PVS_1, PVS_1, PVS_1),
          lanes(zero, PVS_1, PVS_1, PVS_1, PVS_0));
  }

  void __TavikTCLVSEmitFogFactor(std::uint32_t mode) {
    const std::uint32_t coordinate = pvsSource(PVS_SRC_TEMP, fog_),
                        constant =
                            pvsSource(PVS_SRC_CONSTANT, static_cast<std::uint32_t>(variant_.constants.fogConstant));
    const Target here = {PVS_DST_TEMP, fog_, 1};
    const std::uint32_t x = lanes(coordinate, 0, 0, 0, 0);
    if (mode == VARIANT_KEY_FOG_LINEAR)
      return write(PVS_DOT_PRODUCT, fogTarget(), lanes(coordinate, PVS_0, PVS_1, 0, PVS_0),
                   lanes(constant, PVS_0, 1, 2, PVS_0));
    if (mode == VARIANT_KEY_FOG_EXP2) write(PVS_MULTIPLY, here, x, x);
    write(PVS_MULTIPLY, here, x, lanes(constant, 2, 2, 2, 2));
    write(PVS_EXP_BASE_E, fogTarget(), x);
  }

  // Fixed-function fragments need normalised coordinates for rectangle textures, not texels.
  void __TavikTCLVSEmitRectangleScale() {
    for (std::uint32_t set = 0; set < 8; ++set) {
      if (texels_[set] == noRegister) continue;
      const auto constant = static_cast<std::uint32_t>(variant_.constants.rectangleScaleConstant[set]);
      write(PVS_MULTIPLY, output(SHADER_OUT_TEXCOORD + static_cast<int>(set), object_.texCoordsWritten[set]),
            pvsSource(PVS_SRC_TEMP, texels_[set]), lanes(pvsSource(PVS_SRC_CONSTANT, constant), 0, 1, PVS_1, PVS_1));
    }
  }

  bool finish(CompiledVertexProgram& program) {
    program.temporariesCount = registers_.temporariesUsed;
    if (code_.empty()) code_.push_back({});
    __TavikTCLVSPostOptimizeProgram(program);
    std::ranges::for_each(code_, useMacro);
    if (code_.size() > vsMaxInstructions || variant_.values.size() > vsConstants || registers_.inputs > vsInputs)
      return false;
    std::ranges::copy(code_, program.instructions);
    program.instructionCount = static_cast<std::uint32_t>(code_.size());
    program.constantCount = static_cast<std::uint32_t>(variant_.values.size());
    program.inputVectorCount = std::max(registers_.inputs, 2u);
    for (std::uint32_t i = 0; i < vsInputs; ++i) program.inputRemap[i] = i;
    program.valid = true;
    vsFillControlWords(program);
    return true;
  }

  // A multiply-add that reads three different temporaries takes two cycles, and needs the macro form of the operation.
  static void useMacro(PvsInstruction& instruction) {
    auto& [word0, a, b, c] = instruction.word;
    const std::uint32_t x = pvsSourceIndex(a), y = pvsSourceIndex(b), z = pvsSourceIndex(c);
    const bool temporaries =
        pvsSourceType(a) == PVS_SRC_TEMP && pvsSourceType(b) == PVS_SRC_TEMP && pvsSourceType(c) == PVS_SRC_TEMP;
    if (pvsOperationOf(word0) == PVS_MULTIPLY_ADD && !(word0 & pvsDual) && temporaries && x != y && y != z && x != z)
      word0 ^= PVS_MULTIPLY_ADD | PVS_MACRO_MULTIPLY_ADD;
  }

  // If the optimiser fails, the code stays unchanged.
  void __TavikTCLVSPostOptimizeProgram(CompiledVertexProgram& program) {
    PvsOptimizerRecord* const optimizer = ctx_->vertexPrograms.optimizer;
    if (!optimizer) return;
    std::vector<PvsInstruction> shorter(2 * code_.size());
    std::uint32_t count = 0, used = 0;
    optimizer->input = code_.data();
    optimizer->inputCount = static_cast<std::uint32_t>(code_.size());
    optimizer->output = shorter.data();
    optimizer->outputCapacity = static_cast<std::uint32_t>(shorter.size());
    optimizer->outputCount = &count;
    optimizer->positionProgram = nullptr;
    optimizer->positionProgramCount = optimizer->positionIndex = optimizer->inputReadIndex = nullptr;
    optimizer->temporariesCount = &used;
    if (PvsOptimize(optimizer) || !count) return;
    shorter.resize(count);
    code_ = std::move(shorter);
    program.temporariesCount = used;
  }

  ContextRecord* ctx_;
  const VertexShaderObject& object_;
  ILVertexShaderVariant& variant_;
  ShaderRegisters registers_;
  std::vector<PvsInstruction> code_;
  std::vector<std::uint32_t> scratch_;  // of the current instruction
  std::uint32_t slots_[SHADER_OUT_COUNT];
  std::uint32_t positionCopy_ = noRegister, fog_ = noRegister;
  bool fogInSecondary_ = false;
  std::uint32_t texels_[8] = {noRegister, noRegister, noRegister, noRegister,
                              noRegister, noRegister, noRegister, noRegister};
  bool ok_ = true;
};

// For running the program on the CPU, with the engine's registers in memory.
std::unique_ptr<EngineProgram> makeEngineProgram(const VertexShaderObject& object, const ILVertexShaderVariant& variant,
                                                 const Compiler& compiler, const CompiledVertexProgram& program) {
  auto engine = std::make_unique<EngineProgram>();
  VertexShaderVariant& run = engine->run;
  static_cast<ChangingConstants&>(run) = variant.constants;
  engine->code.assign(program.instructions, program.instructions + program.instructionCount);
  engine->temporaries.resize(pvsTemporaries);
  engine->inputs.resize(SHADER_INPUT_COUNT);
  engine->constants.resize(variant.values.size());
  run.code = engine->code.data();
  run.instructionCount = program.instructionCount;
  run.temporaries = engine->temporaries.data();
  run.inputs = engine->inputs.data();
  run.inputCount = SHADER_INPUT_COUNT;
  run.constants = engine->constants.data();
  run.constantCapacity = static_cast<std::uint32_t>(engine->constants.size());
  run.writes = object.outputs;
  run.fogLane = compiler.fogLane();
  for (int output = 0; output < SHADER_OUT_COUNT; ++output) {
    run.outputSlot[output] = compiler.slotOf(output);
    if (run.outputSlot[output] == pvsOutputs) run.writes &= ~(1u << output);
  }
  for (const ProgramInput& input : variant.inputs) {
    if (input.attribute > 0) run.attributeOf[input.input] = static_cast<std::uint8_t>(input.attribute);
    const int place = input.array == ARRAY_VERTEX            ? SHADER_POSITION
                      : input.array == ARRAY_NORMAL          ? SHADER_NORMAL
                      : input.array == ARRAY_COLOR           ? SHADER_COLOR
                      : input.array == ARRAY_SECONDARY_COLOR ? SHADER_FRONT_AMBIENT
                      : input.array == ARRAY_FOG_COORD       ? SHADER_FOG_COORD
                      : input.array == ARRAY_WEIGHT          ? SHADER_WEIGHTS
                      : static_cast<unsigned>(input.array - ARRAY_TEX_COORD) < 8
                          ? SHADER_TEXCOORD + input.array - ARRAY_TEX_COORD
                          : -1;
    if (place < 0 || input.value || input.attribute > 0) continue;
    run.reads[place] = true;
    run.inputRegister[place] = input.input;
  }
  return engine;
}

}  // namespace

bool __TavikTCLVSCompileProgram(ContextRecord* ctx, const VertexShaderObject& object, ILVertexShaderVariant& variant) {
  auto* const program = static_cast<CompiledVertexProgram*>(ctx->imports.calloc(1, sizeof(CompiledVertexProgram)));
  if (!program) return false;
  Compiler compiler(ctx, object, variant);
  if (!variant.inputs.complete || !compiler.run(*program)) {
    ctx->imports.free(program);
    return false;
  }
  variant.program.compiledProgram = program;
  variant.program.compiled = 1;
  variant.engine = makeEngineProgram(object, variant, compiler, *program);
  return true;
}
