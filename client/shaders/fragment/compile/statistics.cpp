#include <algorithm>
#include <span>
#include <utility>

#include "client/context/shaders/microcode.h"
#include "client/context/shaders/neutral.h"

namespace {

// Registers that were read as texture coordinates since their last write.
class Coordinates {
 public:
  // Returns true if the register was already read as a coordinate.
  bool read(std::uint16_t reg) { return reg < 128 && std::exchange(used_[reg], true); }
  void write(std::uint16_t reg) {
    if (reg < 128) used_[reg] = false;
  }

 private:
  bool used_[128] = {};
};

}  // namespace

std::uint32_t tavikPSOptUpdateStats(NeutralInstruction* program) {
  NeutralHeader& stats = program->header;
  if (stats.statsValid) return 0;

  unsigned indirections = 0, inputs = 0, textures = 0, pairs = 0, idle = 0, hazards = 0, flow = 0, reused = 0;
  unsigned maxTemp = 0, maxConst = 0;
  bool pairSinceTexture = true;
  Coordinates coordinates;
  const auto temporary = [&](std::uint16_t reg) { maxTemp = std::max<unsigned>(maxTemp, reg); };
  const auto source = [&](std::uint16_t reg) {
    if (isNeutralConstant(reg))
      maxConst = std::max<unsigned>(maxConst, reg & 0x7FFF);
    else
      temporary(reg);
  };

  for (const NeutralInstruction& slot : std::span(program + 1, stats.count)) {
    switch (slot.kind) {
      case NEUTRAL_INPUT:
        if (slot.input.routeColorMode) temporary(slot.input.routeColorDest);
        if (slot.input.routeTexEnable) temporary(slot.input.routeTexDest);
        ++inputs;
        break;
      case NEUTRAL_TEXTURE: {
        const NeutralTexture& tex = slot.tex;
        if (pairSinceTexture) {
          ++indirections;
        } else if (tex.beginsPhase) {
          ++indirections;
          ++idle;
        }
        if (tex.texOp == NEUTRAL_TEX_KILL) {
          temporary(tex.texCoord);
        } else if (tex.texOp >= 1 && tex.texOp <= 7) {
          if (tex.texOp == NEUTRAL_TEX_THREE_SOURCES) {
            temporary(tex.texSrcB);
            temporary(tex.texSrcC);
          }
          temporary(tex.texCoord);
          reused += coordinates.read(tex.texCoord);
          temporary(tex.texDst);
          coordinates.write(tex.texDst);
        }
        pairSinceTexture = false;
        ++textures;
        break;
      }
      case NEUTRAL_ALU:
      case NEUTRAL_ALU_REGISTERS: {
        const NeutralAlu& alu = slot.alu;
        indirections = std::max(indirections, 1u);
        if (alu.rgbWriteMask) {
          temporary(alu.rgbDst);
          coordinates.write(alu.rgbDst);
        }
        if (alu.alphaWrite) {
          temporary(alu.alphaDst);
          coordinates.write(alu.alphaDst);
        }
        for (const std::uint16_t reg : alu.rgbSrc) source(reg);
        for (const std::uint16_t reg : alu.alphaSrc) source(reg);
        hazards += alu.hazardAfter != 0;
        pairSinceTexture = true;
        ++pairs;
        break;
      }
      case NEUTRAL_FLOW:
        ++flow;
        break;
    }
  }

  inputs = std::max(inputs, 1u);
  if (!indirections) indirections = pairs = 1;
  if (!pairSinceTexture) ++pairs;  // the last level needs a pair

  const auto narrow = [](unsigned value) { return static_cast<std::uint16_t>(value); };
  stats.indirections = narrow(indirections);
  stats.inputCount = narrow(inputs);
  stats.texCount = narrow(textures);
  stats.aluCount = narrow(pairs);
  stats.aluSlots = narrow(pairs + idle);
  stats.flowCount = narrow(flow);
  stats.maxTemp = narrow(maxTemp);
  stats.maxConst = narrow(maxConst);
  stats.cost = narrow(std::max({pairs + idle + hazards, textures, flow, inputs}));
  stats.quiskSync = 0;
  stats.reusedCoords = narrow(reused);
  stats.statsValid = 1;
  return 0;
}

std::uint32_t exceededLimit(const NeutralHeader& program, const ProgramLimits& limits) {
  if (program.indirections > limits.indirections) return PSOPT_INDIRECTIONS;
  if (program.inputCount > limits.inputs) return PSOPT_INPUTS;
  if (program.texCount > limits.texInstructions) return PSOPT_TEXTURE_INSTRUCTIONS;
  if (program.aluSlots > limits.aluSlots) return PSOPT_ALU_INSTRUCTIONS;
  if (program.flowCount > limits.flow) return PSOPT_FLOW;
  if (program.texCount + program.aluCount + program.flowCount > limits.instructions) return PSOPT_INSTRUCTIONS;
  if (program.maxTemp > limits.maxTemp) return PSOPT_TEMPORARIES;
  if (program.maxConst > limits.maxConst) return PSOPT_CONSTANTS;
  return 0;
}
