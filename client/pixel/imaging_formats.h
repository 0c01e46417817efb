// The base formats of colour tables, convolution filters, histograms and minmax.
#pragma once

#include "client/context/pixel/pixel_span.h"

constexpr int UNCHANGED = -1;

// A group of elements and the colour that it stands for.
struct ImagingFormat {
  GLenum baseFormat;
  int components;
  int channel[4];  // that each element is taken from: red, green, blue, alpha
  int element[4];  // that each channel is made of, or UNCHANGED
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

// What an internal format stores; 0 when it is none for the imaging subset.
GLenum imagingBaseFormat(GLenum internalFormat);
// GL_NO_ERROR, or what is wrong with an image that a call brings or asks for.
GLenum imagingImageError(GLenum format, GLenum type);

// Applies one scale and one bias per channel to `count` groups.
void scaleAndBias(float* values, int count, GLenum baseFormat, const float (&scale)[4], const float (&bias)[4]);

// Groups in the driver's memory, without gaps.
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

enum class ImagingRange { plain, clamped };  // to 0 and 1. Pixel transfer never applies
void loadGroups(ContextRecord* ctx, const ImagingImage& image, const ImagingGroups& groups, ImagingRange range);
// From the window; the rows of the groups run upwards from x, y. Groups outside of the window keep what they have.
void copyGroups(ContextRecord* ctx, int x, int y, const ImagingGroups& groups);
void readGroups(ContextRecord* ctx, const ImagingGroups& groups, GLenum format, GLenum type, void* pixels,
                ImagingRange range = ImagingRange::plain);
