/*
 * Works out how many registers typed values need, packs uniforms and structure members into
 * registers, and turns a symbol's kind and IL id into a register type and number. Register totals
 * are computed in 64 bits and clamped afterwards. UniformPacker depends on the order of its calls:
 * the size of a structure and the places of its members agree only because both walk the members
 * in declaration order from register 0. Records for a structure are built relative to its first
 * register and then moved to the base of each stage, level by level for nested structures.
 */
#include "client/shaders/glsl/symbol.h"

#include <algorithm>
#include <iterator>

namespace glsl {

namespace {

std::int32_t limited(std::int64_t registers) {
  return static_cast<std::int32_t>(std::min<std::int64_t>(registers, registerLimit));
}

// An array of five mat3 gives 3 columns * 5 = 15. `structure` is the caller's figure for one
// structure, packed or unpacked, and is used for structures only.
std::int32_t registersOf(const SymbolType& type, std::int32_t structure) {
  const std::int32_t each = type.dimension == DIMENSION_STRUCT ? structure
                            : isMatrix(type.dimension)         ? componentsOf(type.dimension)
                                                               : 1;
  return limited(std::int64_t{each} * type.count);
}

bool sameMembers(const StructMembers& a, const StructMembers& b) {
  return std::ranges::equal(a, b, [](const StructMember& x, const StructMember& y) {
    // Member order and inner array sizes must agree, since both decide where later members lie.
    // The dimensions are compared before the structures, so y has a structure wherever x has one.
    return x.name == y.name && x.arbType == y.arbType && x.type.count == y.type.count &&
           x.type.isArray == y.type.isArray && x.type.dimension == y.type.dimension &&
           (!x.type.structure || x.type.structure == y.type.structure ||
            sameMembers(*x.type.structure, *y.type.structure));
  });
}

}  // namespace

// ---- Types ----------------------------------------------------------------------------------------------------------

std::int32_t SymbolType::GetRegisterUsed() const { return registersOf(*this, structRegisters); }
// Samplers take no constant registers, so a sampler member of a uniform structure does not move
// the members after it.
std::int32_t SymbolType::GetPackedRegisterUsed() const {
  return isSampler(dimension) ? 0 : registersOf(*this, structPackedRegisters);
}

std::int32_t SymbolType::samplers() const {
  const std::int32_t each = isSampler(dimension) ? 1 : structSamplers;
  return limited(std::int64_t{each} * count);
}

// The array test comes first: an array of three mat4 has 3 parts, and only a single mat4 has 4.
int SymbolType::parts() const {
  return isArray                         ? count
         : dimension == DIMENSION_STRUCT ? static_cast<int>(structure->size())
                                         : componentsOf(dimension);
}

// Peels off one level per call: an array of mat3 becomes mat3, and that becomes vec3. The
// structure figures are per structure, so they stay valid in the copy.
SymbolType SymbolType::element() const {
  SymbolType one = *this;
  one.count = 1;
  one.isArray = false;
  if (!isArray && isMatrix(dimension)) one.dimension = vectorOf(componentsOf(dimension));
  return one;
}

std::int32_t GetStructRegisterUsed(const StructMembers& members, std::size_t count) {
  std::int64_t registers = 0;
  for (std::size_t i = 0; i < count; ++i) registers += members[i].type.GetRegisterUsed();
  return limited(registers);
}

// Member order changes the result: {vec3, float} needs 1 register, but {float, vec3} needs 2,
// because only scalars fill gaps.
std::int32_t GetPackedStructRegisterUsed(const StructMembers& members, std::size_t count) {
  UniformPacker packer(0);
  for (std::size_t i = 0; i < count; ++i) packer.place(members[i].type);
  return packer.end();
}

RegisterPlace UniformPacker::take(std::int32_t registers) {
  const RegisterPlace place = {next_, 0};
  next_ = limited(std::int64_t{next_} + registers);
  return place;
}

// For vec3, vec2 and three floats, the vectors open registers 0 and 1. The floats then go to
// components 2 and 3 of register 1 and to component 3 of register 0.
RegisterPlace UniformPacker::place(const SymbolType& type) {
  const bool shares = !type.isArray && type.dimension <= DIMENSION_VEC3;
  if (!shares) return take(type.GetPackedRegisterUsed());
  if (type.dimension != DIMENSION_SCALAR || partial_.empty()) {
    const RegisterPlace place = take(1);
    // The component count is also the index of the first free component: a vec2 occupies 0 and 1,
    // so 2 is next.
    partial_.push_back({place.number, componentsOf(type.dimension)});
    return place;
  }
  const RegisterPlace place = partial_.back();
  // A full register leaves the list, which makes the one opened before it available again.
  if (++partial_.back().component == 4) partial_.pop_back();
  return place;
}

// ---- Symbols --------------------------------------------------------------------------------------------------------

int builtInVarying(std::string_view name) {
  const auto row = std::ranges::find(sBuiltInVaryings, name, &BuiltInVarying::name);
  return row == std::end(sBuiltInVaryings) ? -1 : static_cast<int>(row - sBuiltInVaryings);
}

void Symbol::AddArrayElementUsed(std::int32_t index) {
  // Indices out of range are dropped silently, which also bounds the size of isUsed_.
  if (index < 0 || index >= registerLimit) return;
  const auto at = static_cast<std::size_t>(index);
  if (at >= isUsed_.size()) isUsed_.resize(at + 1);
  if (isUsed_[at]) return;
  isUsed_[at] = true;
  elementsUsed_.push_back(index);
}

void Symbol::useAllElements() {
  for (std::int32_t i = 0; i < type_.count && i < registerLimit; ++i) AddArrayElementUsed(i);
}

// `elements` must not be this symbol's own list, which is cleared before the loop reads it.
void Symbol::useOnly(const std::vector<std::int32_t>& elements) {
  elementsUsed_.clear();
  isUsed_.clear();
  for (const std::int32_t element : elements) AddArrayElementUsed(element);
}

// Steps in unpacked registers: element 2 of a mat4 array with IL id 10 gets 10 + 2 * 4 = 18, and
// column 2 of a single mat4 gets 12. The GL type, the field and the used elements are not carried
// over.
Symbol Symbol::element(int index) const {
  Symbol one;
  one.name_ = name_;
  one.type_ = type_.element();
  one.freq_ = freq_;
  one.ilId_ = ilId_ + static_cast<std::uint32_t>(index * one.GetRegisterUsed());
  one.isOutOrInOut_ = isOutOrInOut_;
  one.samplerPlace = samplerPlace;
  one.samplerPlace.registers += index * one.GetRegisterUsed();
  return one;
}

bool Symbol::matches(const Symbol& other) const {
  const SymbolType &a = type_, &b = other.type_;
  return arbType == other.arbType && a.dimension == b.dimension && a.isArray == b.isArray &&
         (!a.structure || a.structure == b.structure || sameMembers(*a.structure, *b.structure));
}

ILRegisterType Symbol::GetRegType() const {
  // Indexed by SymbolFreq, so the order must follow that enum. The entry for FREQ_BUILT_IN_VARYING
  // is only a placeholder, since that kind takes its type from sBuiltInVaryings.
  constexpr ILRegisterType types[] = {
      IL_REG_CONST,      IL_REG_CONST, IL_REG_INPUT,      IL_REG_GENERIC,   IL_REG_TEXCOORD,
      IL_REG_TEXCOORD,   IL_REG_TEMP,  IL_REG_COLOR_OUT,  IL_REG_DEPTH_OUT, IL_REG_POSITION,
      IL_REG_POINT_SIZE, IL_REG_TEMP,  IL_REG_WINDOW_POS, IL_REG_FACING,    IL_REG_CLIP_VERTEX,
  };
  return freq_ == FREQ_BUILT_IN_VARYING ? sBuiltInVaryings[ilId_].type : types[freq_];
}

std::int32_t Symbol::GetRegId() const {
  switch (freq_) {
    case FREQ_BUILT_IN_VARYING:
      // Here the IL id is a row and not a register: gl_BackColor is row 2 but has number 1. The id
      // must therefore be set before this call.
      return sBuiltInVaryings[ilId_].number;
    case FREQ_FRAGMENT_DEPTH:
    case FREQ_POSITION:
    case FREQ_POINT_SIZE:
    case FREQ_CLIP_VERTEX:
      return 0;
    default:
      return ilId_ == noILID ? 0 : static_cast<std::int32_t>(ilId_);
  }
}

bool Symbol::isGlobal() const {
  // Covers ids 4096 to 8191. A symbol without an id fails the upper bound, as noILID is the
  // largest value.
  return (freq_ == FREQ_VARIABLE || freq_ == FREQ_TEMPORARY) && ilId_ >= globalTemporaries && ilId_ < ownTemporaries;
}
bool Symbol::isVariable() const { return freq_ == FREQ_VARIABLE || isGlobal(); }

// ---- Uniform structures ---------------------------------------------------------------------------------------------

std::string elementName(std::string_view name, int index) {
  return std::string(name) + "[" + std::to_string(index) + "]";
}

void buildStructUniforms(std::vector<ShUniformInfo>& list, const std::string& prefix,
                         const std::vector<ShUniformInfo>& members, std::int32_t vertexBase, std::int32_t fragmentBase,
                         Texts& texts) {
  // Taken by value, because callers reuse the same member list for other elements and bases.
  for (ShUniformInfo member : members) {
    member.name = texts.keep(prefix + member.name);
    if (member.arrayName) member.arrayName = texts.keep(prefix + member.arrayName);
    member.declaredSize = member.size;
    const auto place = [](std::int32_t base, std::int32_t& number, std::int32_t& component) {
      number = base < 0 ? -1 : base + number;
      if (base < 0) component = 0;
    };
    place(vertexBase, member.vertexRegister, member.vertexComponent);
    place(fragmentBase, member.fragmentRegister, member.fragmentComponent);
    list.push_back(member);
  }
}

void buildUniformInfo(std::vector<ShUniformInfo>& out, const StructMembers& members, Texts& texts) {
  UniformPacker packer(0);
  for (const StructMember& member : members) {
    const std::string name = "." + member.name;
    const SymbolType& type = member.type;
    const RegisterPlace place = packer.place(type);
    // For a single matrix this is the size of one column, which does no harm because e is then
    // only 0.
    const std::int32_t each = type.element().GetPackedRegisterUsed();
    std::vector<ShUniformInfo> inner;
    // Built once relative to register 0, then shifted for each element in the loop below.
    if (type.dimension == DIMENSION_STRUCT) buildUniformInfo(inner, *type.structure, texts);
    for (std::int32_t e = 0; e < type.count; ++e) {
      const std::string full = type.isArray ? elementName(name, e) : name;
      const std::int32_t first = place.number + e * each;
      if (type.dimension == DIMENSION_STRUCT) {
        buildStructUniforms(out, full, inner, first, first, texts);
        continue;
      }
      // For an array of 3, the counts from this element on are 3, 2 and 1, and only element 0
      // carries the array's name. Both stages get the same relative place until
      // buildStructUniforms() applies their bases.
      out.push_back({texts.keep(full), member.arbType, type.isArray, type.count - e, type.count,
                     type.isArray && !e ? texts.keep(name) : nullptr, first, place.component, first, place.component});
    }
  }
}

}  // namespace glsl
