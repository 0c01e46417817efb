#pragma once

#include "client/core/forward.h"

// Writes the string of glGetString(GL_EXTENSIONS): the extensions that this context and device support.
void writeExtensions(ContextRecord* ctx);
