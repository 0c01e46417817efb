// Programs of the shading language made by chance draw what the language says, on the chip and by the processor.
// SHADING_PROGRAMS=count and SHADING_PROGRAM=seed ask for more of them, or for others.
#define GL_GLEXT_PROTOTYPES
#include "client/on_machine/shading_programs.h"

#include <cstdio>
#include <cstdlib>
#include <sstream>

#include "client/on_machine/program.h"
#include "client/on_machine/shading_state.h"
// Behind the test library, as all of X.
#include <GL/glext.h>

namespace {

using namespace shading;
using std::size_t;

constexpr int size = 32, draws = 3;
constexpr float corners[3][2] = {{-1, -1}, {1, -1}, {-1, 1}};

struct Difference {
  bool found = false, drawn = false;
  std::string text;
};

class ShadingPrograms : public testing::Test {
 protected:
  ShadingPrograms() {
    for (const char* software : {"0", "1"}) {
      setenv("lnx_SoftwareRendering", software, 1);
      contexts.push_back(program.createContext());
      glXMakeCurrent(program.display, window, contexts.back());
      prepare();
    }
    unsetenv("lnx_SoftwareRendering");
  }

  // ---- Textures ----
  static std::vector<Sampler> makeSamplers() {
    std::mt19937 random(5);
    std::vector<Sampler> samplers = {{"image1", 1, false, {}}, {"image2", 2, false, {}}, {"image3", 3, false, {}},
                                     {"cube", 0, false, {}},   {"shadow1", 1, true, {}}, {"shadow2", 2, true, {}}};
    for (Sampler& sampler : samplers) {
      const int n = Sampler::size, count = sampler.dimensions ? int(std::pow(n, sampler.dimensions)) : 6 * n * n;
      for (int i = 0; i < count; ++i) {
        std::array<double, 4> texel;
        for (double& value : texel) value = double(random() % 256) / 255;
        sampler.texels.push_back(texel);
      }
    }
    return samplers;
  }
  static void prepare() {
    const std::vector<Sampler> samplers = makeSamplers();
    for (size_t unit = 0; unit < samplers.size(); ++unit) {
      const Sampler& sampler = samplers[unit];
      constexpr GLenum targets[] = {GL_TEXTURE_CUBE_MAP, GL_TEXTURE_1D, GL_TEXTURE_2D, GL_TEXTURE_3D};
      const GLenum target = targets[sampler.dimensions];
      glActiveTexture(GLenum(GL_TEXTURE0 + unit));
      glBindTexture(target, GLuint(unit + 1));
      std::vector<GLubyte> bytes;
      std::vector<GLfloat> depths;
      for (const auto& texel : sampler.texels) {
        for (const double value : texel) bytes.push_back(GLubyte(std::lround(value * 255)));
        depths.push_back(GLfloat(texel[0]));
      }
      constexpr int n = Sampler::size;
      const GLenum format = sampler.shadow ? GL_DEPTH_COMPONENT : GL_RGBA,
                   type = sampler.shadow ? GL_FLOAT : GL_UNSIGNED_BYTE;
      const GLint inner = sampler.shadow ? GL_DEPTH_COMPONENT24 : GL_RGBA8;
      const void* data = sampler.shadow ? static_cast<const void*>(depths.data()) : bytes.data();
      if (sampler.dimensions == 1) glTexImage1D(target, 0, inner, n, 0, format, type, data);
      if (sampler.dimensions == 2) glTexImage2D(target, 0, inner, n, n, 0, format, type, data);
      if (sampler.dimensions == 3) glTexImage3D(target, 0, inner, n, n, n, 0, format, type, data);
      if (!sampler.dimensions)
        for (unsigned face = 0; face < 6; ++face)
          glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, 0, inner, n, n, 0, format, type,
                       &bytes[face * n * n * 4]);
      glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
      glTexParameteri(target, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
      if (sampler.shadow) glTexParameteri(target, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_R_TO_TEXTURE);
    }
    glActiveTexture(GL_TEXTURE0);
    glClearColor(0, 0, 0, 0);
    glEnable(GL_DEPTH_TEST);
    glDepthFunc(GL_ALWAYS);
  }

