#pragma once

#include "client/core/forward.h"

// What the read buffer stands for in the present drawable.
ColorBufferRecord* chooseReadBuffer(ContextRecord* ctx);
