// GL errors.
#pragma once

#include "client/core/gl_zox.h"

// Records an error of the current context. The first one stays until glGetError reads it.
extern "C" void __glSetError(GLenum error);
