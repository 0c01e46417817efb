#pragma once

#include "platform/gl/errors.h"

struct __GLXFBConfigRec;

// The display closes: its drawables are forgotten. The driver gives back what they had.
void forgetDrawables(_XDisplay*);

// Of those that the program has destroyed. They last while a context uses them.
void destroyUnusedPbuffers();

// Some context was bound to it before, and the server has it still.
bool isReady(_XDisplay*, unsigned long drawable);

// Asks the server whether contexts of the configuration can draw there. If not, the program gets GLX's error for that.
bool checkDrawable(_XDisplay*, unsigned long drawable, const __GLXFBConfigRec& config, GlxCommand);
