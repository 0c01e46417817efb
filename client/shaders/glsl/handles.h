// The objects behind the handles of sh_interface.h.
#pragma once

#include <memory>

#include "client/shaders/glsl/function.h"
#include "client/shaders/glsl/sh_records.h"

// Apart from the front end's own classes of the same names.
namespace glsl {

class TZOXCompiler;
class TZOXLinker;

struct TInfoSink {
  std::string info, debug;
};

class TShHandleBase {
 public:
  virtual ~TShHandleBase() = default;
  virtual TZOXCompiler* getAsCompiler() { return nullptr; }
  virtual TZOXLinker* getAsLinker() { return nullptr; }

  TInfoSink infoSink;
};

// One shader, and what the last successful compile made of it.
class TZOXCompiler : public TShHandleBase {
 public:
  explicit TZOXCompiler(ShLanguage l) : language(l) {}
  TZOXCompiler* getAsCompiler() override { return this; }

  // Drops the code of an earlier compile.
  void clear() {
    functions.clear();
    globalScope = {};
    symbols.clear();
    haveValidObjectCode = hasLoop = false;
  }

  const ShLanguage language;
  bool haveValidObjectCode = false;
  bool hasLoop = false;
  std::deque<Symbol> symbols;  // of all functions
  std::deque<ZOXFunction> functions;
  ZOXFunction globalScope;  // initialisers of globals
};

// Has nothing to tell; it exists because the interface can make one.
class TUniformLinkedMap : public TShHandleBase {};

}  // namespace glsl
