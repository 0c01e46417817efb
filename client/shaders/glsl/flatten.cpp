#include <algorithm>
#include <bit>
#include <functional>
#include <utility>

#include "client/shaders/glsl/linked_code.h"

namespace glsl {

namespace {

constexpr std::size_t maxFlattened = 4096;  // longer programs do not fit into the chip, and the CPU runs blocks faster
constexpr std::size_t maxNeeds = 1 << 24;   // temporaries times branches

// Live components, by temporary.
using Needs = std::vector<std::uint8_t>;

void need(Needs& needs, const StageCode& stage, const LinkedOperand& source) {
  if (!source.isTemporary()) return;
  const auto number = static_cast<std::size_t>(source.number);
  if (source.address < 0) {
    needs[number] |= static_cast<std::uint8_t>(componentsRead(source.modifier));
    return;
  }
  const Row& row = stage.rows[static_cast<std::size_t>(stage.rowOf[number])];
  std::fill_n(needs.begin() + row.first, row.count, 15);
}

// Returns for every branch, by the index of the instruction that starts it, what is live if it is not taken. Replaces
// dead instructions by IL_NOP.
std::vector<Needs> findLiveComponents(StageCode& stage) {
  struct Block {
    Needs after, other;
  };
  std::vector<Needs> result(stage.code.size());
  std::vector<Block> blocks;
  Needs needs(static_cast<std::size_t>(stage.temporaries));
  for (std::size_t i = stage.code.size(); i-- > 0;) {
    LinkedInstruction& instruction = stage.code[i];
    switch (instruction.opcode()) {
      case IL_ENDIF:
        blocks.push_back({needs, needs});
        break;
      case IL_ELSE:
        result[i] = blocks.back().after;
        blocks.back().other = std::exchange(needs, blocks.back().after);
        break;
      case IL_IFC:
        result[i] = std::move(blocks.back().other);
        blocks.pop_back();
        std::ranges::transform(needs, result[i], needs.begin(), std::bit_or{});
        break;
      default:
        if (instruction.parts().destinations && stage.isPlain(instruction.destination)) {
          std::uint8_t& needed = needs[static_cast<std::size_t>(instruction.destination.number)];
          const std::uint32_t written = componentsWritten(instruction.destination.modifier);
          if (!(needed & written)) instruction = {.token = IL_NOP};
          needed &= static_cast<std::uint8_t>(~written);
        }
    }
    for (const LinkedOperand& source : instruction.read()) need(needs, stage, source);
  }
  return result;
}

// A swizzle that reads the written components, each in its own place, and no others.
std::uint32_t selectWritten(std::uint32_t modifier) {
  const std::uint32_t written = componentsWritten(modifier),
                      first = static_cast<std::uint32_t>(std::countr_zero(written));
  std::uint32_t select = 0;
  for (unsigned c = 0; c < 4; ++c) select |= (written >> c & 1 ? c : first) << 4 * c;
  return select;
}

class Flattener {
 public:
  Flattener(StageCode& stage, ShLanguage language)
      : stage_(stage),
        select_(ilOpcodeToken(IL_SELECT, IL_GT | (language == SH_FRAGMENT ? half : 0))),
        elsewhere_(findLiveComponents(stage)),
        from_(std::move(stage.code)) {}

