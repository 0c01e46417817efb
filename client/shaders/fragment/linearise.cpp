/*
 * Turns a token stream with branches, loops and calls into one without them. MPLineariseILStream()
 * takes the program through four steps; one that fails returns an empty optional, which skips the
 * rest and gives null. Their order is fixed: Unroller leaves only conditional blocks, the one kind
 * of flow control that IfEliminator can remove, and only in straight code can Temporaries find by
 * a single backward walk where a register is last needed. IfEliminator makes new temporaries
 * freely, and OutputLinear() then fits them into 128 slots.
 */
#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <map>
#include <utility>

#include "client/shaders/fragment/ilmp.h"
#include "client/shaders/fragment/ilmp_program.h"

namespace {

constexpr std::uint32_t everything = 15;

const ILFormParts& partsOf(const ILInstruction& instruction) {
  return ilFormParts[static_cast<unsigned>(instruction.form)];
}
std::span<ILOperand> sourcesOf(ILInstruction& instruction) { return {instruction.src, partsOf(instruction).sources}; }
bool hasDestination(const ILInstruction& instruction) { return partsOf(instruction).destinations; }
// The low 22 bits name a register, with its number in bits 0-15 and its type above them. Flags
// such as ilHasModifier lie higher, so two operands on one register compare equal whatever their
// modifiers.
std::uint32_t registerOf(const ILOperand& operand) { return operand.token & 0x3FFFFF; }
bool isTemporary(const ILOperand& operand) { return operand.type() == IL_REG_TEMP; }

void setRegister(ILOperand& operand, std::uint32_t reg) { operand.token = (operand.token & ~0x3FFFFFu) | reg; }

// `from` must hold the operands that the opcode's form takes, in their order. For IL_SELECT that
// is the condition, the value when it holds, and the value when it does not.
ILInstruction make(ILOpcode opcode, std::uint32_t control, const ILOperand& to, std::initializer_list<ILOperand> from) {
  ILInstruction instruction = {.token = ilOpcodeToken(opcode, control), .form = ilForm(opcode), .dst = to};
  std::copy(from.begin(), from.end(), instruction.src);
  return instruction;
}

// These have a destination but compute nothing when the program runs, so IfEliminator must neither
// count it as a write nor move it to another register.
bool isDeclaration(std::uint32_t opcode) {
  return opcode == IL_DCL || opcode == IL_DCLSAMPLER || opcode == IL_DCLINPUT || opcode == IL_DEF;
}

// Unroller copies opcodes it has no case for as ordinary instructions, so flow control that it
// cannot handle, such as IL_IF, IL_CALLNZ or IL_CONTINUE, has to be refused before it gets there.
bool canBeTakenApart(std::uint32_t opcode) {
  constexpr std::uint32_t refused[] = {
      IL_CMOV, IL_COLORCLAMP, IL_INDEXRANGE, IL_DEFAULT, IL_OP23,   IL_OP24,     IL_OP27,      IL_DEFB,     IL_DET,
      IL_DST,  IL_IF,         IL_OP54,       IL_OP66,    IL_OP67,   IL_MMUL,     IL_MOVA,      IL_DATA,     IL_OP80,
      IL_OP95, IL_OP96,       IL_OP97,       IL_OP100,   IL_CALLNZ, IL_CONTINUE, IL_CONTINUEC, IL_TRANSPOSE};
  return std::ranges::find(refused, opcode) == std::end(refused);
}

// Each component of the result comes from the same component of every source.
bool isComponentWise(std::uint32_t opcode) {
  // An opcode missing here only makes ilmpReadMask() report more components than are read, which
  // can cost a move or a register. One listed wrongly could lose a component that is still needed.
  constexpr std::uint32_t opcodes[] = {IL_MOV, IL_ADD, IL_SUB,    IL_MUL, IL_MAD, IL_MIN,
                                       IL_MAX, IL_ABS, IL_SELECT, IL_SET, IL_LRP, IL_CLAMP};
  return std::ranges::find(opcodes, opcode) != std::end(opcodes);
}

std::uint32_t relationOf(const ILInstruction& instruction) { return instruction.control() & 7; }
// The relation itself is the index, so a break on GT becomes an IF on LE. Three bits can also hold
// 6 and 7, which lie past the table; Unroller refuses relations above IL_LT before it calls this.
std::uint32_t opposite(std::uint32_t relation) {
  constexpr std::uint32_t table[] = {IL_EQ, IL_NE, IL_LT, IL_LE, IL_GT, IL_GE};
  return table[relation];
}

// ---- Calls and loops -----------------------------------------------------------------------------------------------

class Unroller {
 public:
  explicit Unroller(const ILMPProgram& program) : program_(program) { out_.kind = program.kind; }

