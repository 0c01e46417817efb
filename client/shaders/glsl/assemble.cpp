/*
 * Turns the functions of one linked stage into a single flat instruction list, with the callee's
 * code put in place of each call. The expansion starts from the global scopes and then main, and
 * recurses through emitCall and patchCode. Symbolic references become operands on the way:
 * constants, inputs and outputs get register numbers, while variables get units, which are only
 * sized here. One tree of instances keeps the variables of different calls apart, and globals
 * share one table for the whole stage. Outputs are written from ordinary registers at the very
 * end.
 */
#include <memory>
#include <unordered_map>

#include "client/shaders/glsl/linked_code.h"

namespace glsl {

namespace {

// Expansion can grow exponentially: 18 levels of functions that each call the next one twice
// already give 262,144 copies of the innermost one.
constexpr std::size_t maxInstructions = 200'000;
// Bounds the recursion of emitCall and patchCode, which use the native stack for each nested call.
// The 251st level sets tooLong_.
constexpr std::size_t maxCallDepth = 250;

// For a built-in varying the answer of the default case is provisional: writeOutput replaces it by
// the row of sBuiltInVaryings.
ILRegisterType GetRegType(SymbolFreq freq) {
  switch (freq) {
    case FREQ_ATTRIBUTE:
      return IL_REG_INPUT;
    case FREQ_VARYING:
      return IL_REG_GENERIC;
    case FREQ_FRAGMENT_COLOR:
      return IL_REG_COLOR_OUT;
    case FREQ_FRAGMENT_DEPTH:
      return IL_REG_DEPTH_OUT;
    case FREQ_POSITION:
      return IL_REG_POSITION;
    case FREQ_POINT_SIZE:
      return IL_REG_POINT_SIZE;
    case FREQ_CLIP_VERTEX:
      return IL_REG_CLIP_VERTEX;
    case FREQ_FRAGMENT_POSITION:
      return IL_REG_WINDOW_POS;
    case FREQ_FACE:
      return IL_REG_FACING;
    default:
      return IL_REG_CONST;
  }
}

// A function in the place of one of its calls. Each has variables of its own, so that they live no longer than needed.
struct Instance {
  const ZOXFunction* function;
  // Filled by place at the first mention of a variable, with indices into the units of the result.
  std::unordered_map<const Symbol*, std::int32_t> units;
  std::unordered_map<const Symbol*, std::int32_t> samplers;              // bound to its parameters
  // The key is the index in the calls of the function. An instance can exist before its call is
  // expanded, because the caller's code that refers to the parameters needs their units.
  std::unordered_map<std::uint32_t, std::unique_ptr<Instance>> callees;  // by call site
};

// Keeps references to the stage and to the result, so both must outlive it. One object serves one
// run.
class Assembler {
 public:
  Assembler(const LinkedStage& stage, StageCode& result) : stage_(stage), result_(result) {}

  bool run() {
    const auto kill = stage_.globals.find(killRegisterName);
    if (kill != stage_.globals.end()) {
      kill_ = kill->second.symbol;
      // Gives the closing IL_KILL a defined operand on paths that never write this register.
      move(global(*kill_, 0, ilWriteAll), {.modifier = ilReplicate(IL_0)});
    }
    // The shader that was attached last comes first.
    for (auto scope = stage_.globalScopes.rbegin(); scope != stage_.globalScopes.rend(); ++scope) {
      Instance instance = {*scope};
      patchCode(instance);
    }
    Instance main = {stage_.callGraph.getFunctions()[0]};
    patchCode(main);
    // Outputs are globals until here, so the program can read them back and write them repeatedly.
    // A symbol whose output is FREQ_GLOBAL is no output of the stage.
    for (const auto& [name, symbol] : stage_.globals)
      if (symbol.symbol->output != FREQ_GLOBAL) writeOutput(name, symbol);
    if (kill_) result_.code.push_back({.token = IL_KILL, .sources = {global(*kill_, 0, ilIdentitySelect)}});
    return !tooLong_;
  }

 private:
  void move(const LinkedOperand& to, const LinkedOperand& from) {
    result_.code.push_back({.token = IL_MOV, .destination = to, .sources = {from}});
  }

  // Returns an index into the units, not a register number. A type that uses no register still
  // gets a unit of one.
  std::int32_t newUnit(const SymbolType& type, bool isVariable) {
    result_.units.push_back({std::max(type.GetRegisterUsed(), 1), isVariable});
    return static_cast<std::int32_t>(result_.units.size()) - 1;
  }

  // Globals are the same registers in all functions of the stage.
  LinkedOperand global(const Symbol& symbol, std::int32_t offset, std::uint32_t modifier) {
    // The key is the name, because each shader of the stage can have a Symbol of its own for the
    // same global. The size comes from the linked type, so it does not depend on which shader
    // mentions the global first.
    const auto [entry, added] = globals_.try_emplace(symbol.name, 0);
    if (added) entry->second = newUnit(stage_.globals.at(symbol.name).type, true);
    return {IL_REG_TEMP, entry->second, offset, modifier};
  }

