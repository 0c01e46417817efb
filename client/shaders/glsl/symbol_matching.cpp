// The linker's rules for symbols of the same name, and assignment of registers.
#include <algorithm>

#include "client/shaders/glsl/linker.h"

namespace glsl {

namespace {

constexpr const char* twoStages = " is defined with 2 different types in vertex and fragment shaders.\n";

// Gives both stages the larger declaration of an array, and all elements that either of them uses.
void mergeDeclarations(Symbol& a, Symbol& b) {
  // The whole type is copied, so afterwards both symbols also point to the same structure. On
  // equal counts b's type wins.
  if (a.GetType().count > b.GetType().count)
    b.SetType(a.GetType());
  else
    a.SetType(b.GetType());
  if (!a.GetIsArray()) return;
  // The second loop runs over b's list after it has received a's, so both end with the union: {0,
  // 2} and {1} become {0, 2, 1} and {1, 0, 2}.
  for (const std::int32_t element : a.GetArrayElementsUsed()) b.AddArrayElementUsed(element);
  for (const std::int32_t element : b.GetArrayElementsUsed()) a.AddArrayElementUsed(element);
}

// Saturates like the packer, so a long series of large varyings or attributes cannot overflow the
// counter.
int next(int first, std::int32_t registers) { return std::min(first + registers, registerLimit); }

}  // namespace

std::set<std::string> namesOf(const SymbolMap& a, const SymbolMap& b) {
  std::set<std::string> names;
  for (const SymbolMap* map : {&a, &b})
    for (const auto& [name, symbol] : *map) names.insert(name);
  return names;
}

// Merges the symbols of several shaders into one map. The first declaration is copied in and later
// ones only widen it. On failure the map keeps what was merged so far.
bool CheckTypeAddUnique(SymbolMap& map, const std::vector<Symbol*>& symbols, TInfoSink& sink) {
  for (const Symbol* symbol : symbols) {
    const auto [entry, added] = map.try_emplace(symbol->GetName(), *symbol);
    if (added) continue;
    Symbol& known = entry->second;
    if (!known.matches(*symbol)) {
      sink.info += "Symbol " + symbol->GetName() + " is defined with at least 2 different types.\n";
      return false;
    }
    // Two initialisers are accepted only if both are constants and equal. If one of them is not
    // constant, its initialValue is empty and the test fails.
    if (known.isInitialized && symbol->isInitialized &&
        (!known.initialValue || known.initialValue != symbol->initialValue)) {
      sink.info += "Symbol " + symbol->GetName() + " is initialized in 2 shaders, and not with the same constant.\n";
      return false;
    }
    if (symbol->isInitialized) {
      known.isInitialized = true;
      known.initialValue = symbol->initialValue;
    }
    // The largest declaration wins: sizes 2 and 4 give 4, whichever comes first.
    if (symbol->GetType().count > known.GetType().count) known.SetType(symbol->GetType());
    if (symbol->GetIsArray())
      for (const std::int32_t element : symbol->GetArrayElementsUsed()) known.AddArrayElementUsed(element);
  }
  return true;
}

bool TZOXLinker::CheckUniformMatch(SymbolMap& vertex, SymbolMap& fragment) {
  bool matches = true;
  for (auto& [name, v] : vertex) {
    // A uniform that only one stage declares has nothing to be compared with.
    Symbol* const f = findSymbol(fragment, name);
    if (!f) continue;
    if (v.matches(*f)) {
      mergeDeclarations(v, *f);
      continue;
    }
    infoSink.info += "Symbol " + name + twoStages;
    // The loop goes on after a mismatch, so the log names each conflicting uniform.
    matches = false;
  }
  return matches;
}

void TZOXLinker::addVarying(const std::string& name, const Symbol& symbol, int size, int ilId, int code) {
  // A name that is already listed keeps its first record. The text is stored in `texts` because
  // the record holds only a pointer.
  if (std::ranges::none_of(varyingList, [&](const ShVaryingInfo& v) { return v.name == name; }))
    varyingList.push_back({texts.keep(name), symbol.arbType, size, ilId, code});
}

// Assigns registers to the shaders' varyings, the same in both stages, and fills varyingList.
bool TZOXLinker::CheckVaryingMatch(SymbolMap& vertex, SymbolMap& fragment, const SymbolMap& vertexGlobals) {
  bool matches = true;
  // Next register for varyings declared by the shaders. Built-in ones have fixed places and do not
  // advance it.
  int free = 0;
  for (const std::string& name : namesOf(vertex, fragment)) {
    Symbol *const v = findSymbol(vertex, name), *const f = findSymbol(fragment, name);
    // The name comes from one of the two maps, so v is set whenever f is null.
    Symbol& s = f ? *f : *v;
    if (s.GetFreq() != FREQ_VARYING) {
      const int row = static_cast<int>(s.GetILID()), code = sBuiltInVaryings[row].code;
      if (!s.GetIsArray()) {
        addVarying(name, s, s.GetType().count, row, code);
        continue;
      }
      // An output's used elements are recorded in the temporary that the vertex shader writes.
      const Symbol& used = f ? s : vertexGlobals.at(name);
      // With IL id 0, element 3 of gl_TexCoord is listed as gl_TexCoord[3] with id 3 and code
      // SH_TEX_COORD + 3. If only the vertex shader has the array, its name must be in
      // vertexGlobals, or at() throws.
      for (const std::int32_t e : used.GetArrayElementsUsed())
        addVarying(elementName(name, e), s, 1, row + e, e < 8 ? code + e : code);
      continue;
    }
    if (!f) {
      infoSink.info +=
          "Warning: varying " + name + " is written to in the vertex shader but not read in the fragment shader.\n";
      // Without an id the output takes no register and is not listed. This is only a warning and
      // does not fail the link.
      v->SetILID(noILID);
      continue;
    }
    if (!v) {
      infoSink.info += "Varying " + name + " read in fragment shader, but not written to in vertex shader.\n";
      matches = false;
    } else if (v->GetType().dimension != f->GetType().dimension) {
      infoSink.info += "Symbol " + name + twoStages;
      matches = false;
    } else {
      // Must precede the register count below: with a[2] in one stage and a[4] in the other, both
      // have to reserve four vectors.
      mergeDeclarations(*v, *f);
      v->SetILID(static_cast<std::uint32_t>(free));
    }
    // Also reached after an error, so the remaining varyings are still checked; the result stays
    // false.
    f->SetILID(static_cast<std::uint32_t>(free));
    addVarying(name, s, s.GetType().count, free, 0);
    free = next(free, f->GetRegisterUsed());
  }
  return matches;
}

// gl_Vertex always has register 0.
int AssignAttributeILIds(SymbolMap& attributes) {
  // Register 0 stays reserved even if gl_Vertex is not in the map. A mat4 attribute placed at 1
  // moves the next one to 5.
  int free = 1;
  for (auto& [name, symbol] : attributes) {
    const bool isVertex = name == "gl_Vertex";
    symbol.SetILID(isVertex ? 0 : static_cast<std::uint32_t>(free));
    if (!isVertex) free = next(free, symbol.GetRegisterUsed());
  }
  return free;
}

// Gives each symbol its own unpacked registers in map order and returns the first number after
// them.
int AssignILIds(SymbolMap& map, int first) {
  for (auto& [name, symbol] : map) {
    symbol.SetILID(static_cast<std::uint32_t>(first));
    first += symbol.GetRegisterUsed();
  }
  return first;
}

int AssignUniformILIds(SymbolMap& uniforms, int first) {
  UniformPacker packer(first);
  for (auto& [name, symbol] : uniforms) {
    const SymbolType& type = symbol.GetType();
    RegisterPlace place;
    if (type.isArray) {
      // Elements after the last used one take no registers.
      const std::vector<std::int32_t>& used = symbol.GetArrayElementsUsed();
      SymbolType listed = type;
      // If elements 0 and 5 of float a[16] are used, 6 registers are taken. An array without used
      // elements still gets one element. Only the copy is shortened; the symbol keeps its declared
      // size.
      listed.count = used.empty() ? 1 : *std::ranges::max_element(used) + 1;
      place = packer.take(listed.GetPackedRegisterUsed());
    } else if (name.starts_with("gl_")) {
      // Built-in uniforms bypass place(), so no scalar of the shader is put into the free
      // component of a built-in vec3, and their own component is always 0.
      place = packer.take(type.GetPackedRegisterUsed());
    } else {
      place = packer.place(type);
    }
    symbol.SetILID(static_cast<std::uint32_t>(place.number));
    // Nonzero only for a scalar that was put into a partly filled register.
    symbol.SetField(place.component);
  }
  return packer.end();
}

}  // namespace glsl
