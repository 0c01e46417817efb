// Overlay scaler for the video adaptor: it displays a packed YUV image where the screen has the key colour.
#pragma once

#include "display/screen/screen_record.h"
#include "xf86xv.h"

struct VideoPicture {
  std::uint32_t id;
  std::uint32_t offset;  // of the whole image, in bytes
  int pitch;             // bytes
  std::int64_t x1, y1;   // start of the visible part, in 1/65536 pixels
  XBox box;              // on the display
  int sourceWidth, sourceHeight, drawableWidth, drawableHeight;
};
void MolenDisplayVideo(XScreen* screen, const VideoPicture& picture);
void MolenResetVideo(XScreen* screen, std::uint32_t colorKey);
void stopScaler(XScreen* screen);
void setVideoKey(XScreen* screen, std::uint32_t key);
int clockDividerFor(const MolenScreenPrivate* record);  // returns a register code
void setClockDivider(XScreen* screen, int code);

struct VideoColours {
  float brightness, contrast, saturation, hue, red, green, blue;  // hue: radians
};
void MolenSetTransform(XScreen* screen, const VideoColours& colours);
