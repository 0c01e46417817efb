// Random programs in all shading languages, replaced from draw to draw. The first draw after each change must be right:
// an application that loads programs while it runs shows that one to its user.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <cmath>
#include <cstdlib>
#include <optional>
#include <random>
#include <string>

#include "client/context/shaders/shader_table.h"
#include "client/core/gl_zox.h"
#include "client/on_machine/fragments.h"

extern "C" {
GLuint glGenFragmentShadersZOX(GLuint);
void glBindFragmentShaderZOX(GLuint);
void glBeginFragmentShaderZOX();
void glEndFragmentShaderZOX();
void glPassTexCoordZOX(GLuint, GLuint, GLenum);
void glSetFragmentShaderConstantZOX(GLuint, const GLfloat*);
void glColorFragmentOp1ZOX(GLenum, GLuint, GLuint, GLuint, GLuint, GLuint, GLuint);
void glColorFragmentOp2ZOX(GLenum, GLuint, GLuint, GLuint, GLuint, GLuint, GLuint, GLuint, GLuint, GLuint);
void glColorFragmentOp3ZOX(GLenum, GLuint, GLuint, GLuint, GLuint, GLuint, GLuint, GLuint, GLuint, GLuint, GLuint,
                           GLuint, GLuint);
}

namespace {

using Vec4 = std::array<float, 4>;
using Four = std::array<Vec4, 4>;

enum Language { FIXED, TEXT, GLSL, OPERATIONS };

struct Form {
  const char *text, *glsl;
  GLenum operation;  // 0: OPERATIONS has no such instruction
  int sources;
  float (*value)(const Vec4& a, const Vec4& b, const Vec4& c, std::size_t i);
};
float dot(const Vec4& a, const Vec4& b, std::size_t count) {
  float sum = 0;
  for (std::size_t i = 0; i < count; ++i) sum += a[i] * b[i];
  return sum;
}
#define FORM(text, glsl, operation, sources, expression)                                             \
  {                                                                                                  \
    text, glsl, operation, sources, [](const Vec4& a, const Vec4& b, const Vec4& c, std::size_t i) { \
      (void)a, (void)b, (void)c, (void)i;                                                            \
      return float(expression);                                                                      \
    }                                                                                                \
  }
const Form forms[] = {
    FORM("MOV", "a", SHADER_MOV, 1, a[i]),
    FORM("ADD", "a + b", SHADER_ADD, 2, a[i] + b[i]),
    FORM("SUB", "a - b", SHADER_SUB, 2, a[i] - b[i]),
    FORM("MUL", "a * b", SHADER_MUL, 2, a[i] * b[i]),
    FORM("MAD", "a * b + c", SHADER_MAD, 3, a[i] * b[i] + c[i]),
    FORM("DP3", "vec4(dot(a.xyz, b.xyz))", SHADER_DOT3, 2, dot(a, b, 3)),
    FORM("DP4", "vec4(dot(a, b))", 0, 2, dot(a, b, 4)),
    FORM("MAX", "max(a, b)", 0, 2, std::max(a[i], b[i])),
    FORM("MIN", "min(a, b)", 0, 2, std::min(a[i], b[i])),
    FORM("ABS", "abs(a)", 0, 1, std::fabs(a[i])),
    FORM("XPD", "vec4(cross(a.xyz, b.xyz), 0.0)", 0, 2,
         i == 3 ? 0 : a[(i + 1) % 3] * b[(i + 2) % 3] - a[(i + 2) % 3] * b[(i + 1) % 3]),
};

struct Source {
  char file;  // r: register, i: input, p: parameter
  std::size_t index;
  std::array<std::size_t, 4> select;
  bool negate;
};
struct Step {
  const Form* form;
  std::size_t to;
  unsigned mask;
  Source source[3];
};

// A random program with four registers. They start with the parameters; OPERATIONS loads coordinates into the first
// three.
class Play {
 public:
  Play(std::mt19937& random, Language language) : language_(language) {
    const auto below = [&](std::size_t limit) { return random() % limit; };
    for (std::size_t count = 2 + below(language == OPERATIONS ? 4 : 10); count--;) {
      Step step;
      do step.form = &forms[below(std::size(forms))];
      while (language == OPERATIONS && !step.form->operation);
      step.to = below(3);
      const bool noW = language == OPERATIONS || step.form->text == std::string("XPD");
      step.mask = noW ? 7 : 15;
      if (!below(3)) step.mask = 1 + static_cast<unsigned>(below(step.mask));
      for (Source& s : step.source) {
        s = {"rrip" [below(4)], below(4), { 0, 1, 2, 3 }, !below(4)};
        if (language == OPERATIONS && s.file == 'i') s.index = 0;  // the primary colour
        // An operation reads at most two constants.
        if (language == OPERATIONS && &s == &step.source[2]) s.file = 'r';
        if (const std::size_t one = below(language == OPERATIONS ? 3 : 4); !below(3))
          s.select.fill(one);
        else if (language != OPERATIONS && !below(2))
          for (std::size_t& c : s.select) c = below(4);
      }
      steps_.push_back(step);
    }
  }

