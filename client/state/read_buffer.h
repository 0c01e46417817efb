#pragma once

#include "client/core/forward.h"

// The record of the read buffer in the current read drawable.
ColorBufferRecord* chooseReadBuffer(ContextRecord* ctx);