  std::optional<ILMPProgram> run() {
    // Long before anything else ends it, a program that calls itself would have filled the memory.
    constexpr unsigned steps = 1 << 20;
    for (unsigned i = 0; i < steps && at_ < program_.instructions.size(); ++i) {
      const ILInstruction& instruction = program_.instructions[at_];
      if (instruction.opcode() == IL_END || instruction.opcode() == IL_ENDMAIN) {
        if (!blocks_.empty()) return {};
        emit(IL_END);
        return std::move(out_);
      }
      if (!step(instruction) || out_.instructions.size() >= ilmpTokenLimit) return {};
    }
    return {};
  }

 private:
  struct Block {
    std::uint32_t kind;  // the opcode that opened it
    std::size_t start;
    std::uint32_t left, counter, step, breaks;
    bool elseSeen, breakSeen;
  };

  void emit(ILOpcode opcode) { out_.instructions.push_back({.token = opcode, .form = ilForm(opcode)}); }
  bool isIn(std::uint32_t kind) const { return !blocks_.empty() && blocks_.back().kind == kind; }
  // Remembers at_ as it stands, at the LOOP or CALL, so going back there and then taking the
  // increment at the end of step() lands on the instruction after it. A routine that calls itself
  // fails here once 63 blocks are open.
  bool open(std::uint32_t kind) {
    if (blocks_.size() == 63) return false;
    blocks_.push_back({.kind = kind, .start = at_});
    return true;
  }

  // False ends it all. Leaves at_ at the instruction that comes next.
  bool step(const ILInstruction& instruction) {
    switch (instruction.opcode()) {
      case IL_IFC:
        if (relationOf(instruction) > IL_LT || !open(IL_IFC)) return false;
        out_.instructions.push_back(instruction);
        break;
      case IL_ELSE:
        if (!isIn(IL_IFC) || std::exchange(blocks_.back().elseSeen, true)) return false;
        out_.instructions.push_back(instruction);
        break;
      case IL_ENDIF:
        if (!isIn(IL_IFC)) return false;
        if (!blocks_.back().breakSeen) emit(IL_ENDIF);
        blocks_.pop_back();
        break;
      case IL_BREAK:
        if (!leaveFromIf()) return false;
        break;
      case IL_BREAKC: {
        // What follows in the loop runs only when it does not break.
        if (relationOf(instruction) > IL_LT || !isIn(IL_LOOP)) return false;
        ILInstruction check = instruction;
        check.token = ilOpcodeToken(IL_IFC, opposite(relationOf(instruction)));
        out_.instructions.push_back(check);
        // The new IF gets no Block of its own, so an ENDIF of the program cannot close it. Only
        // this count tells IL_ENDLOOP that it is open.
        ++blocks_.back().breaks;
        break;
      }
      case IL_LOOP:
        if (!enterLoop(instruction)) return false;
        break;
      case IL_ENDLOOP: {
        if (!isIn(IL_LOOP)) return false;
        Block& loop = blocks_.back();
        if (--loop.left) {
          loop.counter += loop.step;
          at_ = loop.start;
          break;
        }
        // One ENDIF for each break of each pass. A loop of two passes over a, BREAKC GT, b becomes
        // a, IF LE, b, a, IF LE, b, ENDIF, ENDIF.
        for (std::uint32_t i = 0; i < loop.breaks; ++i) emit(IL_ENDIF);
        blocks_.pop_back();
        break;
      }
      case IL_CALL: {
        const auto isRoutine = [&](const ILInstruction& i) {
          return i.opcode() == IL_FUNC && (i.label & 0xFFFF) == (instruction.label & 0xFFFF);
        };
        const auto routine = std::ranges::find_if(program_.instructions, isRoutine);
        if (routine == program_.instructions.end() || !open(IL_CALL)) return false;
        at_ = static_cast<std::size_t>(routine - program_.instructions.begin());
        break;
      }
      case IL_RET:
        if (!isIn(IL_CALL)) return false;
        at_ = blocks_.back().start;
        blocks_.pop_back();
        break;
      case IL_FUNC:
      case IL_NOP:
      case IL_COMMENT:
        break;
      default:
        if (!copy(instruction)) return false;
    }
    ++at_;
    return true;
  }

