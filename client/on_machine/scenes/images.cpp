// Steps that sample other kinds of textures (1D, 3D, cube maps, compressed ones, shadow maps) with projective
// coordinates, and combiners that read the textures of other units.
#include "client/on_machine/scenes/images.h"

#include "client/on_machine/scenes/tables.h"
#include "client/on_machine/scenes/textures.h"
#include "client/on_machine/scenes/vertices.h"

namespace scenes {
namespace {

Step otherTexture(Dice& dice) {
  const GLenum target =
      dice.of<GLenum>({GL_TEXTURE_1D, GL_TEXTURE_2D, GL_TEXTURE_3D, GL_TEXTURE_CUBE_MAP, GL_TEXTURE_2D});
  const OtherImage image{
      target,
      dice.of<GLenum>({GL_RGBA, GL_RGB, GL_LUMINANCE_ALPHA, GL_RGB5_A1, GL_ALPHA, GL_INTENSITY,
                       target == GL_TEXTURE_2D ? GLenum{GL_COMPRESSED_RGBA_S3TC_DXT5_EXT} : GLenum{GL_RGBA4}}),
      dice.of({4, 8, 16}), dice.below(3)};
  const GLuint name = others + target % 16;
  Step step = GL_STEP(glPushAttrib, GLbitfield{GL_TEXTURE_BIT | GL_ENABLE_BIT}) +
              GL_STEP(glActiveTexture, GL_TEXTURE0 + GLenum(dice.below(2))) + GL_STEP(glBindTexture, target, name) +
              Step{"an image of 0x" + std::to_string(image.format) + ", " + std::to_string(image.side),
                   [image] { image.make(); }} +
              GL_STEP(glDisable, GLenum{GL_TEXTURE_RECTANGLE_ARB}) + GL_STEP(glEnable, target) +
              environment(GL_TEXTURE_ENV_MODE, dice.of<GLenum>({GL_MODULATE, GL_REPLACE, GL_BLEND, GL_ADD}));
  for (int draws = dice.from(1, 2); draws; --draws) {
    Shape shape = randomShape(dice, 127);
    shape.attributes |= TEXTURE;
    for (Vertex& vertex : shape.vertices)
      for (auto& set : vertex.texture) set[3] = shape.mode < GL_QUADS ? dice.from(0.5f, 2.f) : 0.8f;
    step = step + Step{"draw projected, mode " + std::to_string(shape.mode), [shape] { shape.draw(); }};
  }
  return step + GL_STEP(glPopAttrib);
}

Step crossedCombiners(Dice& dice) {
  Step step = GL_STEP(glPushAttrib, GLbitfield{GL_TEXTURE_BIT | GL_ENABLE_BIT});
  for (const GLenum unit : {GL_TEXTURE0, GL_TEXTURE1}) {
    step =
        step + GL_STEP(glActiveTexture, unit) + GL_STEP(glDisable, GLenum{GL_TEXTURE_RECTANGLE_ARB}) +
        GL_STEP(glEnable, GLenum{GL_TEXTURE_2D}) + environment(GL_TEXTURE_ENV_MODE, GL_COMBINE) +
        environment(GL_COMBINE_RGB, dice.of<GLenum>({GL_MODULATE, GL_ADD, GL_INTERPOLATE, GL_DOT3_RGB, GL_SUBTRACT})) +
        GL_STEP(glTexEnvf, GLenum{GL_TEXTURE_ENV}, GLenum{GL_RGB_SCALE}, dice.of({1.f, 1.f, 2.f}));
    for (GLenum argument = 0; argument < 3; ++argument)
      step = step + environment(GL_SOURCE0_RGB + argument,
                                dice.of<GLenum>({GL_TEXTURE0, GL_TEXTURE1, GL_PREVIOUS, GL_PRIMARY_COLOR}));
  }
  return step + drawing(dice) + drawing(dice) + GL_STEP(glPopAttrib);
}

constexpr GLuint shadows = others + 21;

// Compares with a shadow map that is copied from the window's depths.
Step comparedDepths(Dice& dice) {
  const GLenum target{GL_TEXTURE_2D};
  const int side = dice.of({32, 64});
  const auto set = [&](GLenum name, GLint value) { return GL_STEP(glTexParameteri, target, name, value); };
  Step step = GL_STEP(glPushAttrib, GLbitfield{GL_TEXTURE_BIT | GL_ENABLE_BIT}) +
              GL_STEP(glBindTexture, target, GLuint{shadows}) + set(GL_TEXTURE_MIN_FILTER, GL_NEAREST) +
              set(GL_TEXTURE_MAG_FILTER, GL_NEAREST) +
              set(GL_TEXTURE_COMPARE_MODE, dice.oneIn(4) ? GL_NONE : GL_COMPARE_R_TO_TEXTURE);
  const GLint function = dice.of({GL_LEQUAL, GL_GEQUAL}), mode = dice.of({GL_LUMINANCE, GL_ALPHA, GL_INTENSITY});
  step = step + set(GL_TEXTURE_COMPARE_FUNC, function) + set(GL_DEPTH_TEXTURE_MODE, mode) +
         GL_STEP(glCopyTexImage2D, target, 0, GLenum{GL_DEPTH_COMPONENT}, dice.below(65 - side), dice.below(65 - side),
                 side, side, 0) +
         GL_STEP(glDisable, GLenum{GL_TEXTURE_RECTANGLE_ARB}) + GL_STEP(glEnable, target);
  Shape shape = randomShape(dice, COLOR);
  shape.attributes |= TEXTURE;
  const float depth = dice.from(0.2f, 0.9f);
  for (Vertex& vertex : shape.vertices)
    vertex.texture[0] = {vertex.place[0] / 2 + 0.5f, vertex.place[1] / 2 + 0.5f, depth, 1};
  return step + Step{"draw, mode " + std::to_string(shape.mode), [shape] { shape.draw(); }} + GL_STEP(glPopAttrib);
}

constexpr Kind kinds[] = {
    {3, otherTexture},
    {1, crossedCombiners},
    {1, comparedDepths},
};

}  // namespace

std::vector<GLubyte> slopes(int width, int height, int depth, int turn) {
  std::vector<GLubyte> texels;
  for (int i = 0; i < width * height * depth; ++i) {
    const int places[] = {i % width * 200 / width, i / width % height * 200 / height,
                          40 + i / width / height * 150 / depth};
    for (int c = 0; c < 3; ++c) texels.push_back(GLubyte(places[(c + turn) % 3]));
    texels.push_back(GLubyte(250 - places[turn % 3] / 2));
  }
  return texels;
}

void OtherImage::make() const {
  const bool volume = target == GL_TEXTURE_3D;
  const auto texels = slopes(side, target == GL_TEXTURE_1D ? 1 : side, volume ? side : 1, turn);
  const auto internal = GLint(format);
  glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  glTexParameteri(target, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
  glTexParameteri(target, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
  if (volume) return glTexImage3D(target, 0, internal, side, side, side, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
  if (target == GL_TEXTURE_1D)
    return glTexImage1D(target, 0, internal, side, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
  const bool cube = target == GL_TEXTURE_CUBE_MAP;
  for (GLenum face = 0; face < (cube ? 6u : 1u); ++face)
    glTexImage2D(cube ? GL_TEXTURE_CUBE_MAP_POSITIVE_X + face : target, 0, internal, side, side, 0, GL_RGBA,
                 GL_UNSIGNED_BYTE, texels.data());
}

const std::span<const Kind> imageSteps = kinds;

}  // namespace scenes
