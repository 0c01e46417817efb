// Run-time indices for the chip's fragment stage, which has no address register. A read selects among all elements that
// the index can mean; a write gives every element its old or the new value.
#include <algorithm>
#include <optional>

#include "client/shaders/glsl/linked_code.h"

namespace glsl {

namespace {

constexpr std::int32_t maxElementRegisters = 16;  // in registers; code for larger arrays would fill the program memory

constexpr std::uint32_t atLeastZero = ilOpcodeToken(IL_SELECT, IL_GE);
constexpr std::uint32_t belowHalf = ilOpcodeToken(IL_SELECT, IL_LT | 1u << 6);

class Selector {
 public:
  Selector(StageCode& stage, const SymbolMap& uniforms)
      : stage_(stage),
        uniforms_(uniforms),
        indices_(stage.newTemporary(ilWriteAll)),
        distance_(stage.newTemporary(ilWriteMask(1))) {}

  // False: an array is too large, or neither a temporary nor a uniform.
  bool run(const std::vector<LinkedInstruction>& from) {
    for (LinkedInstruction i : from) {
      if (i.opcode() == IL_MOVA) {
        i.token = IL_MOV;
        i.destination = {IL_REG_TEMP, indices_.number, i.destination.modifier};
        stage_.code.push_back(i);
        continue;
      }
      for (LinkedOperand& source : i.read())
        if (source.address >= 0 && !read(source)) return false;
      if (!i.parts().destinations || i.destination.address < 0)
        stage_.code.push_back(i);
      else if (!write(i))
        return false;
    }
    return true;
  }

 private:
  std::optional<Row> rowOf(const LinkedOperand& o) const {
    Row row = {0, 0};
    if (o.isTemporary()) {
      row = stage_.rows[static_cast<std::size_t>(stage_.rowOf[static_cast<std::size_t>(o.number)])];
    } else if (o.type == IL_REG_CONST && !stage_.isLiteral(o)) {
      for (const auto& [name, uniform] : uniforms_)
        if (const std::int32_t first = uniform.GetRegId(); first <= o.number && first >= row.first)
          row = {first, std::min(uniform.GetPackedRegisterUsed(), stage_.firstConstant - first)};
    }
    if (row.count < 1 || row.count > maxElementRegisters || o.number >= row.first + row.count) return {};
    return row;
  }

  // Computes the distance of the index from that of register `reg`, plus `less`.
  void measure(const LinkedOperand& indexed, std::int32_t reg, float less) {
    const auto component = static_cast<ILSelect>(indexed.address);
    const float value = static_cast<float>(reg - indexed.number) - less;
    stage_.constants.push_back({std::bit_cast<Words>(std::array{value, value, value, value})});
    const auto number = stage_.firstConstant + static_cast<std::int32_t>(stage_.constants.size()) - 1;
    stage_.code.push_back({.token = IL_SUB,
                           .destination = distance_,
                           .sources = {{IL_REG_TEMP, indices_.number, ilReplicate(component)},
                                       {IL_REG_CONST, number, ilReplicate(IL_X)}}});
  }
  void select(std::uint32_t token, const LinkedOperand& to, LinkedOperand holds, LinkedOperand fails) {
    holds.modifier = fails.modifier = ilIdentitySelect;
    stage_.code.push_back({.token = token,
                           .destination = to,
                           .sources = {{IL_REG_TEMP, distance_.number, ilReplicate(IL_X)}, holds, fails}});
  }

  bool read(LinkedOperand& source) {
    const std::optional<Row> row = rowOf(source);
    if (!row) return false;
    const LinkedOperand value = stage_.newTemporary(ilWriteMask(componentsRead(source.modifier)));
    stage_.code.push_back(
        {.token = IL_MOV, .destination = value, .sources = {{source.type, row->first, ilIdentitySelect}}});
    for (std::int32_t r = row->first + 1; r < row->first + row->count; ++r) {
      measure(source, r, 0.5f);
      select(atLeastZero, value, {source.type, r}, value);
    }
    source = {IL_REG_TEMP, value.number, source.modifier};
    return true;
  }

  bool write(LinkedInstruction i) {
    const LinkedOperand to = i.destination;
    const std::optional<Row> row = rowOf(to);
    if (!row) return false;
    const LinkedOperand value = stage_.newTemporary(to.modifier);
    i.destination = value;
    stage_.code.push_back(i);
    for (std::int32_t r = row->first; r < row->first + row->count; ++r) {
      measure(to, r, 0);
      stage_.code.push_back(
          {.token = IL_ABS, .destination = distance_, .sources = {{IL_REG_TEMP, distance_.number, ilReplicate(IL_X)}}});
      const LinkedOperand element = {IL_REG_TEMP, r, ilWriteMask(componentsWritten(to.modifier))};
      select(belowHalf, element, value, element);
    }
    return true;
  }

  StageCode& stage_;
  const SymbolMap& uniforms_;
  const LinkedOperand indices_, distance_;
};

}  // namespace

void selectElements(StageCode& stage, const SymbolMap& uniforms) {
  const auto isAddress = [](const LinkedInstruction& i) { return i.opcode() == IL_MOVA; };
  if (stage.hasLoops() || std::ranges::none_of(stage.code, isAddress)) return;
  StageCode selected = stage;
  selected.code.clear();
  if (!Selector(selected, uniforms).run(stage.code)) return;
  selected.findRows();
  stage = std::move(selected);
}

}  // namespace glsl
