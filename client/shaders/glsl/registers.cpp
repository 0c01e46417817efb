#include <algorithm>
#include <queue>
#include <set>
#include <unordered_map>

#include "client/shaders/glsl/linked_code.h"

namespace glsl {

namespace {

struct WordsHash {
  std::size_t operator()(const Words& words) const {
    std::uint64_t hash = 0;
    for (const std::uint32_t word : words) hash = (hash ^ word) * 0x9E3779B97F4A7C15u;
    return static_cast<std::size_t>(hash ^ hash >> 32);
  }
};

// The one component that a source reads, or -1 when it reads several.
int onlyComponent(std::uint32_t modifier) {
  int component = -1;
  for (unsigned lane = 0; lane < 4; ++lane) {
    const auto select = static_cast<int>(ilSelectOf(modifier, lane));
    if (select > 3) continue;
    if (component >= 0 && component != select) return -1;
    component = select;
  }
  return component < 0 ? 0 : component;
}

}  // namespace

std::vector<Words> CollapseInlineConstants(StageCode& stage, int firstRegister) {
  std::vector<Words> constants;
  std::unordered_map<Words, std::int32_t, WordsHash> vectors;
  std::unordered_map<std::uint32_t, RegisterPlace> scalars;
  const auto forEach = [&](auto use) {
    for (LinkedInstruction& instruction : stage.code)
      for (LinkedOperand& source : instruction.read())
        if (source.literal) use(source, onlyComponent(source.modifier));
  };
  // Whole registers first: single values may be found in them.
  forEach([&](LinkedOperand& source, int component) {
    if (component >= 0) return;
    const auto [entry, added] = vectors.try_emplace(*source.literal, static_cast<std::int32_t>(constants.size()));
    if (added) {
      for (int c = 0; c < 4; ++c)
        scalars.try_emplace((*source.literal)[static_cast<std::size_t>(c)], RegisterPlace{entry->second, c});
      constants.push_back(*source.literal);
    }
    source.number = firstRegister + entry->second;
  });
  int free = 4;
  forEach([&](LinkedOperand& source, int component) {
    if (component < 0) return;
    const std::uint32_t value = (*source.literal)[static_cast<std::size_t>(component)];
    const auto [entry, added] = scalars.try_emplace(value);
    if (added) {
      if (free == 4) constants.emplace_back(), free = 0;
      constants.back()[static_cast<std::size_t>(free)] = value;
      entry->second = {static_cast<std::int32_t>(constants.size()) - 1, free++};
    }
    source.number = firstRegister + entry->second.number;
    for (unsigned lane = 0; lane < 4; ++lane)
      if (ilSelectOf(source.modifier, lane) <= IL_W)
        source.modifier = (source.modifier & ~(7u << 4 * lane)) | static_cast<std::uint32_t>(entry->second.component)
                                                                      << 4 * lane;
  });
  return constants;
}

namespace {

struct Loop {
  std::int32_t start, end, parent;
};

// What is needed at some point of a loop may be needed until its end, and a variable from its start.
void stretchOverLoops(StageCode& stage) {
  std::vector<Loop> loops;
  std::vector<std::int32_t> around(stage.code.size());  // the innermost loop of each instruction
  std::int32_t open = -1;
  for (std::size_t i = 0; i < stage.code.size(); ++i) {
    const auto at = static_cast<std::int32_t>(i);
    if (stage.code[i].opcode() == IL_LOOP) {
      loops.push_back({at, at, open});
      open = static_cast<std::int32_t>(loops.size()) - 1;
    }
    around[i] = open;
    if (stage.code[i].opcode() == IL_ENDLOOP) {
      loops[static_cast<std::size_t>(open)].end = at;
      open = loops[static_cast<std::size_t>(open)].parent;
    }
  }
  for (Unit& unit : stage.units) {
    if (unit.first < 0) continue;
    const std::int32_t first = unit.first, last = unit.last;
    for (std::int32_t l = around[static_cast<std::size_t>(last)]; l >= 0; l = loops[static_cast<std::size_t>(l)].parent)
      if (const Loop& loop = loops[static_cast<std::size_t>(l)]; unit.isVariable || first < loop.start)
        unit.last = std::max(unit.last, loop.end);
    if (!unit.isVariable) continue;
    for (std::int32_t l = around[static_cast<std::size_t>(first)]; l >= 0;
         l = loops[static_cast<std::size_t>(l)].parent)
      unit.first = std::min(unit.first, loops[static_cast<std::size_t>(l)].start);
  }
}

class RegisterFile {
 public:
  std::int32_t take(std::int32_t count) {
    auto run = free_.end();
    std::int32_t length = 0;
    for (auto r = free_.begin(); r != free_.end() && length < count; ++r) {
      if (!length || *r != *run + length) run = r, length = 0;
      ++length;
    }
    // A run at the very end can grow.
    if (length < count && (!length || *run + length != end_)) run = free_.end(), length = 0;
    const std::int32_t base = length ? *run : end_;
    for (std::int32_t i = 0; i < length; ++i) run = free_.erase(run);
    end_ = std::max(end_, base + count);
    return base;
  }
  void release(std::int32_t base, std::int32_t count) {
    for (std::int32_t r = base; r < base + count; ++r) free_.insert(r);
  }
  std::int32_t end() const { return end_; }

 private:
  std::set<std::int32_t> free_;
  std::int32_t end_ = 0;
};

}  // namespace

std::int32_t numberTemporaries(StageCode& stage) {
  stage.findUses();
  stretchOverLoops(stage);
  std::vector<Unit*> order;
  for (Unit& unit : stage.units)
    if (unit.first >= 0) order.push_back(&unit);
  std::ranges::stable_sort(order, {}, &Unit::first);

  RegisterFile file;
  const auto endsLater = [](const Unit* a, const Unit* b) { return a->last > b->last; };
  std::priority_queue<Unit*, std::vector<Unit*>, decltype(endsLater)> live(endsLater);
  for (Unit* unit : order) {
    // An instruction reads before it writes, so a result may take the place of its last operand.
    for (; !live.empty() && live.top()->last <= unit->first; live.pop())
      file.release(live.top()->base, live.top()->registers);
    unit->base = file.take(unit->registers);
    live.push(unit);
  }

  for (LinkedInstruction& instruction : stage.code) {
    const auto number = [&](LinkedOperand& operand) {
      if (operand.isTemporary()) operand.number += stage.units[static_cast<std::size_t>(operand.unit)].base;
      if (operand.address >= 0) operand.address = stage.units[static_cast<std::size_t>(operand.address)].base;
    };
    for (LinkedOperand& source : instruction.read()) number(source);
    if (instruction.parts().destinations) number(instruction.destination);
  }
  return file.end();
}

}  // namespace glsl
