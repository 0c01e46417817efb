#pragma once

struct _XDisplay;

// Does a thread draw there or read?
bool isUsed(_XDisplay*, unsigned long drawable);

// When the display closes: releases the calling thread's context and destroys all of the display's. False when another
// thread still uses one, which then stays.
bool destroyContexts(_XDisplay*);
