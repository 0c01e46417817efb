// Does a window still exist? Programs destroy theirs without telling the GL library.
#pragma once

struct _XDisplay;

bool windowExists(_XDisplay* display, unsigned long window);

// Destroys a pbuffer's hidden window, once the caller has released the process lock.
void destroyHiddenWindow(_XDisplay* display, unsigned long window);

// For the hook that gets a display's errors before the program: is this one the result of a probe?
bool belongsToProbe(int request, unsigned long resource);
