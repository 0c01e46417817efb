#include "client/shaders/glsl/compile.h"

#include "client/shaders/glsl/generator.h"

namespace glsl {

bool compileShader(TZOXCompiler& compiler, const char* const* strings, int count, const ShCompileOptions& options,
                   const ShImplementationConstants& limits) {
  const ParseRequest request = {compiler.language, strings, count, &limits, options.allowDoubleUnderscore != 0};
  return parseShader(request, compiler.infoSink.info, [&](TIntermNode* root) {
    if (!options.generateCode) {
      compiler.infoSink.info += "No errors.  No code generation or linking was requested.\n";
      return true;
    }
    compiler.clear();
    compiler.haveValidObjectCode = CodeGenerator(compiler, options).generate(root);
    return compiler.haveValidObjectCode;
  });
}

void releaseCompiler() { releaseFrontEnd(); }

}  // namespace glsl
