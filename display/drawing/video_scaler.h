// The overlay scaler as the video adaptor uses it: it shows a packed YUV picture where the screen has the key colour.
#pragma once

#include "display/screen/screen_record.h"
#include "xf86xv.h"

struct VideoPicture {
  std::uint32_t id;
  std::uint32_t offset;  // bytes, of its first visible line
  int pitch;             // bytes
  std::int64_t x1, y1;   // of its visible part, in 65536ths of a pixel
  XBox box;              // on the display
  int sourceWidth, sourceHeight, drawableWidth, drawableHeight;
};
void MolenDisplayVideo(XScreen* screen, const VideoPicture& picture);
void MolenResetVideo(XScreen* screen, std::uint32_t colorKey);
void stopScaler(XScreen* screen);
void setVideoKey(XScreen* screen, std::uint32_t key);
int clockDividerFor(const MolenScreenPrivate* record);  // its code
void setClockDivider(XScreen* screen, int code);

struct VideoColours {
  float brightness, contrast, saturation, hue, red, green, blue;  // hue: radians
};
void MolenSetTransform(XScreen* screen, const VideoColours& colours);