  // The rest of the loop goes into the branch that does not break. That takes an IF directly in the loop: from deeper
  // inside, the rest would hang on the outer condition too.
  bool leaveFromIf() {
    if (!isIn(IL_IFC) || blocks_.size() < 2 || blocks_[blocks_.size() - 2].kind != IL_LOOP) return false;
    if (std::exchange(blocks_.back().breakSeen, true)) return false;
    ++blocks_[blocks_.size() - 2].breaks;
    const std::uint32_t next = program_.instructions[at_ + 1].opcode();  // there is an IL_END at least
    // In a loop's last pass, IF, a, BREAK, ENDIF, b becomes IF, a, ELSE, b, and IL_ENDLOOP adds
    // the ENDIF. A break in the program's ELSE branch gets a second ELSE here, which is the third
    // block that conditional() allows for.
    if (next == IL_ENDIF) emit(IL_ELSE);
    return next == IL_ENDIF || next == IL_ELSE;
  }

  bool enterLoop(const ILInstruction& instruction) {
    // The DEF may stand anywhere in the program. Its literals are the number of passes, the
    // counter's first value and its step, in that order.
    const auto defines = [&](const ILInstruction& i) {
      return i.opcode() == IL_DEF && registerOf(i.dst) == registerOf(instruction.src[0]);
    };
    const auto range = std::ranges::find_if(program_.instructions, defines);
    if (range == program_.instructions.end() || !open(IL_LOOP)) return false;
    Block& loop = blocks_.back();
    loop.left = range->literal[0];
    loop.counter = range->literal[1];
    loop.step = range->literal[2];
    if (static_cast<std::int32_t>(loop.left) > 0) return true;
    blocks_.pop_back();
    for (unsigned depth = 1; depth;) {
      if (++at_ == program_.instructions.size()) return false;
      const std::uint32_t opcode = program_.instructions[at_].opcode();
      depth += opcode == IL_LOOP;
      depth -= opcode == IL_ENDLOOP;
    }
    return true;
  }

  // Registers that are counted from the loop's counter get their numbers.
  bool copy(ILInstruction instruction) {
    const auto resolve = [&](ILOperand& operand) {
      if (!operand.isRelative()) return true;
      const auto loop =
          std::find_if(blocks_.rbegin(), blocks_.rend(), [](const Block& b) { return b.kind == IL_LOOP; });
      if (loop == blocks_.rend()) return false;
      const std::int64_t number = std::int64_t{operand.number()} + static_cast<std::int32_t>(loop->counter);
      if (number < 0 || number > 0xFFFF) return false;
      operand.token = (operand.token & ~(ilHasRelative | 0xFFFFu)) | static_cast<std::uint32_t>(number);
      return true;
    };
    for (ILOperand& source : sourcesOf(instruction))
      if (!resolve(source)) return false;
    if (hasDestination(instruction) && !resolve(instruction.dst)) return false;
    out_.instructions.push_back(instruction);
    return true;
  }

  const ILMPProgram& program_;
  ILMPProgram out_;
  std::size_t at_ = 0;
  std::vector<Block> blocks_;
};

// ---- Conditional blocks --------------------------------------------------------------------------------------------

using Code = std::vector<ILInstruction>;

class IfEliminator {
 public:
  // Numbering starts above the highest temporary that is named anywhere, read or written, so new
  // registers cannot collide with the program's own.
  explicit IfEliminator(const ILMPProgram& program) : program_(program) {
    for (const ILInstruction& i : program.instructions) {
      const auto count = [&](const ILOperand& o) {
        if (isTemporary(o)) nextTemporary_ = std::max(nextTemporary_, o.number() + 1);
      };
      if (hasDestination(i)) count(i.dst);
      for (unsigned s = 0; s < partsOf(i).sources; ++s) count(i.src[s]);
    }
  }

