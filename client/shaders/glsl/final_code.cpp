// Writes a stage's program: constants, declarations, instructions.
#include <algorithm>

#include "client/shaders/glsl/linked_code.h"

namespace glsl {

namespace {

constexpr std::size_t maxTokens = 1'000'000;
constexpr std::uint32_t loopPasses = 65535;  // maximum number of iterations of a loop
constexpr std::int32_t registerNumbers = 0x10000;
constexpr std::int32_t maxTemporaries = 1 << 20;  // before register allocation
// Temporaries that the interpreter always has. Others exist only if the program names them.
constexpr std::int32_t interpreterTemporaries = 64;

class Writer {
 public:
  Writer(Tokens& tokens, std::vector<SamplerInfo>& samplers) : tokens_(tokens), samplers_(samplers) {}

  void word(std::uint32_t token) { tokens_.push_back(token); }
  void define(ILRegisterType type, std::int32_t number, const Words& values) {
    word(IL_DEF);
    word(ilRegister(type, static_cast<std::uint32_t>(number)));
    tokens_.insert(tokens_.end(), values.begin(), values.end());
  }
  // Appends the declarations, and makes the sampler records' indices relative to the whole program.
  void declare(const Tokens& declarations) {
    for (SamplerInfo& sampler : samplers_) sampler.declarationIndex += tokens_.size();
    tokens_.insert(tokens_.end(), declarations.begin(), declarations.end());
  }

  void instruction(const LinkedInstruction& i) {
    const std::uint32_t opcode = i.opcode();
    if (opcode == IL_MOVA && isLoaded(i)) return;
    if (opcode == IL_TEX || opcode == IL_TEXLOD) {
      const std::uint32_t sampler = ilUnitOf(i.token);
      if (sampler < samplers_.size()) samplers_[sampler].texturePositions.push_back(tokens_.size());
    }
    word(i.token);
    if (i.parts().destinations) operand(i.destination, ilWriteAll);
    for (const LinkedOperand& source : i.read()) operand(source, ilIdentitySelect);

    // Control flow can join several paths here, and a write with a run-time index can change any temporary.
    if (i.isFlow() || i.destination.address >= 0) std::ranges::fill(loaded_, -1);
    if (i.destination.isTemporary()) std::ranges::replace(loaded_, i.destination.number, -1);
  }

 private:
  // Does the address register already hold the value? Records the value that it holds afterwards.
  bool isLoaded(const LinkedInstruction& load) {
    const LinkedOperand& from = load.sources[0];
    const std::uint32_t component = componentsWritten(load.destination.modifier);
    std::int32_t& loaded = loaded_[component == 1 ? 0 : component == 2 ? 1 : component == 4 ? 2 : 3];
    const std::int32_t number =
        from.isTemporary() && from.address < 0 && from.modifier == ilReplicate(IL_X) ? from.number : -1;
    const bool same = number >= 0 && loaded == number;
    loaded = number;
    return same;
  }

  void operand(const LinkedOperand& o, std::uint32_t plain) {
    const bool modified = o.modifier != plain;
    word(ilRegister(o.type, static_cast<std::uint32_t>(std::max(o.number, 0))) | (modified ? ilHasModifier : 0) |
         (o.address >= 0 ? ilHasRelative : 0));
    if (modified) word(o.modifier);
    if (o.address >= 0) word(static_cast<std::uint32_t>(o.address) << ilAddressComponentShift);
  }