  // Empty: a value became so large that rounding errors would show.
  std::optional<Vec4> run(const Four& inputs, const Four& parameters) const {
    Four r = parameters;
    if (language_ == OPERATIONS) std::copy_n(inputs.begin() + 1, 3, r.begin());
    for (const Step& step : steps_) {
      Vec4 read[3] = {};
      for (int s = 0; s < step.form->sources; ++s) {
        const Source& from = step.source[s];
        const Vec4& v = (from.file == 'r' ? r : from.file == 'i' ? inputs : parameters)[from.index];
        for (std::size_t c = 0; c < 4; ++c) read[s][c] = from.negate ? -v[from.select[c]] : v[from.select[c]];
      }
      for (std::size_t c = 0; c < 4; ++c) {
        if (!(step.mask >> c & 1)) continue;
        r[step.to][c] = step.form->value(read[0], read[1], read[2], c);
        if (!(std::fabs(r[step.to][c]) < 6)) return {};
      }
    }
    Vec4 color;
    for (std::size_t c = 0; c < 4; ++c) color[c] = std::clamp(0.2f * r[0][c] + 0.5f, 0.0f, 1.0f);
    return color;
  }

  std::string text(bool fragment) const {
    const std::string stage = fragment ? "fragment" : "vertex";
    std::string code = fragment ? "!!ARBfp1.0\n" : "!!ARBvp1.0\nOPTION ARB_position_invariant;\n";
    code += "TEMP r0, r1, r2, r3;\n";
    for (const char i : {'0', '1', '2', '3'}) code += std::string("MOV r") + i + ", program.env[" + i + "];\n";
    if (!fragment)
      for (const char i : {'0', '1', '2'})
        code += std::string("MOV result.texcoord[") + i + "], vertex.texcoord[" + i + "];\n";
    for (const Step& step : steps_) {
      code += step.form->text + std::string(" r") + std::to_string(step.to) + "." + letters(step.mask);
      for (int s = 0; s < step.form->sources; ++s) {
        const Source& from = step.source[s];
        const std::string number = std::to_string(from.index);
        code += from.negate ? ", -" : ", ";
        code += from.file == 'r'   ? "r" + number
                : from.file == 'p' ? "program.env[" + number + "]"
                : from.index       ? stage + ".texcoord[" + std::to_string(from.index - 1) + "]"
                                   : stage + ".color";
        code += "." + letters(from.select);
      }
      code += ";\n";
    }
    return code + "MAD result.color, r0, 0.2, 0.5;\nEND\n";
  }

  std::string glsl(bool fragment) const {
    std::string code = "uniform vec4 p[4]; void main() { vec4 r0 = p[0], r1 = p[1], r2 = p[2], r3 = p[3], a, b, c;\n";
    if (!fragment)
      for (const char i : {'0', '1', '2'}) code += std::string("gl_TexCoord[") + i + "] = gl_MultiTexCoord" + i + ";\n";
    for (const Step& step : steps_) {
      for (int s = 0; s < step.form->sources; ++s) {
        const Source& from = step.source[s];
        const std::string number = std::to_string(from.index), set = std::to_string(from.index - 1);
        code += std::string(1, "abc"[s]) + (from.negate ? " = -" : " = ");
        code += from.file == 'r'   ? "r" + number
                : from.file == 'p' ? "p[" + number + "]"
                : !from.index      ? "gl_Color"
                : fragment         ? "gl_TexCoord[" + set + "]"
                                   : "gl_MultiTexCoord" + set;
        code += "." + letters(from.select) + "; ";
      }
      const std::string to = letters(step.mask);
      code += "r" + std::to_string(step.to) + "." + to + " = (" + step.form->glsl + ")." + to + ";\n";
    }
    code += fragment ? "gl_FragColor" : "gl_Position = ftransform(); gl_FrontColor";
    return code + " = r0 * 0.2 + 0.5; }\n";
  }

