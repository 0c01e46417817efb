// The base formats of colour tables, convolution filters, histograms and minmax.
#pragma once

#include "client/context/pixel/pixel_span.h"

constexpr int UNCHANGED = -1;

// The elements of a group, and how they correspond to colour channels.
struct ImagingFormat {
  GLenum baseFormat;
  int components;
  int channel[4];  // source channel of each element: red, green, blue, alpha
  int element[4];  // element for each channel, or UNCHANGED
};

constexpr ImagingFormat imagingFormats[] = {
    {GL_ALPHA, 1, {3}, {UNCHANGED, UNCHANGED, UNCHANGED, 0}},
    {GL_RGB, 3, {0, 1, 2}, {0, 1, 2, UNCHANGED}},
    {GL_RGBA, 4, {0, 1, 2, 3}, {0, 1, 2, 3}},
    {GL_LUMINANCE, 1, {0}, {0, 0, 0, UNCHANGED}},
    {GL_LUMINANCE_ALPHA, 2, {0, 3}, {0, 0, 0, 1}},
    {GL_INTENSITY, 1, {0}, {0, 0, 0, 0}},
};

constexpr const ImagingFormat* findImagingFormat(GLenum baseFormat) {
  for (const ImagingFormat& format : imagingFormats)
    if (format.baseFormat == baseFormat) return &format;
  return nullptr;
}

// Base format of an internal format; 0: not supported by the imaging subset.
GLenum imagingBaseFormat(GLenum internalFormat);
// GL_NO_ERROR, or the error for images with this format and type.
GLenum imagingImageError(GLenum format, GLenum type);

// Applies one scale and one bias per channel to `count` groups.
void scaleAndBias(float* values, int count, GLenum baseFormat, const float (&scale)[4], const float (&bias)[4]);

// Groups in the driver's memory, without padding.
struct ImagingGroups {
  void* values;
  GLenum baseFormat, type;
  int width, height;
};
// The application's image, in the layout of glPixelStore.
struct ImagingImage {
  GLenum format, type;
  const void* pixels;
};

enum class ImagingRange { plain, clamped };  // clamped: to 0 to 1. Pixel transfer is never applied.
void loadGroups(ContextRecord* ctx, const ImagingImage& image, const ImagingGroups& groups, ImagingRange range);
// Reads from the window, upwards from (x, y). Groups outside of the window are unchanged.
void copyGroups(ContextRecord* ctx, int x, int y, const ImagingGroups& groups);
void readGroups(ContextRecord* ctx, const ImagingGroups& groups, GLenum format, GLenum type, void* pixels,
                ImagingRange range = ImagingRange::plain);
