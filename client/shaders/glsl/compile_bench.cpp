// Time to compile and to link a shader of 50 lines, compared with parsing it with the front end alone.
#include <benchmark/benchmark.h>

#include "client/shaders/glsl/sh_interface.h"

bool plainParse(const char* source, const ShImplementationConstants& limits);  // plain_parse_bench.cpp

namespace {

// Filled by position, so the numbers must follow the order of the structure's members.
constexpr ShImplementationConstants limits = {8, 6, 8, 8, 16, 512, 32, 0, 16, 16, 64, 4};
// Its loop ends at a uniform, not at a constant, so it does not qualify for unrolling and the call
// of light is compiled inside a real loop.
constexpr const char* source = R"(
uniform vec3 ambient;
uniform float shininess;
uniform sampler2D base, gloss;
uniform int lights;
varying vec3 normal;
varying vec3 position;
varying vec2 coordinate;

const float bias = 0.005;

struct Surface {
  vec4 color;
  float gloss;
  vec3 normal;
};

Surface surface() {
  Surface s;
  s.color = texture2D(base, coordinate);
  s.gloss = texture2D(gloss, coordinate).r;
  s.normal = normalize(normal);
  return s;
}

vec3 light(int i, Surface s, vec3 eye) {
  vec3 direction = gl_LightSource[0].position.xyz - position;
  float distance = length(direction);
  direction /= distance;
  float diffuse = max(dot(s.normal, direction), 0.0);
  float specular = 0.0;
  if (diffuse > bias) {
    vec3 halfway = normalize(direction + eye);
    specular = pow(max(dot(s.normal, halfway), 0.0), shininess) * s.gloss;
  }
  float attenuation = 1.0 / (gl_LightSource[0].constantAttenuation +
                             gl_LightSource[0].linearAttenuation * distance +
                             gl_LightSource[0].quadraticAttenuation * distance * distance);
  vec3 color = s.color.rgb * gl_LightSource[0].diffuse.rgb * diffuse;
  return (color + gl_LightSource[0].specular.rgb * specular) * attenuation;
}

void main() {
  Surface s = surface();
  vec3 eye = normalize(-position);
  vec3 sum = s.color.rgb * ambient;
  for (int i = 0; i < lights; i++) sum += light(i, s, eye);
  float fog = clamp((gl_Fog.end - gl_FogFragCoord) * gl_Fog.scale, 0.0, 1.0);
  gl_FragColor = vec4(mix(gl_Fog.color.rgb, sum, fog), s.color.a);
}
)";

// The baseline: it parses the same source under the same limits. A refusal is reported as an
// error, so that a quick failure does not pass for a fast run.
void parse(benchmark::State& state) {
  for (auto _ : state)
    if (!plainParse(source, limits)) state.SkipWithError("refused");
}
BENCHMARK(parse)->Name("shader/parse it");

// Limits are set once, outside the timed loop. Creating and destroying the compiler is timed, as
// each round needs a fresh handle.
void compile(benchmark::State& state) {
  ShSetResourceLimits(&limits);
  for (auto _ : state) {
    const ShHandle compiler = ShConstructCompiler(SH_FRAGMENT, 0);
    if (!ShCompile(compiler, &source, 1, nullptr)) state.SkipWithError(ShGetInfoLog(compiler));
    ShDestruct(compiler);
  }
}
BENCHMARK(compile)->Name("shader/compile");

// Only the fragment shader is compiled in each round. The vertex shader is compiled once before
// the timing, so the difference from the compile benchmark is roughly the cost of linking,
// including the linker's creation and destruction.
void compileAndLink(benchmark::State& state) {
  ShSetResourceLimits(&limits);
  // Writes the three varyings that the fragment source declares, so that the link has pairs to
  // match.
  const char* const vertex =
      "varying vec3 normal, position; varying vec2 coordinate; void main() { normal = gl_NormalMatrix * gl_Normal;"
      "position = (gl_ModelViewMatrix * gl_Vertex).xyz; coordinate = gl_MultiTexCoord0.xy; gl_Position = ftransform(); "
      "}";
  const ShHandle other = ShConstructCompiler(SH_VERTEX, 0);
  ShCompile(other, &vertex, 1, nullptr);
  for (auto _ : state) {
    const ShHandle linker = ShConstructLinker(SH_BOTH_STAGES, 0);
    // Element 0 belongs to this round and is destroyed in it, while the vertex shader is shared by
    // all rounds and must live until the loop has ended.
    const ShHandle shaders[] = {ShConstructCompiler(SH_FRAGMENT, 0), other};
    if (!ShCompile(shaders[0], &source, 1, nullptr) || !ShLink(linker, shaders, 2))
      state.SkipWithError(ShGetInfoLog(linker));
    ShDestruct(shaders[0]);
    ShDestruct(linker);
  }
  ShDestruct(other);
}
BENCHMARK(compileAndLink)->Name("shader/compile and link");

}  // namespace
