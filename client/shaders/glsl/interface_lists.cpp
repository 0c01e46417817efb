// Queries of a linked program, and assignment of texture units.
#include <algorithm>
#include <cstring>

#include "client/core/gl_zox.h"
#include "client/shaders/glsl/linker.h"

namespace glsl {

namespace {

// Guards the arrays indexed by stage, because callers pass `language` as a plain int.
bool isStage(int language) { return language == SH_VERTEX || language == SH_FRAGMENT; }

// The table must stay in the order of the enumerators that start at DIMENSION_SAMPLER_1D. There is
// no range check, so pass only sampler dimensions.
std::int32_t samplerType(SymbolDimension dimension) {
  constexpr std::int32_t types[] = {GL_SAMPLER_1D,        GL_SAMPLER_2D,        GL_SAMPLER_3D,     GL_SAMPLER_CUBE,
                                    GL_SAMPLER_1D_SHADOW, GL_SAMPLER_2D_SHADOW, GL_SAMPLER_2D_RECT};
  return types[dimension - DIMENSION_SAMPLER_1D];
}

bool lexUniform(const ShUniformInfo& a, const ShUniformInfo& b) { return std::strcmp(a.name, b.name) < 0; }

// Linear search by exact name. The result points into the list and is valid only until the list
// changes.
template <class Record>
const Record* named(const std::vector<Record>& list, const char* name) {
  const auto found = std::ranges::find_if(list, [&](const Record& r) { return std::strcmp(r.name, name) == 0; });
  return found == list.end() ? nullptr : &*found;
}

// Lends the vector's storage without copying. The linker keeps ownership, and callers must not use
// the pointer after the list changes.
template <class Record>
void tell(const std::vector<Record>& records, unsigned& count, const Record** list) {
  count = static_cast<unsigned>(records.size());
  *list = records.data();
}

}  // namespace

// ---- Lists ----------------------------------------------------------------------------------------------------------

void TZOXLinker::CreateAttributeList(const SymbolMap& attributes) {
  // Adds to the list without clearing it, in the order of the map.
  for (const auto& [name, symbol] : attributes)
    attributeList.push_back({texts.keep(name), symbol.arbType, symbol.GetRegId()});
}

// Makes one set of records for both stages. If both have the uniform, the fragment symbol supplies
// type, size and members, while each stage keeps its own register, or -1 where the uniform is
// absent.
void TZOXLinker::CreateUniformList(const SymbolMap& vertex, const SymbolMap& fragment) {
  for (const std::string& name : namesOf(vertex, fragment)) {
    const Symbol *const v = findSymbol(vertex, name), *const f = findSymbol(fragment, name);
    const Symbol& s = f ? *f : *v;
    const SymbolType& type = s.GetType();
    const std::vector<std::int32_t>& used = s.GetArrayElementsUsed();
    // Arrays are cut after the highest element used: elements 0, 2 and 5 of an array of 8 give
    // min(5 + 1, 8) = 6 records. An array without recorded uses still gets one.
    const int elements = type.isArray && !used.empty() ? std::min(*std::ranges::max_element(used) + 1, type.count) : 1;
    const std::int32_t each = type.element().GetPackedRegisterUsed();
    // A copy, because the filtering and sorting below must not alter the symbol.
    std::vector<ShUniformInfo> members = s.uniformInfo;
    std::erase_if(members, [](const ShUniformInfo& member) { return !member.type; });  // a sampler
    std::ranges::sort(members, lexUniform);
    // Outside structures, a record also tells how many listed elements remain from it on: of 6,
    // the one at index 2 says 4. Only the first carries the array's bare name.
    for (int e = 0; e < elements; ++e) {
      const std::string full = type.isArray ? elementName(name, e) : name;
      // With base register 4 and 3 registers per element, element 2 starts at 4 + 2 * 3 = 10.
      const int vertexRegister = v ? v->GetRegId() + e * each : -1,
                fragmentRegister = f ? f->GetRegId() + e * each : -1;
      if (type.dimension == DIMENSION_STRUCT)
        buildStructUniforms(uniformList, full, members, vertexRegister, fragmentRegister, texts);
      else
        uniformList.push_back({texts.keep(full), s.arbType, type.isArray, elements - e, type.count,
                               type.isArray && !e ? texts.keep(name) : nullptr, vertexRegister, v ? v->GetField() : 0,
                               fragmentRegister, f ? f->GetField() : 0});
    }
  }
}

// Lists samplers of both stages, sorted by name. PatchSamplers matches its `units` to this list by
// position, so the order must not change.
void TZOXLinker::CreateSamplerList(const SymbolMap& vertex, const SymbolMap& fragment) {
  for (const std::string& name : namesOf(vertex, fragment)) {
    const Symbol *const v = findSymbol(vertex, name), *const f = findSymbol(fragment, name);
    const SymbolType& type = (f ? f : v)->GetType();
    // One record per register, so arrays are listed in full, unlike the shortened uniform arrays.
    for (int r = 0; r < type.GetRegisterUsed(); ++r)
      samplerList.push_back({texts.keep(type.isArray ? elementName(name, r) : name), samplerType(type.dimension),
                             f != nullptr, v != nullptr});
  }
}

// ---- Queries --------------------------------------------------------------------------------------------------------

const std::uint32_t* TZOXLinker::getObjectCode(int language) const {
  // A stage without code yields null, just like an invalid stage.
  if (!isStage(language) || objectCode[static_cast<unsigned>(language)].empty()) return nullptr;
  return objectCode[static_cast<unsigned>(language)].data();
}

// Counts 32-bit tokens, not bytes.
int TZOXLinker::getObjectCodeSize(int language) const {
  return isStage(language) ? static_cast<int>(objectCode[static_cast<unsigned>(language)].size()) : 0;
}

int TZOXLinker::GetUniformStoreSize(int language) const {
  return isStage(language) ? uniformStoreSize[static_cast<unsigned>(language)] : -1;
}

// -1 has several causes: an invalid stage, an unknown name, or a uniform that this stage lacks.
int TZOXLinker::GetUniformOffset(const char* name, int language) const {
  const ShUniformInfo* const uniform = isStage(language) ? named(uniformList, name) : nullptr;
  return !uniform ? -1 : language == SH_VERTEX ? uniform->vertexRegister : uniform->fragmentRegister;
}

// The stage is ignored because both stages share one record per uniform.
int TZOXLinker::GetUniformType(const char* name, int) const {
  const ShUniformInfo* const uniform = named(uniformList, name);
  return uniform ? uniform->type : -1;
}

// Only the vertex stage has attributes; any other stage gives -1.
int TZOXLinker::GetAttributeOffset(const char* name, int language) const {
  const ShAttributeInfo* const attribute = language == SH_VERTEX ? named(attributeList, name) : nullptr;
  return attribute ? attribute->ilId : -1;
}

int TZOXLinker::GetAttributeType(const char* name, int language) const {
  const ShAttributeInfo* const attribute = language == SH_VERTEX ? named(attributeList, name) : nullptr;
  return attribute ? attribute->type : -1;
}

void TZOXLinker::GetUniformList(unsigned& count, const ShUniformInfo** list) const { tell(uniformList, count, list); }
void TZOXLinker::GetAttributeList(unsigned& count, const ShAttributeInfo** list) const {
  tell(attributeList, count, list);
}
void TZOXLinker::GetVaryingList(unsigned& count, const ShVaryingInfo** list) const { tell(varyingList, count, list); }
void TZOXLinker::GetSamplerList(unsigned& count, const ShSamplerInfo** list) const { tell(samplerList, count, list); }

// ---- Texture units --------------------------------------------------------------------------------------------------

int TZOXLinker::PatchSamplers(unsigned count, const int* units) {
  constexpr int unitCount = 32;
  // Zero marks a free unit. The first loop records which dimension each unit holds; the second
  // uses the same array to track declarations still to be written.
  SymbolDimension holds[unitCount] = {};
  // Both lists are sorted by name, but samplerRecords contains only samplers of the fragment stage.
  std::vector<int> chosen;
  // All units are checked before any code is changed, so a result of -1 leaves the program as it
  // was.
  for (std::size_t i = 0; i < count; ++i) {
    if (units[i] < 0 || units[i] >= unitCount) return -1;
    if (i >= samplerList.size() || !samplerList[i].inFragment) continue;
    // The number chosen so far is the index of the next fragment record. If the list is a (vertex
    // only), b, c, then b uses record 0 and c record 1.
    const SymbolDimension dimension = samplerRecords[chosen.size()].dimension;
    SymbolDimension& held = holds[units[i]];
    // Samplers may share a unit only if their dimensions are equal.
    if (held && held != dimension) return -1;
    held = dimension;
    chosen.push_back(units[i]);
  }

  Tokens& code = objectCode[SH_FRAGMENT];
  // Records beyond the supplied units keep their current unit.
  for (std::size_t i = 0; i < chosen.size(); ++i) {
    const SamplerInfo& record = samplerRecords[i];
    const std::uint32_t unit = static_cast<std::uint32_t>(chosen[i]) << 16;
    // Each unit is declared once, even if several samplers share it.
    std::uint32_t& declaration = code[record.declarationIndex];
    // For two samplers on unit 3, the first finds the dimension still set and writes the
    // declaration, then clears it; the second therefore becomes IL_NOP.
    SymbolDimension& held = holds[chosen[i]];
    // Opcode and unit are both rewritten, so a later call can turn an IL_NOP back into a
    // declaration. Only the top byte is kept.
    declaration = (declaration & 0xFF000000) | unit | (held ? IL_DCLSAMPLER : IL_NOP);
    held = {};
    // The mask clears bits 16 to 23, which hold the previous unit, so patching can be repeated.
    // Unit 5 is inserted as 0x00050000.
    for (const std::size_t at : record.texturePositions) code[at] = (code[at] & 0xFF00FFFF) | unit;
  }
  return 0;
}

}  // namespace glsl
