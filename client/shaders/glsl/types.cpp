// What the front end's types are to the back end.
#include <algorithm>

#include "client/core/gl_zox.h"
#include "client/shaders/glsl/generator.h"

using namespace glslang;

namespace glsl {

namespace {

SymbolDimension samplerDimension(const TSampler& sampler) {
  switch (sampler.dim) {
    case Esd1D:
      return sampler.shadow ? DIMENSION_SAMPLER_1D_SHADOW : DIMENSION_SAMPLER_1D;
    case Esd3D:
      return DIMENSION_SAMPLER_3D;
    case EsdCube:
      return DIMENSION_SAMPLER_CUBE;
    case EsdRect:
      return DIMENSION_SAMPLER_RECT;
    default:
      return sampler.shadow ? DIMENSION_SAMPLER_2D_SHADOW : DIMENSION_SAMPLER_2D;
  }
}

std::string numbered(const std::string& name, std::int32_t index) { return name + "[" + std::to_string(index) + "]"; }

}  // namespace

int GetARBTypeFromTType(const TType& type) {
  struct Row {
    int scalar, vector2, matrix2;
  };
  const Row row = type.getBasicType() == EbtFloat  ? Row{GL_FLOAT, GL_FLOAT_VEC2, GL_FLOAT_MAT2}
                  : type.getBasicType() == EbtBool ? Row{GL_BOOL, GL_BOOL_VEC2, 0}
                                                   : Row{GL_INT, GL_INT_VEC2, 0};
  if (type.isMatrix()) return row.matrix2 + type.getMatrixCols() - 2;
  return type.isVector() ? row.vector2 + type.getVectorSize() - 2 : row.scalar;
}

SymbolType CodeGenerator::GetTypeFromTType(const TType& type) {
  SymbolType result;
  if (type.isMatrix())
    result.dimension = static_cast<SymbolDimension>(DIMENSION_MAT2 + type.getMatrixCols() - 2);
  else if (type.isVector())
    result.dimension = static_cast<SymbolDimension>(type.getVectorSize() - 1);
  else if (type.getBasicType() == EbtSampler)
    result.dimension = samplerDimension(type.getSampler());
  else if (type.isStruct()) {
    // Structures of structures would be counted again and again.
    const TTypeList* const members = type.getStruct();
    const auto known = structures_.find(members);
    if (known != structures_.end()) {
      result = known->second;
    } else {
      result.dimension = DIMENSION_STRUCT;
      result.structRegisters = GetStructRegisterUsed(*members, static_cast<int>(members->size()));
      UniformPacker packer(0);
      for (const TTypeLoc& member : *members) packer.place(GetTypeFromTType(*member.type));
      result.structPackedRegisters = packer.end();
      structures_[members] = result;
    }
  }
  if (type.isArray()) {
    result.isArray = true;
    // Without a size the highest constant index decides.
    result.count = type.getOuterArraySize() ? type.getOuterArraySize() : std::max(1, type.getImplicitArraySize());
  }
  return result;
}

std::int32_t CodeGenerator::GetStructRegisterUsed(const TTypeList& members, int count) {
  std::int32_t registers = 0;
  for (int i = 0; i < count; ++i)
    registers = std::min(registers + GetTypeFromTType(*members[static_cast<std::size_t>(i)].type).GetRegisterUsed(),
                         registerLimit);
  return registers;
}

void CodeGenerator::buildUniformInfo(const TTypeList& members, Symbol& symbol) {
  UniformPacker packer(0);
  for (const TTypeLoc& m : members) {
    const std::string name = std::string(".") + m.type->getFieldName().c_str();
    const SymbolType type = GetTypeFromTType(*m.type);
    const int arbType = GetARBTypeFromTType(*m.type);
    if (type.dimension != DIMENSION_STRUCT) {
      RegisterPlace place = packer.place(type);
      if (!type.isArray) {
        symbol.members.push_back({name, "", arbType, false, 1, place});
        for (std::int32_t r = 0; r < type.GetRegisterUsed(); ++r)
          symbol.places.push_back({place.number + r, place.component});
        continue;
      }
      const std::int32_t elementRegisters = type.element().GetPackedRegisterUsed();
      for (std::int32_t e = 0; e < type.count; ++e, place.number += elementRegisters) {
        symbol.members.push_back({numbered(name, e), e ? "" : name, arbType, true, type.count - e, place});
        for (std::int32_t r = 0; r < elementRegisters; ++r) symbol.places.push_back({place.number + r, 0});
      }
      continue;
    }
    Symbol inner;
    buildUniformInfo(*m.type->getStruct(), inner);
    RegisterPlace place = packer.take(type.GetPackedRegisterUsed());
    for (std::int32_t e = 0; e < type.count; ++e, place.number += type.structPackedRegisters) {
      const std::string prefix = type.isArray ? numbered(name, e) : name;
      for (UniformMember leaf : inner.members) {
        leaf.name.insert(0, prefix);
        if (!leaf.arrayName.empty()) leaf.arrayName.insert(0, prefix);
        leaf.place.number += place.number;
        symbol.members.push_back(std::move(leaf));
      }
      for (const RegisterPlace& inside : inner.places)
        symbol.places.push_back({inside.number + place.number, inside.component});
    }
  }
}

// The components in use of every register of a value, in order.
void CodeGenerator::appendRegisters(const TType& type, std::vector<std::uint8_t>& components) {
  const SymbolType shape = GetTypeFromTType(type);
  for (std::int32_t e = 0; e < shape.count; ++e) {
    if (shape.dimension == DIMENSION_STRUCT) {
      for (const TTypeLoc& member : *type.getStruct()) appendRegisters(*member.type, components);
      continue;
    }
    const int registers = isMatrix(shape.dimension) ? componentsOf(shape.dimension) : 1;
    components.insert(components.end(), static_cast<std::size_t>(registers),
                      static_cast<std::uint8_t>(componentsOf(shape.dimension)));
  }
}

}  // namespace glsl
