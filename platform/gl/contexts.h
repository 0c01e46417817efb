#pragma once

struct _XDisplay;

// Is the drawable current in some thread?
bool isUsed(_XDisplay*, unsigned long drawable);

// Called when the display closes. Releases the calling thread's context and destroys the display's contexts; those of
// other threads once they are released.
void destroyContexts(_XDisplay*);
