// Does a window still exist? Programs destroy theirs without telling the GL library. The caller holds the process lock.
#pragma once

struct _XDisplay;

bool windowExists(_XDisplay* display, unsigned long window);
