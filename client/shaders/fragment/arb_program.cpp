#include "client/shaders/fragment/arb_program.h"

#include <bit>
#include <cstdio>
#include <utility>

#include "client/chip/hook_routines.h"
#include "client/core/context.h"
#include "client/shaders/arb/program_table.h"
#include "client/shaders/fragment/constants.h"
#include "client/shaders/fragment/program.h"
#include "client/shaders/il/check.h"
#include "client/shaders/vertex/varying_sets.h"
#include "client/state/errors.h"
#include "client/state/shared_objects.h"

namespace {

constexpr std::uint32_t declaredInput = 0x1FF, declaredPosition = 0x3FF;
constexpr std::uint32_t divideByW = 3u << ilDivideShift;

struct InstructionRow {
  ILOpcode opcode;
  std::uint32_t sources;
  std::uint32_t control = 0;
};

// By the plain opcode. What has no row here is written apart.
constexpr InstructionRow rowOf(std::uint32_t opcode) {
  switch (opcode) {
    case FP_ABS:
      return {IL_ABS, 1};
    case FP_ADD:
      return {IL_ADD, 2};
    case FP_CMP:
      return {IL_SELECT, 3, IL_LT};
    case FP_COS:
      return {IL_COS, 1};
    case FP_DP3:
      return {IL_DP3, 2};
    case FP_DP4:
    case FP_DPH:
      return {IL_DP4, 2};
    case FP_DST:
      return {IL_DST, 2};
    case FP_EX2:
      return {IL_EXP2, 1};
    case FP_FLR:
      return {IL_FLR, 1};
    case FP_FRC:
      return {IL_FRC, 1};
    case FP_KIL:
      return {IL_KILL, 1};
    case FP_LG2:
      return {IL_LOG2, 1};
    case FP_LIT:
      return {IL_LIT, 1};
    case FP_LRP:
      return {IL_LRP, 3};
    case FP_MAD:
      return {IL_MAD, 3};
    case FP_MAX:
      return {IL_MAX, 2};
    case FP_MIN:
      return {IL_MIN, 2};
    case FP_MUL:
      return {IL_MUL, 2};
    case FP_POW:
      return {IL_POW, 2};
    case FP_RCP:
      return {IL_RCP, 1};
    case FP_RSQ:
      return {IL_RSQ, 1};
    case FP_SCS:
      return {IL_SINCOS, 1};
    case FP_SGE:
      return {IL_SET, 2, IL_GE};
    case FP_SIN:
      return {IL_SIN, 1};
    case FP_SLT:
      return {IL_SET, 2, IL_LT};
    case FP_SUB:
      return {IL_SUB, 2};
    case FP_TEX:
    case FP_TXP:
      return {IL_TEX, 1};
    case FP_TXB:
      return {IL_TEXLOD, 2};
    case FP_XPD:
      return {IL_CRS, 2};
    default:
      return {IL_MOV, 1};  // MOV and SWZ
  }
}

constexpr std::uint32_t samplerField(std::uint32_t target) {
  constexpr std::uint32_t fields[] = {0x8, 0x9, 0xA, 0xB, 0xC, 0x12, 0x9, 0xA, 0x12};
  return fields[target] << 8;
}

// Selectors 0 to 5 are the same in both; the rest are negated.
constexpr std::uint32_t selector(std::uint32_t code) {
  return code < 6 ? code : code == 10 ? IL_1 | 8 : (code - 6) | 8;
}

class Translation {
 public:
  Translation(ContextRecord* ctx, const ParsedFragmentProgram& parsed, ILTokenStream& stream)
      : ctx_(ctx), parsed_(parsed), stream_(stream), result_(parsed.temporaryCount) {}

