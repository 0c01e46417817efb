#pragma once

#include "xf86screen.h"

// Passes the window procedures to the direct-rendering module, which installs them.
void wrapWindowProcedures(XServerScreen* running);
