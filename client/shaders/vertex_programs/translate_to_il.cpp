// Translates vertex shaders to IL.
#include <algorithm>

#include "client/context/shaders/tokens.h"
#include "client/shaders/vertex/compiled_program.h"
#include "client/shaders/vertex_programs/shader_registers.h"

namespace {

// Sizes the allocator's table; a shader that needs more makes the translation fail.
constexpr std::uint32_t temporaries = 256;  // as many as the interpreter has

// One GL operation that maps to a single IL instruction. The control value goes into the opcode
// token, for example the comparison of IL_SET, and sources tells how many operands to pass on.
struct OperationRow {
  GLenum op;
  ILOpcode opcode;
  std::uint32_t control;
  unsigned sources;
};
// Operations that are missing here are translated one by one below.
constexpr OperationRow ILVSOperationTable[] = {{GL_OP_DOT3_EXT, IL_DP3, 0, 2},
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
                                               {GL_OP_MOV_EXT, IL_MOV, 0, 1},
                                               {OP_SWIZZLE, IL_MOV, 0, 1},
                                               {OP_WRITE_MASK, IL_MOV, 0, 1},
                                               {OP_DST, IL_DST, 0, 2},
                                               {OP_EXP, IL_EXPP, 0, 1},
                                               {OP_ARL, IL_MOVA, 0, 1}};

// Writes the IL of one shader into the variant's token stream, in a single pass over the
// instructions. Operands are looked up in the register allocator. Errors do not throw: they clear
// ok_, mark the allocator or mark the stream, and run combines the three.
class Translator {
 public:
  // Creating registers_ already assigns inputs and constants and resets parts of the variant, so
  // run can declare the inputs at once.
  Translator(ContextRecord* ctx, const VertexShaderObject& object, ILVertexShaderVariant& variant)
      : ctx_(ctx),
        object_(object),
        variant_(variant),
        stream_(variant.program.stream),
        registers_(ctx, object, variant, temporaries) {}

  bool run() {
    ilAppend(stream_, ctx_, ilVersionToken);
    ilAppend(stream_, ctx_, ilVertexHeader);
    for (std::uint32_t i = 0; i < registers_.inputs; ++i)
      ilEmit(stream_, ctx_, ilOpcodeToken(IL_DCLINPUT, i), {ilDestination(IL_REG_INPUT, i)});
    // A fog value is needed only if the shader writes one and the key either names a fog mode or
    // asks for the value to be passed on.
    const std::uint32_t fogMode = variant_.key & VARIANT_KEY_FOG_MODE;
    const bool fog = object_.writes(SHADER_OUT_FOG) && (fogMode || variant_.key & VARIANT_KEY_FOG_PASSED);
    // Taken before the first instruction and not released, so no local of the shader can get this
    // register and the fog value survives until AssembleFog.
    if (fog) fog_ = registers_.AllocateInternalTemp();
    if (fog && fogMode) variant_.constants.fogConstant = static_cast<std::int32_t>(registers_.takeConstant());
    for (std::uint32_t set = 0; set < 8; ++set) {
      // Sets that the shader does not write, or that need no scaling, keep noRegister and go
      // directly to their output.
      if (!(variant_.key >> (variantKeyRectangles + set) & 1) || !object_.writes(SHADER_OUT_TEXCOORD + int(set)))
        continue;
      texels_[set] = registers_.AllocateInternalTemp();
      variant_.constants.rectangleScaleConstant[set] = static_cast<std::int32_t>(registers_.takeConstant());
    }
    for (std::size_t i = 0; ok_ && i < object_.instructions.size(); ++i) {
      // The order is fixed: emit finds only symbols that already have a place, and the release
      // must wait until the instruction has read its sources.
      registers_.beginInstruction(i);
      emit(object_.instructions[i]);
      registers_.__TavikTCLVSReleaseDeadTemporaries(i);
    }
    if (object_.instructions.empty()) drawNothing();
    // Fog and scaled coordinates come after all instructions, because the shader may write these
    // outputs several times or one component at a time.
    if (fog) AssembleFog(fogMode);
    finishTexels();
    ilEmit(stream_, ctx_, ilOpcodeToken(IL_END));
    registers_.finish();
    // The allocator goes on with register 0 when it runs out, so its flag has to be tested here
    // before the stream is used.
    return ok_ && registers_.ok && !stream_.failed;
  }

 private:
  // ---- Operands ---------------------------------------------------------------------------------------------------

  ILOperand fail() { return ok_ = false, ILOperand{}; }