  void run() {
    ilAppend(stream_, ctx_, ilVersionToken);
    ilAppend(stream_, ctx_, ilFragmentHeader);
    declarations();
    bool written = false;
    for (std::size_t i = 0; i < parsed_.instructionCount(); i++) {
      const FragmentProgramInstruction& instruction = parsed_.instructions[i];
      emitInstruction(instruction, parsed_.outputColor[i]);
      written |= instruction.destinationFile == FILE_OUTPUT;
    }
    if (!written) emit(IL_MOV, {ilDestination(IL_REG_COLOR_OUT, 0, 0), ilSource(IL_REG_TEMP, 0)});
    emit(IL_END);
  }

 private:
  void emit(ILOpcode opcode, std::initializer_list<ILOperand> operands = {}, std::uint32_t control = 0) {
    ilEmit(stream_, ctx_, ilOpcodeToken(opcode, control), operands);
  }
  void declare(ILRegisterType type, std::uint32_t number, std::uint32_t how = declaredInput) {
    emit(IL_DCL, {{ilRegister(type, number)}}, how);
  }

  void declarations() {
    declare(IL_REG_COLOR, 0);
    if (parsed_.readsSecondaryColor) declare(IL_REG_SECONDARY, 0);
    if (parsed_.needsFogCoord) declare(IL_REG_FOG, 0);
    if (parsed_.readsPosition) declare(IL_REG_WINDOW_POS, 0, declaredPosition);
    for (std::uint32_t i = 0; i < 16; i++) {
      if (parsed_.unitMask >> i & 1) emit(IL_DCLSAMPLER, {}, i | samplerField(parsed_.unitTarget[i]));
      if (parsed_.texCoordMask >> i & 1) declare(IL_REG_TEXCOORD, i);
    }
    for (const ProgramBinding& parameter : parsed_.parameters) {
      if (parameter.type != BIND_CONSTANT) continue;
      emit(IL_DEF, {{ilRegister(IL_REG_CONST, parameter.slot)}});
      for (const float v : parsed_.constants[static_cast<std::size_t>(parameter.index)])
        ilAppend(stream_, ctx_, std::bit_cast<std::uint32_t>(v));
    }
  }

  ILOperand source(const FragmentSource& from) const {
    std::uint32_t codes = 0;
    for (unsigned i = 0; i < 4; i++) codes |= selector(from.swizzle[i]) << 4 * i;
    if (from.file == FILE_TEMPORARY) return signedSource(IL_REG_TEMP, from.slot, codes, from.negate);
    if (from.file == FILE_PARAMETER) return signedSource(IL_REG_CONST, from.slot, codes, from.negate);
    const ProgramBinding& attribute = parsed_.attributes[from.slot];
    switch (attribute.type) {
      case BIND_COLOR:
        return signedSource(attribute.index ? IL_REG_SECONDARY : IL_REG_COLOR, 0, codes, from.negate);
      case BIND_TEXCOORD:
        return signedSource(IL_REG_TEXCOORD, static_cast<std::uint32_t>(attribute.index), codes, from.negate);
      case BIND_POSITION:
        return signedSource(IL_REG_WINDOW_POS, 0, codes, from.negate);
      default:
        break;
    }
    // The register has the fog coordinate in x; the program sees (f, 0, 0, 1).
    std::uint32_t fog = 0;
    for (unsigned i = 0; i < 4; i++) {
      const std::uint32_t code = codes >> 4 * i & 7, sign = codes >> 4 * i & 8;
      const std::uint32_t seen = code == IL_Y || code == IL_Z ? IL_0 : code == IL_W ? IL_1 : code;
      fog |= (seen | sign) << 4 * i;
    }
    return signedSource(IL_REG_FOG, 0, fog, from.negate);
  }
  static ILOperand signedSource(ILRegisterType type, std::uint32_t number, std::uint32_t codes, bool negate) {
    return ilSource(type, number, negate ? codes ^ ilNegateAll : codes);
  }
  static void modify(ILOperand& operand, std::uint32_t clear, std::uint32_t set) {
    operand.modifier = (operand.sourceModifier() & ~clear) | set;
    operand.token |= ilHasModifier;
  }

