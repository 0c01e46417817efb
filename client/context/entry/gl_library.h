// How the driver is tied to the GL library that loaded it.
#pragma once

#include "client/context/dispatch/dispatch_table.h"

// Makes `table` the calling thread's dispatch in the GL library; null is a harmless one of the library's own.
extern "C" void tnxX11UpdateDispatcher(const DispatchTable* table);
