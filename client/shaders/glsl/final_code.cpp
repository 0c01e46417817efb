// Writes a stage's program: constants, declarations, instructions.
#include <algorithm>

#include "client/shaders/glsl/linked_code.h"

namespace glsl {

namespace {

constexpr std::size_t maxTokens = 1'000'000;
constexpr std::size_t maxFlattened = 4096;   // the chip takes no longer program, and the processor prefers blocks
constexpr std::uint32_t loopPasses = 65535;  // after so many a loop ends by itself
constexpr std::int32_t registerNumbers = 0x10000;
// The processor makes at least these; of the others it knows only what a program names.
constexpr std::int32_t standingTemporaries = 64;

class Writer {
 public:
  explicit Writer(FinalCode& result) : result_(result), tokens_(result.tokens) {}

  void word(std::uint32_t token) { tokens_.push_back(token); }
  void declare(std::uint32_t token, ILRegisterType type, std::int32_t number) {
    word(token);
    word(ilRegister(type, static_cast<std::uint32_t>(number)));
  }
  void define(ILRegisterType type, std::int32_t number, const Words& values) {
    declare(IL_DEF, type, number);
    for (const std::uint32_t value : values) word(value);
  }

  void instruction(const LinkedInstruction& i) {
    const ILFormParts& parts = i.parts();
    std::uint32_t components = 0;
    std::uint32_t relative[4] = {};
    if (parts.destinations) relative[3] = loadAddress(i.destination, components);
    for (unsigned s = 0; s < parts.sources; ++s) relative[s] = loadAddress(i.sources[s], components);

    const std::uint32_t opcode = i.opcode();
    if (opcode == IL_TEX || opcode == IL_TEXLOD) {
      const std::uint32_t sampler = ilControlOf(i.token) & 0xFF;
      if (sampler < result_.samplers.size()) result_.samplers[sampler].texturePositions.push_back(tokens_.size());
    }
    word(i.token);
    if (parts.destinations) operand(i.destination, relative[3], ilWriteAll);
    for (unsigned s = 0; s < parts.sources; ++s) operand(i.sources[s], relative[s], ilIdentitySelect);

    if (!parts.destinations) std::ranges::fill(loaded_, -1);  // flow: nobody knows where it came from
    if (i.destination.isTemporary()) std::ranges::replace(loaded_, i.destination.number, -1);
  }

 private:
  // Loads a register number's offset in front of the instruction, each into a component of its own.
  std::uint32_t loadAddress(const LinkedOperand& operand, std::uint32_t& components) {
    if (operand.address < 0) return 0;
    if (loaded_[components] != operand.address) {
      loaded_[components] = operand.address;
      word(IL_MOVA);
      word(ilRegister(IL_REG_ADDRESS, 0) | ilHasModifier);
      word(ilWriteMask(1u << components));
      word(ilRegister(IL_REG_TEMP, static_cast<std::uint32_t>(operand.address)) | ilHasModifier);
      word(ilReplicate(IL_X));
    }
    return components++ << ilAddressComponentShift;
  }

  void operand(const LinkedOperand& o, std::uint32_t relative, std::uint32_t plain) {
    const bool modified = o.modifier != plain;
    word(ilRegister(o.type, static_cast<std::uint32_t>(o.number)) | (modified ? ilHasModifier : 0) |
         (o.address >= 0 ? ilHasRelative : 0));
    if (modified) word(o.modifier);
    if (o.address >= 0) word(relative);
  }

