// For tests: a screenshot that the server has saved.
#pragma once
#include <png.h>

#include <cstdint>
#include <string>
#include <vector>

class TestPicture {
 public:
  explicit TestPicture(const std::string& file) {
    png_image header{};
    header.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_file(&header, file.c_str())) return;
    header.format = PNG_FORMAT_BGRA;
    pixels.resize(size_t{header.width} * header.height);
    if (!png_image_finish_read(&header, nullptr, pixels.data(), 0, nullptr)) return;
    width = int(header.width);
    height = int(header.height);
  }
  uint32_t pixel(int x, int y) const {
    return x < width && y < height ? pixels[size_t(y) * size_t(width) + size_t(x)] & 0xFFFFFF : ~0u;
  }

  int width = 0, height = 0;
  std::vector<uint32_t> pixels;
};
