#include <algorithm>

#include "client/shaders/arb/fragment_parse_state.h"

namespace {

// Returns the register of a binding. Equal bindings share one.
std::uint32_t share(std::vector<ProgramBinding>& table, ProgramBinding binding, int limit, const char* message) {
  const auto found = std::ranges::find_if(table, [&](const ProgramBinding& b) { return b.sameValue(binding); });
  if (found != table.end()) return found->slot;
  if (static_cast<int>(table.size()) >= limit) throw ParseError{message};
  binding.slot = static_cast<std::uint32_t>(table.size());
  table.push_back(binding);
  return binding.slot;
}

// `fog`: a fog option takes one temporary, one attribute and two parameters, which lowers the limits.
void assignRegister(const ArbProgramLimits& limits, bool fog, ParseSymbol& symbol, ParsedFragmentProgram& parsed) {
  switch (symbol.binding.file) {
    case FILE_TEMPORARY:
      if (static_cast<int>(parsed.temporaryCount) >= limits.temporaries - fog) throw ParseError{"too many temporaries"};
      symbol.binding.slot = parsed.temporaryCount++;
      return;
    case FILE_ATTRIBUTE:
      symbol.binding.slot =
          share(parsed.attributes, symbol.binding, limits.attributes - fog, "too many fragment attributes");
      return;
    case FILE_PARAMETER: {
      const auto assign = [&](ProgramBinding& binding) {
        binding.slot = share(parsed.parameters, binding, limits.parameters - 2 * fog, "too many program parameters");
      };
      if (!symbol.arraySize) assign(symbol.binding);
      for (ProgramBinding& element : symbol.elements) assign(element);
      return;
    }
    case FILE_OUTPUT:
      return;
    default:
      throw ParseError{"internal error"};
  }
}

// Counts texture indirections. A texture instruction starts a new one if its coordinates were computed since the last
// one, or if ALU instructions have used its destination since then.
void countIndirections(const FragmentParseState& state, ParsedFragmentProgram& parsed) {
  using Set = std::bitset<128>;
  Set read, written;
  parsed.texIndirections = 1;
  const auto has = [](const Set& set, const ParseSymbol* symbol) {
    return symbol && symbol->binding.file == FILE_TEMPORARY && set[symbol->binding.slot];
  };
  const auto add = [](Set& set, const ParseSymbol* symbol) {
    if (symbol && symbol->binding.file == FILE_TEMPORARY) set.set(symbol->binding.slot);
  };
  for (const ParseInstruction& instruction : state.instructions) {
    const bool kill = instruction.opcode == FP_KIL;
    if (kill || samplesTexture(instruction.opcode)) {
      if (has(written, instruction.source[0].symbol) || has(read, instruction.destination)) {
        parsed.texIndirections++;
        read.reset(), written.reset();
      }
      parsed.usesKill |= kill;
      if (!kill) {
        std::uint32_t& target = parsed.unitTarget[instruction.unit];
        if (target && target != instruction.target) throw ParseError{"multiple targets on texture context"};
        target = instruction.target;
      }
    } else {
      for (const ParseOperand& source : instruction.source) add(read, source.symbol);
      add(read, instruction.destination);
    }
    add(written, instruction.destination);
  }
  if (parsed.texIndirections > static_cast<std::uint32_t>(state.program.texIndirections))
    throw ParseError{"too many indirections"};
}

void noteInput(ParsedFragmentProgram& parsed, const ProgramBinding& attribute) {
  switch (attribute.type) {
    case BIND_COLOR:
      parsed.readsSecondaryColor |= attribute.index == 1;
      return;
    case BIND_TEXCOORD:
      parsed.texCoordMask |= 1u << attribute.index;
      return;
    case BIND_FOGCOORD:
      parsed.needsFogCoord = true;
      return;
    default:
      parsed.readsPosition = true;
  }
}

// Components of its sources that an instruction reads: usually those that it writes.
std::uint32_t componentsWanted(const ParseInstruction& instruction) {
  constexpr std::uint32_t others[] = {FP_DP3, FP_DP4, FP_DPH, FP_DST, FP_LIT, FP_XPD, FP_KIL};
  const std::uint32_t opcode = plainOpcode(instruction.opcode);
  return samplesTexture(opcode) || std::ranges::find(others, opcode) != std::end(others) ? 15 : instruction.writeMask;
}

void writeInstruction(const ParseInstruction& from, ParsedFragmentProgram& parsed) {
  FragmentProgramInstruction out;
  out.opcode = from.opcode;
  out.writeMask = from.writeMask;
  std::uint8_t colour = 0;
  if (from.destination) {
    const ProgramBinding& binding = from.destination->binding;
    out.destinationFile = binding.file;
    out.destinationSlot = binding.slot;
    if (binding.file == FILE_OUTPUT) {
      parsed.writesDepth |= binding.slot == 1;
      colour = static_cast<std::uint8_t>(binding.index);
    }
  }
  for (std::size_t k = 0; k < 3; k++) {
    const ParseOperand& operand = from.source[k];
    if (!operand.symbol) continue;
    const ProgramBinding& binding =
        operand.symbol->arraySize ? operand.symbol->elements[operand.arrayIndex] : operand.symbol->binding;
    FragmentSource& source = out.source[k];
    source.file = binding.file;
    source.slot = binding.slot;
    std::ranges::copy(operand.swizzle, source.swizzle);
    source.negate = operand.negate;
    if (binding.file != FILE_ATTRIBUTE) continue;
    noteInput(parsed, binding);
    for (unsigned c = 0; binding.type == BIND_POSITION && c < 4; ++c)
      parsed.readsPositionZ |= componentsWanted(from) >> c & 1 && operand.swizzle[c] % 6 == 2;  // z or -z
  }
  if (samplesTexture(from.opcode)) {
    out.source[1].extra = from.unit;
    out.source[2].extra = from.target;
    parsed.unitMask |= 1u << from.unit;
  }
  parsed.instructions.push_back(out);
  parsed.outputColor.push_back(colour);
}

}  // namespace

