// Random GLSL programs must draw what the model computes.
#define GL_GLEXT_PROTOTYPES
#include "client/on_machine/shading_programs.h"

#include "client/on_machine/shading_pictures.h"

namespace shading {
namespace {

using std::size_t;

class ShadingPrograms : public Pictures {
 protected:
  static std::string log(GLhandleARB object) {
    std::string text(4096, '\0');
    GLsizei length = 0;
    glGetInfoLogARB(object, 4096, &length, text.data());
    text.resize(size_t(length));
    return text;
  }
  std::string load(Model& model) override {
    Program& made = static_cast<Program&>(model);
    handle = glCreateProgramObjectARB();
    for (const auto& [stage, apart] :
         {std::pair{Stage::VERTEX, false}, {Stage::VERTEX, true}, {Stage::FRAGMENT, true}, {Stage::FRAGMENT, false}}) {
      const std::string source = made.source(stage, apart);
      if (source.empty()) continue;
      const GLhandleARB shader =
          glCreateShaderObjectARB(stage == Stage::VERTEX ? GL_VERTEX_SHADER_ARB : GL_FRAGMENT_SHADER_ARB);
      const char* text = source.c_str();
      glShaderSourceARB(shader, 1, &text, nullptr);
      glCompileShaderARB(shader);
      glAttachObjectARB(handle, shader);
      glDeleteObjectARB(shader);
      GLint compiled = 0;
      glGetObjectParameterivARB(shader, GL_OBJECT_COMPILE_STATUS_ARB, &compiled);
      if (!compiled) return log(shader);
    }
    glLinkProgramARB(handle);
    GLint linked = 0;
    glGetObjectParameterivARB(handle, GL_OBJECT_LINK_STATUS_ARB, &linked);
    if (!linked) return log(handle);
    onChip += log(handle).find("fragment shader will run in hardware") != std::string::npos;
    glUseProgramObjectARB(handle);
    for (size_t i = 0; i < made.samplers.size(); ++i)
      glUniform1iARB(glGetUniformLocationARB(handle, made.samplers[i].name.c_str()), GLint(i));
    for (Variable& attribute : made.attributes) attribute.slot = glGetAttribLocationARB(handle, attribute.name.c_str());
    return "";
  }
  void unload() override {
    glUseProgramObjectARB(0);
    glDeleteObjectARB(handle);
  }
  void changeConstants(Model& model, bool all, std::mt19937& random) override {
    Program& made = static_cast<Program&>(model);
    for (const Variable& uniform : made.uniforms)
      if (all || random() % 3 == 0) {
        chooseValues(made, uniform.type, uniform.at, random);
        setUniform(made, uniform.name, uniform.type, uniform.at);
      }
  }

  int onChip = 0;

 private:
  void setUniform(Program& made, const std::string& name, const Type& type, int at) {
    if (type.base == Base::STRUCTURE) {
      for (int i = 0; i < std::max(type.length, 1); ++i)
        for (const Variable& member : made.structures[size_t(type.structure)].members)
          setUniform(made, name + (type.length ? "[" + std::to_string(i) + "]" : "") + "." + member.name, member.type,
                     at + i * made.sizeOf(type.element()) + member.at);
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
  static void chooseValues(Program& made, const Type& type, int at, std::mt19937& random) {
    if (type.base == Base::STRUCTURE) {
      for (int i = 0; i < std::max(type.length, 1); ++i)
        for (const Variable& member : made.structures[size_t(type.structure)].members)
          chooseValues(made, member.type, at + i * made.sizeOf(type.element()) + member.at, random);
      return;
    }
    for (int i = 0; i < made.sizeOf(type); ++i) made.memory[size_t(at + i)] = someNumber(type, random);
  }

  GLhandleARB handle = 0;
};

TEST_F(ShadingPrograms, MatchTheModel) {
  const std::vector<Variable> attributes = vertexVariables(), builtIns = stateVariables();
  compareMany([&](unsigned seed) { return std::make_unique<Program>(seed, attributes, builtIns); });
  EXPECT_GT(onChip, 0);
}

}  // namespace
}  // namespace shading
