#include "client/shaders/glsl/symbol.h"

#include <algorithm>
#include <iterator>

namespace glsl {

namespace {

std::int32_t limited(std::int64_t registers) {
  return static_cast<std::int32_t>(std::min<std::int64_t>(registers, registerLimit));
}

std::int32_t registersOf(const SymbolType& type, std::int32_t structure) {
  const std::int32_t each = type.dimension == DIMENSION_STRUCT ? structure
                            : isMatrix(type.dimension)         ? componentsOf(type.dimension)
                                                               : 1;
  return limited(std::int64_t{each} * type.count);
}

}  // namespace

std::int32_t SymbolType::GetRegisterUsed() const { return registersOf(*this, structRegisters); }
std::int32_t SymbolType::GetPackedRegisterUsed() const { return registersOf(*this, structPackedRegisters); }

SymbolType SymbolType::element() const {
  SymbolType one = *this;
  one.count = 1;
  one.isArray = false;
  if (!isArray && isMatrix(dimension)) one.dimension = static_cast<SymbolDimension>(componentsOf(dimension) - 1);
  return one;
}

int builtInVarying(std::string_view name) {
  const auto row = std::ranges::find(sBuiltInVaryings, name, &BuiltInVarying::name);
  return row == std::end(sBuiltInVaryings) ? -1 : static_cast<int>(row - sBuiltInVaryings);
}

RegisterPlace UniformPacker::take(std::int32_t registers) {
  const RegisterPlace place = {next_, 0};
  next_ = limited(std::int64_t{next_} + registers);
  return place;
}

RegisterPlace UniformPacker::place(const SymbolType& type) {
  const bool shares = !type.isArray && type.dimension <= DIMENSION_VEC3;
  if (!shares) return take(type.GetPackedRegisterUsed());
  if (type.dimension != DIMENSION_SCALAR || partial_.empty()) {
    const RegisterPlace place = take(1);
    partial_.push_back({place.number, componentsOf(type.dimension)});
    return place;
  }
  const RegisterPlace place = partial_.back();
  if (++partial_.back().component == 4) partial_.pop_back();
  return place;
}

void ElementList::add(std::int32_t index) {
  if (index < 0 || index >= registerLimit) return;
  const auto at = static_cast<std::size_t>(index);
  if (at >= used_.size()) used_.resize(at + 1);
  if (used_[at]) return;
  used_[at] = true;
  list_.push_back(index);
}

}  // namespace glsl