  void run() {
    stage_.code.clear();
    for (std::size_t i = 0; i < from_.size(); ++i) {
      const LinkedInstruction& instruction = from_[i];
      switch (instruction.opcode()) {
        case IL_IFC:
          open(instruction, elsewhere_[i]);
          break;
        case IL_ELSE: {
          // The second branch is executed if the outer block is and the first branch is not.
          Block& block = blocks_.back();
          block.condition = combine(IL_SUB, block.outer, block.condition);
          block.needed = inner(elsewhere_[i], blocks_.size() - 1);
          break;
        }
        case IL_ENDIF:
          blocks_.pop_back();
          break;
        case IL_NOP:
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
    LinkedOperand condition;  // 1.0 if the branch is executed, else 0.0
    LinkedOperand outer;
    Needs needed;  // values that the branch must preserve
  };

  void put(const LinkedInstruction& instruction) { stage_.code.push_back(instruction); }

  LinkedOperand combine(std::uint32_t token, const LinkedOperand& a, const LinkedOperand& b) {
    LinkedOperand result = stage_.newTemporary(ilWriteMask(1));
    put({.token = token, .destination = result, .sources = {a, b}});
    result.modifier = ilReplicate(IL_X);
    return result;
  }

  Needs inner(Needs needed, std::size_t depth) const {
    if (depth) std::ranges::transform(needed, blocks_[depth - 1].needed, needed.begin(), std::bit_or{});
    return needed;
  }

  // Testing a boolean is free with the reference 0.0 in vertex programs, and with 0.5 in fragment programs.
  static constexpr std::uint32_t half = 1 << 6;

  LinkedOperand booleanOf(const LinkedInstruction& test) {
    const std::uint32_t relation = ilControlOf(test.token) & 7;
    if (test.testsBoolean && relation == IL_LE)
      return combine(IL_SUB, {.modifier = ilReplicate(IL_1)}, test.sources[0]);
    if (test.testsBoolean && relation == IL_GT) return combine(IL_MOV, test.sources[0], {});
    return combine(ilOpcodeToken(IL_SET, relation), test.sources[0], test.sources[1]);
  }

  void open(const LinkedInstruction& test, const Needs& elsewhere) {
    const LinkedOperand holds = booleanOf(test);
    const LinkedOperand outer =
        blocks_.empty() ? LinkedOperand{.modifier = ilReplicate(IL_1)} : blocks_.back().condition;
    const LinkedOperand condition = blocks_.empty() ? holds : combine(IL_MUL, holds, outer);
    blocks_.push_back({condition, outer, inner(elsewhere, blocks_.size())});
  }

  void guarded(const LinkedInstruction& instruction) {
    const LinkedOperand& to = instruction.destination;
    const auto isNeeded = [&] {
      return !stage_.isPlain(to) ||
             blocks_.back().needed[static_cast<std::size_t>(to.number)] & componentsWritten(to.modifier);
    };
    if (!to.isTemporary() || !isNeeded()) return put(instruction);

    LinkedOperand value = instruction.sources[0];
    if (instruction.opcode() != IL_MOV || to.modifier & ilSaturate) {
      LinkedInstruction apart = instruction;
      apart.destination = stage_.newTemporary(to.modifier);
      put(apart);
      value = apart.destination;
      value.modifier = selectWritten(to.modifier);
    }
    LinkedOperand old = to, target = to;
    old.modifier = selectWritten(to.modifier);
    target.modifier &= 0xFF;
    put({.token = select_, .destination = target, .sources = {blocks_.back().condition, value, old}});
  }

  StageCode& stage_;
  const std::uint32_t select_;
  const std::vector<Needs> elsewhere_;
  const std::vector<LinkedInstruction> from_;
  std::vector<Block> blocks_;
};

// ---- Blocks ---------------------------------------------------------------------------------------------------------

bool same(const LinkedOperand& a, const LinkedOperand& b) {
  return a.type == b.type && a.number == b.number && a.modifier == b.modifier && a.address < 0 && b.address < 0;
}

// Copies the code without empty blocks, and merges consecutive blocks with the same condition.
class BlockWriter {
 public:
  explicit BlockWriter(std::vector<LinkedInstruction>& code) : code_(code) {}

  void write(const LinkedInstruction& i) {
    LinkedInstruction* const last = code_.empty() ? nullptr : &code_.back();
    switch (i.opcode()) {
      case IL_NOP:
        return;
      case IL_IFC:
        if (repeats(i)) {
          code_.pop_back();
          open_.push_back(closed_);
          return;
        }
        open_.push_back(code_.size());
        break;
      case IL_ELSE:
        if (last->opcode() != IL_IFC) break;
        last->token = invertedTest(last->token);
        return;
      case IL_ENDIF:
        closed_ = open_.back();
        open_.pop_back();
        if (last->opcode() == IL_ELSE) code_.pop_back();
        if (code_.back().opcode() != IL_IFC) break;
        code_.pop_back();
        closed_ = none;
        return;
      default:
        break;
    }
    code_.push_back(i);
  }

 private:
  bool repeats(const LinkedInstruction& test) const {
    if (closed_ == none || code_.back().opcode() != IL_ENDIF) return false;
    const LinkedInstruction& before = code_[closed_];
    if (before.token != test.token || !same(before.sources[0], test.sources[0]) ||
        !same(before.sources[1], test.sources[1]))
      return false;
    int depth = 0;
    return std::none_of(code_.begin() + static_cast<std::ptrdiff_t>(closed_) + 1, code_.end() - 1, [&](const auto& i) {
      depth += (i.opcode() == IL_IFC) - (i.opcode() == IL_ENDIF);
      const auto writes = [&](const LinkedOperand& tested) {
        return tested.isTemporary() && (i.destination.address >= 0 || i.destination.number == tested.number);
      };
      return (i.opcode() == IL_ELSE && !depth) || (i.parts().destinations && i.destination.isTemporary() &&
                                                   (writes(test.sources[0]) || writes(test.sources[1])));
    });
  }

  static constexpr std::size_t none = ~std::size_t{0};
  std::vector<LinkedInstruction>& code_;
  std::vector<std::size_t> open_;
  std::size_t closed_ = none;  // start of the block that was closed last
};

std::size_t needsOf(const StageCode& stage) {
  const auto isTest = [](const LinkedInstruction& i) { return i.opcode() == IL_IFC; };
  return static_cast<std::size_t>(std::ranges::count_if(stage.code, isTest)) *
         static_cast<std::size_t>(stage.temporaries);
}

}  // namespace

void eliminateDeadCode(StageCode& stage) {
  if (needsOf(stage) > maxNeeds) return;
  findLiveComponents(stage);
  const std::vector<LinkedInstruction> code = std::exchange(stage.code, {});
  BlockWriter writer(stage.code);
  for (const LinkedInstruction& instruction : code) writer.write(instruction);
}

void flatten(StageCode& stage, ShLanguage language) {
  const std::size_t needs = needsOf(stage);
  if (needs && stage.code.size() <= maxFlattened && !stage.hasLoops() && needs <= maxNeeds)
    Flattener(stage, language).run();
}

}  // namespace glsl
