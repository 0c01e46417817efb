// Converts the front end's types to those of the back end.
#include <algorithm>

#include "client/core/gl_zox.h"
#include "client/shaders/glsl/compiler.h"
#include "client/shaders/glsl/source_text.h"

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

}  // namespace

int GetARBTypeFromTType(const TType& type) {
  struct Row {
    int scalar, vector2, matrix2;
  };
  const Row row = type.getBasicType() == EbtFloat     ? Row{GL_FLOAT, GL_FLOAT_VEC2, GL_FLOAT_MAT2}
                  : type.getBasicType() == EbtSampler ? Row{}  // 0 marks a sampler
                  : type.getBasicType() == EbtBool    ? Row{GL_BOOL, GL_BOOL_VEC2, 0}
                                                      : Row{GL_INT, GL_INT_VEC2, 0};
  if (type.isMatrix()) return row.matrix2 + type.getMatrixCols() - 2;
  return type.isVector() ? row.vector2 + type.getVectorSize() - 2 : row.scalar;
}

SymbolType TZOXCompiler::GetTypeFromTType(const TType& type) {
  SymbolType result;
  if (type.isMatrix()) {
    result.dimension = static_cast<SymbolDimension>(DIMENSION_MAT2 + type.getMatrixCols() - 2);
  } else if (type.isVector()) {
    result.dimension = vectorOf(type.getVectorSize());
  } else if (type.getBasicType() == EbtSampler) {
    result.dimension = samplerDimension(type.getSampler());
  } else if (type.isStruct()) {
    // Cached, because nested structures would otherwise be converted again and again.
    const auto known = structureTypes.find(type.getStruct());
    if (known != structureTypes.end()) {
      result = known->second;
    } else {
      StructMembers members;
      for (const TTypeLoc& member : *type.getStruct())
        members.push_back({originalNames(member.type->getFieldName().c_str()), GetARBTypeFromTType(*member.type),
                           GetTypeFromTType(*member.type)});
      result.dimension = DIMENSION_STRUCT;
      result.structRegisters = GetStructRegisterUsed(members, members.size());
      result.structPackedRegisters = GetPackedStructRegisterUsed(members, members.size());
      for (const StructMember& member : members)
        result.structSamplers = std::min(result.structSamplers + member.type.samplers(), registerLimit);
      result.structure = &structures.emplace_back(std::move(members));
      structureTypes[type.getStruct()] = result;
    }
  }
  if (type.isArray()) {
    result.isArray = true;
    // An array without a declared size gets it from its highest constant index.
    result.count = type.getOuterArraySize() ? type.getOuterArraySize() : std::max(1, type.getImplicitArraySize());
  }
  return result;
}

}  // namespace glsl
