// Tables that map a function's register numbers to those of the linked program.
#include "client/core/gl_zox.h"
#include "client/shaders/glsl/function.h"

namespace glsl {

namespace {

using Symbols = std::vector<Symbol*>;

// Appends consecutive numbers: first 5 and count 3 add 5, 6, 7. A count of 0 adds nothing.
void appendRegisters(std::vector<int>& table, std::uint32_t first, std::int32_t count) {
  for (std::int32_t r = 0; r < count; ++r) table.push_back(static_cast<int>(first) + r);
}

// A register's position in the table is its number within the function, so the order of `symbols`
// matters. `count` only reserves memory; the length follows from the symbols. Each name must exist
// in `linked`, since at() throws otherwise.
void buildIdTable(std::vector<int>& table, std::int32_t count, const Symbols& symbols, const SymbolMap& linked) {
  table.clear();
  table.reserve(static_cast<std::size_t>(count));
  for (const Symbol* symbol : symbols)
    appendRegisters(table, linked.at(symbol->GetName()).GetILID(), symbol->GetRegisterUsed());
}

// Number of registers of a structure's member: a matrix has one per column.
std::int32_t registersOf(const ShUniformInfo& member) {
  // Relies on the three matrix types having consecutive GL values: GL_FLOAT_MAT3 gives 1 + 2 = 3
  // registers.
  return member.type >= GL_FLOAT_MAT2 && member.type <= GL_FLOAT_MAT4 ? member.type - GL_FLOAT_MAT2 + 2 : 1;
}

// Fills two parallel tables: for each register of the function, the linked register and the
// component where its value starts there.
void buildUniformIdTables(std::vector<int>& ids, std::vector<int>& fields, std::int32_t count, const Symbols& symbols,
                          const SymbolMap& linked) {
  ids.clear();
  fields.clear();
  ids.reserve(static_cast<std::size_t>(count));
  fields.reserve(static_cast<std::size_t>(count));
  for (const Symbol* symbol : symbols) {
    const Symbol& program = linked.at(symbol->GetName());
    const SymbolType& type = symbol->GetType();
    if (type.dimension != DIMENSION_STRUCT) {
      appendRegisters(ids, program.GetILID(), type.GetRegisterUsed());
      // Extends `fields` to the length of `ids`, so only the entries just added receive this
      // symbol's field.
      fields.resize(ids.size(), program.GetField());
      continue;
    }
    // Members are listed element by element, one entry per member register, although several
    // members can share a packed register.
    for (std::int32_t e = 0; e < type.count; ++e)
      for (const ShUniformInfo& member : symbol->uniformInfo) {
        // With 3 packed registers per element, a member at register 1 of element 2 has offset 2 *
        // 3 + 1 = 7.
        const std::int32_t offset = e * type.structPackedRegisters + member.vertexRegister;
        appendRegisters(ids, program.GetILID() + static_cast<std::uint32_t>(offset), registersOf(member));
        fields.resize(ids.size(), member.vertexComponent);
      }
  }
}

}  // namespace

void ZOXFunction::generateTables(const SymbolMap& uniformMap, const SymbolMap& varyingMap, const SymbolMap& globalMap,
                                 const SymbolMap& attributeMap, const SymbolMap& samplerMap) {
  // Sampler state is reset along with the tables, which are rebuilt from empty on every call.
  samplerArgumentCursor = 0;
  boundSamplers.clear();
  buildUniformIdTables(uniformIds, uniformFields, uniformRegisters, uniforms, uniformMap);
  buildIdTable(globalIds, globalTempRegisters, globals, globalMap);
  buildIdTable(attributeIds, attributeRegisters, attributes, attributeMap);
  buildIdTable(samplerIds, samplerCount, samplers, samplerMap);

  varyingIds.clear();
  for (const Symbol* symbol : varyings) {
    // Other symbols in this list get no entries, so they take up no positions in the table.
    if (symbol->GetFreq() != FREQ_VARYING) continue;
    const std::uint32_t first = varyingMap.at(symbol->GetName()).GetILID();
    // A varying without a linked register still fills its positions, with -1. Otherwise the
    // entries of all later varyings would shift.
    if (first == noILID)
      varyingIds.resize(varyingIds.size() + static_cast<std::size_t>(symbol->GetRegisterUsed()), -1);
    else
      appendRegisters(varyingIds, first, symbol->GetRegisterUsed());
  }
}

}  // namespace glsl