  std::optional<ILMPProgram> run() {
    ILMPProgram out = {program_.kind, {}};
    findOutputs();
    if (!block(out.instructions) || program_.instructions[at_].opcode() != IL_END) return {};
    for (const auto& [output, shadow] : outputs_) {
      if (!shadow.written) continue;
      // The real outputs are written only here, outside any condition, with the components
      // gathered over the whole program. If xy was written at the top level and z inside an IF, a
      // single MOV writes xyz.
      const ILOperand to =
          ilDestination(static_cast<ILRegisterType>(output >> 16), output & 0xFFFF, ilWriteMask(shadow.written));
      out.instructions.push_back(make(IL_MOV, 0, to, {ilSource(IL_REG_TEMP, shadow.temporary)}));
    }
    out.instructions.push_back(program_.instructions[at_]);
    if (out.instructions.size() >= ilmpTokenLimit) return {};
    return out;
  }

 private:
  struct Shadow {
    std::uint32_t temporary, written;
  };
  struct Rename {
    std::uint32_t from, to, mask;  // registers, and the components that the block has written so far
  };

  // An output cannot be read, so one that is written conditionally is made in a temporary.
  void findOutputs() {
    // The count relies on IFs and ENDIFs being balanced, which Unroller ensures. An output written
    // only outside blocks keeps its register, while a single conditional write is enough to have
    // it shadowed throughout the program.
    unsigned depth = 0;
    for (const ILInstruction& i : program_.instructions) {
      depth += i.opcode() == IL_IFC;
      depth -= i.opcode() == IL_ENDIF;
      if (depth && hasDestination(i) && !isDeclaration(i.opcode()) && !isTemporary(i.dst) &&
          !outputs_.contains(registerOf(i.dst)))
        outputs_[registerOf(i.dst)] = {nextTemporary_++, 0};
    }
  }
  void useShadows(ILInstruction& instruction) {
    if (isDeclaration(instruction.opcode())) return;
    const auto replace = [&](ILOperand& operand, std::uint32_t written) {
      const auto found = outputs_.find(registerOf(operand));
      if (found == outputs_.end()) return;
      found->second.written |= written;
      setRegister(operand, ilRegister(IL_REG_TEMP, found->second.temporary));
    };
    for (ILOperand& source : sourcesOf(instruction)) replace(source, 0);
    if (hasDestination(instruction)) replace(instruction.dst, ilmpWriteMask(instruction));
  }

  // Appends straight code up to the ELSE, ENDIF or END where at_ then stands.
  bool block(Code& out) {
    for (;; ++at_) {
      if (at_ == program_.instructions.size() || out.size() >= ilmpTokenLimit) return false;
      ILInstruction instruction = program_.instructions[at_];
      switch (instruction.opcode()) {
        case IL_ELSE:
        case IL_ENDIF:
        case IL_END:
          return true;
        case IL_IFC:
          useShadows(instruction);
          if (!conditional(instruction, out)) return false;
          break;
        default:
          useShadows(instruction);
          // Recorded after shadowing and also for nested blocks, so that later branches know which
          // registers hold a value. The registers that ProcessConditionalBlock() makes up are not
          // recorded: they are fresh, so an enclosing block has nothing in them to preserve.
          if (hasDestination(instruction) && !isDeclaration(instruction.opcode()))
            written_[registerOf(instruction.dst)] |= ilmpWriteMask(instruction);
          out.push_back(instruction);
      }
    }
  }

  // A broken loop leaves a third block, which runs under the first one's condition again.
  bool conditional(const ILInstruction& test, Code& out) {
    constexpr std::size_t deepest = 1024;  // every pass of a loop that can be broken is one level
    // block() and conditional() call each other, and conditionUsed_ has one entry for each level,
    // so its size is the depth of the recursion. The limit keeps the call stack bounded.
    if (conditionUsed_.size() == deepest) return false;
    const std::uint32_t condition = nextTemporary_++;
    const std::size_t start = out.size();
    conditionUsed_.push_back(false);
    std::uint32_t relation = relationOf(test);
    do {
      ++at_;
      // Taken anew for each branch, so the ELSE branch sees what the IF branch wrote. If r0 has no
      // value yet and both branches write it, the first writes r0 directly. The second writes a
      // new register, and a SELECT under the opposite relation moves that into r0.
      const std::map<std::uint32_t, std::uint32_t> before = written_;
      Code straight;
      if (!block(straight)) return false;
      ProcessConditionalBlock(straight, before, condition, relation, out);
      relation = opposite(relation);
    } while (program_.instructions[at_].opcode() == IL_ELSE);
    if (program_.instructions[at_].opcode() != IL_ENDIF) return false;
    // The difference goes in front of the first branch, because a branch may overwrite what the
    // test reads. Each SELECT compares it with zero, so LT holds when src[0] - src[1] is negative.
    // It is left out when no branch turned out to need it.
    if (conditionUsed_.back())
      out.insert(out.begin() + static_cast<std::ptrdiff_t>(start),
                 make(IL_SUB, 0, ilDestination(IL_REG_TEMP, condition), {test.src[0], test.src[1]}));
    conditionUsed_.pop_back();
    return true;
  }