  // ---- Values ----
  static void setUniform(GLhandleARB handle, shading::Program& made, const std::string& name, const Type& type,
                         int at) {
    if (type.base == Base::STRUCTURE) {
      for (int i = 0; i < std::max(type.length, 1); ++i)
        for (const Variable& member : made.structures[size_t(type.structure)].members)
          setUniform(handle, made, name + (type.length ? "[" + std::to_string(i) + "]" : "") + "." + member.name,
                     member.type, at + i * made.sizeOf(type.element()) + member.at);
      return;
    }
    std::vector<GLfloat> floats;
    std::vector<GLint> ints;
    for (int i = 0; i < made.sizeOf(type); ++i) {
      floats.push_back(GLfloat(made.memory[size_t(at + i)].value));
      ints.push_back(GLint(floats.back()));
    }
    const GLint location = glGetUniformLocationARB(handle, name.c_str());
    const GLsizei count = std::max(type.length, 1);
    if (type.isMatrix()) {
      constexpr decltype(&glUniformMatrix2fvARB) setters[] = {glUniformMatrix2fvARB, glUniformMatrix3fvARB,
                                                              glUniformMatrix4fvARB};
      setters[type.rows - 2](location, count, GL_FALSE, floats.data());
    } else if (type.base == Base::FLOAT) {
      constexpr decltype(&glUniform1fvARB) setters[] = {glUniform1fvARB, glUniform2fvARB, glUniform3fvARB,
                                                        glUniform4fvARB};
      setters[type.rows - 1](location, count, floats.data());
    } else {
      constexpr decltype(&glUniform1ivARB) setters[] = {glUniform1ivARB, glUniform2ivARB, glUniform3ivARB,
                                                        glUniform4ivARB};
      setters[type.rows - 1](location, count, ints.data());
    }
  }
  static void chooseValues(shading::Program& made, const Type& type, int at, std::mt19937& random) {
    if (type.base == Base::STRUCTURE) {
      for (int i = 0; i < std::max(type.length, 1); ++i)
        for (const Variable& member : made.structures[size_t(type.structure)].members)
          chooseValues(made, member.type, at + i * made.sizeOf(type.element()) + member.at, random);
      return;
    }
    for (int i = 0; i < made.sizeOf(type); ++i) {
      const int from = int(random() % 29) - 10;
      made.memory[size_t(at + i)] = {type.base == Base::BOOL  ? (from & 1)
                                     : type.base == Base::INT ? from / 4
                                                              : from / 8.0,
                                     0};
    }
  }

  // ---- Drawing ----
  static std::string log(GLhandleARB object) {
    std::string text(4096, '\0');
    GLsizei length = 0;
    glGetInfoLogARB(object, 4096, &length, text.data());
    text.resize(size_t(length));
    return text;
  }
  static GLhandleARB link(const shading::Program& made, std::string& complaint) {
    const GLhandleARB handle = glCreateProgramObjectARB();
    for (const auto& [stage, apart] :
         {std::pair{Stage::VERTEX, false}, {Stage::VERTEX, true}, {Stage::FRAGMENT, true}, {Stage::FRAGMENT, false}}) {
      const std::string source = made.source(stage, apart);
      if (source.empty()) continue;
      const GLhandleARB shader =
          glCreateShaderObjectARB(stage == Stage::VERTEX ? GL_VERTEX_SHADER_ARB : GL_FRAGMENT_SHADER_ARB);
      const char* text = source.c_str();
      glShaderSourceARB(shader, 1, &text, nullptr);
      glCompileShaderARB(shader);
      GLint compiled = 0;
      glGetObjectParameterivARB(shader, GL_OBJECT_COMPILE_STATUS_ARB, &compiled);
      if (!compiled) complaint = log(shader);
      glAttachObjectARB(handle, shader);
      glDeleteObjectARB(shader);
    }
    if (!complaint.empty()) return handle;
    glLinkProgramARB(handle);
    GLint linked = 0;
    glGetObjectParameterivARB(handle, GL_OBJECT_LINK_STATUS_ARB, &linked);
    linkLog = log(handle);
    if (!linked) complaint = linkLog;
    return handle;
  }

