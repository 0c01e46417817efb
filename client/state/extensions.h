#pragma once

#include "client/core/forward.h"

// What glGetString(GL_EXTENSIONS) answers: the names that this context, device and build stand behind.
void writeExtensions(ContextRecord* ctx);
