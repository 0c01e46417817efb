/*
 * Creates and destroys the objects behind the handles, so that callers need only the abstract base
 * classes.
 */
#include "client/shaders/glsl/handles.h"

#include "client/shaders/glsl/compiler.h"
#include "client/shaders/glsl/linker.h"

namespace glsl {

// The stage picks the concrete class; the second parameter is ignored.
TCompiler* ConstructCompiler(int language, int) {
  switch (language) {
    case SH_VERTEX:
      return new TZOXVertexCompiler;
    case SH_FRAGMENT:
      return new TZOXFragmentCompiler;
    default:
      return nullptr;
  }
}

// `executable` is only checked: the attached shaders determine the program's stages.
TLinker* ConstructLinker(int executable, int) {
  const bool known = executable == SH_BOTH_STAGES || executable == SH_FRAGMENT_ONLY || executable == SH_VERTEX_ONLY;
  return known ? new TZOXLinker : nullptr;
}

TUniformMap* ConstructUniformMap() { return new TUniformLinkedMap; }

// Deleting through the base pointer destroys the derived object because TShHandleBase has a
// virtual destructor. Null is allowed.
void DeleteCompiler(TCompiler* compiler) { delete compiler; }
void DeleteLinker(TLinker* linker) { delete linker; }
void DeleteUniformMap(TUniformMap* map) { delete map; }

}  // namespace glsl
