#pragma once

struct _XDisplay;

// Is the drawable current in some thread?
bool isUsed(_XDisplay*, unsigned long drawable);

// Called when the display closes. Releases the calling thread's context and destroys the display's contexts. False:
// another thread still uses one, which is kept.
bool destroyContexts(_XDisplay*);
