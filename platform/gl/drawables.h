#pragma once

struct _XDisplay;

// The display closes: its drawables are forgotten. The driver gives back what they had.
void forgetDrawables(_XDisplay*);
