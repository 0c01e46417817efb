// The front end alone, as any program would use it. Its headers cannot stand beside the compiler's interface.
#include <glslang/Include/ResourceLimits.h>
#include <glslang/Public/ShaderLang.h>

#include <cstring>

#include "client/shaders/glsl/sh_records.h"

bool plainParse(const char* source, const ShImplementationConstants& limits) {
  static const bool initialized = glslang::InitializeProcess();
  TBuiltInResource resources = {};
  std::memcpy(&resources, &limits, sizeof limits);
  std::memset(&resources.limits, 1, sizeof resources.limits);
  glslang::TShader shader(EShLangFragment);
  shader.setStrings(&source, 1);
  return initialized && shader.parse(&resources, 110, ENoProfile, true, false, EShMsgDefault);
}