  void operations() const {
    const auto reg = [](std::size_t i) { return SHADER_REG_0 + static_cast<GLuint>(i); };
    const auto constant = [](std::size_t i) { return SHADER_CON_0 + static_cast<GLuint>(i); };
    glBeginFragmentShaderZOX();
    for (GLuint i = 0; i < 3; ++i) glPassTexCoordZOX(reg(i), GL_TEXTURE0 + i, SHADER_SWIZZLE_STR);
    glColorFragmentOp1ZOX(SHADER_MOV, reg(3), 0, 0, constant(3), GL_NONE, 0);
    for (const Step& step : steps_) {
      GLuint s[3][3];
      for (int i = 0; i < 3; ++i) {
        const Source& from = step.source[i];
        s[i][0] = from.file == 'r'   ? reg(from.index)
                  : from.file == 'p' ? constant(from.index)
                                     : GLuint{GL_PRIMARY_COLOR};
        s[i][1] = from.select[1] != from.select[0] ? GL_NONE : static_cast<GLuint>(GL_RED + from.select[0]);
        s[i][2] = from.negate ? GLuint{ARGUMENT_NEGATE} : 0;
      }
      const auto& [a, b, c] = s;
      const GLenum op = step.form->operation;
      if (step.form->sources == 1)
        glColorFragmentOp1ZOX(op, reg(step.to), step.mask, 0, a[0], a[1], a[2]);
      else if (step.form->sources == 2)
        glColorFragmentOp2ZOX(op, reg(step.to), step.mask, 0, a[0], a[1], a[2], b[0], b[1], b[2]);
      else
        glColorFragmentOp3ZOX(op, reg(step.to), step.mask, 0, a[0], a[1], a[2], b[0], b[1], b[2], c[0], c[1], c[2]);
    }
    glColorFragmentOp3ZOX(SHADER_MAD, reg(0), 0, 0, reg(0), GL_NONE, 0, constant(4), GL_NONE, 0, constant(5), GL_NONE,
                          0);
    glEndFragmentShaderZOX();
  }

 private:
  static std::string letters(unsigned mask) {
    std::string result;
    for (std::size_t c = 0; c < 4; ++c)
      if (mask >> c & 1) result += "xyzw"[c];
    return result;
  }
  static std::string letters(const std::array<std::size_t, 4>& select) {
    std::string result;
    for (const std::size_t c : select) result += "xyzw"[c];
    return result;
  }

  Language language_;
  std::vector<Step> steps_;
};

class FirstDraws : public Fragments {
 protected:
  static void load(GLenum target, const std::string& text) {
    glProgramStringARB(target, GL_PROGRAM_FORMAT_ASCII_ARB, static_cast<GLsizei>(text.size()), text.data());
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR}) << glGetString(GL_PROGRAM_ERROR_STRING_ARB) << "\n" << text;
  }
  static void attach(GLhandleARB to, GLenum type, const std::string& source) {
    const GLhandleARB shader = glCreateShaderObjectARB(type);
    const char* text = source.c_str();
    glShaderSourceARB(shader, 1, &text, nullptr);
    glCompileShaderARB(shader);
    glAttachObjectARB(to, shader);
    glDeleteObjectARB(shader);
  }
};

