// Steps that draw, and steps for vertex state: matrices, lights, materials, generated coordinates, points.
#include "client/on_machine/scenes/vertices.h"

#include <algorithm>
#include <cstddef>

#include "client/on_machine/scenes/tables.h"

namespace scenes {
namespace {

GLenum light(Dice& dice) { return GL_LIGHT0 + dice.of<GLenum>({0, 0, 1, 5}); }

constexpr Kind kinds[] = {
    // Lights and materials
    {12, [](Dice& dice) { return flip(dice, GL_LIGHTING, 5) + flip(dice, light(dice), 5); }},
    {2,
     [](Dice& dice) {
       return flip(dice, dice.of<GLenum>({GL_NORMALIZE, GL_RESCALE_NORMAL}));
     }},
    {3,
     [](Dice& dice) {
       const GLenum name = dice.of<GLenum>({GL_AMBIENT, GL_DIFFUSE, GL_SPECULAR});
       return GL_STEP(glLightfv, light(dice), name, dice.vector(0, 1));
     }},
    {3,
     [](Dice& dice) {
       auto place = dice.vector(-1.2f, 1.2f);
       place[2] = dice.from(0.5f, 3.f);
       place[3] = dice.of({0.f, 1.f, 2.f, 0.5f});
       return GL_STEP(glLightfv, light(dice), GL_POSITION, place);
     }},
    {2,
     [](Dice& dice) {
       const GLenum which = light(dice);
       auto direction = dice.vector<3>(-1, 1);
       direction[2] = -1;
       return GL_STEP(glLightfv, which, GL_SPOT_DIRECTION, direction) +
              GL_STEP(glLightf, which, GL_SPOT_CUTOFF, dice.of({180.f, 90.f, 45.f, 60.f})) +
              GL_STEP(glLightf, which, GL_SPOT_EXPONENT, dice.from(0.f, 5.f));
     }},
    {2,
     [](Dice& dice) {
       const GLenum which = light(dice);
       return GL_STEP(glLightf, which, GL_CONSTANT_ATTENUATION, dice.from(0.5f, 1.f)) +
              GL_STEP(glLightf, which, GL_LINEAR_ATTENUATION, dice.from(0.f, 1.f)) +
              GL_STEP(glLightf, which, GL_QUADRATIC_ATTENUATION, dice.from(0.f, 1.f));
     }},
    {2,
     [](Dice& dice) {
       const GLenum name = dice.of<GLenum>({GL_LIGHT_MODEL_LOCAL_VIEWER, GL_LIGHT_MODEL_TWO_SIDE});
       return GL_STEP(glLightModeli, name, dice.below(2));
     }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glLightModeli, GLenum{GL_LIGHT_MODEL_COLOR_CONTROL},
                      dice.of({GL_SINGLE_COLOR, GL_SEPARATE_SPECULAR_COLOR}));
     }},
    {1, [](Dice& dice) { return GL_STEP(glLightModelfv, GLenum{GL_LIGHT_MODEL_AMBIENT}, dice.vector(0, 1)); }},
    {5,
     [](Dice& dice) {
       const GLenum name =
           dice.of<GLenum>({GL_AMBIENT, GL_DIFFUSE, GL_SPECULAR, GL_EMISSION, GL_AMBIENT_AND_DIFFUSE, GL_SHININESS});
       auto value = dice.vector(0, 1);
       if (name == GL_SHININESS) value[0] *= 60;
       return GL_STEP(glMaterialfv, face(dice), name, value);
     }},
    {2,
     [](Dice& dice) {
       const GLenum name = dice.of<GLenum>({GL_AMBIENT, GL_DIFFUSE, GL_SPECULAR, GL_EMISSION, GL_AMBIENT_AND_DIFFUSE});
       return GL_STEP(glColorMaterial, face(dice), name) + flip(dice, GL_COLOR_MATERIAL);
     }},
    // Matrices
    {2, [](Dice& dice) { return GL_STEP(glRotatef, dice.from(-60.f, 60.f), dice.from(-0.4f, 0.4f), 0.3f, 1.f); }},
    {1, [](Dice& dice) { return GL_STEP(glRotatef, dice.from(-60.f, 60.f), 1.f, dice.from(-0.4f, 0.4f), 0.f); }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glScalef, dice.from(0.5f, 1.5f), 1.f, dice.of({1.f, -0.8f}));
     }},
    {1, [](Dice& dice) { return GL_STEP(glTranslatef, dice.from(-0.4f, 0.4f), dice.from(-0.4f, 0.4f), 0.1f); }},
    {1,
     [](Dice&) {
       return Step{"glLoadIdentity();", loadSceneOffset};
     }},
    {2,
     [](Dice& dice) {
       const Step begin = GL_STEP(glMatrixMode, GLenum{GL_PROJECTION}) + GL_STEP(glLoadIdentity);
       const Step end = GL_STEP(glMatrixMode, GLenum{GL_MODELVIEW});
       if (dice.below(2)) return begin + end;
       return begin + GL_STEP(glFrustum, -.6, .6, -.6, .6, 1., 10.) + GL_STEP(glTranslatef, 0.f, 0.f, -2.5f) + end;
     }},
    {2,
     [](Dice& dice) {
       Step step = flip(dice, GL_VERTEX_BLEND_ARB) + flip(dice, GL_WEIGHT_SUM_UNITY_ARB) +
                   GL_STEP(glVertexBlendARB, dice.from(1, 4));
       for (const GLenum matrix : {GL_MODELVIEW1_ARB, GL_MODELVIEW2_ARB, GL_MODELVIEW3_ARB})
         step = step + GL_STEP(glMatrixMode, matrix) + GL_STEP(glLoadIdentity) +
                GL_STEP(glRotatef, dice.from(-30.f, 30.f), 0.f, 0.f, 1.f);
       return step + GL_STEP(glMatrixMode, GLenum{GL_MODELVIEW});
     }},
    {1,
     [](Dice& dice) {
       std::array<double, 4> plane{};
       for (double& value : plane) value = dice.from(-1.f, 1.f);
       plane[3] = dice.from(0.f, 1.f);
       const GLenum which = GL_CLIP_PLANE0 + dice.of<GLenum>({0, 3});
       return GL_STEP(glClipPlane, which, plane) + flip(dice, which);
     }},
    // Texture coordinates
    {3,
     [](Dice& dice) {
       return flip(dice, dice.of<GLenum>({GL_TEXTURE_GEN_S, GL_TEXTURE_GEN_T}));
     }},
    {3,
     [](Dice& dice) {
       const GLenum which = dice.of<GLenum>({GL_S, GL_T});
       const int mode =
           dice.of({GL_OBJECT_LINEAR, GL_EYE_LINEAR, GL_SPHERE_MAP, GL_NORMAL_MAP_ARB, GL_REFLECTION_MAP_ARB});
       const GLenum plane = dice.of<GLenum>({GL_OBJECT_PLANE, GL_EYE_PLANE});
       return GL_STEP(glTexGeni, which, GLenum{GL_TEXTURE_GEN_MODE}, mode) +
              GL_STEP(glTexGenfv, which, plane, dice.vector(-1, 1));
     }},
    // Points and lines
    {2,
     [](Dice& dice) {
       const std::array<float, 3> attenuation{dice.from(0.3f, 1.f), dice.from(0.f, 0.4f), dice.from(0.f, 0.2f)};
       return GL_STEP(glPointSize, dice.of({1.f, 3.f, 8.f, 15.f})) +
              (dice.below(2) ? GL_STEP(glPointParameterfvARB, GLenum{GL_POINT_DISTANCE_ATTENUATION}, attenuation)
                             : GL_STEP(glPointParameterfvARB, GLenum{GL_POINT_DISTANCE_ATTENUATION},
                                       std::array<float, 3>{1, 0, 0}));
     }},
    {1,
     [](Dice& dice) {
       return flip(dice, GL_POINT_SPRITE_ARB) +
              GL_STEP(glTexEnvi, GLenum{GL_POINT_SPRITE_ARB}, GLenum{GL_COORD_REPLACE_ARB}, dice.below(2));
     }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glLineWidth, dice.of({1.f, 2.f, 5.f}));
     }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glPolygonMode, face(dice), dice.of<GLenum>({GL_FILL, GL_FILL, GL_LINE, GL_POINT}));
     }},
    {2,
     [](Dice& dice) {
       return GL_STEP(glShadeModel, dice.of<GLenum>({GL_FLAT, GL_SMOOTH}));
     }},
    {1, [](Dice& dice) { return flip(dice, GL_COLOR_SUM_EXT); }},
};

}  // namespace