  static Difference differ(shading::Program& made, unsigned seed) {
    std::string complaint;
    const GLhandleARB handle = link(made, complaint);
    Difference difference;
    if (complaint.empty()) {
      glUseProgramObjectARB(handle);
      for (size_t i = 0; i < made.samplers.size(); ++i)
        glUniform1iARB(glGetUniformLocationARB(handle, made.samplers[i].name.c_str()), GLint(i));
      std::mt19937 random(seed);
      State state(seed);
      for (int draw = 0; draw < draws && !difference.found; ++draw) {
        if (draw) state.change();
        for (const Variable& builtIn : made.builtIns) {
          const std::vector<double>& values = state.values.at(builtIn.name);
          for (size_t i = 0; i < values.size(); ++i)
            made.memory[size_t(builtIn.at) + i] = {values[i],
                                                   isShort(values[i]) ? 0 : 1e-5 * (1 + std::abs(values[i]))};
        }
        difference = differ(made, handle, draw, random);
      }
      glUseProgramObjectARB(0);
    } else if (complaint.find("exceed") == std::string::npos && complaint.find("out of range") == std::string::npos) {
      difference = {true, false, complaint};
    }
    glDeleteObjectARB(handle);
    return difference;
  }

  static Difference differ(shading::Program& made, GLhandleARB handle, int draw, std::mt19937& random) {
    for (const Variable& uniform : made.uniforms)
      if (!draw || random() % 3 == 0) {
        chooseValues(made, uniform.type, uniform.at, random);
        setUniform(handle, made, uniform.name, uniform.type, uniform.at);
      }
    const std::vector<Number> before = made.memory;
    std::array<std::vector<Number>, 3> after;
    std::array<double, 3> w;
    bool known = true;
    std::vector<GLint> locations;
    for (const Variable& attribute : made.attributes)
      locations.push_back(glGetAttribLocationARB(handle, attribute.name.c_str()));
    const bool front = random() % 4;
    const double height = double(int(random() % 15) - 7) / 8;
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glFrontFace(front ? GL_CCW : GL_CW);
    glBegin(GL_TRIANGLES);
    for (size_t corner = 0; corner < 3; ++corner) {
      made.memory = before;
      w[corner] = std::array{1.0, 0.5, 2.0}[random() % 3];
      for (size_t number = 0; number < locations.size(); ++number) {
        const Variable& attribute = made.attributes[number];
        chooseValues(made, attribute.type, attribute.at, random);
        Number* const values = &made.memory[size_t(attribute.at)];
        if (attribute.name == "gl_Vertex") {
          const double position[] = {corners[corner][0] * w[corner], corners[corner][1] * w[corner], height * w[corner],
                                     w[corner]};
          for (size_t i = 0; i < 4; ++i) values[i] = {position[i], 0};
          continue;
        }
        GLfloat given[4] = {0, 0, 0, 1};
        for (int i = 0; i < attribute.type.rows; ++i) given[i] = GLfloat(values[i].value);
        const std::string& name = attribute.name;
        if (name == "gl_Color") glColor4fv(given);
        if (name == "gl_SecondaryColor") glSecondaryColor3fv(given), values[3] = {1, 0};
        if (name == "gl_Normal") glNormal3fv(given);
        if (name == "gl_FogCoord") glFogCoordf(given[0]);
        if (name.starts_with("gl_MultiTexCoord")) glMultiTexCoord4fv(GLenum(GL_TEXTURE0 + name.back() - '0'), given);
        if (locations[number] >= 0) glVertexAttrib4fvARB(GLuint(locations[number]), given);
      }
      glVertex4d(corners[corner][0] * w[corner], corners[corner][1] * w[corner], height * w[corner], w[corner]);
      try {
        made.runStage(Stage::VERTEX);
      } catch (const Unsure&) {
        known = false;
      }
      after[corner] = made.memory;
    }
    glEnd();
    made.memory = before;
    if (!known) return {};
    std::array<GLubyte, size * size * 4> picture;
    glReadPixels(0, 0, size, size, GL_RGBA, GL_UNSIGNED_BYTE, picture.data());
    std::array<GLfloat, size * size> depths;
    if (made.writesDepth) glReadPixels(0, 0, size, size, GL_DEPTH_COMPONENT, GL_FLOAT, depths.data());
    GLdouble range[2];
    glGetDoublev(GL_DEPTH_RANGE, range);
    for (int at = 0; at < size * size; at += 37) {
      const int x = at % size, y = at / size;
      if (x + y > size - 3) continue;
      std::array<double, 3> share = {0, (x + 0.5) / size, (y + 0.5) / size};
      share[0] = 1 - share[1] - share[2];
      double sum = 0;
      for (size_t i = 0; i < 3; ++i) sum += share[i] /= w[i];
      made.memory[size_t(made.facing.at)] = {double(front), 0};
      const double z = range[0] + (range[1] - range[0]) * (height + 1) / 2;
      const double window[] = {x + 0.5, y + 0.5, z, sum};
      for (size_t i = 0; i < 4; ++i)
        made.memory[size_t(made.position.at) + i] = {window[i], i < 2 ? 0x1p-8 : 1e-3 * window[i]};
      for (const Variable& varying : made.varyings)
        for (int i = 0; i < made.sizeOf(varying.type); ++i) {
          Number& number = made.memory[size_t(varying.at + i)];
          number = {0, 0};
          double most = 0;
          for (size_t corner = 0; corner < 3; ++corner) {
            Number there = after[corner][size_t(varying.at + i)];
            if (varying.read) there.value = std::clamp(there.value, 0.0, 1.0);
            number.value += there.value * share[corner] / sum;
            number.error = std::max(number.error, there.error);
            most = std::max(most, std::abs(there.value));
          }
          number.error += most * 0x1p-12;
          if (varying.read) number.error += 3e-3;
        }
      ++pixelsSeen;
      std::array<double, 5> wanted = {0, 0, 0, 0, 1}, errors = {};
      const size_t channels = made.writesDepth ? 5 : 4;
      try {
        if (made.runStage(Stage::FRAGMENT))
          for (size_t i = 0; i < channels; ++i) {
            const Number& number = made.memory[size_t(i < 4 ? made.color.at + int(i) : made.depth.at)];
            wanted[i] = std::clamp(number.value, 0.0, 1.0);
            errors[i] = number.error;
          }
      } catch (const Unsure&) {
        continue;
      }
      for (size_t i = 0; i < channels; ++i) {
        if (errors[i] > 0.1) continue;
        ++valuesCompared;
        const double found = i < 4 ? picture[size_t(at) * 4 + i] / 255.0 : depths[size_t(at)];
        if (std::abs(found - wanted[i]) < errors[i] + 1.2 / 255) continue;
        std::ostringstream text;
        text << "draw " << draw << ", pixel " << x << ", " << y << ", channel " << i << ": " << found << " for "
             << wanted[i] << " +- " << errors[i];
        return {true, true, text.str()};
      }
    }
    made.memory = before;
    return {};
  }

