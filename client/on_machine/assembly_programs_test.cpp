// Random ARB programs must draw what the model computes, while their parameters and GL's state change.
#define GL_GLEXT_PROTOTYPES
#include "client/on_machine/assembly_programs.h"

#include "client/on_machine/shading_pictures.h"

namespace shading {
namespace {

class AssemblyPrograms : public Pictures {
 protected:
  static constexpr GLenum targets[] = {GL_VERTEX_PROGRAM_ARB, GL_FRAGMENT_PROGRAM_ARB};

  std::string load(Model& model) override {
    for (const Stage stage : {Stage::VERTEX, Stage::FRAGMENT}) {
      const GLenum target = targets[int(stage)];
      const std::string text = static_cast<AssemblyProgram&>(model).source(stage);
      glBindProgramARB(target, 1 + GLuint(stage));
      glProgramStringARB(target, GL_PROGRAM_FORMAT_ASCII_ARB, GLsizei(text.size()), text.data());
      if (glGetError()) return reinterpret_cast<const char*>(glGetString(GL_PROGRAM_ERROR_STRING_ARB));
      glEnable(target);
    }
    return "";
  }
  void unload() override {
    for (const GLenum target : targets) glDisable(target);
  }
  void changeConstants(Model& model, bool all, std::mt19937& random) override {
    int at = static_cast<AssemblyProgram&>(model).constants.at;
    for (const GLenum target : targets)
      for (const bool own : {false, true})
        for (GLuint i = 0; i < AssemblyProgram::constantsOfAKind; ++i, at += 4) {
          if (!all && random() % 3) continue;
          GLfloat values[4];
          for (int j = 0; j < 4; ++j)
            values[j] = GLfloat((model.memory[std::size_t(at + j)] = someNumber(floats(), random)).value);
          (own ? glProgramLocalParameter4fvARB : glProgramEnvParameter4fvARB)(target, i, values);
        }
  }
};

TEST_F(AssemblyPrograms, MatchTheModel) {
  const std::vector<Variable> attributes = vertexVariables(), state = stateVariables();
  compareMany([&](unsigned seed) { return std::make_unique<AssemblyProgram>(seed, attributes, state); });
}

}  // namespace
}  // namespace shading
