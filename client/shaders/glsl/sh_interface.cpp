#include "client/shaders/glsl/sh_interface.h"

#include <algorithm>
#include <exception>
#include <iterator>
#include <new>

#include "client/core/fork_safe_mutex.h"
#include "client/shaders/glsl/compile.h"

using namespace glsl;

namespace {

constexpr ShImplementationConstants minimums = {8, 6, 2, 2, 16, 512, 32, 0, 2, 2, 64, 1};

// Serialises compiles, links and changes of the limits: contexts share the front end, the limits and shaders.
ForkSafeMutex gate;
ShImplementationConstants limits = minimums;

TShHandleBase* base(ShHandle handle) { return static_cast<TShHandleBase*>(handle); }
TCompiler* compilerOf(ShHandle handle) { return handle ? base(handle)->getAsCompiler() : nullptr; }
TLinker* linkerOf(ShHandle handle) { return handle ? base(handle)->getAsLinker() : nullptr; }

// Reports exceptions in the info log: none may reach the application.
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

template <class Construct, class... Arguments>
ShHandle construct(Construct make, Arguments... arguments) {
  try {
    return static_cast<TShHandleBase*>(make(arguments...));
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

}  // namespace

extern "C" {

int ShInitialize() { return 1; }

int ShSetResourceLimits(const ShImplementationConstants* constants) {
  const std::lock_guard lock(gate);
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
  const std::lock_guard lock(gate);
  releaseCompiler();
  return 1;
}

ShHandle ShConstructCompiler(int language, int options) { return construct(ConstructCompiler, language, options); }
ShHandle ShConstructLinker(int executable, int options) { return construct(ConstructLinker, executable, options); }
ShHandle ShConstructUniformMap() { return construct(ConstructUniformMap); }

void ShDestruct(ShHandle handle) {
  if (!handle) return;
  if (TCompiler* compiler = compilerOf(handle)) return DeleteCompiler(compiler);
  if (TLinker* linker = linkerOf(handle)) return DeleteLinker(linker);
  DeleteUniformMap(base(handle)->getAsUniformMap());
}

int ShCompile(ShHandle handle, const char* const* strings, int count, const ShCompileOptions* options) {
  TCompiler* const compiler = compilerOf(handle);
  if (!compiler) return 0;
  compiler->getInfoSink() = {};
  if (count <= 0) return 1;
  TCompilerOptions chosen;
  if (options)
    chosen = {options->generateCode != 0, options->allowDoubleUnderscore != 0, options->unrollLoops != 0,
              options->ftransformUsesMvpMatrix != 0};
  const std::lock_guard lock(gate);
  return guarded(compiler->getInfoSink(), [&] { return compileShader(*compiler, strings, count, chosen, limits); });
}

int ShLink(ShHandle handle, const ShHandle* handles, int count) {
  TLinker* const linker = linkerOf(handle);
  if (!linker || count <= 0) return 0;
  const std::span<const ShHandle> shaders(handles, static_cast<std::size_t>(count));
  if (!std::ranges::all_of(shaders, compilerOf)) return 0;
  TInfoSink& sink = linker->getInfoSink();
  sink.info.clear();
  const std::lock_guard lock(gate);
  return guarded(sink, [&] {
    std::vector<TCompiler*> compilers;
    std::ranges::transform(shaders, std::back_inserter(compilers), compilerOf);
    if (std::ranges::all_of(compilers, &TCompiler::linkable)) return linker->link(compilers);
    sink.info = "ERROR: Not all shaders have valid object code.\n";
    return false;
  });
}

const char* ShGetInfoLog(ShHandle handle) { return handle ? base(handle)->getInfoSink().info.c_str() : nullptr; }

const std::uint32_t* ShGetExecutable(ShHandle handle, int language) {
  const TLinker* const linker = linkerOf(handle);
  return linker ? linker->getObjectCode(language) : nullptr;
}
int ShGetExecutableSize(ShHandle handle, int language) {
  const TLinker* const linker = linkerOf(handle);
  return linker ? linker->getObjectCodeSize(language) : 0;
}
int ShGetUniformStoreSize(ShHandle handle, int language) {
  const TLinker* const linker = linkerOf(handle);
  return linker ? linker->GetUniformStoreSize(language) : -1;
}
int ShQueryHasLoop(ShHandle handle) {
  const TLinker* const linker = linkerOf(handle);
  return linker ? linker->GetHasLoop() : 0;
}

int ShGetSamplers(ShHandle handle, unsigned* count, const ShSamplerInfo** list) {
  const TLinker* const linker = linkerOf(handle);
  if (linker) linker->GetSamplerList(*count, list);
  return linker ? 0 : -1;
}
int ShGetUniforms(ShHandle handle, unsigned* count, const ShUniformInfo** list) {
  const TLinker* const linker = linkerOf(handle);
  if (linker) linker->GetUniformList(*count, list);
  return !linker;
}
int ShGetVarying(ShHandle handle, unsigned* count, const ShVaryingInfo** list) {
  const TLinker* const linker = linkerOf(handle);
  if (linker) linker->GetVaryingList(*count, list);
  return !linker;
}
int ShGetAttributes(ShHandle handle, unsigned* count, const ShAttributeInfo** list) {
  const TLinker* const linker = linkerOf(handle);
  if (linker) linker->GetAttributeList(*count, list);
  return !linker;
}

int ShGetUniformLocation(ShHandle handle, int language, const char* name) {
  const TLinker* const linker = linkerOf(handle);
  return linker ? linker->GetUniformOffset(name, language) : -1;
}
int ShGetUniformType(ShHandle handle, int language, const char* name) {
  const TLinker* const linker = linkerOf(handle);
  return linker ? linker->GetUniformType(name, language) : -1;
}
int ShGetAttributeLocation(ShHandle handle, int language, const char* name) {
  const TLinker* const linker = linkerOf(handle);
  return linker ? linker->GetAttributeOffset(name, language) : -1;
}
int ShGetAttributeType(ShHandle handle, int language, const char* name) {
  const TLinker* const linker = linkerOf(handle);
  return linker ? linker->GetAttributeType(name, language) : -1;
}

int ShConfigureSamplers(ShHandle handle, unsigned count, const int* units) {
  TLinker* const linker = linkerOf(handle);
  return linker ? linker->PatchSamplers(count, units) : -1;
}

int ShSetVirtualAttributeBindings(ShHandle handle, const ShBindingTable* bindings) {
  TLinker* const linker = linkerOf(handle);
  if (linker) linker->setAppAttributeBindings(bindings);
  return linker != nullptr;
}
int ShSetFixedAttributeBindings(ShHandle handle, const ShBindingTable* bindings) {
  TLinker* const linker = linkerOf(handle);
  if (linker) linker->setFixedAttributeBindings(bindings);
  return linker != nullptr;
}
int ShExcludeAttributes(ShHandle handle, const int* attributes, int count) {
  TLinker* const linker = linkerOf(handle);
  if (linker) linker->setExcludedAttributes(attributes, count);
  return linker != nullptr;
}

void ShEnableDumping() {}
void ShSetEncryptionMethod() {}
}