  // Empty operand: the output is not used.
  ILOperand destination(const VertexShaderResult& result, std::uint32_t row = 0) {
    const auto to = [&](ILRegisterType type, std::uint32_t number) {
      return ilDestination(type, number, ilWriteMask(result.mask));
    };
    if (const VertexShaderSymbol* symbol = result.symbol) {
      // Only x of the address register is written, whatever mask the instruction has.
      if (symbol->storage == VS_STORAGE_ADDRESS) return ilDestination(IL_REG_ADDRESS, 0, ilWriteMask(1));
      const ShaderPlace* place = registers_.find(symbol);
      if (!place) return fail();
      // A scalar shares its register with others, so the mask is its own component and not the one
      // in the instruction: component 2 gives 1 << 2 = 4.
      const std::uint32_t mask = symbol->dataType == GL_SCALAR_EXT ? 1u << place->component : result.mask;
      return ilDestination(place->file, place->number + row, ilWriteMask(mask));
    }
    // Outputs below the first texture coordinate wrap to large unsigned numbers and fall through
    // to the switch. Sets that need scaling are collected in a temporary for finishTexels.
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
        // Without the key bit the operand stays empty, and write then drops the whole instruction.
        return variant_.key & VARIANT_KEY_BACK_COLORS ? to(IL_REG_COLOR, 1) : ILOperand{};
      case VSOUT_BACK_COLOR1:
        return variant_.key & VARIANT_KEY_BACK_COLORS ? to(IL_REG_SECONDARY, 1) : ILOperand{};
      case VSOUT_POINT_SIZE:
        return variant_.key & VARIANT_KEY_POINT_SIZE ? ilDestination(IL_REG_POINT_SIZE, 0, ilWriteMask(1))
                                                     : ILOperand{};
      case GL_OUTPUT_FOG_EXT:
        // The value stays in x of a temporary, where AssembleFog picks it up; if fog is not
        // needed, the write is dropped.
        return fog_ == noRegister ? ILOperand{} : ilDestination(IL_REG_TEMP, fog_, ilWriteMask(1));
      default:
        return fail();
    }
  }

  ILOperand source(const VertexShaderSource& from, std::uint32_t row = 0) {
    // Without a symbol the register is only a carrier for selects that name the constants 0 and 1.
    if (!from.symbol) return ilSource(IL_REG_TEMP, 0, from.select);
    const ShaderPlace* place = registers_.find(from.symbol);
    if (!place) return fail();
    // A negative offset wraps as unsigned, and the addition below wraps back: slot 5 with offset
    // -5 gives 0. For constants, settleConstants has made sure that the sum is not below 0.
    const auto offset = static_cast<std::uint32_t>(from.relative ? from.offset : 0);
    ILOperand operand = ilSource(place->file, place->number + row + offset, registers_.select(from));
    if (from.relative) operand.token |= ilHasRelative;
    return operand;
  }