  void writeOutput(const std::string& name, const LinkedSymbol& copy) {
    const Symbol& symbol = *copy.symbol;
    ILRegisterType type = GetRegType(symbol.output);
    std::int32_t first = 0;
    if (symbol.output == FREQ_BUILT_IN_VARYING) {
      type = sBuiltInVaryings[symbol.number].type;
      first = sBuiltInVaryings[symbol.number].number;
    } else if (symbol.output == FREQ_VARYING) {
      first = stage_.varyings.at(name).ilId;
      if (first < 0) return;  // nobody reads it
    }
    const std::int32_t each = copy.type.element().GetRegisterUsed();
    // Only components that the type has are written: three components give (1 << 3) - 1 = 7, the
    // lanes x, y and z.
    const std::uint32_t mask = ilWriteMask((1u << componentsOf(copy.type.dimension)) - 1);
    const auto write = [&](std::int32_t r) { move({type, -1, first + r, mask}, global(symbol, r, ilIdentitySelect)); };
    if (!copy.type.isArray) {
      for (std::int32_t r = 0; r < copy.type.GetRegisterUsed(); ++r) write(r);
      return;
    }
    // Of an array, only the used elements are copied. With 4 registers for each element, element 2
    // fills registers 8 to 11 after the first. Elements beyond the linked count are skipped.
    for (const std::int32_t e : copy.elementsUsed.list())
      for (std::int32_t r = 0; r < each && e < copy.type.count; ++r) write(e * each + r);
  }

  // place and emitCall must get the same instance for a site, or arguments would be written to
  // other registers than the body reads. The instance is on the heap, so references to it survive
  // growth of the map.
  Instance& callee(Instance& caller, std::uint32_t site) {
    std::unique_ptr<Instance>& instance = caller.callees[site];
    if (!instance)
      instance = std::make_unique<Instance>(Instance{stage_.callGraph.find(caller.function->calls[site].callee)});
    return *instance;
  }

  LinkedOperand uniform(const Symbol& symbol, std::int32_t offset, std::uint32_t modifier) {
    const LinkedSymbol& linked = stage_.uniforms.at(symbol.name);
    RegisterPlace place = {linked.ilId + offset, linked.component};
    if (symbol.type.dimension == DIMENSION_STRUCT && !symbol.places.empty()) {
      // Offsets count unpacked registers, while the linked uniform is packed. With 4 unpacked and
      // 2 packed registers for each element, offset 6 is register 2 of element 1: it lands at ilId
      // + 1 * 2 + places[2].number.
      const std::int32_t size = symbol.type.structRegisters;
      const RegisterPlace& inside = symbol.places[static_cast<std::size_t>(offset % size)];
      place = {linked.ilId + offset / size * symbol.type.structPackedRegisters + inside.number, inside.component};
    }
    // A scalar that shares its register is the only one that does not start at x.
    if (place.component)
      for (unsigned lane = 0; lane < 4; ++lane)
        if (ilSelectOf(modifier, lane) <= IL_W)
          modifier = (modifier & ~(7u << 4 * lane)) | static_cast<std::uint32_t>(place.component) << 4 * lane;
    return {IL_REG_CONST, -1, place.number, modifier};
  }

  // Gives the operand for a reference as seen from one instance. A reference without a symbol is a
  // constant that its modifier alone describes.
  LinkedOperand place(Instance& at, const Reference& reference) {
    if (!reference.symbol) return {.modifier = reference.modifier};
    const Symbol& symbol = *reference.symbol;
    const std::int32_t offset = reference.offset;
    switch (symbol.freq) {
      case FREQ_LITERAL: {
        LinkedOperand operand = {IL_REG_CONST, -1, 0, reference.modifier};
        // Points into the symbol, so the symbol must live as long as the assembled code is read.
        operand.literal = &symbol.values[static_cast<std::size_t>(offset)];
        return operand;
      }
      case FREQ_UNIFORM:
        return uniform(symbol, offset, reference.modifier);
      case FREQ_ATTRIBUTE:
        return {IL_REG_INPUT, -1, stage_.attributes.at(symbol.name).ilId + offset, reference.modifier};
      case FREQ_VARYING:
        return {IL_REG_GENERIC, -1, stage_.varyings.at(symbol.name).ilId + offset, reference.modifier};
      case FREQ_BUILT_IN_VARYING: {
        const BuiltInVarying& row = sBuiltInVaryings[symbol.number];
        return {row.type, -1, row.number + offset, reference.modifier};
      }
      case FREQ_GLOBAL:
        return global(symbol, offset, reference.modifier);
      // The caller's name for a parameter or, with a negative number, for the result of a call. It
      // is resolved in the callee's instance, so both sides use the same unit and no copy is
      // needed at the call.
      case FREQ_ARGUMENT: {
        Instance& called = callee(at, symbol.call);
        const ZOXFunction& function = *called.function;
        Reference inside = reference;
        inside.symbol =
            symbol.number < 0 ? function.result : function.parameters[static_cast<std::size_t>(symbol.number)];
        return place(called, inside);
      }
      case FREQ_VARIABLE:
      case FREQ_TEMPORARY: {
        const auto [entry, added] = at.units.try_emplace(&symbol, 0);
        if (added) entry->second = newUnit(symbol.type, symbol.freq == FREQ_VARIABLE);
        return {IL_REG_TEMP, entry->second, offset, reference.modifier};
      }
      default:
        return {GetRegType(symbol.freq), -1, offset, reference.modifier};
    }
  }

