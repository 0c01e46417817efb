// Converts the second optimiser's schedule to neutral instructions.
#include <algorithm>

#include "client/shaders/fragment/optimiser/pso2_graph.h"

namespace {

using Ports = std::uint16_t[3];

constexpr int noCode = -1;

// Finds the argument code of one operand, or noCode if none can express it. A register operand is
// matched by its number in constantRef against the ports, so exportPair must have allocated those
// before.
int tavikExportSelect(const PSO2Instruction& i, unsigned index, const Ports& rgbPorts, const Ports& alphaPorts,
                      bool alpha) {
  const std::uint32_t s = i.select[index], channels = pso2ChannelsOf(s), arrangement = pso2ArrangementOf(s);
  if (isPso2Constant(s)) {
    const int constant = s == pso2Zero ? 0 : s == pso2One ? 1 : 2;
    return constant + (alpha ? int{NEUTRAL_ALPHA_ZERO} : int{NEUTRAL_RGB_ZERO});
  }
  const bool replicate = arrangement == PSO2_REPLICATE;
  const int channel = std::countr_zero(channels);
  if (isPso2Presub(s)) {
    if (replicate) return channel + (alpha ? int{NEUTRAL_ALPHA_PRESUB_X} : NEUTRAL_RGB_PRESUB_XYZ + 1);
    return alpha || arrangement != PSO2_XYZ ? noCode : static_cast<int>(NEUTRAL_RGB_PRESUB_XYZ);
  }
  const int slot = pso2SlotOf(s);
  // One argument reads either a colour port or an alpha port, so an operand that still mixes w
  // with x, y or z has no code.
  if (slot < 0 || (channels & 8 && channels & 7)) return noCode;
  const Ports& ports = channels & 8 ? alphaPorts : rgbPorts;
  const int port = static_cast<int>(std::find(ports, ports + 3, i.constantRef[slot]) - ports);
  if (port == 3) return noCode;
  // Alpha has three codes per port and RGB four, because there the whole vector comes first: z of
  // port 1 is 3 * 1 + 2 = 5 in alpha and 4 * 1 + 1 + 2 = 7 in RGB. The w codes form a range of
  // their own.
  if (replicate && alpha) return channel == 3 ? NEUTRAL_ALPHA_W + port : 3 * port + channel;
  if (replicate) return channel == 3 ? NEUTRAL_RGB_WWW + port : 4 * port + 1 + channel;
  if (alpha) return noCode;
  return arrangement == PSO2_XYZ   ? 4 * port
         : arrangement == PSO2_YZX ? NEUTRAL_RGB_YZX + port
         : arrangement == PSO2_ZXY ? NEUTRAL_RGB_ZXY + port
                                   : noCode;
}

struct Code {
  std::uint16_t opcode;
  std::uint8_t code;
};
// PSO2_GATHER is in none of these tables, so a slot that still holds one makes the export fail.
constexpr Code rgbCodes[] = {{PSO2_MAD, NEUTRAL_RGB_MAD}, {PSO2_DP3, NEUTRAL_RGB_DP3}, {PSO2_DP4, NEUTRAL_RGB_DP4},
                             {PSO2_D2A, NEUTRAL_RGB_D2A}, {PSO2_MIN, NEUTRAL_RGB_MIN}, {PSO2_MAX, NEUTRAL_RGB_MAX},
                             {PSO2_CND, NEUTRAL_RGB_CND}, {PSO2_CMP, NEUTRAL_RGB_CMP}, {PSO2_FRC, NEUTRAL_RGB_FRC}};
constexpr Code alphaCodes[] = {
    {PSO2_MAD, NEUTRAL_ALPHA_MAD}, {PSO2_MIN, NEUTRAL_ALPHA_MIN}, {PSO2_MAX, NEUTRAL_ALPHA_MAX},
    {PSO2_CND, NEUTRAL_ALPHA_CND}, {PSO2_CMP, NEUTRAL_ALPHA_CMP}, {PSO2_FRC, NEUTRAL_ALPHA_FRC},
    {PSO2_EX2, NEUTRAL_ALPHA_EX2}, {PSO2_LN2, NEUTRAL_ALPHA_LN2}, {PSO2_RCP, NEUTRAL_ALPHA_RCP},
    {PSO2_RSQ, NEUTRAL_ALPHA_RSQ}, {PSO2_DP, NEUTRAL_ALPHA_DP},   {PSO2_DP4_HALF, NEUTRAL_ALPHA_DP}};
constexpr Code textureCodes[] = {{PSO2_TEX, NEUTRAL_TEX_SAMPLE},
                                 {PSO2_KIL, NEUTRAL_TEX_KILL},
                                 {PSO2_TXP, NEUTRAL_TEX_PROJECTED},
                                 {PSO2_TXB, NEUTRAL_TEX_BIASED}};

template <std::size_t Count>
bool translate(const Code (&codes)[Count], std::uint16_t opcode, std::uint8_t& code) {
  const Code* found = std::ranges::find(codes, opcode, &Code::opcode);
  if (found == std::end(codes)) return false;
  code = found->code;
  return true;
}

bool exportOperands(const PSO2Instruction& i, const Ports& rgbPorts, const Ports& alphaPorts, bool alpha,
                    std::uint8_t (&codes)[3], std::uint8_t (&modifiers)[3]) {
  PSO2InstructionDebug(&i, 3);
  for (unsigned s = 0; s < 3; ++s) {
    const int code = tavikExportSelect(i, s, rgbPorts, alphaPorts, alpha);
    if (code == noCode) return false;
    codes[s] = static_cast<std::uint8_t>(code);
    modifiers[s] = i.modifier[s];
  }
  return true;
}

// One of the halves can be null. Ports are allocated for both together because either half can
// read colour and alpha ports. An absent half keeps the zeros that the caller stored, except that
// its arguments get the code for zero.
bool exportPair(const PSO2Instruction* rgb, const PSO2Instruction* alpha, NeutralAlu& pair) {
  pair.kind = NEUTRAL_ALU;
  if (!PSO2IAllocateSources(rgb, alpha, pair.rgbSrc, pair.alphaSrc)) return false;
  std::ranges::fill(pair.rgbArg, NEUTRAL_RGB_ZERO);
  std::ranges::fill(pair.alphaArg, NEUTRAL_ALPHA_ZERO);
  // The flag tells which unit's operation is meant, not which half reads it: an alpha instruction
  // with flags 0x60 stores operation 2 in rgbPresub.
  for (const PSO2Instruction* i : {rgb, alpha})
    if (i && PSO2ISrcp(i))
      (i->flags & pso2AlphaPresub ? pair.alphaPresub : pair.rgbPresub) = static_cast<std::uint8_t>(pso2PresubOf(*i));
  if (rgb) {
    // Bit 3 is alpha and 0x80 is depth; the RGB half can write neither.
    if ((pso2Channels(*rgb) | rgb->outputs) & 0xF8) return false;
    pair.rgbDst = rgb->reg;
    pair.rgbWriteMask = pso2Channels(*rgb);
    pair.rgbOutMask = rgb->outputs;
    // The bits above these two hold the channels of `reg`: 0x1D means target 1 with channels 7,
    // which are x, y and z.
    pair.rgbTarget = rgb->target & 3;
    pair.rgbScale = rgb->writeControl & 7;
    pair.rgbClamp = rgb->writeControl & pso2Clamp ? 1 : 0;
    if (!translate(rgbCodes, rgb->opcode, pair.rgbOp) ||
        !exportOperands(*rgb, pair.rgbSrc, pair.alphaSrc, false, pair.rgbArg, pair.rgbMod))
      return false;
  }
  if (alpha) {
    // Depth passes this test, since the alpha half writes it.
    if (pso2Channels(*alpha) & 7 || alpha->outputs & 7) return false;
    pair.alphaDst = alpha->reg;
    pair.alphaWrite = pso2Channels(*alpha) ? 1 : 0;
    pair.alphaOut = alpha->outputs & 8 ? 1 : 0;
    pair.depthOut = alpha->outputs & pso2Depth ? 1 : 0;
    pair.alphaTarget = alpha->target & 3;
    pair.alphaScale = alpha->writeControl & 7;
    pair.alphaClamp = alpha->writeControl & pso2Clamp ? 1 : 0;
    if (!translate(alphaCodes, alpha->opcode, pair.alphaOp) ||
        !exportOperands(*alpha, pair.rgbSrc, pair.alphaSrc, true, pair.alphaArg, pair.alphaMod))
      return false;
  }
  return true;
}

bool exportTexture(const PSO2Instruction& i, bool beginsPhase, NeutralTexture& tex) {
  tex.kind = NEUTRAL_TEXTURE;
  tex.texDst = i.opcode == PSO2_KIL ? 0 : i.reg;
  tex.texCoord = i.constantRef[0];
  tex.texUnit = i.unitIndex;
  // The select lists the channels to keep, the field those to leave unwritten: channels 7 become
  // 8.
  tex.texNoWrite = ~pso2ChannelsOf(i.select[0]) & 15;
  tex.beginsPhase = beginsPhase;
  return !isNeutralConstant(tex.texCoord) && translate(textureCodes, i.opcode, tex.texOp);
}

}  // namespace