// In the environment, DRAWS=5000 sets the number of draws, SEED=2 the seed.
TEST_F(FirstDraws, MatchTheModel) {
  const auto setting = [](const char* name, int otherwise) {
    const char* const given = std::getenv(name);
    return given ? std::atoi(given) : otherwise;
  };
  std::mt19937 random(static_cast<unsigned>(setting("SEED", 1)));
  const auto number = [&](float minimum) { return std::uniform_real_distribution<float>(minimum, 1.5f)(random); };
  glBindProgramARB(GL_VERTEX_PROGRAM_ARB, 1);
  glBindProgramARB(GL_FRAGMENT_PROGRAM_ARB, 2);
  glBindFragmentShaderZOX(glGenFragmentShadersZOX(1));
  constexpr GLfloat scale[] = {0.2f, 0.2f, 0.2f, 0.2f}, half[] = {0.5f, 0.5f, 0.5f, 0.5f};
  glSetFragmentShaderConstantZOX(SHADER_CON_0 + 4, scale);
  glSetFragmentShaderConstantZOX(SHADER_CON_0 + 5, half);

  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
  Language vertex = FIXED, fragment = FIXED;
  Play vertexPlay(random, FIXED), fragmentPlay(random, FIXED);
  GLhandleARB linked = 0;
  int compared = 0;
  for (int draw = 0, draws = setting("DRAWS", 300); draw < draws && !HasFailure(); ++draw) {
    if (random() % 4) {
      vertex = static_cast<Language>(random() % 3);
      fragment = static_cast<Language>(random() % 4);
      vertexPlay = Play(random, vertex);
      fragmentPlay = Play(random, fragment);
      if (vertex == TEXT) load(GL_VERTEX_PROGRAM_ARB, vertexPlay.text(false));
      if (fragment == TEXT) load(GL_FRAGMENT_PROGRAM_ARB, fragmentPlay.text(true));
      if (fragment == OPERATIONS) fragmentPlay.operations();
      EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR}) << "draw " << draw;
      glUseProgramObjectARB(0);
      if (linked) glDeleteObjectARB(linked);
      linked = 0;
      if (vertex == GLSL || fragment == GLSL) {
        linked = glCreateProgramObjectARB();
        if (vertex == GLSL) attach(linked, GL_VERTEX_SHADER_ARB, vertexPlay.glsl(false));
        if (fragment == GLSL) attach(linked, GL_FRAGMENT_SHADER_ARB, fragmentPlay.glsl(true));
        glLinkProgramARB(linked);
        glUseProgramObjectARB(linked);
      }
      const auto enable = [](GLenum what, bool on) { (on ? glEnable : glDisable)(what); };
      enable(GL_VERTEX_PROGRAM_ARB, vertex == TEXT);
      enable(GL_FRAGMENT_PROGRAM_ARB, fragment == TEXT);
      enable(GL_FRAGMENT_SHADER_ZOX, fragment == OPERATIONS);
    }
    Four inputs, parameters;
    for (Vec4& v : inputs)
      for (float& x : v) x = number(&v == &inputs[0] ? 0 : -1.5f);
    for (float& x : inputs[0]) x /= 1.5f;
    for (Vec4& v : parameters)
      for (float& x : v) x = number(fragment == OPERATIONS ? 0 : -1.5f) / 1.5f;
    for (GLuint i = 0; i < 4; ++i) {
      glProgramEnvParameter4fvARB(GL_VERTEX_PROGRAM_ARB, i, parameters[i].data());
      glProgramEnvParameter4fvARB(GL_FRAGMENT_PROGRAM_ARB, i, parameters[i].data());
      glSetFragmentShaderConstantZOX(SHADER_CON_0 + i, parameters[i].data());
      if (i) glMultiTexCoord4fv(GL_TEXTURE0 + i - 1, inputs[i].data());
    }
    if (linked) glUniform4fvARB(glGetUniformLocationARB(linked, "p"), 4, parameters[0].data());
    glColor4fv(inputs[0].data());
    glClear(GL_COLOR_BUFFER_BIT);
    quad();
    std::array<GLubyte, 4> found;
    glReadPixels(size / 2, size / 2, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, found.data());

    std::optional<Vec4> color = inputs[0];
    if (vertex != FIXED) color = vertexPlay.run(inputs, parameters);
    if (color && fragment != FIXED) {
      inputs[0] = *color;
      color = fragmentPlay.run(inputs, parameters);
    }
    if (!color) continue;
    ++compared;
    for (std::size_t c = 0; c < 3; ++c)
      EXPECT_NEAR(found[c], (*color)[c] * 255, 3) << "draw " << draw << ", channel " << c << "\n"
                                                  << (vertex == GLSL ? vertexPlay.glsl(false)
                                                      : vertex       ? vertexPlay.text(false)
                                                                     : "")
                                                  << (fragment == GLSL ? fragmentPlay.glsl(true)
                                                      : fragment       ? fragmentPlay.text(true)
                                                                       : "");
  }
  EXPECT_GT(compared, 150);
  glUseProgramObjectARB(0);
}

}  // namespace
