#include "client/on_machine/scenes/random_scene.h"

#include <cstdlib>

#include "client/on_machine/scenes/calls.h"
#include "client/on_machine/scenes/tables.h"
#include "client/on_machine/scenes/textures.h"

namespace scenes {
namespace {

const std::span<const Kind> tables[] = {vertexSteps, fragmentSteps, textureSteps, rasterSteps, programSteps,
                                        pixelSteps,  arraySteps,    imageSteps,   sampleSteps, oldCallSteps,
                                        windowSteps, unitSteps,     lastingSteps, callSteps};

}  // namespace

Step anyStep(Dice& dice) {
  const auto& table = tables[dice.below(std::size(tables) - 1)];
  return table[std::size_t(dice.below(int(table.size())))].make(dice);
}

Scene randomScene(Dice& dice) {
  std::vector<const Kind*> kinds;
  for (const auto& table : tables)
    for (const Kind& kind : table) kinds.insert(kinds.end(), std::size_t(kind.chances * dice.of({0, 0, 1, 3})), &kind);
  Scene scene;
  for (int count = dice.from(5, 40); count && !kinds.empty(); --count) {
    scene.push_back(kinds[std::size_t(dice.below(int(kinds.size())))]->make(dice));
    if (dice.oneIn(4)) scene.push_back(drawing(dice));
  }
  scene.push_back(drawing(dice));
  return scene;
}

void prepareContext() {
  forgetPrograms();
  glClearColor(0.2f, 0.1f, 0.3f, 0.5f);
  glDisable(GL_DITHER);
  glDepthFunc(GL_LEQUAL);
  GLubyte texels[8][8][4];
  for (int texel = 0; texel < 64; ++texel) {
    const int x = texel % 8, y = texel / 8;
    std::ranges::copy(std::array{GLubyte(30 * x), GLubyte(30 * y), GLubyte(90), GLubyte(255 - 10 * x)}, texels[y][x]);
  }
  for (const GLenum target : {GL_VERTEX_PROGRAM_ARB, GL_FRAGMENT_PROGRAM_ARB})
    glBindProgramARB(target, 1 + (target == GL_FRAGMENT_PROGRAM_ARB));
  for (const GLenum target : {GL_TEXTURE_2D, GL_TEXTURE_RECTANGLE_ARB}) {  // the same on every unit
    glTexImage2D(target, 0, GL_RGBA, 8, 8, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  }
  std::vector<GLbyte> offsets;
  for (int texel = 0; texel < 64; ++texel)
    offsets.insert(offsets.end(), {static_cast<GLbyte>(texel % 8 * 8), static_cast<GLbyte>(-texel)});
  glBindTexture(GL_TEXTURE_2D, bumps);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_DUDV_ZOX, 8, 8, 0, GL_DUDV_ZOX, GL_BYTE, offsets.data());
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  glBindTexture(GL_TEXTURE_2D, 0);
}

Picture drawScene(const Scene& scene) {
  glPushAttrib(GL_ALL_ATTRIB_BITS);
  glPushClientAttrib(GL_CLIENT_ALL_ATTRIB_BITS);
  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
  glPushAttrib(GL_PIXEL_MODE_BIT);
  loadSceneOffset();
  deleteLastingObjects();
  for (const Step& step : scene) step.take();
  glPopAttrib();  // reads the window without pixel transfer
  Picture picture = readPicture();
  picture.answers = std::exchange(answers, {});
  if (std::exchange(resized, false)) resizeWindow(size, size);
  for (const GLenum matrix :
       {GL_PROJECTION, GL_TEXTURE, GL_COLOR, GL_MODELVIEW1_ARB, GL_MODELVIEW2_ARB, GL_MODELVIEW3_ARB, GL_MODELVIEW}) {
    glMatrixMode(matrix);
    glLoadIdentity();
  }
  glVertexBlendARB(1);
  const GLfloat none = 0;
  for (GLenum map = GL_PIXEL_MAP_I_TO_I; map <= GL_PIXEL_MAP_A_TO_A; ++map) glPixelMapfv(map, 1, &none);
  glUseProgramObjectARB(0);
  glPopClientAttrib();
  glPopAttrib();
  return picture;
}

unsigned environmentNumber(const char* name, unsigned usual) {
  const char* value = std::getenv(name);
  return value ? static_cast<unsigned>(std::strtoul(value, nullptr, 10)) : usual;
}

}  // namespace scenes
