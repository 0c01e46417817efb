#include <algorithm>
#include <queue>
#include <set>

#include "client/shaders/glsl/linked_code.h"

namespace glsl {

namespace {

// Live range of a value, from the first to the last instruction that uses it, in one register or a row of them.
struct Value {
  std::int32_t first, last, registers, base = 0;
};

class Values {
 public:
  explicit Values(StageCode& stage) : stage_(stage), open_(static_cast<std::size_t>(stage.temporaries), -1) {}

  // Finds the live ranges. Without control flow, a register gets a new value when all its live components are
  // overwritten.
  std::vector<Value> find() {
    const bool isStraight = std::ranges::none_of(stage_.code, &LinkedInstruction::isFlow);
    std::vector<std::uint8_t> needed(open_.size());
    for (std::size_t i = stage_.code.size(); i-- > 0;) {
      LinkedInstruction& instruction = stage_.code[i];
      const auto at = static_cast<std::int32_t>(i);
      if (LinkedOperand& to = instruction.destination; instruction.parts().destinations && to.isTemporary()) {
        const auto number = static_cast<std::size_t>(to.number);
        const bool ends = isStraight && stage_.isPlain(to);
        name(to, at);
        if (ends && !(needed[number] &= static_cast<std::uint8_t>(~componentsWritten(to.modifier)))) open_[number] = -1;
      }
      for (LinkedOperand& source : instruction.read()) {
        if (!source.isTemporary()) continue;
        needed[static_cast<std::size_t>(source.number)] |= static_cast<std::uint8_t>(componentsRead(source.modifier));
        name(source, at);
      }
    }
    if (!isStraight) extendOverLoops();
    return std::move(values_);
  }

 private:
  void name(LinkedOperand& operand, std::int32_t at) {
    const auto number = static_cast<std::size_t>(operand.number);
    const std::int32_t r = stage_.rowOf[number];
    const Row row = r < 0 ? Row{operand.number, 1} : stage_.rows[static_cast<std::size_t>(r)];
    std::int32_t& value = open_[static_cast<std::size_t>(row.first)];
    if (value < 0) {
      value = static_cast<std::int32_t>(values_.size());
      values_.push_back({at, at, row.count});
    }
    values_[static_cast<std::size_t>(value)].first = at;
    operand.value = value;
    operand.number -= row.first;
  }

  // A value that is used in a loop can be live in the next iteration, so its range is extended to the whole loop.
  void extendOverLoops() {
    struct Loop {
      std::int32_t start, end;
    };
    std::vector<Loop> loops;  // only outermost ones, which contain the others
    int depth = 0;
    for (std::size_t i = 0; i < stage_.code.size(); ++i) {
      const auto at = static_cast<std::int32_t>(i);
      if (stage_.code[i].opcode() == IL_LOOP && !depth++) loops.push_back({at, at});
      if (stage_.code[i].opcode() == IL_ENDLOOP && !--depth) loops.back().end = at;
    }
    const auto around = [&](std::int32_t at) -> const Loop* {
      const auto loop = std::ranges::lower_bound(loops, at, {}, &Loop::end);
      return loop != loops.end() && loop->start <= at ? &*loop : nullptr;
    };
    for (Value& value : values_) {
      if (const Loop* loop = around(value.first)) value.first = loop->start;
      if (const Loop* loop = around(value.last)) value.last = loop->end;
    }
  }

  StageCode& stage_;
  std::vector<std::int32_t> open_;  // by register: its value at the current instruction; -1: none
  std::vector<Value> values_;
};

class RegisterFile {
 public:
  std::int32_t take(std::int32_t count) {
    auto run = free_.end();
    std::int32_t length = 0;
    for (auto r = free_.begin(); r != free_.end() && length < count; ++r) {
      if (!length || *r != *run + length) run = r, length = 0;
      ++length;
    }
    // Free registers at the end can be extended.
    if (length < count && (!length || *run + length != end_)) run = free_.end(), length = 0;
    const std::int32_t base = length ? *run : end_;
    for (std::int32_t i = 0; i < length; ++i) run = free_.erase(run);
    end_ = std::max(end_, base + count);
    return base;
  }
  void release(const Value& value) {
    for (std::int32_t r = value.base; r < value.base + value.registers; ++r) free_.insert(r);
  }
  std::int32_t end() const { return end_; }

 private:
  std::set<std::int32_t> free_;
  std::int32_t end_ = 0;
};

}  // namespace

void allocateTemporaries(StageCode& stage) {
  std::vector<Value> values = Values(stage).find();
  std::vector<Value*> order;
  for (Value& value : values) order.push_back(&value);
  std::ranges::stable_sort(order, {}, &Value::first);

  RegisterFile file;
  const auto endsLater = [](const Value* a, const Value* b) { return a->last > b->last; };
  std::priority_queue<Value*, std::vector<Value*>, decltype(endsLater)> live(endsLater);
  for (Value* value : order) {
    // An instruction reads its sources before it writes, so its result can reuse their registers.
    for (; !live.empty() && live.top()->last <= value->first; live.pop()) file.release(*live.top());
    value->base = file.take(value->registers);
    live.push(value);
  }
  for (LinkedInstruction& instruction : stage.code) {
    const auto number = [&](LinkedOperand& operand) {
      if (operand.value >= 0) operand.number += values[static_cast<std::size_t>(operand.value)].base;
    };
    for (LinkedOperand& source : instruction.read()) number(source);
    number(instruction.destination);
  }
  stage.temporaries = file.end();
}

}  // namespace glsl