  // Moves a source into a scratch register, with everything that its modifiers do.
  ILOperand staged(const ILOperand& from, std::uint32_t scratch) {
    emit(IL_MOV, {ilDestination(IL_REG_TEMP, scratch), from});
    return ilSource(IL_REG_TEMP, scratch);
  }

  void emitInstruction(const FragmentProgramInstruction& instruction, std::uint32_t colour) {
    const std::uint32_t opcode = plainOpcode(instruction.opcode);
    InstructionRow row = rowOf(opcode);
    ILOperand operand[3];
    for (std::uint32_t i = 0; i < row.sources; i++) operand[i] = source(instruction.source[i]);

    switch (opcode) {
      case FP_DPH:  // the fourth component counts as 1, whatever its sign
        modify(operand[0], 0xF000, IL_1 << 12);
        break;
      case FP_RSQ:
        modify(operand[0], ilNegateAll, ilAbsolute);
        break;
      case FP_SIN:
      case FP_COS:  // the chip knows them from -pi to pi
        emit(IL_REDUCE, {ilDestination(IL_REG_TEMP, result_ + 3), operand[0]});
        operand[0] = ilSource(IL_REG_TEMP, result_ + 3);
        break;
      case FP_LIT: {  // a base below 0 counts as 0
        operand[0] = staged(operand[0], result_ + 2);
        const ILOperand zero = ilSource(IL_REG_TEMP, result_ + 2, ilReplicate(IL_0));
        emit(IL_SELECT, {ilDestination(IL_REG_TEMP, result_ + 2, ilWriteMask(2)), operand[0], operand[0], zero}, IL_GE);
        break;
      }
      case FP_TXP:  // the division comes before the sign
        if (instruction.source[0].negate) operand[0] = staged(operand[0], result_ + 1);
        modify(operand[0], 0, divideByW);
        break;
      case FP_TXB:
        operand[1] = operand[0];
        break;
      default:
        break;
    }
    if (samplesTexture(opcode)) {
      const bool shadow = instruction.source[2].extra >= FP_TARGET_SHADOW1D;
      row.control = instruction.source[1].extra | (shadow ? 1u << 10 : 0);
    }

    const bool output = instruction.destinationFile == FILE_OUTPUT;
    const std::uint32_t saturate = isSaturating(instruction.opcode) ? ilSaturate : 0;
    const ILOperand destination = ilDestination(IL_REG_TEMP, output ? result_ : instruction.destinationSlot,
                                                ilWriteMask(instruction.writeMask) | saturate);
    const std::uint32_t token = ilOpcodeToken(row.opcode, row.control);
    if (opcode == FP_KIL) {
      ilEmit(stream_, ctx_, token, {operand[0]});
      return;
    }
    if (row.sources == 1) ilEmit(stream_, ctx_, token, {destination, operand[0]});
    if (row.sources == 2) ilEmit(stream_, ctx_, token, {destination, operand[0], operand[1]});
    if (row.sources == 3) ilEmit(stream_, ctx_, token, {destination, operand[0], operand[1], operand[2]});
    if (output) finishOutput(instruction, colour);
  }

  // Depth is the third component of what the program calls result.depth.
  void finishOutput(const FragmentProgramInstruction& instruction, std::uint32_t colour) {
    if (instruction.destinationSlot == 0)
      emit(IL_COLORCLAMP, {ilDestination(IL_REG_COLOR_OUT, colour, ilWriteMask(instruction.writeMask)),
                           ilSource(IL_REG_TEMP, result_)});
    else if (instruction.writeMask & 4)
      emit(IL_MOV, {ilDestination(IL_REG_DEPTH_OUT, 0, ilWriteMask(1) | ilSaturate),
                    ilSource(IL_REG_TEMP, result_, ilReplicate(IL_Z))});
  }

