// Objects behind the handles of sh_interface.h. The namespace separates them from the front end's classes of the same
// names.
#pragma once

#include <memory_resource>
#include <span>

#include "client/shaders/glsl/function.h"

class TIntermNode;

namespace glsl {

class TCompiler;
class TLinker;
class TUniformMap;

struct TInfoSink {
  std::string info;
};

class TShHandleBase {
 public:
  virtual ~TShHandleBase() = default;
  virtual TCompiler* getAsCompiler() { return nullptr; }
  virtual TLinker* getAsLinker() { return nullptr; }
  virtual TUniformMap* getAsUniformMap() { return nullptr; }

  TInfoSink& getInfoSink() { return infoSink; }

 protected:
  TInfoSink infoSink;
};

struct TCompilerOptions {
  bool generateCode = true, allowDoubleUnderscore = false, unrollLoops = false, ftransformUsesMvpMatrix = true;
};

// One shader and the result of its last compile.
class TCompiler : public TShHandleBase {
 public:
  explicit TCompiler(ShLanguage l) : language(l) {}
  TCompiler* getAsCompiler() override { return this; }
  virtual bool compile(TIntermNode* root) = 0;
  bool linkable() const { return haveValidObjectCode; }
  void setCompilerOptions(const TCompilerOptions& options) { compilerOptions = options; }
  bool unrollsLoops() const { return compilerOptions.unrollLoops; }
  // Memory for one compile and its result. Frees that of the previous compile.
  std::pmr::memory_resource* getNewCompilationAllocator() {
    pool.release();
    return &pool;
  }

  const ShLanguage language;
  std::deque<ZOXFunction> functions;
  ZOXFunction globalScope;  // code that initialises globals
  bool hasLoop = false;

 protected:
  std::pmr::monotonic_buffer_resource pool{8192};
  TCompilerOptions compilerOptions;
  bool haveValidObjectCode = false;
};

// One program of up to two stages.
class TLinker : public TShHandleBase {
 public:
  TLinker* getAsLinker() override { return this; }
  virtual bool link(std::span<TCompiler* const> compilers) = 0;

  virtual const std::uint32_t* getObjectCode(int language) const = 0;
  virtual int getObjectCodeSize(int language) const = 0;
  virtual int GetUniformOffset(const char* name, int language) const = 0;
  virtual int GetUniformType(const char* name, int language) const = 0;
  virtual int GetAttributeOffset(const char* name, int language) const = 0;
  virtual int GetAttributeType(const char* name, int language) const = 0;
  virtual int GetUniformStoreSize(int language) const = 0;
  virtual void GetUniformList(unsigned& count, const ShUniformInfo** list) const = 0;
  virtual void GetAttributeList(unsigned& count, const ShAttributeInfo** list) const = 0;
  virtual void GetVaryingList(unsigned& count, const ShVaryingInfo** list) const = 0;
  virtual void GetSamplerList(unsigned& count, const ShSamplerInfo** list) const = 0;
  virtual int PatchSamplers(unsigned count, const int* units) = 0;
  virtual int GetHasLoop() const = 0;

  // Only stored: linking does not use them.
  void setAppAttributeBindings(const void* table) { appAttributeBindings = table; }
  void setFixedAttributeBindings(const void* table) { fixedAttributeBindings = table; }
  void setExcludedAttributes(const int* attributes, int count) {
    excludedAttributes = attributes;
    excludedAttributeCount = count;
  }

 protected:
  const void *appAttributeBindings = nullptr, *fixedAttributeBindings = nullptr;
  const int* excludedAttributes = nullptr;
  int excludedAttributeCount = 0;
};

class TUniformMap : public TShHandleBase {
 public:
  TUniformMap* getAsUniformMap() override { return this; }
  virtual int getLocation(const char* name) const = 0;
};

// Always returns location 0; it exists because the interface has a constructor for it.
class TUniformLinkedMap : public TUniformMap {
 public:
  int getLocation(const char*) const override { return 0; }
};

// Null: invalid `language` or `executable`.
TCompiler* ConstructCompiler(int language, int options);
void DeleteCompiler(TCompiler* compiler);
TLinker* ConstructLinker(int executable, int options);
void DeleteLinker(TLinker* linker);
TUniformMap* ConstructUniformMap();
void DeleteUniformMap(TUniformMap* map);

}  // namespace glsl