void __glFPFinishProgram(FragmentParseState& state, ParsedFragmentProgram& parsed) {
  const auto& options = state.options;
  const int fogOptions = options[OPTION_FOG_EXP] + options[OPTION_FOG_EXP2] + options[OPTION_FOG_LINEAR];
  if (fogOptions > 1) throw ParseError{"more than one fog option"};
  if (options[OPTION_FASTEST] && options[OPTION_NICEST]) throw ParseError{"more than one precision hint option"};
  const bool fog = fogOptions;
  for (ParseSymbol& symbol : state.variables) assignRegister(state.program, fog, symbol, parsed);
  for (ParseSymbol& symbol : state.anonymous) assignRegister(state.program, fog, symbol, parsed);

  const int fogInstructions = options[OPTION_FOG_EXP]      ? 3
                              : options[OPTION_FOG_EXP2]   ? 4
                              : options[OPTION_FOG_LINEAR] ? 2
                                                           : 0;
  const int alu = static_cast<int>(state.aluCount), total = alu + static_cast<int>(state.texCount);
  if (total > state.program.instructions) throw ParseError{"too many total instructions"};
  if (alu > state.program.aluInstructions - fogInstructions) throw ParseError{"too many ALU instructions"};
  if (total > state.program.instructions - fogInstructions) throw ParseError{"too many total instructions"};
  countIndirections(state, parsed);

  parsed.drawBuffers = options[OPTION_DRAW_BUFFERS];
  parsed.needsFogCoord = fog;
  parsed.fogMode = options[OPTION_FOG_EXP]      ? GL_EXP
                   : options[OPTION_FOG_EXP2]   ? GL_EXP2
                   : options[OPTION_FOG_LINEAR] ? GL_LINEAR
                                                : 0;
  parsed.aluInstructionCount = state.aluCount;
  parsed.texInstructionCount = state.texCount;
  parsed.constants = std::move(state.constants);
  parsed.instructions.reserve(state.instructions.size() + 1);
  parsed.outputColor.reserve(state.instructions.size());
  for (const ParseInstruction& instruction : state.instructions) writeInstruction(instruction, parsed);
  parsed.instructions.emplace_back();
}