  // ---- Shorter programs that still differ ----
  static void collect(const Piece& piece, std::vector<Piece>& all) {
    if (piece->instead) return collect(piece->instead, all);
    all.push_back(piece);
    for (const Piece& part : piece->parts) collect(part, all);
  }
  static void reduce(shading::Program& made, unsigned seed, bool drawn) {
    const std::vector<Number> before = made.memory;
    for (bool again = true; again;) {
      again = false;
      std::vector<Piece> all;
      for (const Piece& root : made.roots()) collect(root, all);
      for (const Piece& piece : all) {
        if (piece->fixed || piece->instead || piece->form.empty()) continue;
        std::vector<Piece> others;
        if (piece->type.base == Base::NOTHING) {
          others.push_back(
              std::make_shared<Node>(Type{}, "", std::vector<Piece>{}, [](const Node&) { return Value{}; }));
          for (const Piece& part : piece->parts)
            if (part->type.base == Base::NOTHING) others.push_back(part);
        } else if (!piece->parts.empty() || piece->find) {
          if (const Piece simple = made.simple(piece->type)) others.push_back(simple);
          for (const Piece& part : piece->parts)
            if (part->type == piece->type && !piece->find) others.push_back(part);
        }
        for (const Piece& other : others) {
          piece->instead = other;
          made.memory = before;
          const Difference difference = differ(made, seed);
          if (difference.found && difference.drawn == drawn) {
            again = true;
            break;
          }
          piece->instead = nullptr;
        }
      }
    }
    made.memory = before;
  }