  FinalCode& result_;
  std::vector<std::uint32_t>& tokens_;
  std::int32_t loaded_[4] = {-1, -1, -1, -1};  // the temporary that each address component holds
};

// Dimension, and how coordinates count, as a sampler's declaration has them.
std::uint32_t samplerTarget(SymbolDimension dimension) {
  constexpr std::uint32_t normalized = 1u << 3, texels = 2u << 3;
  switch (dimension) {
    case DIMENSION_SAMPLER_1D:
    case DIMENSION_SAMPLER_1D_SHADOW:
      return 1 | normalized;
    case DIMENSION_SAMPLER_3D:
      return 3 | normalized;
    case DIMENSION_SAMPLER_CUBE:
      return 4 | normalized;
    case DIMENSION_SAMPLER_RECT:
      return 2 | texels;
    default:
      return 2 | normalized;
  }
}

void declareSamplers(const SymbolMap& samplers, Writer& writer, FinalCode& result) {
  for (const auto& [name, symbol] : samplers)
    for (std::int32_t r = 0; r < symbol.type.GetRegisterUsed(); ++r) {
      const auto id = static_cast<std::uint32_t>(symbol.ilId + r);
      result.samplers.push_back({symbol.type.dimension, result.tokens.size(), {}});
      writer.word(ilOpcodeToken(IL_DCLSAMPLER, (id & 0xFF) | samplerTarget(symbol.type.dimension) << 8));
    }
}

void declareInputs(const LinkedStage& stage, Writer& writer) {
  constexpr std::uint32_t interpolated = 0x1FF, position = 0x3FF;
  for (const auto& [name, varying] : stage.varyings) {
    const int row = varying.symbol->number;
    const ILRegisterType type = row < 0 ? IL_REG_GENERIC : sBuiltInVaryings[row].type;
    const std::int32_t first = row < 0 ? varying.ilId : sBuiltInVaryings[row].number;
    const std::int32_t each =
        varying.type.isArray ? varying.type.element().GetRegisterUsed() : varying.type.GetRegisterUsed();
    const auto declare = [&](std::int32_t element) {
      for (std::int32_t r = 0; r < each; ++r)
        writer.declare(ilOpcodeToken(IL_DCL, interpolated), type, first + element * each + r);
    };
    if (!varying.type.isArray)
      declare(0);
    else
      for (const std::int32_t element : varying.elementsUsed.list()) declare(element);
  }
  if (stage.usesFragCoord) writer.declare(ilOpcodeToken(IL_DCL, position), IL_REG_WINDOW_POS, 0);
}

// A move into itself, left where two values got one register.
bool isNothing(const LinkedInstruction& i) {
  const LinkedOperand &to = i.destination, &from = i.sources[0];
  if (i.opcode() != IL_MOV || !to.isTemporary() || !from.isTemporary() || to.number != from.number || to.address >= 0 ||
      from.address >= 0 || to.modifier & ilSaturate)
    return false;
  for (unsigned c = 0; c < 4; ++c)
    if (ilWriteControl(to.modifier, c) && (ilSelectOf(from.modifier, c) != c || ilNegated(from.modifier, c)))
      return false;
  return true;
}

bool writesFragment(const LinkedStage& stage) {
  return std::ranges::any_of(stage.globals, [](const auto& entry) {
    const SymbolFreq output = entry.second.symbol->output;
    return output == FREQ_FRAGMENT_COLOR || output == FREQ_FRAGMENT_DEPTH;
  });
}

// The chip draws nothing without a colour.
void WriteDummyFragmentOutput(StageCode& stage) {
  stage.code.push_back({.token = IL_MOV,
                        .destination = {IL_REG_COLOR_OUT, -1, 0, ilWriteAll},
                        .sources = {{.modifier = ilReplicate(IL_0)}}});
}

}  // namespace

bool generateFinalCode(const LinkedStage& stage, ShLanguage language, int uniformRegisters, TInfoSink& sink,
                       FinalCode& result) {
  StageCode code;
  if (!assemble(stage, code)) {
    sink.info += "The program is too long with all functions in their callers' places.\n";
    return false;
  }
  const bool fragment = language == SH_FRAGMENT;
  if (fragment && !writesFragment(stage)) WriteDummyFragmentOutput(code);
  const bool hasLoop = std::ranges::any_of(code.code, [](const LinkedInstruction& i) { return i.opcode() == IL_LOOP; });
  if (!hasLoop && code.code.size() <= maxFlattened) flatten(code);
  shorten(code);
  const std::vector<Words> literals = CollapseInlineConstants(code, uniformRegisters);
  const std::int32_t temporaries = numberTemporaries(code);
  result.constants = uniformRegisters + static_cast<int>(literals.size());
  if (temporaries > registerNumbers || result.constants > registerNumbers) {
    sink.info += "The program needs too many registers.\n";
    return false;
  }

  Writer writer(result);
  writer.word(ilVersionToken);
  writer.word(fragment ? ilFragmentHeader : ilVertexHeader);
  for (std::size_t i = 0; i < literals.size(); ++i)
    writer.define(IL_REG_CONST, uniformRegisters + static_cast<std::int32_t>(i), literals[i]);
  if (hasLoop) writer.define(IL_REG_INT, 0, {loopPasses, 0, 1, 0});
  for (const auto& [name, attribute] : stage.attributes)
    writer.declare(ilOpcodeToken(IL_DCLINPUT, static_cast<std::uint32_t>(attribute.ilId) & 63), IL_REG_INPUT,
                   attribute.ilId);
  if (fragment) declareInputs(stage, writer);
  declareSamplers(stage.samplers, writer, result);

  const bool movesInTemporaries = std::ranges::any_of(code.code, [](const LinkedInstruction& i) {
    const auto moves = [](const LinkedOperand& o) { return o.address >= 0 && o.isTemporary(); };
    return moves(i.destination) || std::ranges::any_of(i.sources, moves);
  });
  if (movesInTemporaries && temporaries > standingTemporaries)
    writer.instruction({.token = IL_MOV,
                        .destination = {IL_REG_TEMP, 0, temporaries - 1, ilWriteAll},
                        .sources = {{.modifier = ilReplicate(IL_0)}}});
  for (const LinkedInstruction& instruction : code.code)
    if (!isNothing(instruction)) writer.instruction(instruction);
  writer.word(IL_END);
  if (result.tokens.size() <= maxTokens) return true;
  sink.info += "The program is too long with all functions in their callers' places.\n";
  return false;
}

}  // namespace glsl
