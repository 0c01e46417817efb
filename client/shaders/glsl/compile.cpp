/*
 * Joins the front end to the code generator: the options are set before parsing, because the
 * callback that receives the syntax tree compiles it with them, and the messages of both steps go
 * to one log.
 */
#include "client/shaders/glsl/compile.h"

#include "client/shaders/glsl/front_end.h"

namespace glsl {

bool compileShader(TCompiler& compiler, const char* const* strings, int count, const TCompilerOptions& options,
                   const ShImplementationConstants& limits) {
  compiler.setCompilerOptions(options);
  const ParseRequest request = {compiler.language, strings, count, &limits, options.allowDoubleUnderscore};
  std::string& log = compiler.getInfoSink().info;
  return parseShader(request, log, [&](TIntermNode* root) {
    if (options.generateCode) return compiler.compile(root);
    log += "No errors.  No code generation or linking was requested.\n";
    return true;
  });
}

void releaseCompiler() { releaseFrontEnd(); }

}  // namespace glsl
