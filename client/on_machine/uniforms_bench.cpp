// Cost of a draw after uniforms of its program have changed. The triangle is outside of the window, so that the card
// has little to do: compare the CPU times.
#include <benchmark/benchmark.h>

#define GL_GLEXT_PROTOTYPES
// X's macros break the benchmark library's header when they come first.
#include <GL/gl.h>
#include <GL/glext.h>
#include <GL/glx.h>

#include <array>

#include "client/on_machine/bench_window.h"

namespace {

constexpr int draws = 500;  // per glFinish

// Opens the window first, since the GL calls after it need a context, then builds and activates
// the program and sets the vertex array. The array points into this object, so it must neither
// move nor end while draws follow.
struct Scene {
  Scene() {
    openBenchWindow();
    program = glCreateProgramObjectARB();
    add(GL_VERTEX_SHADER_ARB,
        "uniform mat4 bones[12]; uniform vec4 shift; varying vec3 normal;"
        "void main() { normal = gl_NormalMatrix * gl_Normal; gl_FrontColor = gl_Color;"
        "  gl_Position = gl_ModelViewProjectionMatrix * (bones[3] * gl_Vertex) + shift; }");
    add(GL_FRAGMENT_SHADER_ARB,
        "uniform vec4 tint; uniform float strength; varying vec3 normal;"
        "void main() { float l = max(dot(normalize(normal), gl_LightSource[0].position.xyz), 0.0);"
        "  gl_FragColor = gl_Color * tint * (l + strength); }");
    glLinkProgramARB(program);
    glUseProgramObjectARB(program);
    glVertexPointer(3, GL_FLOAT, 0, positions.data());
    glEnableClientState(GL_VERTEX_ARRAY);
  }
  // Has to be called before the program is linked. GL copies the source text, so the pointer need
  // not outlive the call.
  void add(GLenum type, const char* source) const {
    const GLhandleARB shader = glCreateShaderObjectARB(type);
    glShaderSourceARB(shader, 1, &source, nullptr);
    glCompileShaderARB(shader);
    glAttachObjectARB(program, shader);
  }
  // Valid after linking. For a name that is not an active uniform it returns -1, and GL ignores
  // values set there without an error.
  GLint at(const char* name) const { return glGetUniformLocationARB(program, name); }

  GLhandleARB program;
  std::array<GLfloat, 9> positions = {5, 5, 0, 6, 5, 0, 5, 6, 0};
};

template <class Change>
void measure(benchmark::State& state, Change change) {
  // Created outside the timed loop. Each lambda has its own type and thus its own instance of this
  // template, so each benchmark gets its own scene and reuses it when the library calls it again.
  static const Scene scene;
  // Looks up the location once, so that the loop measures setting the uniform and not the search
  // for its name.
  const auto set = change(scene);
  float value = 0;
  for (auto _ : state) {
    for (int i = 0; i < draws; ++i) {
      set(value += 0.001f);
      glDrawArrays(GL_TRIANGLES, 0, 3);
    }
    // Waits for the draws, so that no work is carried over into the next iteration.
    glFinish();
  }
  // Counts draws instead of iterations, which makes the reported rate one per draw.
  state.SetItemsProcessed(state.iterations() * draws);
}

// The baseline: subtract its time from the others to get the cost of a change.
void nothing(benchmark::State& state) {
  measure(state, [](const Scene&) { return [](float) {}; });
}
void vertexVector(benchmark::State& state) {
  measure(state, [](const Scene& scene) {
    return [shift = scene.at("shift")](float value) { glUniform4fARB(shift, value, 0, 0, 0); };
  });
}
void matrices(benchmark::State& state) {
  measure(state, [](const Scene& scene) {
    return [bones = scene.at("bones")](float value) {
      // Just the first element changes, but all 192 floats are handed over each time.
      GLfloat all[12 * 16] = {value};
      glUniformMatrix4fvARB(bones, 12, GL_FALSE, all);
    };
  });
}
void fragmentVector(benchmark::State& state) {
  measure(state, [](const Scene& scene) {
    return [tint = scene.at("tint")](float value) { glUniform4fARB(tint, value, 0, 0, 0); };
  });
}
// Ignores the growing value and sets the same vector each time, to be compared with the fragment
// shader's changing vector.
void sameValue(benchmark::State& state) {
  measure(state,
          [](const Scene& scene) { return [tint = scene.at("tint")](float) { glUniform4fARB(tint, 1, 0, 0, 0); }; });
}
void modelview(benchmark::State& state) {
  // The rotations accumulate, and each one changes the built-in matrices that the vertex shader
  // reads.
  measure(state, [](const Scene&) { return [](float value) { glRotatef(value, 0, 0, 1); }; });
}

BENCHMARK(nothing)->Name("draws with a program/nothing changed");
BENCHMARK(vertexVector)->Name("draws with a program/a vector of the vertex shader");
BENCHMARK(matrices)->Name("draws with a program/twelve matrices");
BENCHMARK(fragmentVector)->Name("draws with a program/a vector of the fragment shader");
BENCHMARK(sameValue)->Name("draws with a program/the same value again");
BENCHMARK(modelview)->Name("draws with a program/the modelview matrix");

}  // namespace