// Writes inputs first, then appends the slots after header.count, which must be 0 on entry. Entry
// 0 is the header, so instructions use entries 1 to capacity - 1.
int tavikExportProgram(PSO2Context* context, NeutralInstruction* output) {
  const std::uint32_t capacity = output->header.capacity;
  output->header.routeFlag = context->program->header.routeFlag;
  output->header.routeMode = context->program->header.routeMode;
  std::uint32_t sets = 0, colours = 0;
  for (std::int32_t n = 0; n < context->instructionCount; ++n) {
    const PSO2Instruction& i = context->instructions[n];
    if (!isPso2Input(i) || !(i.marks & PSO2_SCHEDULED)) continue;
    // A set and a colour can share an entry, so they are numbered separately: two sets and one
    // colour fill entries 1 and 2, with the colour in entry 1.
    const std::uint32_t at = i.opcode == PSO2_SET ? ++sets : ++colours;
    if (at >= capacity) return 0;
    NeutralInput& input = output[at].input;
    // Clears an entry on its first use only, so that the second route stored in it does not erase
    // the first.
    if (at > output->header.count) {
      output[at] = {};
      output->header.count = at;
    }
    input.kind = NEUTRAL_INPUT;
    if (i.opcode == PSO2_SET) {
      input.routeTexDest = i.reg;
      input.routeTexSet = i.unitIndex;
      input.routeTexAdjust = i.inputInfo;
      input.routeTexEnable = 1;
    } else {
      input.routeColorDest = i.reg;
      input.routeColor = i.unitIndex;
      input.routeColorMode = i.inputInfo / 2 + 1;
      input.routeColorAdjust = i.inputInfo & 1;
    }
  }

  // True while the last exported slot was a texture, so the first texture of each run begins a
  // phase. Empty slots do not end a run.
  bool inTextures = false;
  for (std::int32_t slot = 0; slot < context->slotCount; ++slot) {
    const PSO2Instruction *rgb = context->rgbSlots[slot], *alpha = context->alphaSlots[slot];
    if (!rgb && !alpha) continue;
    const std::uint32_t at = output->header.count + 1;
    if (at >= capacity) return 0;
    output[at] = {};
    const bool texture = rgb && isPso2Texture(*rgb);
    if (!(texture ? exportTexture(*rgb, !inTextures, output[at].tex) : exportPair(rgb, alpha, output[at].alu)))
      return !PSO2Error(context, 0x80003);
    inTextures = texture;
    output->header.count = at;
  }
  return 1;
}
