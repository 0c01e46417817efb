#include "client/shaders/glsl/sh_interface.h"

#include <algorithm>
#include <exception>
#include <iterator>
#include <mutex>
#include <new>

#include "client/shaders/glsl/compile.h"
#include "client/shaders/glsl/linker.h"

using namespace glsl;

namespace {

constexpr ShImplementationConstants minimums = {8, 6, 2, 2, 16, 512, 32, 0, 2, 2, 64, 1};

// One compile, link or change of the limits at a time, whichever contexts they come from.
std::mutex& gate() {
  static std::mutex* const mutex = new std::mutex;  // outlives every thread
  return *mutex;
}
ShImplementationConstants limits = minimums;

TShHandleBase* base(ShHandle handle) { return static_cast<TShHandleBase*>(handle); }
TZOXLinker* linkerOf(ShHandle handle) { return handle ? base(handle)->getAsLinker() : nullptr; }
bool isStage(int language) { return language == SH_VERTEX || language == SH_FRAGMENT; }

// Nothing that goes wrong inside may reach the application.
template <class Work>
int guarded(TInfoSink& sink, Work work) {
  try {
    return work() ? 1 : 0;
  } catch (const std::exception& error) {
    try {
      sink.info.append("Internal compiler error:").append(error.what()).append("\n");
    } catch (...) {
    }
    return 0;
  }
}

template <class Handle, class... Arguments>
ShHandle construct(Arguments... arguments) {
  try {
    return static_cast<TShHandleBase*>(new Handle(arguments...));
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

template <class Record>
int list(const std::vector<Record>& records, unsigned* count, const Record** first) {
  *count = static_cast<unsigned>(records.size());
  *first = records.data();
  return 0;
}

}  // namespace

extern "C" {

int ShInitialize() { return 1; }

int ShSetResourceLimits(const ShImplementationConstants* constants) {
  const std::lock_guard lock(gate());
  limits = constants ? *constants : minimums;
  for (const auto field :
       {&ShImplementationConstants::maxLights, &ShImplementationConstants::maxClipPlanes,
        &ShImplementationConstants::maxTextureUnits, &ShImplementationConstants::maxTextureCoords,
        &ShImplementationConstants::maxVertexAttribs, &ShImplementationConstants::maxVertexUniformComponents,
        &ShImplementationConstants::maxVaryingFloats, &ShImplementationConstants::maxVertexTextureImageUnits,
        &ShImplementationConstants::maxCombinedTextureImageUnits, &ShImplementationConstants::maxTextureImageUnits,
        &ShImplementationConstants::maxFragmentUniformComponents, &ShImplementationConstants::maxDrawBuffers})
    limits.*field = std::max(limits.*field, minimums.*field);
  return 1;
}

int ShFinalize() {
  const std::lock_guard lock(gate());
  releaseCompiler();
  return 1;
}

ShHandle ShConstructCompiler(int language, int) {
  return isStage(language) ? construct<TZOXCompiler>(static_cast<ShLanguage>(language)) : nullptr;
}

ShHandle ShConstructLinker(int executable, int) {
  const bool known = executable == SH_BOTH_STAGES || executable == SH_FRAGMENT_ONLY || executable == SH_VERTEX_ONLY;
  return known ? construct<TZOXLinker>() : nullptr;
}

ShHandle ShConstructUniformMap() { return construct<TUniformLinkedMap>(); }

void ShDestruct(ShHandle handle) { delete base(handle); }

int ShCompile(ShHandle handle, const char* const* strings, int count, const ShCompileOptions* options) {
  TZOXCompiler* const compiler = handle ? base(handle)->getAsCompiler() : nullptr;
  if (!compiler) return 0;
  compiler->infoSink = {};
  if (count <= 0) return 1;
  const std::lock_guard lock(gate());
  return guarded(compiler->infoSink, [&] {
    return compileShader(*compiler, strings, count, options ? *options : ShCompileOptions{1, 0, 0, 1}, limits);
  });
}

int ShLink(ShHandle handle, const ShHandle* handles, int count) {
  TZOXLinker* const linker = linkerOf(handle);
  if (!linker || count <= 0) return 0;
  const std::span<const ShHandle> shaders(handles, static_cast<std::size_t>(count));
  const auto compilerOf = [](ShHandle shader) { return shader ? base(shader)->getAsCompiler() : nullptr; };
  if (!std::ranges::all_of(shaders, compilerOf)) return 0;
  linker->infoSink.info.clear();
  const std::lock_guard lock(gate());
  return guarded(linker->infoSink, [&] {
    std::vector<TZOXCompiler*> compilers;
    std::ranges::transform(shaders, std::back_inserter(compilers), compilerOf);
    if (std::ranges::all_of(compilers, &TZOXCompiler::haveValidObjectCode)) return linker->link(compilers);
    linker->infoSink.info = "ERROR: Not all shaders have valid object code.\n";
    return false;
  });
}

const char* ShGetInfoLog(ShHandle handle) {
  if (!handle) return nullptr;
  TInfoSink& sink = base(handle)->infoSink;
  sink.info += sink.debug;
  return sink.info.c_str();
}

const std::uint32_t* ShGetExecutable(ShHandle handle, int language) {
  const TZOXLinker* const linker = linkerOf(handle);
  if (!linker || !isStage(language) || linker->objectCode[static_cast<unsigned>(language)].empty()) return nullptr;
  return linker->objectCode[static_cast<unsigned>(language)].data();
}

int ShGetExecutableSize(ShHandle handle, int language) {
  const TZOXLinker* const linker = linkerOf(handle);
  return linker && isStage(language) ? static_cast<int>(linker->objectCode[static_cast<unsigned>(language)].size()) : 0;
}

int ShGetUniformStoreSize(ShHandle handle, int language) {
  const TZOXLinker* const linker = linkerOf(handle);
  return linker && isStage(language) ? linker->uniformStoreSize[static_cast<unsigned>(language)] : -1;
}

int ShQueryHasLoop(ShHandle handle) {
  const TZOXLinker* const linker = linkerOf(handle);
  return linker ? linker->loopBits : 0;
}

int ShGetSamplers(ShHandle handle, unsigned* count, const ShSamplerInfo** first) {
  const TZOXLinker* const linker = linkerOf(handle);
  return linker ? list(linker->samplerList, count, first) : -1;
}
int ShGetUniforms(ShHandle handle, unsigned* count, const ShUniformInfo** first) {
  const TZOXLinker* const linker = linkerOf(handle);
  return linker ? list(linker->uniformList, count, first) : 1;
}
int ShGetVarying(ShHandle handle, unsigned* count, const ShVaryingInfo** first) {
  const TZOXLinker* const linker = linkerOf(handle);
  return linker ? list(linker->varyingList, count, first) : 1;
}
int ShGetAttributes(ShHandle handle, unsigned* count, const ShAttributeInfo** first) {
  const TZOXLinker* const linker = linkerOf(handle);
  return linker ? list(linker->attributeList, count, first) : 1;
}

int ShGetUniformLocation(ShHandle handle, int language, const char* name) {
  const TZOXLinker* const linker = linkerOf(handle);
  const ShUniformInfo* const uniform = linker && isStage(language) ? linker->findUniform(name) : nullptr;
  return !uniform ? -1 : language == SH_VERTEX ? uniform->vertexRegister : uniform->fragmentRegister;
}
int ShGetUniformType(ShHandle handle, int, const char* name) {
  const TZOXLinker* const linker = linkerOf(handle);
  const ShUniformInfo* const uniform = linker ? linker->findUniform(name) : nullptr;
  return uniform ? uniform->type : -1;
}
int ShGetAttributeLocation(ShHandle handle, int language, const char* name) {
  const TZOXLinker* const linker = linkerOf(handle);
  const ShAttributeInfo* const attribute = linker && language == SH_VERTEX ? linker->findAttribute(name) : nullptr;
  return attribute ? attribute->ilId : -1;
}
int ShGetAttributeType(ShHandle handle, int language, const char* name) {
  const TZOXLinker* const linker = linkerOf(handle);
  const ShAttributeInfo* const attribute = linker && language == SH_VERTEX ? linker->findAttribute(name) : nullptr;
  return attribute ? attribute->type : -1;
}

int ShConfigureSamplers(ShHandle handle, unsigned count, const int* units) {
  TZOXLinker* const linker = linkerOf(handle);
  return linker ? linker->PatchSamplers({units, count}) : -1;
}

int ShSetVirtualAttributeBindings(ShHandle handle, const ShBindingTable* bindings) {
  TZOXLinker* const linker = linkerOf(handle);
  if (linker) linker->appAttributeBindings = bindings;
  return linker != nullptr;
}
int ShSetFixedAttributeBindings(ShHandle handle, const ShBindingTable* bindings) {
  TZOXLinker* const linker = linkerOf(handle);
  if (linker) linker->fixedAttributeBindings = bindings;
  return linker != nullptr;
}
int ShExcludeAttributes(ShHandle handle, const int* attributes, int count) {
  TZOXLinker* const linker = linkerOf(handle);
  if (linker) linker->excludedAttributes = {attributes, static_cast<std::size_t>(std::max(count, 0))};
  return linker != nullptr;
}

void ShEnableDumping() {}
void ShSetEncryptionMethod() {}
}
