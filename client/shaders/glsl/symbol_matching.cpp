// The linker's rules: what symbols of one name mean to each other, and which registers they get.
#include <algorithm>

#include "client/shaders/glsl/linker.h"

namespace glsl {

namespace {

constexpr const char* twoStages = " is defined with 2 different types in vertex and fragment shaders.\n";

// Both stages see the larger of two declarations of an array.
void adoptLarger(LinkedSymbol& a, LinkedSymbol& b) {
  if (a.type.count > b.type.count)
    b.type = a.type;
  else
    a.type = b.type;
  if (!a.type.isArray) return;
  const ElementList ofB = b.elementsUsed;
  b.elementsUsed.add(a.elementsUsed);
  a.elementsUsed.add(ofB);
}

std::string elementName(const std::string& name, int index) { return name + "[" + std::to_string(index) + "]"; }

}  // namespace

bool CheckTypeAddUnique(SymbolMap& map, const Symbol& symbol, TInfoSink& sink) {
  const auto [entry, added] = map.try_emplace(symbol.name, LinkedSymbol{&symbol, symbol.type, symbol.elementsUsed});
  if (added) return true;
  LinkedSymbol& known = entry->second;
  if (!known.type.matches(symbol.type)) {
    sink.info += "Symbol " + symbol.name + " is defined with at least 2 different types.\n";
    return false;
  }
  if (symbol.type.count > known.type.count) known.symbol = &symbol, known.type = symbol.type;
  if (symbol.type.isArray) known.elementsUsed.add(symbol.elementsUsed);
  return true;
}

bool TZOXLinker::CheckUniformMatch(LinkedStage& vertex, LinkedStage& fragment) {
  bool matches = true;
  for (auto& [name, v] : vertex.uniforms) {
    const auto f = fragment.uniforms.find(name);
    if (f == fragment.uniforms.end()) continue;
    if (v.type.matches(f->second.type)) {
      adoptLarger(v, f->second);
      continue;
    }
    infoSink.info += "Symbol " + name + twoStages;
    matches = false;
  }
  return matches;
}

void TZOXLinker::addVarying(const std::string& name, int type, int size, int ilId, int code) {
  if (std::ranges::none_of(varyingList, [&](const ShVaryingInfo& v) { return v.name == name; }))
    varyingList.push_back({keep(name), type, size, ilId, code});
}

// Numbers the varyings of the shaders, in both stages alike, and lists all that cross.
bool TZOXLinker::CheckVaryingMatch(LinkedStage& vertex, LinkedStage& fragment) {
  std::vector<std::string> names;
  for (const SymbolMap* map : {&vertex.varyings, &fragment.varyings})
    for (const auto& [name, symbol] : *map) names.push_back(name);
  std::ranges::sort(names);
  names.erase(std::ranges::unique(names).begin(), names.end());

  bool matches = true;
  std::int32_t next = 0;
  for (const std::string& name : names) {
    const auto v = vertex.varyings.find(name), f = fragment.varyings.find(name);
    LinkedSymbol* const inV = v == vertex.varyings.end() ? nullptr : &v->second;
    LinkedSymbol* const inF = f == fragment.varyings.end() ? nullptr : &f->second;
    LinkedSymbol& s = inF ? *inF : *inV;

    if (const int row = s.symbol->number; row >= 0) {
      const int code = sBuiltInVaryings[row].code;
      if (!s.type.isArray) {
        addVarying(name, s.symbol->arbType, s.type.count, row, code);
        continue;
      }
      for (const std::int32_t e : s.elementsUsed.list())
        addVarying(elementName(name, e), s.symbol->arbType, 1, row + e, e < 8 ? code + e : code);
      continue;
    }
    if (!inF) {
      infoSink.info +=
          "Warning: varying " + name + " is written to in the vertex shader but not read in the fragment shader.\n";
      continue;
    }
    if (!inV) {
      infoSink.info += "Varying " + name + " read in fragment shader, but not written to in vertex shader.\n";
      matches = false;
    } else if (inV->type.dimension != inF->type.dimension) {
      infoSink.info += "Symbol " + name + twoStages;
      matches = false;
    } else {
      adoptLarger(*inV, *inF);
      inV->ilId = next;
    }
    inF->ilId = next;
    next = std::min(next + inF->type.GetRegisterUsed(), registerLimit);
    addVarying(name, s.symbol->arbType, s.type.count, s.ilId, 0);
  }
  return matches;
}

// The vertex itself comes in the first register.
void AssignAttributeILIds(SymbolMap& attributes) {
  std::int32_t next = 1;
  for (auto& [name, symbol] : attributes) {
    if (name == "gl_Vertex") {
      symbol.ilId = 0;
      continue;
    }
    symbol.ilId = next;
    next = std::min(next + symbol.type.GetRegisterUsed(), registerLimit);
  }
}

int AssignILIds(SymbolMap& map) {
  std::int32_t next = 0;
  for (auto& [name, symbol] : map) {
    symbol.ilId = next;
    next = std::min(next + symbol.type.GetRegisterUsed(), registerLimit);
  }
  return next;
}

int AssignUniformILIds(SymbolMap& uniforms) {
  UniformPacker packer(0);
  for (auto& [name, symbol] : uniforms) {
    const SymbolType& type = symbol.type;
    RegisterPlace place;
    if (type.isArray) {
      // Elements behind the last one that is used take nothing.
      const std::vector<std::int32_t>& used = symbol.elementsUsed.list();
      SymbolType listed = type;
      listed.count = used.empty() ? 1 : *std::ranges::max_element(used) + 1;
      place = packer.take(listed.GetPackedRegisterUsed());
    } else if (name.starts_with("gl_")) {
      place = packer.take(type.GetPackedRegisterUsed());
    } else {
      place = packer.place(type);
    }
    symbol.ilId = place.number;
    symbol.component = place.component;
  }
  return packer.end();
}

}  // namespace glsl
