// What a linked program tells its owner, and the texture units that it is told.
#include <algorithm>
#include <cstring>
#include <set>

#include "client/core/gl_zox.h"
#include "client/shaders/glsl/linker.h"

namespace glsl {

namespace {

std::set<std::string_view> namesOf(const SymbolMap& a, const SymbolMap& b) {
  std::set<std::string_view> names;
  for (const SymbolMap* map : {&a, &b})
    for (const auto& [name, symbol] : *map) names.insert(name);
  return names;
}

const LinkedSymbol* find(const SymbolMap& map, std::string_view name) {
  const auto found = map.find(std::string(name));
  return found == map.end() ? nullptr : &found->second;
}

std::string elementName(std::string_view name, int index) {
  return std::string(name) + "[" + std::to_string(index) + "]";
}

std::int32_t samplerType(SymbolDimension dimension) {
  constexpr std::int32_t types[] = {GL_SAMPLER_1D,        GL_SAMPLER_2D,        GL_SAMPLER_3D,     GL_SAMPLER_CUBE,
                                    GL_SAMPLER_1D_SHADOW, GL_SAMPLER_2D_SHADOW, GL_SAMPLER_2D_RECT};
  return types[dimension - DIMENSION_SAMPLER_1D];
}

std::vector<const UniformMember*> sortedMembers(const Symbol& symbol) {
  std::vector<const UniformMember*> members;
  for (const UniformMember& member : symbol.members) members.push_back(&member);
  std::ranges::sort(members, {}, &UniformMember::name);
  return members;
}

// One structure, whose registers begin at `first`.
template <class Add>
void buildStructUniforms(const std::string& prefix, const std::vector<const UniformMember*>& members,
                         std::int32_t first, const Add& add) {
  for (const UniformMember* m : members)
    add(prefix + m->name, m->type, m->isArrayElement, m->size, m->size,
        m->arrayName.empty() ? "" : prefix + m->arrayName, {m->place.number + first, m->place.component});
}

}  // namespace

void TZOXLinker::CreateAttributeList(const SymbolMap& attributes) {
  for (const auto& [name, symbol] : attributes)
    attributeList.push_back({keep(name), symbol.symbol->arbType, symbol.ilId});
}

void TZOXLinker::CreateUniformList(const SymbolMap& vertex, const SymbolMap& fragment) {
  for (const std::string_view name : namesOf(vertex, fragment)) {
    const LinkedSymbol *const v = find(vertex, name), *const f = find(fragment, name);
    const LinkedSymbol& s = f ? *f : *v;
    const SymbolType& type = s.type;
    const Symbol& symbol = *s.symbol;
    // `place` counts from the uniform's start.
    const auto add = [&](std::string full, int gl, bool isElement, int size, int declared, std::string array,
                         RegisterPlace place) {
      ShUniformInfo info = {};
      info.name = keep(std::move(full));
      info.type = gl;
      info.isArrayElement = isElement;
      info.size = size;
      info.declaredSize = declared;
      info.arrayName = array.empty() ? nullptr : keep(std::move(array));
      info.vertexRegister = v ? v->ilId + place.number : -1;
      info.vertexComponent = v ? v->component + place.component : 0;
      info.fragmentRegister = f ? f->ilId + place.number : -1;
      info.fragmentComponent = f ? f->component + place.component : 0;
      uniformList.push_back(info);
    };

    int elements = 1;
    if (type.isArray && !s.elementsUsed.list().empty())
      elements = std::min(*std::ranges::max_element(s.elementsUsed.list()) + 1, type.count);
    const std::int32_t each = type.element().GetPackedRegisterUsed();
    if (type.dimension == DIMENSION_STRUCT) {
      const std::vector<const UniformMember*> members = sortedMembers(symbol);
      for (int e = 0; e < elements; ++e)
        buildStructUniforms(type.isArray ? elementName(name, e) : std::string(name), members,
                            e * type.structPackedRegisters, add);
    } else if (type.isArray) {
      for (int e = 0; e < elements; ++e)
        add(elementName(name, e), symbol.arbType, true, elements - e, type.count, e ? "" : std::string(name),
            {e * each, 0});
    } else {
      add(std::string(name), symbol.arbType, false, 1, 1, "", {});
    }
  }
}

void TZOXLinker::CreateSamplerList(const SymbolMap& vertex, const SymbolMap& fragment) {
  for (const std::string_view name : namesOf(vertex, fragment)) {
    const LinkedSymbol *const v = find(vertex, name), *const f = find(fragment, name);
    const SymbolType& type = f ? f->type : v->type;
    const auto inFragment = static_cast<std::uint8_t>(f != nullptr), inVertex = static_cast<std::uint8_t>(v != nullptr);
    for (std::int32_t r = 0; r < type.GetRegisterUsed(); ++r) {
      const std::string full = type.isArray ? elementName(name, r) : std::string(name);
      samplerList.push_back({keep(full), samplerType(type.dimension), inFragment, inVertex});
      fragmentSamplers_.push_back(f ? f->ilId + r : -1);
    }
  }
}

const ShUniformInfo* TZOXLinker::findUniform(const char* name) const {
  const auto found = std::ranges::find_if(uniformList, [&](const auto& u) { return std::strcmp(u.name, name) == 0; });
  return found == uniformList.end() ? nullptr : &*found;
}

const ShAttributeInfo* TZOXLinker::findAttribute(const char* name) const {
  const auto found = std::ranges::find_if(attributeList, [&](const auto& a) { return std::strcmp(a.name, name) == 0; });
  return found == attributeList.end() ? nullptr : &*found;
}

int TZOXLinker::PatchSamplers(std::span<const int> units) {
  constexpr int unitCount = 32;
  SymbolDimension holds[unitCount] = {};
  const std::size_t count = std::min(units.size(), fragmentSamplers_.size());
  for (std::size_t i = 0; i < units.size(); ++i) {
    if (units[i] < 0 || units[i] >= unitCount) return -1;
    if (i >= count || fragmentSamplers_[i] < 0) continue;
    const SymbolDimension dimension = samplerRecords_[static_cast<std::size_t>(fragmentSamplers_[i])].dimension;
    SymbolDimension& held = holds[units[i]];
    if (held && held != dimension) return -1;
    held = dimension;
  }

  std::vector<std::uint32_t>& code = objectCode[SH_FRAGMENT];
  bool declared[unitCount] = {};
  for (std::size_t i = 0; i < count; ++i) {
    if (fragmentSamplers_[i] < 0) continue;
    const SamplerInfo& record = samplerRecords_[static_cast<std::size_t>(fragmentSamplers_[i])];
    const auto unit = static_cast<std::uint32_t>(units[i]);
    // A unit is declared once, whatever the number of samplers that share it.
    std::uint32_t& declaration = code[record.declarationIndex];
    declaration = (declaration & 0xFF000000) | unit << 16 | (declared[unit] ? IL_NOP : IL_DCLSAMPLER);
    declared[unit] = true;
    for (const std::size_t at : record.texturePositions) code[at] = (code[at] & 0xFF00FFFF) | unit << 16;
  }
  return 0;
}

}  // namespace glsl