  // What the block writes over goes to new registers; the old ones take it when the condition holds.
  void ProcessConditionalBlock(const Code& block, const std::map<std::uint32_t, std::uint32_t>& before,
                               std::uint32_t condition, std::uint32_t relation, Code& out) {
    std::vector<Rename> renames;
    const auto renameOf = [&](const ILOperand& o) { return std::ranges::find(renames, registerOf(o), &Rename::from); };
    const ILOperand holds = ilSource(IL_REG_TEMP, condition, ilReplicate(IL_X));
    for (ILInstruction instruction : block) {
      for (unsigned i = 0; i < partsOf(instruction).sources; ++i) {
        ILOperand& source = instruction.src[i];
        const auto rename = renameOf(source);
        const std::uint32_t read = ilmpReadMask(instruction, i);
        if (rename == renames.end() || !(read & rename->mask)) continue;
        // Say the block has written r0.x to a new register and now reads r0.xy: read is 3 and mask
        // is 1, so y is missing there. The MOV brings yzw (mask 14) over from the old register,
        // and from then on the new one is complete.
        if (read & ~rename->mask) {
          out.push_back(GenerateResolveInstruction(rename->to, rename->from, everything & ~rename->mask));
          rename->mask = everything;
        }
        setRegister(source, rename->to);
      }
      // A kill must not fire when the condition fails. In that case it is given ones to test, and
      // a kill acts only on negative components.
      if (instruction.opcode() == IL_KILL) {
        const std::uint32_t reg = nextTemporary_++;
        out.push_back(make(IL_SELECT, relation, ilDestination(IL_REG_TEMP, reg),
                           {holds, instruction.src[0], ilSource(IL_REG_TEMP, condition, ilReplicate(IL_1))}));
        instruction.src[0] = ilSource(IL_REG_TEMP, reg);
        conditionUsed_.back() = true;
      } else if (hasDestination(instruction) && !isDeclaration(instruction.opcode())) {
        const std::uint32_t reg = registerOf(instruction.dst), mask = ilmpWriteMask(instruction);
        auto rename = renameOf(instruction.dst);
        const auto earlier = before.find(reg);
        // A new register is needed only when the write covers components that had a value before
        // the block; otherwise there is nothing to preserve and it goes in place. Once a rename
        // exists, later writes to that register follow it, whatever their components.
        if (rename == renames.end() && earlier != before.end() && earlier->second & mask)
          rename = renames.insert(rename, {reg, ilRegister(IL_REG_TEMP, nextTemporary_++), 0});
        if (rename != renames.end()) {
          rename->mask |= mask;
          setRegister(instruction.dst, rename->to);
        }
      }
      out.push_back(instruction);
    }
    for (const Rename& rename : renames) {
      if (!rename.mask) continue;
      ILOperand to = {rename.from}, from = {rename.to};
      // A full mask needs no modifier, since an operand without one writes all four components.
      // Those that the resolving MOV brought over and nothing changed since are equal on both
      // sides, so selecting them does no harm.
      if (rename.mask != everything) to = {rename.from | ilHasModifier, ilWriteMask(rename.mask)};
      out.push_back(make(IL_SELECT, relation, to, {holds, from, {rename.from}}));
      conditionUsed_.back() = true;
    }
  }

  static ILInstruction GenerateResolveInstruction(std::uint32_t to, std::uint32_t from, std::uint32_t mask) {
    return make(IL_MOV, 0, {to | ilHasModifier, ilWriteMask(mask)}, {{from}});
  }

