// Steps that draw with three to eight texture units, each with its own coordinates, matrix and environment.
#include "client/on_machine/scenes/images.h"
#include "client/on_machine/scenes/tables.h"
#include "client/on_machine/scenes/vertices.h"

namespace scenes {
namespace {

constexpr GLuint ofUnits = 100;  // first name; each unit and target has its own texture

struct Unit {
  OtherImage image;
  bool on, generated;
  float turned;  // degrees of the texture matrix's rotation
  GLenum mode;
  std::array<float, 4> plane;
  std::vector<std::array<float, 2>> coordinates;
};

Step manyUnits(Dice& dice) {
  Shape shape = randomShape(dice, COLOR | NORMAL | SECONDARY | FOG);
  if (shape.mode >= GL_QUADS) shape.mode = GL_TRIANGLES, shape.vertices.pop_back();
  for (Vertex& vertex : shape.vertices) vertex = randomVertex(dice);
  std::vector<Unit> units;
  std::ostringstream text;
  text << "draw, mode " << shape.mode << ", attributes " << shape.attributes;
  const bool arrays = dice.below(2);
  if (arrays) text << ", arrays";
  for (const Vertex& vertex : shape.vertices) print(text, vertex.place);
  for (int count = dice.from(3, 8); count; --count) {
    const GLenum target =
        dice.of<GLenum>({GL_TEXTURE_2D, GL_TEXTURE_2D, GL_TEXTURE_1D, GL_TEXTURE_3D, GL_TEXTURE_CUBE_MAP});
    Unit unit{.image = {target, dice.of<GLenum>({GL_RGBA, GL_RGBA, GL_RGB, GL_ALPHA, GL_LUMINANCE}), 8, dice.below(3)},
              .on = !dice.oneIn(4),
              .generated = dice.oneIn(3),
              .turned = dice.oneIn(3) ? dice.from(10.f, 80.f) : 0,
              .mode = dice.of<GLenum>({GL_MODULATE, GL_ADD, GL_BLEND, GL_REPLACE, GL_COMBINE}),
              .plane = dice.vector(-0.4f, 0.4f),
              .coordinates = {}};
    for (std::size_t i = 0; i < shape.vertices.size(); ++i) unit.coordinates.push_back(dice.vector<2>(-0.5f, 1.5f));
    text << "; unit " << units.size();
    if (unit.on)
      text << " 0x" << std::hex << target << " 0x" << unit.image.format << " 0x" << unit.mode << std::dec
           << (unit.generated ? " generated" : "") << (unit.turned ? " turned" : "");
    units.push_back(unit);
  }
  return {text.str(), [=] {
            glPushAttrib(GL_TEXTURE_BIT | GL_ENABLE_BIT | GL_CURRENT_BIT | GL_TRANSFORM_BIT);
            glPushClientAttrib(GL_CLIENT_VERTEX_ARRAY_BIT);
            glMatrixMode(GL_TEXTURE);
            for (std::size_t i = 0; i < units.size(); ++i) {
              const Unit& unit = units[i];
              glActiveTexture(GL_TEXTURE0 + GLenum(i));
              glDisable(GL_TEXTURE_RECTANGLE_ARB);
              glDisable(GL_TEXTURE_2D);
              if (!unit.on) continue;
              glBindTexture(unit.image.target, ofUnits + 16 * GLuint(i) + unit.image.target % 16);
              unit.image.make();
              glEnable(unit.image.target);
              glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GLint(unit.mode));
              glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, unit.plane.data());
              glTexGeni(GL_S, GL_TEXTURE_GEN_MODE, GL_OBJECT_LINEAR);
              glTexGenfv(GL_S, GL_OBJECT_PLANE, unit.plane.data());
              (unit.generated ? glEnable : glDisable)(GL_TEXTURE_GEN_S);
              glPushMatrix();
              glRotatef(unit.turned, 0, 0, 1);
            }
            if (arrays) {
              setVertexArrays(reinterpret_cast<std::uintptr_t>(shape.vertices.data()), shape.attributes);
              for (std::size_t i = 0; i < units.size(); ++i) {
                glClientActiveTexture(GL_TEXTURE0 + GLenum(i));
                glTexCoordPointer(2, GL_FLOAT, 0, units[i].coordinates.data());
                glEnableClientState(GL_TEXTURE_COORD_ARRAY);
              }
              glDrawArrays(shape.mode, 0, GLsizei(shape.vertices.size()));
            } else {
              glBegin(shape.mode);
              for (std::size_t v = 0; v < shape.vertices.size(); ++v) {
                give(shape.vertices[v], shape.attributes);
                for (std::size_t i = 0; i < units.size(); ++i)
                  glMultiTexCoord2fv(GL_TEXTURE0 + GLenum(i), units[i].coordinates[v].data());
                glVertex3fv(shape.vertices[v].place.data());
              }
              glEnd();
            }
            for (std::size_t i = 0; i < units.size(); ++i) {
              glActiveTexture(GL_TEXTURE0 + GLenum(i));
              if (units[i].on) glPopMatrix();
            }
            glPopClientAttrib();
            glPopAttrib();
          }};
}

constexpr Kind kinds[] = {
    {3, manyUnits},
};

}  // namespace

const std::span<const Kind> unitSteps = kinds;

}  // namespace scenes
