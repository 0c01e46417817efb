// Transfers of pixels between a program and the card, compared with a copy in memory.
#include <benchmark/benchmark.h>
// X's macros break the benchmark library's header when they come first.
#include <GL/glx.h>

#include <cstdint>
#include <cstring>
#include <vector>

#include "client/on_machine/bench_window.h"

namespace {

constexpr int size = 512;

struct Window512 {
  Window512() {
    display = openBenchWindow(size, {GLX_ACCUM_RED_SIZE, 8});
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, size, size, 0, GL_BGRA, GL_UNSIGNED_BYTE, image.data());
    glEnable(GL_TEXTURE_2D);
  }
  Display* display;
  std::vector<std::uint32_t> image = std::vector<std::uint32_t>(size * size, 0x12345678);
  std::vector<std::uint32_t> other = std::vector<std::uint32_t>(size * size);
};

Window512& window() {
  static Window512 only;
  return only;
}

void drawPoint() {
  glBegin(GL_POINTS);
  glVertex2f(0, 0);
  glEnd();
}

void plainCopy(benchmark::State& state) {
  Window512& w = window();
  for (auto _ : state) {
    std::memcpy(w.other.data(), w.image.data(), w.image.size() * 4);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(plainCopy)->Name("pixels, 512 by 512/a copy in memory");

void replaceTexture(benchmark::State& state, GLenum format) {
  Window512& w = window();
  for (auto _ : state) {
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, size, size, format, GL_UNSIGNED_BYTE, w.image.data());
    drawPoint();  // uploads the texture
  }
  glFinish();
}
BENCHMARK_CAPTURE(replaceTexture, bgra, GL_BGRA)->Name("pixels, 512 by 512/glTexSubImage2D, as it is stored");
BENCHMARK_CAPTURE(replaceTexture, rgba, GL_RGBA)->Name("pixels, 512 by 512/glTexSubImage2D, red and blue exchanged");

void readPixels(benchmark::State& state) {
  Window512& w = window();
  for (auto _ : state) glReadPixels(0, 0, size, size, GL_BGRA, GL_UNSIGNED_BYTE, w.other.data());
}
BENCHMARK(readPixels)->Name("pixels, 512 by 512/glReadPixels");

void drawPixels(benchmark::State& state, bool textured) {
  Window512& w = window();
  textured ? glEnable(GL_TEXTURE_2D) : glDisable(GL_TEXTURE_2D);
  for (auto _ : state) glDrawPixels(size, size, GL_BGRA, GL_UNSIGNED_BYTE, w.image.data());
  glFinish();
}
BENCHMARK_CAPTURE(drawPixels, plain, false)->Name("pixels, 512 by 512/glDrawPixels");
BENCHMARK_CAPTURE(drawPixels, textured, true)->Name("pixels, 512 by 512/glDrawPixels with a texture on");

void copyPixels(benchmark::State& state) {
  window();
  for (auto _ : state) glCopyPixels(0, 0, size - 1, size, GL_COLOR);
  glFinish();
}
BENCHMARK(copyPixels)->Name("pixels, 512 by 512/glCopyPixels");

void accumulate(benchmark::State& state) {
  window();
  for (auto _ : state) {
    glAccum(GL_LOAD, 0.5f);
    glAccum(GL_ACCUM, 0.5f);
    glAccum(GL_RETURN, 1);
  }
  glFinish();
}
BENCHMARK(accumulate)->Name("pixels, 512 by 512/glAccum: load, add another picture, return");

void drawBitmaps(benchmark::State& state) {
  Window512& w = window();
  glDisable(GL_TEXTURE_2D);
  glRasterPos2f(-1, 0);
  for (auto _ : state)
    for (int i = 0; i < 80; ++i)
      glBitmap(8, 13, 0, 0, i < 79 ? 6.0f : -6.0f * 79, 0, reinterpret_cast<const GLubyte*>(w.image.data()));
  glFinish();
}
BENCHMARK(drawBitmaps)->Name("pixels/glBitmap, a line of 80 letters");

void copyTexture(benchmark::State& state) {
  window();
  glEnable(GL_TEXTURE_2D);
  for (auto _ : state) {
    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, size, size);
    drawPoint();
  }
  glFinish();
}
BENCHMARK(copyTexture)->Name("pixels, 512 by 512/glCopyTexSubImage2D");

void changeTextures(benchmark::State& state, std::size_t count) {
  constexpr int small = 16;
  Window512& w = window();
  glEnable(GL_TEXTURE_2D);
  std::vector<GLuint> names(count);
  glGenTextures(GLsizei(names.size()), names.data());
  const auto load = [&](GLuint name) {
    glBindTexture(GL_TEXTURE_2D, name);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, small, small, 0, GL_BGRA, GL_UNSIGNED_BYTE, w.image.data());
    drawPoint();
  };
  for (const GLuint name : names) load(name);
  std::size_t next = 0;
  for (auto _ : state) {
    GLuint& name = names[next++ % names.size()];
    glDeleteTextures(1, &name);
    glGenTextures(1, &name);
    load(name);
  }
  glFinish();
  glDeleteTextures(GLsizei(names.size()), names.data());
}
BENCHMARK_CAPTURE(changeTextures, few, 10)->Name("textures, 16 by 16/one of 10 goes, another comes");
BENCHMARK_CAPTURE(changeTextures, many, 4000)->Name("textures, 16 by 16/one of 4000 goes, another comes");

void makeMipmaps(benchmark::State& state) {
  Window512& w = window();
  GLuint texture;
  glGenTextures(1, &texture);
  glBindTexture(GL_TEXTURE_2D, texture);
  glTexParameteri(GL_TEXTURE_2D, GL_GENERATE_MIPMAP, GL_TRUE);
  glEnable(GL_TEXTURE_2D);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, size, size, 0, GL_BGRA, GL_UNSIGNED_BYTE, w.image.data());
  for (auto _ : state) {
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, size, size, GL_BGRA, GL_UNSIGNED_BYTE, w.image.data());
    drawPoint();
  }
  glFinish();
  glDeleteTextures(1, &texture);
}
BENCHMARK(makeMipmaps)->Name("pixels, 512 by 512/glTexSubImage2D with mipmaps");

void swapBuffers(benchmark::State& state) {
  Window512& w = window();
  for (auto _ : state) glXSwapBuffers(w.display, glXGetCurrentDrawable());
  glFinish();
}
BENCHMARK(swapBuffers)->Name("pixels, 512 by 512/glXSwapBuffers");

}  // namespace