  const ILMPProgram& program_;
  std::size_t at_ = 0;
  std::uint32_t nextTemporary_ = 0;
  std::map<std::uint32_t, std::uint32_t> written_;  // components of each register that have a value
  std::map<std::uint32_t, Shadow> outputs_;
  std::vector<bool> conditionUsed_;  // of the conditional blocks that are open
};

// ---- Temporaries ---------------------------------------------------------------------------------------------------

class Temporaries {
 public:
  // For each operand whether its register is needed afterwards: bits 0-2 the sources, bit 3 the destination.
  static std::vector<std::uint8_t> needed(ILMPProgram& program) {
    std::vector<std::uint8_t> result(program.instructions.size());
    std::map<std::uint32_t, bool> live;
    for (std::size_t i = program.instructions.size(); i-- > 0;) {
      ILInstruction& instruction = program.instructions[i];
      if (hasDestination(instruction) && isTemporary(instruction.dst)) {
        bool& later = live[instruction.dst.number()];
        if (later) result[i] |= 8;
        // Only a write of all four components ends the need for the earlier value. After a partial
        // write the other components may still be read.
        if (ilmpWriteMask(instruction) == everything) later = false;
      }
      const std::span<ILOperand> sources = sourcesOf(instruction);
      // Last source first, the reverse of OutputLinear(). For MUL r1, r0, r0 with r0 not used
      // again, source 1 finds it unneeded and source 0 finds it needed, so the slot is given up
      // only at the second read.
      for (std::size_t s = sources.size(); s-- > 0;) {
        if (!isTemporary(sources[s]) || !ilmpReadMask(instruction, static_cast<unsigned>(s))) continue;
        bool& later = live[sources[s].number()];
        if (later) result[i] |= static_cast<std::uint8_t>(1 << s);
        later = true;
      }
    }
    return result;
  }

  // A register that nobody has written reads whatever is in the first one.
  std::uint32_t read(std::uint32_t number, bool neededLater) {
    const auto slot = std::ranges::find(slots_, number);
    if (slot == slots_.end()) return 0;
    if (!neededLater) *slot = none;
    return static_cast<std::uint32_t>(slot - slots_.begin());
  }
  // `none` when all are taken.
  std::uint32_t write(std::uint32_t number, bool neededLater) {
    // The register's own slot is tried first, so that a partial write joins the components already
    // there; otherwise the lowest free one is taken. A result that is not needed later still gets
    // a slot to write to, but does not keep it.
    auto slot = std::ranges::find(slots_, number);
    if (slot == slots_.end()) slot = std::ranges::find(slots_, none);
    if (slot == slots_.end()) return none;
    *slot = neededLater ? number : none;
    return static_cast<std::uint32_t>(slot - slots_.begin());
  }

  static constexpr std::uint32_t none = ~0u;

 private:
  std::array<std::uint32_t, 128> slots_ = [] {
    std::array<std::uint32_t, 128> free;
    free.fill(none);
    return free;
  }();
};

void append(std::vector<std::uint32_t>& tokens, const ILOperand& operand) {
  tokens.push_back(operand.token);
  // No word is written for a relative operand, because Unroller has already turned those into
  // plain register numbers.
  if (operand.token & ilHasModifier) tokens.push_back(operand.modifier);
}

void append(std::vector<std::uint32_t>& tokens, const ILInstruction& instruction) {
  const ILFormParts& parts = partsOf(instruction);
  tokens.push_back(instruction.token);
  if (parts.destinations) append(tokens, instruction.dst);
  for (unsigned i = 0; i < parts.sources; ++i) append(tokens, instruction.src[i]);
  tokens.insert(tokens.end(), instruction.literal, instruction.literal + parts.literals);
  if (instruction.opcode() == IL_DCLINPUT && instruction.token >> 31) tokens.push_back(instruction.literal[0]);
}

}  // namespace

std::uint32_t ilmpWriteMask(const ILInstruction& instruction) {
  std::uint32_t mask = 0;
  for (unsigned c = 0; c < 4; ++c)
    if (ilWriteControl(instruction.dst.writeModifier(), c) != IL_KEEP) mask |= 1u << c;
  return mask;
}

std::uint32_t ilmpReadMask(const ILInstruction& instruction, unsigned source) {
  const std::uint32_t modifier = instruction.src[source].sourceModifier();
  const bool all = modifier >> ilDivideShift & 7 || !isComponentWise(instruction.opcode());
  const std::uint32_t used = all ? everything : ilmpWriteMask(instruction);
  std::uint32_t mask = 0;
  // Selectors of 4 and above do not name a component. For a MOV to xy from zwxx, used is 3 and
  // only the selectors 2 and 3 count, which gives a mask of 12. A mask of 0 means that the
  // register is not read at all.
  for (unsigned c = 0; c < 4; ++c)
    if (const std::uint32_t select = ilSelectOf(modifier, c); used >> c & 1 && select < 4) mask |= 1u << select;
  // Components are divided by others, whatever is selected.
  return mask && modifier >> ilDivideShift & 7 ? everything : mask;
}

