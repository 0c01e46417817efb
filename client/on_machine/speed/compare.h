// Measures scenes on whole machines, the way a person feels them: time a frame, and what all processors did for it.
//
// A measuring program is a table of scenes and `main` of compare.cpp. It starts a machine for each scene and runs
// itself on it; every scene is then shown as a multiple of the table's first. Where BESIDE names another tree of this
// project with a `build/fast`, the same program runs on the drivers and the chip of both by turns, and the last column
// says how many times as fast this tree is.
#pragma once

#include <functional>
#include <string>
#include <vector>

struct Scene {
  std::string name;
  std::function<void()> draw;  // one frame, into the current context
  int width = 300, height = 300;
  int contexts = 1;  // that draw a frame each, by turns
  int programs = 1;  // at once
  bool software = false;
  bool busy = false;             // while other programs want every processor
  std::function<void()> set_up;  // once for each context
  // In place of a frame's time: from the last glXSwapBuffers until its frame is shown.
  bool delay = false;
  // What the other programs draw, in windows of their own beside this one; none: the same as this one.
  std::function<void()> others;
  int othersSize = 700;
};

extern const std::vector<Scene> scenes;

// A sheet of `columns` by `rows` fields around a ball, two triangles a field, with normals and texture coordinates.
void ball(int columns, int rows);
// Light, depth, a perspective and a smoothly filtered texture with all its levels.
void setUpLitTexture();
void turn();  // a little further for each frame
