// Speed of texture image conversion, compared with a plain copy of the same size.
#include <benchmark/benchmark.h>

#include <cstring>

#include "client/dispatch/gl_routines.h"
#include "client/testing/test_context.h"

namespace {

constexpr int size = 512;

struct Program : WholeContext {
  Program() {
    get()->options.textureOptimisation = get()->options.textureCompression = get()->texture.wideFormats = true;
    get()->procs.copyMemory = std::memcpy;
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    for (std::size_t i = 0; i < pixels.size(); i++) pixels[i] = static_cast<GLubyte>((i * i / 4096) ^ (i * 5));
  }
  std::vector<GLubyte> pixels = std::vector<GLubyte>(size * size * 4);
};

void count(benchmark::State& state) { state.SetItemsProcessed(state.iterations() * size * size); }

void copy(benchmark::State& state) {
  const Program program;
  std::vector<GLubyte> to(program.pixels.size());
  for (auto _ : state) {
    std::memcpy(to.data(), program.pixels.data(), to.size());
    benchmark::ClobberMemory();
  }
  count(state);
}

template <GLint internalFormat, GLenum format>
void specify(benchmark::State& state) {
  const Program program;
  for (auto _ : state)
    glTexImage2D(GL_TEXTURE_2D, 0, internalFormat, size, size, 0, format, GL_UNSIGNED_BYTE, program.pixels.data());
  count(state);
}

void generateMipmaps(benchmark::State& state) {
  const Program program;
  glTexParameteri(GL_TEXTURE_2D, GL_GENERATE_MIPMAP, 1);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE, program.pixels.data());
  for (auto _ : state) __glGenerateMipMaps(program.get(), __glLookUpTexture(program.get(), GL_TEXTURE_2D), 0);
  count(state);
}

void bind(benchmark::State& state) {
  const Program program;
  glEnable(GL_TEXTURE_2D);
  GLuint name = 0;
  for (auto _ : state) glBindTexture(GL_TEXTURE_2D, 1 + (name++ & 1));
}

}  // namespace

BENCHMARK(copy)->Name("textures/a plain copy");
BENCHMARK(specify<GL_RGBA, GL_RGBA>)->Name("textures/RGBA as it is");
BENCHMARK(specify<GL_RGBA, GL_RGB>)->Name("textures/RGB in four channels");
BENCHMARK(specify<GL_RGBA4, GL_RGBA>)->Name("textures/RGBA in 16 bits");
BENCHMARK(specify<GL_RGBA16, GL_RGBA>)->Name("textures/RGBA through floats");
BENCHMARK(specify<GL_COMPRESSED_RGB_S3TC_DXT1_EXT, GL_RGB>)->Name("textures/DXT1");
BENCHMARK(specify<GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, GL_RGBA>)->Name("textures/DXT5");
BENCHMARK(generateMipmaps)->Name("textures/all smaller levels");
BENCHMARK(bind)->Name("textures/another texture on a unit");