std::optional<ILMPProgram> ilmpParse(std::span<const std::uint32_t> tokens) {
  if (tokens.size() < ilFirstInstruction || tokens[0] != ilVersionToken || (tokens[1] & 0xFFFF) != 0x0102) return {};
  ILMPProgram program = {tokens[1], {}};
  ILInstruction instruction;
  std::uint32_t at = ilFirstInstruction;
  do {
    at = ilReadInstruction(tokens, at, instruction);
    if (!at || !canBeTakenApart(instruction.opcode())) return {};
    const auto isRefused = [](const ILOperand& o) {
      return (o.type() >= IL_REG_FILE6 && o.type() <= 12) || o.type() > IL_REG_DEPTH_OUT ||
             (o.isRelative() && !(o.relative & ilLoopRelative));
    };
    if (hasDestination(instruction) && isRefused(instruction.dst)) return {};
    if (std::ranges::any_of(sourcesOf(instruction), isRefused)) return {};
    // IL_END goes into the list as well, as its last entry, so Unroller can look one instruction
    // past a break without leaving the list.
    program.instructions.push_back(instruction);
  } while (instruction.opcode() != IL_END);
  return program;
}

std::optional<ILMPProgram> ConvertToLinearProgram(const ILMPProgram& program) { return Unroller(program).run(); }

std::optional<ILMPProgram> EliminateIF(const ILMPProgram& program) { return IfEliminator(program).run(); }

std::optional<std::vector<std::uint32_t>> OutputLinear(ILMPProgram program) {
  // Has to run before any operand is rewritten, since it goes by the old numbers. The loop below
  // then hands out slots in program order.
  const std::vector<std::uint8_t> needed = Temporaries::needed(program);
  Temporaries temporaries;
  std::vector<std::uint32_t> tokens = {ilVersionToken, program.kind};
  for (std::size_t i = 0; i < program.instructions.size(); ++i) {
    ILInstruction& instruction = program.instructions[i];
    const std::span<ILOperand> sources = sourcesOf(instruction);
    for (unsigned s = 0; s < sources.size(); ++s) {
      if (!isTemporary(sources[s])) continue;
      // An operand that reads no component can name any register, so it gets 0. needed() skips the
      // same operands; if the two differed, slots would be given up at the wrong place.
      const bool reads = ilmpReadMask(instruction, s);
      setRegister(sources[s],
                  ilRegister(IL_REG_TEMP, reads ? temporaries.read(sources[s].number(), needed[i] >> s & 1) : 0));
    }
    // Comes after the sources, so that the result can take a slot that one of them has just given
    // up.
    if (hasDestination(instruction) && isTemporary(instruction.dst)) {
      const std::uint32_t slot = temporaries.write(instruction.dst.number(), needed[i] & 8);
      if (slot == Temporaries::none) return {};
      setRegister(instruction.dst, ilRegister(IL_REG_TEMP, slot));
    }
    append(tokens, instruction);
    if (tokens.size() > ilmpTokenLimit) return {};
  }
  return tokens;
}

// *count is set only on success. A failure in any step returns null and leaves it as it was.
std::uint32_t* MPLineariseILStream(const std::uint32_t* tokens, std::uint32_t* count) {
  // The caller vouches for the end of the program, nobody else knows its length.
  const auto program = ilmpParse({tokens, std::size_t{UINT32_MAX}});
  const auto linear = program ? ConvertToLinearProgram(*program) : std::nullopt;
  const auto straight = linear ? EliminateIF(*linear) : std::nullopt;
  const auto written = straight ? OutputLinear(*straight) : std::nullopt;
  if (!written) return nullptr;
  void* result = std::malloc(written->size() * sizeof(std::uint32_t));
  if (!result) return nullptr;
  std::memcpy(result, written->data(), written->size() * sizeof(std::uint32_t));
  *count = static_cast<std::uint32_t>(written->size());
  return static_cast<std::uint32_t*>(result);
}