  Tokens& tokens_;
  std::vector<SamplerInfo>& samplers_;
  std::int32_t loaded_[4] = {-1, -1, -1, -1};  // by address component: the temporary that was loaded; -1: unknown
};

// Does the move copy a register to itself? Register allocation can leave such moves behind.
bool isSelfMove(const LinkedInstruction& i) {
  const LinkedOperand &to = i.destination, &from = i.sources[0];
  if (i.opcode() != IL_MOV || !to.isTemporary() || !from.isTemporary() || to.number != from.number || to.address >= 0 ||
      from.address >= 0 || to.modifier & ilSaturate || from.modifier >> 16)
    return false;
  for (unsigned c = 0; c < 4; ++c)
    if (ilWriteControl(to.modifier, c) && (ilSelectOf(from.modifier, c) != c || ilNegated(from.modifier, c)))
      return false;
  return true;
}

bool writesFragment(const LinkedStage& stage) {
  return std::ranges::any_of(stage.outputs, [](const auto& entry) {
    const SymbolFreq output = entry.second.GetFreq();
    return output == FREQ_FRAGMENT_COLOR || output == FREQ_FRAGMENT_DEPTH;
  });
}

constexpr const char* tooLong = "The program is too long when all function calls are inlined.\n";
constexpr const char* tooManyRegisters = "The program needs too many registers.\n";

// In loops, replaces writes to the kill register by IL_KILL: otherwise the loop might never end.
void discardInLoops(StageCode& stage) {
  int loops = 0;
  for (LinkedInstruction& i : stage.code) {
    loops += (i.opcode() == IL_LOOP) - (i.opcode() == IL_ENDLOOP);
    if (loops && i.destination.isTemporary() && i.destination.number == stage.killRegister)
      i = {.token = IL_KILL, .sources = {{.modifier = ilReplicate(IL_1) | ilNegateAll}}};
  }
}

}  // namespace

bool generateInstructions(const LinkedStage& stage, ShLanguage language, StageCode& code, TInfoSink& sink) {
  const bool fits = stage.temporariesEnd <= maxTemporaries;
  if (!fits || !patchCode(stage, code)) {
    sink.info += fits ? tooLong : tooManyRegisters;
    return false;
  }
  if (language == SH_FRAGMENT && !writesFragment(stage)) {
    Tokens output;
    WriteDummyFragmentOutput(output);
    code.append(output);
  }
  if (!evaluate(code)) discardInLoops(code);
  if (language == SH_FRAGMENT) {
    copyAddressedVaryings(code, stage.varyings);
    selectElements(code, stage.uniforms);
  }
  flatten(code, language);
  return true;
}

int generateFinalCode(const LinkedStage& stage, ShLanguage language, StageCode& code,
                      std::vector<SamplerInfo>& samplerRecords, Tokens& stageCode, TInfoSink& sink) {
  const auto refuse = [&](const char* message) {
    sink.info += message;
    return -1;
  };
  shorten(code);
  language == SH_FRAGMENT ? placeFragmentLiterals(code) : void(CollapseInlineConstants(code));
  allocateTemporaries(code);
  const int constants = code.firstConstant + static_cast<int>(code.constants.size());
  if (code.temporaries > registerNumbers || constants > registerNumbers) return refuse(tooManyRegisters);

  Writer writer(stageCode, samplerRecords);
  writer.word(ilVersionToken);
  writer.word(language == SH_FRAGMENT ? ilFragmentHeader : ilVertexHeader);
  for (std::size_t i = 0; i < code.constants.size(); ++i)
    writer.define(IL_REG_CONST, code.firstConstant + static_cast<std::int32_t>(i), code.constants[i].values);
  if (code.hasLoops()) writer.define(IL_REG_INT, 0, {loopPasses, 0, 1, 0});
  writer.declare(stage.declarations);
  if (!code.rows.empty() && code.temporaries > interpreterTemporaries)
    writer.instruction({.token = IL_MOV,
                        .destination = {IL_REG_TEMP, code.temporaries - 1, ilWriteAll},
                        .sources = {{.modifier = ilReplicate(IL_0)}}});
  for (const LinkedInstruction& instruction : code.code)
    if (!isSelfMove(instruction)) writer.instruction(instruction);
  writer.word(IL_END);
  return stageCode.size() <= maxTokens ? constants : refuse(tooLong);
}

}  // namespace glsl