Vertex randomVertex(Dice& dice) {
  Vertex vertex{.place = dice.vector<3>(-1.2f, 1.2f),
                .normal = dice.vector<3>(-1, 1),
                .secondary = dice.vector<3>(0, 0.6f),
                .color = dice.vector(0, 1),
                .texture = {dice.vector(-1, 2), dice.vector(-1, 2)},
                .weights = dice.vector(0.1f, 0.5f),
                .fog = dice.from(0.f, 3.f),
                .edge = dice.below(4) != 0};
  vertex.normal[2] = dice.from(0.2f, 1.f);
  for (auto& set : vertex.texture) set[3] = 1;
  return vertex;
}

void give(const Vertex& vertex, int attributes) {
  if (attributes & COLOR) glColor4fv(vertex.color.data());
  if (attributes & NORMAL) glNormal3fv(vertex.normal.data());
  if (attributes & TEXTURE)
    for (GLenum unit = 0; unit < 2; ++unit) glMultiTexCoord4fvARB(GL_TEXTURE0 + unit, vertex.texture[unit].data());
  if (attributes & SECONDARY) glSecondaryColor3fvEXT(vertex.secondary.data());
  if (attributes & FOG) glFogCoordfEXT(vertex.fog);
  if (attributes & EDGE) glEdgeFlag(vertex.edge);
  if (attributes & WEIGHTS) glWeightfvARB(3, vertex.weights.data());  // a fourth one is an error if they sum to 1
}