  const ::Program program{{GLX_RGBA, GLX_DOUBLEBUFFER, GLX_RED_SIZE, 8, GLX_ALPHA_SIZE, 8, GLX_DEPTH_SIZE, 24}};
  const Window window = program.createWindow(size, size);
  std::vector<GLXContext> contexts;
  static inline std::string linkLog;
  static inline long pixelsSeen = 0, valuesCompared = 0;
};

unsigned number(const char* name, unsigned otherwise) {
  const char* const text = std::getenv(name);
  return text ? unsigned(std::strtoul(text, nullptr, 0)) : otherwise;
}

TEST_F(ShadingPrograms, DrawWhatTheirTextSays) {
  const unsigned first = number("SHADING_PROGRAM", 1), count = number("SHADING_PROGRAMS", 30);
  const std::vector<Variable> attributes = {{.name = "gl_Vertex", .type = floats(4), .writable = false},
                                            {.name = "gl_Color", .type = floats(4), .writable = false},
                                            {.name = "gl_SecondaryColor", .type = floats(4), .writable = false},
                                            {.name = "gl_Normal", .type = floats(3), .writable = false},
                                            {.name = "gl_FogCoord", .type = floats(), .writable = false},
                                            {.name = "gl_MultiTexCoord0", .type = floats(4), .writable = false},
                                            {.name = "gl_MultiTexCoord3", .type = floats(4), .writable = false}};
  std::vector<Variable> builtIns;
  for (const auto& [name, values] : State(0).values) {
    const int count = int(values.size());
    builtIns.push_back({.name = name, .type = count == 16 ? matrix(4) : count == 9 ? matrix(3) : floats(count)});
  }
  int onChip = 0, linked = 0;
  for (unsigned seed = first; seed < first + count; ++seed)
    for (size_t road = 0; road < contexts.size(); ++road) {
      glXMakeCurrent(program.display, window, contexts[road]);
      shading::Program made(seed, attributes, builtIns, makeSamplers());
      linkLog.clear();
      printf("%s----\n%s\n", made.source(Stage::VERTEX).c_str(), made.source(Stage::FRAGMENT).c_str());
      const Difference difference = differ(made, seed);
      linked += !linkLog.empty();
      onChip += linkLog.find("fragment shader will run in hardware") != std::string::npos;
      if (!difference.found) continue;
      shading::Program shorter(seed, attributes, builtIns, makeSamplers());
      reduce(shorter, seed, difference.drawn);
      ADD_FAILURE() << "SHADING_PROGRAM=" << seed << (road ? " by the processor: " : " on the chip: ")
                    << differ(shorter, seed).text << "\n"
                    << shorter.source(Stage::VERTEX, true) << "--\n"
                    << shorter.source(Stage::VERTEX) << "----\n"
                    << shorter.source(Stage::FRAGMENT, true) << "--\n"
                    << shorter.source(Stage::FRAGMENT) << linkLog;
    }
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
  if (std::getenv("SHADING_PROGRAMS"))
    std::printf("%d of %d on the chip, %ld values of %ld pixels\n", onChip, linked, valuesCompared, pixelsSeen);
  EXPECT_GT(valuesCompared, pixelsSeen / 4);
}

}  // namespace
