// Restores hints, for glPopAttrib.
#pragma once

#include "client/context/context.h"

void takeHints(ContextRecord* ctx, const HintAttribs& hints);
