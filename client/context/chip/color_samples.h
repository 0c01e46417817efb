// Access to the samples of a pixel in a multisampled colour buffer.
#pragma once

struct GLDrawable;

// Replaces the first sample by the average of all, which is the colour that the window shows.
void averageColorSamples(const GLDrawable* drawable, int x, void* pixel);