void resetCurrentValues(int attributes) {
  give({{}, {0, 0, 1}, {}, {1, 0.5f, 0.25f, 1}, {{0, 0, 0, 1}, {0, 0, 0, 1}}, {1, 0, 0, 0}, 0, GL_TRUE}, attributes);
}

void setVertexArrays(std::uintptr_t first, int attributes) {
  constexpr GLsizei stride = sizeof(Vertex);
  const auto at = [first](std::size_t offset) { return reinterpret_cast<const void*>(first + offset); };
  const auto on = [attributes](int attribute, GLenum array) {
    if (attributes & attribute) glEnableClientState(array);
    return (attributes & attribute) != 0;
  };
  glEnableClientState(GL_VERTEX_ARRAY);
  glVertexPointer(3, GL_FLOAT, stride, at(offsetof(Vertex, place)));
  if (on(COLOR, GL_COLOR_ARRAY)) glColorPointer(4, GL_FLOAT, stride, at(offsetof(Vertex, color)));
  if (on(NORMAL, GL_NORMAL_ARRAY)) glNormalPointer(GL_FLOAT, stride, at(offsetof(Vertex, normal)));
  if (on(SECONDARY, GL_SECONDARY_COLOR_ARRAY))
    glSecondaryColorPointerEXT(3, GL_FLOAT, stride, at(offsetof(Vertex, secondary)));
  if (on(FOG, GL_FOG_COORD_ARRAY)) glFogCoordPointerEXT(GL_FLOAT, stride, at(offsetof(Vertex, fog)));
  if (on(EDGE, GL_EDGE_FLAG_ARRAY)) glEdgeFlagPointer(stride, at(offsetof(Vertex, edge)));
  if (on(WEIGHTS, GL_WEIGHT_ARRAY_ARB)) glWeightPointerARB(3, GL_FLOAT, stride, at(offsetof(Vertex, weights)));
  for (GLenum unit = 0; unit < 2; ++unit) {
    glClientActiveTexture(GL_TEXTURE0 + unit);
    if (on(TEXTURE, GL_TEXTURE_COORD_ARRAY))
      glTexCoordPointer(4, GL_FLOAT, stride, at(offsetof(Vertex, texture) + unit * sizeof(Vertex::texture[0])));
  }
  glClientActiveTexture(GL_TEXTURE0);
}