  void write(ILOpcode opcode, std::uint32_t control, const ILOperand& to, std::initializer_list<ILOperand> sources) {
    // An empty destination means that the variant does not use the output. The operands have been
    // built by then, so a source without a place still fails the translation.
    if (!to.token) return;
    ILOperand operands[4] = {to};
    std::ranges::copy(sources, operands + 1);
    const std::uint32_t token = ilOpcodeToken(opcode, control);
    // Each operand count needs its own list, so one to three sources are expected; the last branch
    // reads all three.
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
        // Toggles the sign bit of all four components, so a source that is already negated becomes
        // positive again: 0x3210 turns into 0xBA98 and back.
        from.select ^= 0x8888;
        return write(IL_MOV, 0, destination(i.result), {source(from)});
      }
      case GL_OP_MULTIPLY_MATRIX_EXT:
        // The sources change places: GL names the matrix first, while the IL instruction takes it
        // second.
        return write(IL_MMUL, 0, destination(i.result), {source(s[1]), source(s[0])});
      case GL_OP_CROSS_PRODUCT_EXT: {  // w is 1
        ILOperand to = destination(i.result);
        // Acts only if w is written. Each component has two control bits, so those of w start at
        // bit 6.
        if (ilWriteControl(to.writeModifier(), 3)) {
          to.modifier = to.writeModifier() | IL_WRITE_ONE << 6;
          // The flag must not be added to an empty operand: its token would no longer be 0, and
          // write would emit the instruction.
          to.token |= to.token ? ilHasModifier : 0;
        }
        return write(IL_CRS, 0, to, {source(s[0]), source(s[1])});
      }
      case OP_INSERT:
        // In a matrix the component number is the row to replace; otherwise the write mask alone
        // picks the place.
        return write(IL_MOV, 0, destination(i.result, writesMatrix(i) ? i.component : 0), {source(s[0])});
      case OP_EXTRACT: {
        VertexShaderSource from = s[0];
        const bool row = from.symbol && from.symbol->dataType == GL_MATRIX_EXT;
        // Copies one nibble, with its sign, to all four places: component 2 of 0x3210 gives 2 *
        // 0x1111 = 0x2222. Source adapts the select to the register afterwards, so the choice is
        // made in terms of the symbol's own components.
        if (!row) from.select = (from.select >> 4 * i.component & 15) * 0x1111;
        return write(IL_MOV, 0, destination(i.result), {source(from, row ? i.component : 0)});
      }
      case OP_LOG: {  // of the absolute value
        ILOperand from = source(s[0]);
        const std::uint32_t modifier = from.sourceModifier();
        from.token |= ilHasModifier;
        // Rebuilds the modifier from the first selected component, as the logarithm is taken of a
        // single value.
        from.modifier = ilReplicate(ilSelectOf(modifier, 0)) | ilAbsolute;
        return write(IL_LOGP, 0, destination(i.result), {from});
      }
      case OP_LIT:
        return lit(i);
      default:
        break;
    }
    const auto* row = std::ranges::find(ILVSOperationTable, i.op, &OperationRow::op);
    // An operation that is in neither the switch nor the table makes the whole translation fail.
    if (row == std::end(ILVSOperationTable)) return void(fail());
    const ILOperand to = destination(i.result);
    if (row->sources == 1)
      write(row->opcode, row->control, to, {source(s[0])});
    else if (row->sources == 2)
      write(row->opcode, row->control, to, {source(s[0]), source(s[1])});
    else
      write(row->opcode, row->control, to, {source(s[0]), source(s[1]), source(s[2])});
  }

  // The chip computes 0 to the power of 0 as 0, but programs must get 1. So the base becomes 1 where the exponent is 0.
  void lit(const VertexShaderInstruction& i) {
    const auto component = [&](unsigned place) {
      VertexShaderSource from = i.source[0];
      from.select = (from.select >> 4 * place & 15) * 0x1111;
      return source(from);
    };
    // The source is read again after the first writes below, so the work needs a register of its
    // own. The result is written only by the last instruction and may therefore be the same symbol
    // as the source.
    const std::uint32_t scratch = registers_.AllocateInternalTemp();
    const auto to = [scratch](std::uint32_t mask) { return ilDestination(IL_REG_TEMP, scratch, ilWriteMask(mask)); };
    const auto part = [scratch](ILSelect place) { return ilSource(IL_REG_TEMP, scratch, ilReplicate(place)); };
    const ILOperand zero = ilSource(IL_REG_TEMP, scratch, ilReplicate(IL_0));
    write(IL_MOV, 0, to(0b1001), {source(i.source[0])});
    // Squaring makes the exponent's sign irrelevant, so one comparison with 0 is enough: z becomes
    // 1 if w is 0 and otherwise 0.
    write(IL_MUL, 0, to(0b0100), {part(IL_W), part(IL_W)});
    write(IL_SET, IL_GE, to(0b0100), {zero, part(IL_Z)});
    // With y = 0 and w = 0, z is 1 and the base becomes 1. With y = 0.5 and w = 2, z is 0 and the
    // base stays 0.5. A negative base becomes 0, as LIT would make it anyway.
    write(IL_MAX, 0, to(0b0010), {component(1), part(IL_Z)});
    // LIT does not use z of its source, so the helper value there does no harm.
    write(IL_LIT, 0, destination(i.result), {ilSource(IL_REG_TEMP, scratch)});
    registers_.releaseTemporary(scratch);
  }

  // The first source is an index that counts symbols, and a matrix has four registers.
  void index(const VertexShaderInstruction& i) {
    VertexShaderSource element = i.source[1];
    // The register number becomes a base to which the address register is added. This works
    // because the symbols of a block have consecutive registers.
    element.relative = true;
    const ILOperand address = ilDestination(IL_REG_ADDRESS, 0, ilWriteMask(1));
    if (!writesMatrix(i)) {
      write(IL_MOVA, 0, address, {source(i.source[0])});
      return write(IL_MOV, 0, destination(i.result), {source(element)});
    }
    const std::uint32_t scratch = registers_.AllocateInternalTemp();
    const ILOperand to = ilDestination(IL_REG_TEMP, scratch, ilWriteMask(1)), from = ilSource(IL_REG_TEMP, scratch);
    // Doubling twice multiplies the index by the four registers of a matrix: index 3 becomes 6 and
    // then 12.
    write(IL_ADD, 0, to, {source(i.source[0]), source(i.source[0])});
    write(IL_ADD, 0, to, {from, from});
    write(IL_MOVA, 0, address, {from});
    // The index is now in the address register, so the scratch register is free again before the
    // rows are copied.
    registers_.releaseTemporary(scratch);
    for (std::uint32_t row = 0; row < 4; ++row) write(IL_MOV, 0, destination(i.result, row), {source(element, row)});
  }

  // ---- End of the program -------------------------------------------------------------------------------------------

  // Writes a position outside the view volume.
  void drawNothing() {
    // Adds (1, 1, 1, 1) and (1, 1, 1, 0), giving (2, 2, 2, 1): x, y and z are all greater than w.
    // The selects name constants only, so the content of the temporary does not matter.
    write(IL_ADD, 0, ilDestination(IL_REG_POSITION, 0),
          {ilSource(IL_REG_TEMP, 0, 0x5555), ilSource(IL_REG_TEMP, 0, 0x4555)});
  }

  void AssembleFog(std::uint32_t mode) {
    const ILOperand value = ilDestination(IL_REG_TEMP, fog_, ilWriteMask(1)), fog = ilDestination(IL_REG_FOG, 0);
    const ILOperand x = ilSource(IL_REG_TEMP, fog_, ilReplicate(IL_X));
    // Must return before the constant is read, since run takes one only if there is a fog mode.
    if (!mode) return write(IL_MOV, 0, fog, {x});
    const auto constant = static_cast<std::uint32_t>(variant_.constants.fogConstant);
    // The dot product of (0, 1, x, 0) and (0, c.y, c.z, 0) is c.y + x * c.z, a linear function in
    // one instruction.
    if (mode == VARIANT_KEY_FOG_LINEAR)
      return write(IL_DP4, 0, fog,
                   {ilSource(IL_REG_TEMP, fog_, ilSelect(IL_0, IL_1, IL_X, IL_0)),
                    ilSource(IL_REG_CONST, constant, ilSelect(IL_0, IL_Y, IL_Z, IL_0))});
    // Squares the value in place, so the two exponential modes share the rest: EXPE gets x * c.z
    // for one and x * x * c.z for the other.
    if (mode == VARIANT_KEY_FOG_EXP2) write(IL_MUL, 0, value, {x, x});
    write(IL_MUL, 0, value, {x, ilSource(IL_REG_CONST, constant, ilReplicate(IL_Z))});
    write(IL_EXPE, 0, fog, {x});
  }

  // Fixed-function fragments need normalised coordinates for rectangle textures, not texels.
  void finishTexels() {
    for (std::uint32_t set = 0; set < 8; ++set) {
      if (texels_[set] == noRegister) continue;
      const auto constant = static_cast<std::uint32_t>(variant_.constants.rectangleScaleConstant[set]);
      // The mask limits the write to components that the shader has set. The constant scales x and
      // y only: with (1/256, 1/128), texel (128, 64) becomes (0.5, 0.5), while the other two are
      // multiplied by 1.
      write(IL_MUL, 0, ilDestination(IL_REG_TEXCOORD, set, ilWriteMask(object_.texCoordsWritten[set])),
            {ilSource(IL_REG_TEMP, texels_[set]), ilSource(IL_REG_CONST, constant, ilSelect(IL_X, IL_Y, IL_1, IL_1))});
    }
  }

  ContextRecord* ctx_;
  const VertexShaderObject& object_;
  ILVertexShaderVariant& variant_;
  ILTokenStream& stream_;
  ShaderRegisters registers_;
  // Stays noRegister if the variant needs no fog, which makes destination drop the shader's fog
  // writes.
  std::uint32_t fog_ = noRegister;
  std::uint32_t texels_[8] = {noRegister, noRegister, noRegister, noRegister,
                              noRegister, noRegister, noRegister, noRegister};
  bool ok_ = true;
};

}  // namespace

// On false the variant may already be partly filled, because tokens and records are written to it
// directly during the translation.
bool translateVertexShader(ContextRecord* ctx, const VertexShaderObject& object, ILVertexShaderVariant& variant) {
  return Translator(ctx, object, variant).run();
}
