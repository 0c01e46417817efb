#include "client/context/shaders/check.h"

#include <algorithm>

#include "client/context/shaders/tokens.h"

namespace {

struct Block {
  std::uint32_t opcode;  // IF (also for IFC), ELSE or LOOP
  std::uint32_t jump;    // its entry in the jump list
  std::uint32_t body;    // LOOP: the first instruction of the body
};

struct Routine {
  std::uint32_t label, body;
};

bool usesTextureUnit(std::uint32_t opcode) {
  return opcode == IL_DCLSAMPLER || opcode == IL_LOD || opcode == IL_TEX || opcode == IL_TEXLOD || opcode == IL_OP80;
}

bool isTexcoordAbove15(const ILOperand& operand) { return operand.type() == IL_REG_TEXCOORD && operand.number() > 15; }

// Part of the program that is being checked. Between routines, only IL_FUNC, IL_END, comments and IL_NOP are allowed.
enum class Place { Main, Routine, Between };

class Checker {
 public:
  explicit Checker(std::span<const std::uint32_t> program) : program_(program) {}

  ILFault run() {
    if (program_.size() < ilFirstInstruction || program_[0] != ilVersionToken) return IL_FAULT_HEADER;
    ILInstruction instruction;
    for (std::uint32_t at = ilFirstInstruction; at < program_.size();) {
      const std::uint32_t next = ilReadInstruction(program_, at, instruction);
      if (!next) return IL_FAULT_FORM;
      if (instruction.opcode() == IL_END)
        return place_ == Place::Routine || !blocks_.empty() ? IL_FAULT_NESTING : link();
      if (const ILFault fault = step(instruction, at, next)) return fault;
      at = next;
    }
    return IL_FAULT_END;
  }

  std::vector<ILJump> jumps;

 private:
  ILFault step(const ILInstruction& instruction, std::uint32_t at, std::uint32_t next) {
    const std::uint32_t opcode = instruction.opcode();
    if (place_ == Place::Between && opcode != IL_FUNC && opcode != IL_COMMENT && opcode != IL_NOP)
      return IL_FAULT_NESTING;
    if (usesTextureUnit(opcode) && ilUnitOf(instruction.token) > 15) return IL_FAULT_UNIT;
    if (isTexcoordAbove15(instruction.dst) || std::ranges::any_of(instruction.src, isTexcoordAbove15))
      return IL_FAULT_REGISTER;

    switch (opcode) {
      case IL_IF:
      case IL_IFC:
        blocks_.push_back({IL_IF, jump(at), 0});
        break;
      case IL_LOOP:
        blocks_.push_back({IL_LOOP, jump(at), next});
        break;
      case IL_ELSE: {
        if (blocks_.empty() || blocks_.back().opcode != IL_IF) return IL_FAULT_NESTING;
        jumps[blocks_.back().jump].target = next;
        blocks_.back() = {IL_ELSE, jump(at), 0};
        break;
      }
      case IL_ENDIF:
        if (blocks_.empty() || blocks_.back().opcode == IL_LOOP) return IL_FAULT_NESTING;
        jumps[blocks_.back().jump].target = next;
        blocks_.pop_back();
        break;
      case IL_ENDLOOP: {
        if (blocks_.empty() || blocks_.back().opcode != IL_LOOP) return IL_FAULT_NESTING;
        const Block loop = blocks_.back();
        blocks_.pop_back();
        jumps[loop.jump].target = next;
        // Its exits are at the end of the list; those of inner loops have already been resolved.
        while (!exits_.empty() && exits_.back().loop == loop.jump) {
          jumps[exits_.back().jump].target = exits_.back().leaves ? next : at;
          exits_.pop_back();
        }
        jumps[jump(at)].target = loop.body;
        break;
      }
      case IL_BREAK:
      case IL_BREAKC:
      case IL_CONTINUE:
      case IL_CONTINUEC: {
        const auto loop =
            std::find_if(blocks_.rbegin(), blocks_.rend(), [](const Block& b) { return b.opcode == IL_LOOP; });
        if (loop == blocks_.rend()) return IL_FAULT_NESTING;
        exits_.push_back({jump(at), loop->jump, opcode == IL_BREAK || opcode == IL_BREAKC});
        break;
      }
      case IL_CALL:
      case IL_CALLNZ:
        calls_.push_back({instruction.label, jump(at)});
        break;
      case IL_FUNC:
        if (place_ != Place::Between) return IL_FAULT_NESTING;
        place_ = Place::Routine;
        routines_.push_back({instruction.label, next});
        break;
      case IL_RET:
        // Within a block it is an early return, otherwise the end of the routine.
        if (place_ != Place::Routine) return IL_FAULT_NESTING;
        if (blocks_.empty()) place_ = Place::Between;
        break;
      case IL_ENDMAIN:
        if (place_ != Place::Main) return IL_FAULT_NESTING;
        if (blocks_.empty()) place_ = Place::Between;
        break;
      default:
        break;
    }
    return IL_FAULT_NONE;
  }

  std::uint32_t jump(std::uint32_t at) {
    jumps.push_back({at, 0});
    return static_cast<std::uint32_t>(jumps.size() - 1);
  }

  // Resolves the targets of calls, once all routines are known.
  ILFault link() {
    std::ranges::sort(routines_, {}, &Routine::label);
    if (std::ranges::adjacent_find(routines_, {}, &Routine::label) != routines_.end()) return IL_FAULT_LABEL;
    for (const auto& [label, jump] : calls_) {
      const auto routine = std::ranges::lower_bound(routines_, label, {}, &Routine::label);
      if (routine == routines_.end() || routine->label != label) return IL_FAULT_LABEL;
      jumps[jump].target = routine->body;
    }
    return IL_FAULT_NONE;
  }

  struct Exit {
    std::uint32_t jump, loop;
    bool leaves;
  };
  struct Call {
    std::uint32_t label, jump;
  };
  std::span<const std::uint32_t> program_;
  Place place_ = Place::Main;
  std::vector<Block> blocks_;
  std::vector<Exit> exits_;
  std::vector<Call> calls_;
  std::vector<Routine> routines_;
};

}  // namespace

ILFault ilCheckProgram(std::span<const std::uint32_t> program, std::vector<ILJump>* jumps) {
  Checker checker(program);
  const ILFault fault = checker.run();
  if (jumps) *jumps = std::move(checker.jumps);
  return fault;
}
