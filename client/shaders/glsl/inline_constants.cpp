// Packs the literals that remain after moves are eliminated. Each value is stored once: first those that are read as
// whole registers, then single values, four to a register.
#include <unordered_map>

#include "client/core/bytes_hash.h"
#include "client/shaders/glsl/linked_code.h"

namespace glsl {

namespace {

// First position of each register value and of each component value.
struct ConstantIndex {
  explicit ConstantIndex(const std::vector<ConstDecl>& constants) {
    for (std::size_t i = 0; i < constants.size(); ++i) {
      const auto number = static_cast<std::int32_t>(i);
      registers.try_emplace(constants[i].values, number);
      for (int c = 0; c < 4; ++c)
        values.try_emplace(constants[i].values[static_cast<std::size_t>(c)], RegisterPlace{number, c});
    }
  }
  std::unordered_map<Words, std::int32_t, BytesHash> registers;
  std::unordered_map<std::uint32_t, RegisterPlace> values;
};

// The only component that a source reads; -1: it reads several.
int onlyComponent(std::uint32_t modifier) {
  int component = -1;
  for (unsigned lane = 0; lane < 4; ++lane) {
    const auto select = static_cast<int>(ilSelectOf(modifier, lane));
    if (select > 3) continue;
    if (component >= 0 && component != select) return -1;
    component = select;
  }
  return component;
}

// Calls `use` for each source that reads a literal, with the register's values and the result of onlyComponent.
template <class Use>
void forEachUse(StageCode& stage, const Use& use) {
  for (LinkedInstruction& instruction : stage.code)
    for (LinkedOperand& source : instruction.read())
      if (stage.isLiteral(source))
        use(source, stage.constants[static_cast<std::size_t>(source.number - stage.firstConstant)].values,
            onlyComponent(source.modifier));
}

void MarkUsedInlineConstants(StageCode& stage) {
  const ConstantIndex index(stage.constants);
  forEachUse(stage, [&](const LinkedOperand&, const Words& values, int component) {
    if (component < 0) {
      for (bool& used : stage.constants[static_cast<std::size_t>(index.registers.at(values))].used) used = true;
    } else {
      const RegisterPlace place = index.values.at(values[static_cast<std::size_t>(component)]);
      stage.constants[static_cast<std::size_t>(place.number)].used[place.component] = true;
    }
  });
}

void PackInlineConstants(std::vector<ConstDecl>& packed, const std::vector<ConstDecl>& constants) {
  const auto isWhole = [](const ConstDecl& c) { return c.used[0] && c.used[1] && c.used[2] && c.used[3]; };
  for (const ConstDecl& constant : constants)
    if (isWhole(constant)) packed.push_back(constant);
  std::size_t free = 4;
  for (const ConstDecl& constant : constants)
    for (std::size_t c = 0; c < 4; ++c) {
      if (!constant.used[c] || isWhole(constant)) continue;
      if (free == 4) packed.push_back({}), free = 0;
      packed.back().values[free++] = constant.values[c];
    }
}

void PatchInlineConstants(StageCode& stage, const std::vector<ConstDecl>& packed) {
  const ConstantIndex index(packed);
  forEachUse(stage, [&](LinkedOperand& source, const Words& values, int component) {
    if (component < 0) {
      source.number = stage.firstConstant + index.registers.at(values);
      return;
    }
    const RegisterPlace place = index.values.at(values[static_cast<std::size_t>(component)]);
    source.number = stage.firstConstant + place.number;
    source.modifier = readingComponent(source.modifier, place.component);
  });
}

}  // namespace

std::size_t CollapseInlineConstants(StageCode& stage) {
  MarkUsedInlineConstants(stage);
  std::vector<ConstDecl> packed;
  PackInlineConstants(packed, stage.constants);
  if (packed.size() >= stage.constants.size()) return 0;
  PatchInlineConstants(stage, packed);
  const std::size_t gone = stage.constants.size() - packed.size();
  stage.constants = std::move(packed);
  return gone;
}

}  // namespace glsl