bool withinList() {
  GLint list;
  glGetIntegerv(GL_LIST_INDEX, &list);
  return list != 0;
}

void Shape::draw() const {
  const auto count = static_cast<GLsizei>(vertices.size());
  const auto drawCalls = [this] {
    glBegin(mode);
    for (const Vertex& vertex : vertices) {
      give(vertex, attributes);
      glVertex3fv(vertex.place.data());
    }
    glEnd();
  };
  if (way == Way::calls || (way == Way::list && withinList())) {
    drawCalls();
  } else if (way == Way::list) {
    glNewList(1, GL_COMPILE);
    drawCalls();
    glEndList();
    glCallList(1);
  } else {
    glPushClientAttrib(GL_CLIENT_VERTEX_ARRAY_BIT);
    auto first = reinterpret_cast<std::uintptr_t>(vertices.data());
    GLuint buffer = 0;
    if (way == Way::buffers) {
      glGenBuffersARB(1, &buffer);
      glBindBufferARB(GL_ARRAY_BUFFER_ARB, buffer);
      glBufferDataARB(GL_ARRAY_BUFFER_ARB, count * GLsizeiptrARB{sizeof(Vertex)}, vertices.data(), GL_STATIC_DRAW_ARB);
      first = 0;
    }
    setVertexArrays(first, attributes);
    if (way == Way::elements) {
      std::vector<GLushort> indices;
      for (GLsizei i = 0; i < count; ++i) indices.push_back(static_cast<GLushort>(i));
      glDrawElements(mode, count, GL_UNSIGNED_SHORT, indices.data());
    } else if (way == Way::singleElements) {
      glBegin(mode);
      for (GLsizei i = 0; i < count; ++i) glArrayElement(i);
      glEnd();
    } else {
      glDrawArrays(mode, 0, count);
    }
    glPopClientAttrib();
    glDeleteBuffersARB(1, &buffer);
  }
  resetCurrentValues(attributes);
}

Shape randomShape(Dice& dice, int attributes) {
  Shape shape{.mode = dice.of<GLenum>({GL_TRIANGLES, GL_TRIANGLE_STRIP, GL_TRIANGLE_FAN, GL_QUADS, GL_QUAD_STRIP,
                                       GL_POLYGON, GL_TRIANGLES, GL_POINTS, GL_LINES, GL_LINE_STRIP, GL_LINE_LOOP}),
              .way = Way(dice.below(6)),
              .attributes = dice.below(128) & attributes,
              .vertices = {}};
  // A planar polygon with linear attributes looks the same however it is split.
  const bool flat = shape.mode >= GL_QUADS;
  const int count = flat ? 4 : dice.from(3, 8);
  for (int i = 0; i < count; ++i) shape.vertices.push_back(randomVertex(dice));
  if (flat) {
    const float x = dice.from(-1.f, 0.f), y = dice.from(-1.f, 0.f), w = dice.from(0.3f, 1.2f),
                h = dice.from(0.3f, 1.2f);
    std::ranges::fill(shape.vertices, shape.vertices[0]);
    const bool strip = shape.mode == GL_QUAD_STRIP;
    for (std::size_t i = 0; i < 4; ++i) {
      const bool right = strip ? i % 2 : i == 1 || i == 2;
      shape.vertices[i].place[0] = right ? x + w : x;
      shape.vertices[i].place[1] = i / 2 ? y + h : y;
      shape.vertices[i].color[0] = right ? 0.6f : 0.4f;
    }
  }
  return shape;
}

Step drawing(Dice& dice, int attributes) {
  const Shape shape = randomShape(dice, attributes);
  std::ostringstream text;
  text << "draw mode " << shape.mode << ", way " << int(shape.way) << ", attributes " << shape.attributes << ":";
  for (const Vertex& vertex : shape.vertices) print(text, vertex.place);
  return {text.str(), [shape] { shape.draw(); }};
}

GLenum face(Dice& dice) { return dice.of<GLenum>({GL_FRONT, GL_BACK, GL_FRONT_AND_BACK}); }

const std::span<const Kind> vertexSteps = kinds;

}  // namespace scenes
