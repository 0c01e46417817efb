// GLX pixmaps: X pixmaps that OpenGL draws into.
#pragma once

struct _XDisplay;

bool isGlxPixmap(_XDisplay*, unsigned long drawable);

// Exchanges what GL and X have drawn since the last time, if the thread's context draws to a pixmap.
void updateCurrentPixmap();

// The same when the thread has another drawable than before, for the old one and the new one.
void followCurrentPixmap();

void forgetPixmaps(_XDisplay*);  // the display closes
