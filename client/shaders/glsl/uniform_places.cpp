// Final registers of uniforms: if all indices into an array are known after evaluation, the array ends with its last
// used element.
#include <algorithm>
#include <utility>

#include "client/shaders/glsl/linked_code.h"

namespace glsl {

namespace {

bool isUniform(const StageCode& stage, const LinkedOperand& o) {
  return o.type == IL_REG_CONST && o.number >= 0 && o.number < stage.firstConstant;
}

}  // namespace

void findUsedElements(const StageCode& stage, SymbolMap& uniforms) {
  std::vector<bool> read(static_cast<std::size_t>(stage.firstConstant)), addressed = read;
  for (const LinkedInstruction& i : stage.code)
    for (const LinkedOperand& source : i.read())
      if (isUniform(stage, source))
        (source.address < 0 ? read : addressed)[static_cast<std::size_t>(source.number)] = true;

  for (auto& [name, symbol] : uniforms) {
    const std::int32_t each = symbol.GetType().element().GetPackedRegisterUsed();
    const std::vector<std::int32_t>& listed = symbol.GetArrayElementsUsed();
    if (!symbol.GetIsArray() || listed.empty() || !each) continue;
    const auto first = static_cast<std::int32_t>(symbol.GetILID());
    const auto any = [&](const std::vector<bool>& registers, std::int32_t from, std::int32_t count) {
      const auto at = registers.begin() + from;
      return std::find(at, at + count, true) != at + count;
    };
    const std::int32_t elements = *std::ranges::max_element(listed) + 1;
    if (any(addressed, first, elements * each)) continue;
    std::vector<std::int32_t> used;
    for (std::int32_t e = 0; e < elements; ++e)
      if (any(read, first + e * each, each)) used.push_back(e);
    if (!used.empty()) symbol.useOnly(used);
  }
}

void moveUniforms(StageCode& stage, SymbolMap& uniforms) {
  std::vector<std::pair<std::int32_t, std::int32_t>> moves;  // old and new register
  for (const auto& [name, symbol] : uniforms) moves.emplace_back(symbol.GetILID(), 0);
  const std::int32_t end = AssignUniformILIds(uniforms, 0);
  auto move = moves.begin();
  for (const auto& [name, symbol] : uniforms) (move++)->second = static_cast<std::int32_t>(symbol.GetILID());

  std::vector<std::int32_t> shift(static_cast<std::size_t>(stage.firstConstant));
  std::ranges::sort(moves);
  for (std::size_t m = 0; m < moves.size(); ++m) {
    const std::int32_t last = m + 1 < moves.size() ? moves[m + 1].first : stage.firstConstant;
    for (std::int32_t r = moves[m].first; r < last; ++r)
      shift[static_cast<std::size_t>(r)] = moves[m].second - moves[m].first;
  }
  const std::int32_t literals = end - stage.firstConstant;
  for (LinkedInstruction& i : stage.code)
    for (LinkedOperand& source : i.read())
      if (source.type == IL_REG_CONST && source.number >= 0)
        source.number += isUniform(stage, source) ? shift[static_cast<std::size_t>(source.number)] : literals;
  stage.firstConstant = end;
}

}  // namespace glsl
