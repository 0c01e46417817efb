// Vertices and shapes of random scenes.
#pragma once

#include <vector>

#include "client/on_machine/scenes/pictures.h"
#include "client/on_machine/scenes/steps.h"

namespace scenes {

struct Vertex {
  std::array<float, 3> place, normal, secondary;
  std::array<float, 4> color, texture[2], weights;
  float fog;
  GLboolean edge;
};

Vertex randomVertex(Dice& dice);

enum Attribute { COLOR = 1, NORMAL = 2, TEXTURE = 4, SECONDARY = 8, FOG = 16, EDGE = 32, WEIGHTS = 64 };

void give(const Vertex& vertex, int attributes);
// Sets fixed current values, as array draws leave them undefined.
void resetCurrentValues(int attributes);
// `first` is an address, or an offset into the buffer object that is bound.
void setVertexArrays(std::uintptr_t first, int attributes);
// Is a list being compiled? No other list can be created then, and some calls are not recorded.
bool withinList();

enum class Way { calls, list, arrays, elements, singleElements, buffers };

struct Shape {
  GLenum mode;
  Way way;
  int attributes;
  std::vector<Vertex> vertices;

  void draw() const;
};

Shape randomShape(Dice& dice, int attributes);

Step drawing(Dice& dice, int attributes = 127);
GLenum face(Dice& dice);

}  // namespace scenes