  ContextRecord* ctx_;
  const ParsedFragmentProgram& parsed_;
  ILTokenStream& stream_;
  std::uint32_t result_;  // the first of four scratch registers behind the program's own
};

// ---- The program of a context

void reportNativeCounts(ContextRecord* ctx, const NativeProgramCounts& native) {
  char text[400];
  std::snprintf(text, sizeof text,
                "Fragment program exceeded native resources:\n  Temporaries          - %u\n"
                "  Parameters           - %u\n  Attributes           - %u\n  ALU instructions     - %u\n"
                "  Texture instructions - %u\n  Texture indirections - %u\n",
                native.temporaries, native.parameters, native.attributes, native.aluInstructions,
                native.texInstructions, native.texIndirections);
  setProgramErrorString(ctx, text);
}

// What the chip says about a program: 0 it runs it, -1 it cannot, -2 the tokens are no program.
int compileStream(ContextRecord* ctx, FragmentProgramObject& object, ProgramPrivateData* record,
                  const ILTokenStream& stream) {
  const int result = ctx->chip.il.compileFragment(ctx, &object, record, &stream);
  const NativeCounts& counts = record->native;
  object.native = {.underLimits = result == 0,
                   .aluInstructions = counts.aluInstructions,
                   .texInstructions = counts.texInstructions,
                   .texIndirections = counts.texIndirections,
                   .attributes = static_cast<std::uint32_t>(object.parsed.attributes.size()),
                   .parameters = counts.parameters,
                   .temporaries = counts.temporaries};
  if (result == -1) reportNativeCounts(ctx, object.native);
  return result;
}

bool compile(ContextRecord* ctx, FragmentProgramObject& object, ProgramPrivateData*& slot) {
  slot = static_cast<ProgramPrivateData*>(ctx->imports.calloc(1, ctx->chip.il.privateDataSize(ctx)));
  if (!slot) return __glSetError(GL_OUT_OF_MEMORY), false;
  bool compiled;
  if (object.parsed.tokens.empty()) {
    ILTokenStream stream{};
    translateFragmentProgram(ctx, object.parsed, stream);
    compiled = compileStream(ctx, object, slot, stream) == 0;
  } else {
    compiled = __TavikILFSBackDoor(ctx, &object);
  }
  if (!compiled) discardCompiled(ctx, std::exchange(slot, nullptr));
  return compiled;
}

void loadParameters(ContextRecord* ctx, const ParsedFragmentProgram& parsed, const ProgramPrivateData* record) {
  for (const ProgramBinding& parameter : parsed.parameters) {
    float v[4];
    if (__glUpdateFragmentProgramParameter(ctx, parameter, v))
      __TavikILFSLoadExternalConstantFloat(ctx, &record->scan, &record->work, 1, parameter.slot, v[0], v[1], v[2],
                                           v[3]);
  }
}

}  // namespace

void discardCompiled(ContextRecord* ctx, ProgramPrivateData* record) {
  if (!record) return;
  ILVirtualMachine* machine = ctx->soft.il.fragment;
  if (machine && machine->tokens && machine->tokens == record->stream.tokens) __glBindILProgram(machine, {});
  ctx->chip.fragment.destroyPrivateData(ctx, record);
}

void translateFragmentProgram(ContextRecord* ctx, const ParsedFragmentProgram& parsed, ILTokenStream& stream) {
  Translation(ctx, parsed, stream).run();
}

