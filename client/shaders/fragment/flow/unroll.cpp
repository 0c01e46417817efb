// Inlines calls and unrolls loops.
#include <algorithm>
#include <utility>

#include "client/shaders/fragment/flow/ilmp_program.h"

namespace {

// Blocks that are open: IF, LOOP, CALL.
class ILCStack {
 public:
  // `left`, `counter`, `step` and `breaks` are used only for a LOOP, `elseSeen` and `breakSeen`
  // only for an IF. push() leaves them all zero or false, and enterLoop() fills in a loop's values
  // afterwards.
  struct Block {
    std::uint32_t kind;  // the opcode that opened it
    std::size_t start;
    std::uint32_t left, counter, step, breaks;
    bool elseSeen, breakSeen;
  };

  bool push(std::uint32_t kind, std::size_t start) {
    if (blocks_.size() == 63) return false;
    blocks_.push_back({.kind = kind, .start = start});
    return true;
  }
  void pop() { blocks_.pop_back(); }
  Block& top() { return blocks_.back(); }
  bool isIn(std::uint32_t kind) const { return !blocks_.empty() && blocks_.back().kind == kind; }
  bool isEmpty() const { return blocks_.empty(); }
  // Looks past IF and CALL blocks, so a routine called from inside a loop gets the counter of its
  // caller's loop. The pointer goes into the vector and is good only until the next push or pop.
  const Block* innermostLoop() const {
    const auto loop = std::find_if(blocks_.rbegin(), blocks_.rend(), [](const Block& b) { return b.kind == IL_LOOP; });
    return loop == blocks_.rend() ? nullptr : &*loop;
  }

  // Counts a break of the enclosing loop. The rest of the loop goes into the branch without the break, so the IF must
  // be directly in the loop: from deeper inside, the rest would also depend on the outer condition. `depth`: number of
  // blocks between the break and the loop.
  bool IncrementBreakCount(std::size_t depth) {
    if (blocks_.size() <= depth || blocks_[blocks_.size() - 1 - depth].kind != IL_LOOP) return false;
    ++blocks_[blocks_.size() - 1 - depth].breaks;
    return true;
  }

 private:
  std::vector<Block> blocks_;
};

class Unroller {
 public:
  Unroller(const ILMPProgram& program, ILMPProgram& out) : program_(program), out_(out) { out_.kind = program.kind; }

  bool run() {
    // No other limit stops nested calls that multiply without adding instructions.
    constexpr unsigned steps = 1 << 20;
    for (unsigned i = 0; i < steps && at_ < program_.instructions.size(); ++i) {
      const ILMPInstruction& instruction = program_.instructions[at_];
      // A block still open here means failure, and that includes an end inside a routine, whose
      // CALL is still on the stack. Both endings are written as IL_END.
      if (instruction.opcode() == IL_END || instruction.opcode() == IL_ENDMAIN) return stack_.isEmpty() && emit(IL_END);
      if (!step(instruction)) return false;
    }
    return MPError(MP_TOO_LONG);
  }

 private:
  bool emit(ILOpcode opcode) { return out_.AddNewInstruction(ilmpMake(opcode)); }

  // Leaves at_ at the instruction that comes next.
  bool step(const ILMPInstruction& instruction) {
    switch (instruction.opcode()) {
      case IL_IFC:
        if (ilmpRelation(instruction) > IL_LT) return MPError(MP_RELATION);
        if (!stack_.push(IL_IFC, at_)) return MPError(MP_IF_NESTING);
        if (!out_.AddNewInstruction(instruction)) return false;
        break;
      case IL_ELSE:
        if (!stack_.isIn(IL_IFC)) return MPError(MP_ELSE_OUTSIDE_IF);
        // Only the program's own ELSE sets the flag. The one that leaveFromIf() adds does not, so
        // a break in the ELSE branch gives an IF with two ELSEs in the output, the second holding
        // the rest of the loop.
        if (std::exchange(stack_.top().elseSeen, true)) return MPError(MP_SECOND_ELSE);
        if (!emit(IL_ELSE)) return false;
        break;
      case IL_ENDIF:
        if (!stack_.isIn(IL_IFC)) return MPError(MP_ENDIF_OUTSIDE_IF);
        // After a break the IF stays open in the output, because the rest of the loop belongs
        // inside it; IL_ENDLOOP writes the ENDIF. The block is popped all the same, so what
        // follows again counts as directly in the loop.
        if (!stack_.top().breakSeen && !emit(IL_ENDIF)) return false;
        stack_.pop();
        break;
      case IL_BREAK:
        if (!leaveFromIf()) return false;
        break;
      case IL_BREAKC: {
        // The rest of the loop runs only if it does not break.
        if (ilmpRelation(instruction) > IL_LT) return MPError(MP_RELATION);
        if (!stack_.IncrementBreakCount(0)) return MPError(MP_BREAK_OUTSIDE_LOOP);
        ILMPInstruction check = instruction;
        check.token = ilOpcodeToken(IL_IFC, ilmpOpposite(ilmpRelation(instruction)));
        if (!out_.AddNewInstruction(check)) return false;
        break;
      }
      case IL_LOOP:
        if (!enterLoop(instruction)) return false;
        break;
      case IL_ENDLOOP: {
        if (!stack_.isIn(IL_LOOP)) return MPError(MP_ENDLOOP_OUTSIDE_LOOP);
        ILCStack::Block& loop = stack_.top();
        // `left` includes the pass that has just ended. Count 3, first value 2 and step 4 give
        // passes with the counter at 2, 6 and 10. The sum is unsigned and wraps, so a negative
        // step counts down. at_ goes back to the LOOP itself, and the increment below moves on to
        // the body.
        if (--loop.left) {
          loop.counter += loop.step;
          at_ = loop.start;
          break;
        }
        // The same block serves all passes, so `breaks` adds up over them: one BREAKC in a loop of
        // 3 passes leaves three nested IFs, which are closed together here.
        for (std::uint32_t i = 0; i < loop.breaks; ++i)
          if (!emit(IL_ENDIF)) return false;
        stack_.pop();
        break;
      }
      case IL_CALL: {
        const std::size_t routine = program_.functions.find(instruction.label & 0xFFFF);
        if (routine == ILMPIndex::none) return MPError(MP_UNKNOWN_LABEL);
        if (!stack_.push(IL_CALL, at_)) return MPError(MP_CALL_NESTING);
        at_ = routine;
        break;
      }
      case IL_RET:
        if (!stack_.isIn(IL_CALL)) return MPError(MP_RET_OUTSIDE_CALL);
        at_ = stack_.top().start;
        stack_.pop();
        break;
      case IL_FUNC:
        break;
      default:
        if (!RenameLoops(instruction)) return false;
    }
    ++at_;
    return true;
  }

