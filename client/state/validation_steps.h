// Steps of validation that the hardware path (chip/arrays/validate_transform_path.cpp) and the software transform
// (validate.cpp) share.
#pragma once
#include "client/context/context.h"

void runGroups(ContextRecord* ctx);  // the routines of the dirty groups
void clearMasks(ContextRecord* ctx);
// Clears all dirty bits. Called before emission: what that marks, for instance a texture that another context has
// evicted, is for the next validation.
void clearChanges(ContextRecord* ctx);

// Validation for the chip does not update the software procedures. Its changes are deferred until the next full pick.
void deferChanges(ContextRecord* ctx);
void takeDeferredChanges(ContextRecord* ctx);
void applyProcsRule(ContextRecord* ctx);  // marks DIRTY_PROCS if the changes need it
void leaveColorsUnclamped(ContextRecord* ctx);

// Computes modelview * projection, for the first vertex unit and all others in use.
void multiplyModelviews(ContextRecord* ctx);

void makeTexturesResident(ContextRecord* ctx);
// Uploads new images of textures that the chip has. False: it does not have all textures in use.
bool loadTextureImages(ContextRecord* ctx);
