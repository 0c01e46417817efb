// Cost of pixels in large windows: a room as in games, smoke, a shader, and clears alone.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include "client/on_machine/speed/compare.h"

namespace {

constexpr int width = 1024, height = 768;

void corner(float s, float t, float x, float y, float z) {
  glMultiTexCoord2f(GL_TEXTURE0, s, t);
  glMultiTexCoord2f(GL_TEXTURE1, s / 8, t / 8);
  glVertex3f(x, y, z);
}

// A corridor: walls, floor and ceiling of 32 quads each.
void setUpRoom() {
  setUpLitTexture();
  glDisable(GL_LIGHTING);
  glActiveTexture(GL_TEXTURE1);
  GLuint light;
  glGenTextures(1, &light);
  glBindTexture(GL_TEXTURE_2D, light);
  std::vector<GLubyte> texels;
  for (int i = 0; i < 32 * 32; ++i) texels.insert(texels.end(), 3, static_cast<GLubyte>(55 + i % 32 * 3 + i / 32 * 3));
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 32, 32, 0, GL_RGB, GL_UNSIGNED_BYTE, texels.data());
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  glEnable(GL_TEXTURE_2D);
  glActiveTexture(GL_TEXTURE0);
  glEnable(GL_FOG);
  glFogi(GL_FOG_MODE, GL_LINEAR);
  glFogf(GL_FOG_START, 2);
  glFogf(GL_FOG_END, 10);
  glNewList(1, GL_COMPILE);
  glBegin(GL_QUADS);
  for (int side = 0; side < 4; ++side)
    for (int i = 0; i < 32; ++i) {
      const auto a = static_cast<float>(i % 4), z = -static_cast<float>(i / 4);
      for (const auto& [along, deep] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
        const float u = (a + static_cast<float>(along)) / 2 - 1, w = z + 1 - static_cast<float>(deep);
        const float edge = side & 1 ? 1.0f : -1.0f;
        corner(2 * u, w, side < 2 ? edge : u, side < 2 ? u : edge, w);
      }
    }
  glEnd();
  glEndList();
}

void drawRoom() {
  turn();
  glRotatef(-2, 0.3f, 1, 0.1f);
  glCallList(1);
}

// Large transparent quads on top of each other.
void setUpSmoke() {
  setUpLitTexture();
  for (const GLenum capability : {GL_LIGHTING, GL_DEPTH_TEST}) glDisable(capability);
  glEnable(GL_BLEND);
  glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
  glNewList(1, GL_COMPILE);
  glColor4f(0.8f, 0.8f, 0.9f, 0.2f);
  glBegin(GL_QUADS);
  for (int i = 0; i < 200; ++i) {
    const float x = static_cast<float>(i * 37 % 101) / 50 - 1, y = static_cast<float>(i * 53 % 97) / 48 - 1;
    for (const auto& [s, t] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
      glTexCoord2i(s, t);
      glVertex2f(x + 0.2f * static_cast<float>(s), y + 0.2f * static_cast<float>(t));
    }
  }
  glEnd();
  glEndList();
}

void drawList() {
  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
  glCallList(1);
}

// Lighting with a highlight, computed for each pixel.
void setUpShader() {
  setUpLitTexture();
  const auto add = [](GLuint program, GLenum stage, const char* text) {
    const GLuint shader = glCreateShader(stage);
    glShaderSource(shader, 1, &text, nullptr);
    glCompileShader(shader);
    glAttachShader(program, shader);
  };
  const GLuint program = glCreateProgram();
  add(program, GL_VERTEX_SHADER,
      "varying vec3 normal, place;"
      "void main() { normal = gl_NormalMatrix * gl_Normal; place = vec3(gl_ModelViewMatrix * gl_Vertex);"
      " gl_TexCoord[0] = gl_MultiTexCoord0; gl_Position = ftransform(); }");
  add(program, GL_FRAGMENT_SHADER,
      "varying vec3 normal, place; uniform sampler2D image;"
      "void main() { vec3 n = normalize(normal), l = normalize(vec3(2.0, 3.0, 1.0) - place), v = normalize(-place);"
      " float diffuse = max(dot(n, l), 0.0), shine = pow(max(dot(reflect(-l, n), v), 0.0), 16.0);"
      " vec4 base = texture2D(image, gl_TexCoord[0].xy);"
      " gl_FragColor = vec4(base.rgb * (0.2 + diffuse) + vec3(shine), base.a); }");
  glLinkProgram(program);
  glUseProgram(program);
  glNewList(1, GL_COMPILE);
  ball(20, 20);
  glEndList();
}

void drawShader() {
  turn();
  glCallList(1);
}

void clear() { glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT); }

}  // namespace

const std::vector<Scene> scenes = {
    {"clear and swap", clear, width, height},
    {"a room with light maps and fog", drawRoom, width, height, 1, 1, false, false, setUpRoom},
    {"smoke", drawList, width, height, 1, 1, false, false, setUpSmoke},
    {"a shader's light", drawShader, width, height, 1, 1, false, false, setUpShader},
};
