// Parses with the front end alone. Its headers conflict with the compiler's interface, so it has its own file.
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
