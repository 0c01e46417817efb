// Measures scenes on whole machines, as a user experiences them: time per frame, and the CPU time of all processes.
//
// A benchmark is a table of scenes and `main` of compare.cpp. It starts a machine for each scene and runs itself on it.
// Results are also given as multiples of the table's first scene. If BESIDE names another tree of this project with a
// `build/fast`, the benchmark alternates between the drivers and the chip of both trees, and the last column says how
// many times as fast this tree is.
#pragma once

#include <functional>
#include <string>
#include <vector>

struct Scene {
  std::string name;
  std::function<void()> draw;  // one frame, into the current context
  int width = 300, height = 300;
  int contexts = 1;  // each of which draws a frame, alternately
  int programs = 1;  // running at the same time
  bool software = false;
  bool busy = false;             // while other processes keep all CPUs busy
  std::function<void()> set_up;  // once for each context
  // Measures the time from the last glXSwapBuffers until its frame is shown, instead of the time per frame.
  bool delay = false;
  // What the other programs draw, in windows beside this one; empty: the same scene.
  std::function<void()> others;
  int othersSize = 700;
};

extern const std::vector<Scene> scenes;

// A sphere of `columns` by `rows` cells, each with two triangles, with normals and texture coordinates.
void ball(int columns, int rows);
// Sets up a light, the depth test, a perspective view and a texture with mipmaps and linear filters.
void setUpLitTexture();
void turn();  // clears the window and rotates the scene a little further