bool scanTokenProgram(ContextRecord* ctx, ParsedFragmentProgram& parsed) {
  const std::span<const std::uint32_t> program = parsed.tokens;
  if (ilCheckProgram(program) != IL_FAULT_NONE || !ilProgramKind(program[1])) return false;
  const VaryingUse use = varyingUse(program);
  parsed.texCoordMask = use.named;
  parsed.needsFogCoord = use.fog;
  parsed.readsPosition = use.position;
  ILInstruction instruction;
  for (std::uint32_t at = ilFirstInstruction; at && at < program.size();) {
    at = ilReadInstruction(program, at, instruction);
    if (instruction.opcode() == IL_END) break;
    const std::uint32_t type = instruction.dst.type();
    parsed.usesKill |= instruction.opcode() == IL_KILL;
    parsed.readsSecondaryColor |= instruction.opcode() == IL_DCL && type == IL_REG_SECONDARY;
    parsed.writesDepth |= instruction.opcode() != IL_DCL && type == IL_REG_DEPTH_OUT;
    if (instruction.opcode() != IL_DCLSAMPLER) continue;
    const std::uint32_t unit = instruction.token >> 16 & 15, dimension = instruction.token >> 24 & 7;
    const bool rectangle = (instruction.token >> 27 & 3) == 2;
    parsed.unitMask |= 1u << unit;
    std::uint32_t& target = parsed.unitTarget[unit];
    target = dimension > 4 ? FP_TARGET_2D : dimension == 2 && rectangle ? FP_TARGET_RECT : dimension;
    if (dimension) continue;
    const TextureObject* texture = ctx->texture.unit[unit].current;
    switch (texture ? texture->targetIndex : TEXTURE_1D) {
      case TEXTURE_1D:
        target = FP_TARGET_1D;
        break;
      case TEXTURE_2D:
        target = FP_TARGET_2D;
        break;
      case TEXTURE_3D:
        target = FP_TARGET_3D;
        break;
      case TEXTURE_CUBE_MAP:
        target = FP_TARGET_CUBE;
        break;
      case TEXTURE_RECTANGLE:
        target = FP_TARGET_RECT;
        break;
      default:
        break;
    }
  }
  return true;
}

extern "C" {

int __TavikILFSBackDoor(ContextRecord* ctx, FragmentProgramObject* object) {
  ILTokenStream stream{};
  for (const std::uint32_t token : object->parsed.tokens) ilAppend(stream, ctx, token);
  return compileStream(ctx, *object, object->compiled[ctx->arbPrograms.contextSlot], stream) != -2;
}

void __TavikILFSBackDoorLoadParameters(ContextRecord* ctx, const FragmentProgramObject* object) {
  const std::size_t place = ctx->arbPrograms.contextSlot;
  const ProgramPrivateData* record = place < object->compiled.size() ? object->compiled[place] : nullptr;
  if (record) __TavikILFSLoadViewportScaleBias(ctx, &record->scan, &record->work);
}

int __glZOXFPCompileCurrentProgram(ContextRecord* ctx, int force) {
  const SharedObjects shared(ctx);
  FragmentProgramObject& object = fragmentProgramInUse(ctx);
  const std::size_t place = ctx->arbPrograms.contextSlot;
  if (object.compiled.size() <= place) object.compiled.resize(place + 1);
  ProgramPrivateData*& slot = object.compiled[place];
  if (slot && (force || slot->recompile)) discardCompiled(ctx, std::exchange(slot, nullptr));
  if (!slot && !compile(ctx, object, slot)) return 0;

  ctx->arbPrograms.programChanged = false;
  loadParameters(ctx, object.parsed, slot);
  if (ctx->attribs.enables.flags[ENABLE_FRAGMENT_PROGRAM]) {
    if (object.native.underLimits) ctx->chip.il.activateFragment(ctx, slot);
    if (ILVirtualMachine* machine = ctx->soft.il.fragment; machine && machine->tokens != slot->stream.tokens)
      __glBindILProgram(machine, slot->stream.program());
  }
  return 1;
}

void __TavikFPLoadParameters(ContextRecord* ctx, const FragmentProgramObject* object) {
  const std::size_t place = ctx->arbPrograms.contextSlot;
  const ProgramPrivateData* record = place < object->compiled.size() ? object->compiled[place] : nullptr;
  if (!record) return;
  __TavikILFSLoadViewportScaleBias(ctx, &record->scan, &record->work);
  __TavikILFSLoadFog(ctx, &record->scan, &record->work);
  loadParameters(ctx, object->parsed, record);
}

GLenum __glZOXFPGetFogState(ContextRecord* ctx) {
  const SharedObjects shared(ctx);
  return ctx->arbPrograms.currentFragment ? fragmentProgramInUse(ctx).parsed.fogMode : 0;
}

}  // extern "C"
