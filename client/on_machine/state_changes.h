// A table of changes of state. Each can be made and taken back, in any order.
#pragma once

#include <span>

#include "client/core/gl_zox.h"
#include "client/on_machine/program.h"

constexpr int size = 32;  // of the window

// GLSL programs.
struct Objects {
  GLhandleARB vertex, fragment, both, whole, stateOfVertices, stateOfFragments, place;
};
Objects makeObjects();

struct Change {
  const char* name;
  void (*on)(const Objects&);
  void (*off)(const Objects&);
};
extern const std::span<const Change> changes;