  LinkedOperand link(Instance& at, const Reference& reference) {
    LinkedOperand operand = place(at, reference);
    // The address variable is placed in the same instance, which may create its unit here; only
    // the unit is kept.
    if (reference.address) operand.address = place(at, {reference.address}).unit;
    return operand;
  }

  // Follows the binding of a sampler parameter first, then the linked samplers. A parameter bound
  // to 3 with offset 1 gives 4; an unknown sampler gives 0.
  std::int32_t sampler(const Instance& at, const Reference& reference) {
    if (!reference.symbol) return 0;
    const auto bound = at.samplers.find(reference.symbol);
    if (bound != at.samplers.end()) return bound->second + reference.offset;
    const auto linked = stage_.samplers.find(reference.symbol->name);
    return linked == stage_.samplers.end() ? 0 : linked->second.ilId + reference.offset;
  }

  // Samplers are bound before the body is expanded, because the body's texture instructions need
  // final numbers. They are resolved in the caller, so a sampler handed down through several
  // functions keeps its number.
  void emitCall(Instance& caller, std::uint32_t site) {
    Instance& called = callee(caller, site);
    const CallSite& call = caller.function->calls[site];
    for (std::size_t i = 0; i < call.samplers.size() && i < called.function->parameters.size(); ++i)
      if (call.samplers[i].symbol) called.samplers[called.function->parameters[i]] = sampler(caller, call.samplers[i]);
    if (++depth_ > maxCallDepth) tooLong_ = true;
    patchCode(called);
    --depth_;
    // Frees the instances of inner calls, which nothing refers to after the body. The called
    // instance itself stays, since the caller still reads the result from it.
    called.callees.clear();
  }

  void patchCode(Instance& at) {
    for (const Instruction& instruction : at.function->code) {
      // Checked before each instruction, so that every level of the recursion returns soon after
      // either limit is hit.
      if (result_.code.size() >= maxInstructions) tooLong_ = true;
      if (tooLong_) return;
      const std::uint32_t opcode = ilOpcodeOf(instruction.token);
      if (opcode == IL_CALL) {
        emitCall(at, instruction.call);
        continue;
      }
      // The count spans calls, so a discard in a function that is called from a loop also counts
      // as inside the loop.
      loops_ += opcode == IL_LOOP;
      loops_ -= opcode == IL_ENDLOOP;
      LinkedInstruction linked = {.token = instruction.token};
      const ILFormParts& parts = linked.parts();
      if (parts.destinations) linked.destination = link(at, instruction.destination);
      for (unsigned i = 0; i < parts.sources; ++i) linked.sources[i] = link(at, instruction.sources[i]);
      // The sampler number goes into bits 16 to 23 of the token: sampler 5 adds 0x50000.
      if (opcode == IL_TEX || opcode == IL_TEXLOD)
        linked.token |= (static_cast<std::uint32_t>(sampler(at, instruction.sources[2])) & 0xFF) << 16;
      if (opcode == IL_LOOP) linked.sources[0] = {IL_REG_INT, -1, 0, ilIdentitySelect};
      // A loop may be waiting for this to end it.
      if (kill_ && loops_ && instruction.destination.symbol && instruction.destination.symbol->name == killRegisterName)
        linked = {.token = IL_KILL, .sources = {{.modifier = ilReplicate(IL_1) | ilNegateAll}}};
      result_.code.push_back(linked);
    }
  }

  const LinkedStage& stage_;
  StageCode& result_;
  std::unordered_map<std::string, std::int32_t> globals_;
  // Null if the stage has no kill register; then no kill code is added.
  const Symbol* kill_ = nullptr;
  std::size_t depth_ = 0;
  int loops_ = 0;
  bool tooLong_ = false;
};

}  // namespace

// If this returns false, the result holds an incomplete program.
bool assemble(const LinkedStage& stage, StageCode& result) { return Assembler(stage, result).run(); }

}  // namespace glsl
