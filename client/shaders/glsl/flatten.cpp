#include "client/shaders/glsl/linked_code.h"

namespace glsl {

void StageCode::findUses() {
  for (Unit& unit : units) unit.first = unit.last = -1;
  for (std::size_t i = 0; i < code.size(); ++i) {
    const auto at = static_cast<std::int32_t>(i);
    const auto note = [&](std::int32_t unit) {
      if (unit < 0) return;
      Unit& u = units[static_cast<std::size_t>(unit)];
      if (u.first < 0) u.first = at;
      u.last = at;
    };
    const auto noteAll = [&](const LinkedOperand& operand) {
      note(operand.unit);
      note(operand.address);
    };
    for (const LinkedOperand& source : code[i].read()) noteAll(source);
    if (code[i].parts().destinations) noteAll(code[i].destination);
  }
}

namespace {

class Flattener {
 public:
  explicit Flattener(StageCode& stage) : stage_(stage), from_(std::move(stage.code)) {}

  void run() {
    stage_.code.clear();
    for (std::size_t i = 0; i < from_.size(); ++i) {
      const LinkedInstruction& instruction = from_[i];
      switch (instruction.opcode()) {
        case IL_IFC: {
          LinkedOperand holds = stage_.newTemporary(ilWriteMask(1));
          put({.token = ilOpcodeToken(IL_SET, ilControlOf(instruction.token)),
               .destination = holds,
               .sources = {instruction.sources[0], instruction.sources[1]}});
          holds.modifier = ilReplicate(IL_X);
          const LinkedOperand outer =
              blocks_.empty() ? LinkedOperand{.modifier = ilReplicate(IL_1)} : blocks_.back().condition;
          blocks_.push_back({blocks_.empty() ? holds : combine(IL_MUL, holds, outer), outer, i + 1});
          break;
        }
        case IL_ELSE: {
          // What the outer block runs and the first branch does not.
          Block& block = blocks_.back();
          block.condition = combine(IL_SUB, block.outer, block.condition);
          block.start = i + 1;
          break;
        }
        case IL_ENDIF:
          blocks_.pop_back();
          break;
        default:
          if (blocks_.empty() || !instruction.parts().destinations)
            put(instruction);
          else
            guarded(instruction);
      }
    }
  }

 private:
  struct Block {
    LinkedOperand condition;  // 1.0 while the branch runs, else 0.0
    LinkedOperand outer;
    std::size_t start;  // of the branch
  };

  void put(const LinkedInstruction& instruction) { stage_.code.push_back(instruction); }

  LinkedOperand combine(ILOpcode opcode, const LinkedOperand& a, const LinkedOperand& b) {
    LinkedOperand result = stage_.newTemporary(ilWriteMask(1));
    put({.token = opcode, .destination = result, .sources = {a, b}});
    result.modifier = ilReplicate(IL_X);
    return result;
  }

  void guarded(const LinkedInstruction& instruction) {
    const LinkedOperand& to = instruction.destination;
    const auto isNew = [&] {
      const Unit& unit = stage_.units[static_cast<std::size_t>(to.unit)];
      return unit.first >= static_cast<std::int32_t>(blocks_.back().start);
    };
    // Nothing that the branch could spoil.
    if (!to.isTemporary() || isNew()) return put(instruction);

    LinkedOperand value = instruction.sources[0];
    if (instruction.opcode() != IL_MOV || to.modifier & ilSaturate) {
      LinkedInstruction apart = instruction;
      apart.destination = stage_.newTemporary(to.modifier);
      put(apart);
      value = apart.destination;
      value.modifier = ilIdentitySelect;
    }
    LinkedOperand old = to, target = to;
    old.modifier = ilIdentitySelect;
    target.modifier &= 0xFF;
    put({.token = ilOpcodeToken(IL_SELECT, IL_GT),
         .destination = target,
         .sources = {blocks_.back().condition, value, old}});
  }

  StageCode& stage_;
  const std::vector<LinkedInstruction> from_;
  std::vector<Block> blocks_;
};

}  // namespace

void flatten(StageCode& stage) {
  stage.findUses();
  Flattener(stage).run();
}

}  // namespace glsl
