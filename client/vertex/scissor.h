#pragma once

#include "client/core/forward.h"

extern "C" void __glim_ScissorFastPathDoom3(GLint x, GLint y, GLsizei width, GLsizei height);