  bool leaveFromIf() {
    if (!stack_.isIn(IL_IFC) || std::exchange(stack_.top().breakSeen, true)) return MPError(MP_BREAK_OUTSIDE_IF);
    if (!stack_.IncrementBreakCount(1)) return MPError(MP_BREAK_OUTSIDE_LOOP);
    const std::uint32_t next = program_.instructions[at_ + 1].opcode();  // at least IL_END follows
    // Before an ENDIF, the rest of the loop needs a new ELSE to go into. Before an ELSE, the
    // program's own one opens that branch. Any other instruction after the break is refused.
    if (next == IL_ENDIF) return emit(IL_ELSE);
    return next == IL_ELSE || MPError(MP_BREAK_NOT_LAST);
  }

  bool enterLoop(const ILMPInstruction& instruction) {
    const std::size_t definition = program_.definitions.find(ilmpRegister(instruction.src[0]));
    if (definition == ILMPIndex::none) return MPError(MP_UNKNOWN_RANGE);
    const auto& [count, first, step, unused] = program_.instructions[definition].literal;
    if (static_cast<std::int32_t>(count) > 0) {
      if (!stack_.push(IL_LOOP, at_)) return MPError(MP_LOOP_NESTING);
      stack_.top().left = count;
      stack_.top().counter = first;
      stack_.top().step = step;
      return true;
    }
    // A count of zero or below runs no pass, so this walks to the matching ENDLOOP. With one loop
    // nested inside, depth goes 1, 2, 1, 0. step() then moves past the ENDLOOP.
    for (unsigned depth = 1; depth;) {
      if (++at_ == program_.instructions.size()) return false;
      const std::uint32_t opcode = program_.instructions[at_].opcode();
      depth += opcode == IL_LOOP;
      depth -= opcode == IL_ENDLOOP;
    }
    return true;
  }

  // Copies the instruction, and resolves registers that are relative to the loop counter.
  bool RenameLoops(ILMPInstruction instruction) {
    const auto resolve = [&](ILOperand& operand) {
      if (!operand.isRelative()) return true;
      const ILCStack::Block* loop = stack_.innermostLoop();
      if (!loop) return MPError(MP_RELATIVE_OUTSIDE_LOOP);
      // The counter is signed and the sum has 64 bits, so nothing wraps before the range check:
      // register 3 with the counter at -1 becomes 2, and register 0 is refused.
      const std::int64_t number = std::int64_t{operand.number()} + static_cast<std::int32_t>(loop->counter);
      if (number < 0 || number > 0xFFFF) return MPError(MP_SOURCE);
      operand.token = (operand.token & ~(ilHasRelative | 0xFFFFu)) | static_cast<std::uint32_t>(number);
      return true;
    };
    return std::ranges::all_of(instruction.sources(), resolve) &&
           (!instruction.parts().destinations || resolve(instruction.dst)) && out_.AddNewInstruction(instruction);
  }

  const ILMPProgram& program_;
  ILMPProgram& out_;
  std::size_t at_ = 0;
  ILCStack stack_;
};

}  // namespace

bool ILMPProgram::ConvertToLinearProgram(ILMPProgram& out) const { return Unroller(*this, out).run(); }
