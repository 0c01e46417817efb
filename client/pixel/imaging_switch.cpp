// Is the imaging subset there at all? Otherwise pixel transfers need not look at it.
#include "client/core/context.h"
#include "client/state/device_offers.h"

extern "C" {
void __glInitZOXImagingState(ContextRecord* ctx) { ctx->pixel.imagingShaders = offersImaging(); }
void __glFreeZOXImagingState(ContextRecord* ctx) { ctx->pixel.imagingShaders = false; }
}
