#define GL_GLEXT_PROTOTYPES
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "client/context/shaders/program_table.h"
#include "client/shaders/arb/program_context.h"
#include "client/shaders/arb/stored_programs.h"
#include "client/shaders/arb/vertex_text.h"

namespace {

constexpr GLenum fragment = GL_FRAGMENT_PROGRAM_ARB, vertex = GL_VERTEX_PROGRAM_ARB;

void load(const std::string& text, GLenum target = fragment) {
  glProgramStringARB(target, GL_PROGRAM_FORMAT_ASCII_ARB, static_cast<GLsizei>(text.size()), text.data());
}

GLint ask(GLenum pname, GLenum target = fragment) {
  GLint value = -77;
  glGetProgramivARB(target, pname, &value);
  return value;
}

std::string loaded() {
  std::string text(static_cast<std::size_t>(ask(GL_PROGRAM_LENGTH_ARB)), ' ');
  glGetProgramStringARB(fragment, GL_PROGRAM_STRING_ARB, text.data());
  return text;
}

const std::string plain = "!!ARBfp1.0\nMOV result.color, fragment.color;\nEND\n";

TEST(ProgramObjects, HaveNamesForOneTarget) {
  const ProgramContext test;
  GLuint names[3];
  glGenProgramsARB(3, names);
  EXPECT_EQ(names[0], 1u);
  EXPECT_EQ(names[2], 3u);
  EXPECT_FALSE(glIsProgramARB(2));
  glBindProgramARB(fragment, 5);
  glBindProgramARB(vertex, 6);
  glGenProgramsARB(3, names);
  EXPECT_EQ(names[0], 4u);
  EXPECT_EQ(names[1], 7u);
  EXPECT_TRUE(glIsProgramARB(5));
  EXPECT_EQ(test.error(), GLenum{GL_NO_ERROR});
  glBindProgramARB(vertex, 5);
  EXPECT_EQ(test.error(), GLenum{GL_INVALID_OPERATION});
  EXPECT_EQ(ask(GL_PROGRAM_BINDING_ARB, vertex), 6);
  const GLuint deleted[] = {0, 5, 99};
  glDeleteProgramsARB(3, deleted);
  EXPECT_EQ(ask(GL_PROGRAM_BINDING_ARB), 0);
  EXPECT_FALSE(glIsProgramARB(5));
  EXPECT_EQ(test.error(), GLenum{GL_NO_ERROR});
}

TEST(ProgramObjects, KeepTheirTextAfterAnInvalidOne) {
  const ProgramContext test;
  glBindProgramARB(fragment, 1);
  EXPECT_EQ(ask(GL_PROGRAM_LENGTH_ARB), -1);
  load(plain);
  EXPECT_EQ(test.error(), GLenum{GL_NO_ERROR});
  EXPECT_EQ(loaded(), plain);
  EXPECT_EQ(ask(GL_PROGRAM_INSTRUCTIONS_ARB), 1);

  load("!!ARBfp1.0\nTEMP r; MOV r, r; MOV q, r; END");
  EXPECT_EQ(test.error(), GLenum{GL_INVALID_OPERATION});
  EXPECT_EQ(test->arbPrograms.errorPosition, 33);
  EXPECT_STREQ(test->arbPrograms.errorString, "line 2: undefined variable");
  EXPECT_EQ(loaded(), plain);
  EXPECT_EQ(ask(GL_PROGRAM_INSTRUCTIONS_ARB), 1);

  load("");
  EXPECT_EQ(test.error(), GLenum{GL_INVALID_OPERATION});
  EXPECT_EQ(test->arbPrograms.errorPosition, -1);
  glProgramStringARB(GL_TEXTURE_2D, GL_PROGRAM_FORMAT_ASCII_ARB, 3, "abc");
  EXPECT_EQ(test.error(), GLenum{GL_INVALID_ENUM});
}

// Many applications pass the `sizeof` of a string, which includes the terminating zero.
TEST(ProgramObjects, AcceptTheTerminatingZeroOfATextAsPartOfIt) {
  const ProgramContext test;
  for (const auto& [target, text] :
       {std::pair{vertex, std::string("!!ARBvp1.0\nMOV result.position, 1;\nEND\n")}, {fragment, std::string(plain)}}) {
    load(text + '\0', target);
    EXPECT_EQ(test.error(), GLenum{GL_NO_ERROR}) << text;
  }
}

TEST(ProgramObjects, FreeWhatDestroyedContextsHaveCompiled) {
  const ProgramContext first;
  glBindProgramARB(fragment, 1);
  load(plain);
  const ProgramNameTable& table = *first->arbPrograms.programTable;
  for (int i = 0; i < 3; i++) {
    const ProgramContext second;
    __glShareProgramObjects(second.get(), first.get());
    glBindProgramARB(fragment, 1);
    EXPECT_EQ(loaded(), i < 2 ? plain : "!!ARBfp1.0 END");
    EXPECT_TRUE(__glZOXFPCompileCurrentProgram(second.get(), 0));
    EXPECT_EQ(table.entries.at(1)->fragment->compiled.size(), 2u);
    if (i == 1) load("!!ARBfp1.0 END");  // makes the program that the first context has compiled obsolete
    if (i == 2) glDeleteProgramsARB(1, &table.entries.at(1)->name);
  }
  first.makeCurrent();
  EXPECT_EQ(table.slots.size(), 2u);
  EXPECT_FALSE(glIsProgramARB(1));
  EXPECT_EQ(ask(GL_PROGRAM_BINDING_ARB), 1);  // still bound here, so it has not been freed
  EXPECT_EQ(loaded(), "!!ARBfp1.0 END");
}

TEST(ProgramObjects, ReportErrorsInVertexPrograms) {
  const ProgramContext test;
  load("!!ARBvp1.0\nMOV result.position, q;\nEND", vertex);
  EXPECT_EQ(test.error(), GLenum{GL_INVALID_OPERATION});
  EXPECT_EQ(test->arbPrograms.errorPosition, 33);
  EXPECT_STREQ(test->arbPrograms.errorString, "Error on line 2: undefined source identifier (hint: 'q')");
}

TEST(ProgramObjects, ReportExceededNativeLimits) {
  const ProgramContext test;
  load(plain);
  std::string text = "!!ARBfp1.0 TEMP a; MOV a, fragment.color;";
  for (int i = 0; i < 60; i++) text += "MAD a, a, fragment.texcoord[0], a.wzyx; MAX a, a, fragment.color.secondary;";
  text += "MOV result.color, a; END";
  load(text);
  EXPECT_EQ(test.error(), GLenum{GL_INVALID_OPERATION});
  EXPECT_EQ(test->arbPrograms.errorPosition, static_cast<int>(text.size()));
  const std::string said = test->arbPrograms.errorString;
  EXPECT_TRUE(said.starts_with("Fragment program exceeded native resources:\n  Temporaries          - ")) << said;
  constexpr std::string_view count = "ALU instructions     - ";
  EXPECT_GT(std::atoi(&said[said.find(count) + count.size()]), 100) << said;
  EXPECT_EQ(loaded(), plain);
  EXPECT_TRUE(ask(GL_PROGRAM_UNDER_NATIVE_LIMITS_ARB));
}

TEST(ProgramObjects, CanBeReplacedByStoredPrograms) {
  const ProgramContext test;
  load(plain);
  std::string stored = "!!ARBfp1.0\nTEMP t;\nMOV t, fragment.color;\nMUL result.color, t, t;\nEND\n";
  for (char& c : stored) c = static_cast<char>(c ^ storedProgramKey);
  EXPECT_TRUE(loadStoredProgram(test.get(), stored));
  EXPECT_EQ(ask(GL_PROGRAM_INSTRUCTIONS_ARB), 2);
  EXPECT_EQ(loaded(), plain);
  EXPECT_EQ(test.error(), GLenum{GL_NO_ERROR});
  EXPECT_FALSE(loadStoredProgram(test.get(), ""));
}

TEST(ProgramObjects, AcceptIlTokens) {
  const ProgramContext test;
  const auto program = [](std::uint32_t last) {
    const std::uint32_t tokens[] = {1, 0x10102, 0x1FF0016, 0x110002, 71, 0x170000, 0x110002, last};
    return "!!ILfs1.0\n" + std::string(reinterpret_cast<const char*>(tokens), sizeof tokens);
  };
  load(program(40));
  EXPECT_EQ(test.error(), GLenum{GL_NO_ERROR});
  EXPECT_EQ(loaded(), program(40));
  EXPECT_EQ(test->arbPrograms.fragmentTexCoords, 4u);
  load(program(71));  // ends in the middle of an instruction
  EXPECT_EQ(test.error(), GLenum{GL_INVALID_OPERATION});
  EXPECT_EQ(loaded(), program(40));
}

TEST(ProgramObjects, HaveParameters) {
  const ProgramContext test;
  for (const GLenum target : {fragment, vertex}) {
    const GLint env = ask(GL_MAX_PROGRAM_ENV_PARAMETERS_ARB, target);
    const auto last = static_cast<GLuint>(env - 1);
    glBindProgramARB(target, target);
    glProgramEnvParameter4dARB(target, last, 1, 2, 3, 4);
    glProgramLocalParameter4fARB(target, last, 5, 6, 7, 8);
    GLdouble d[4];
    glGetProgramEnvParameterdvARB(target, last, d);
    EXPECT_EQ(d[3], 4);
    glBindProgramARB(target, 0);
    GLfloat f[4];
    glGetProgramLocalParameterfvARB(target, last, f);
    EXPECT_EQ(f[0], 0);
    glBindProgramARB(target, target);
    glGetProgramLocalParameterfvARB(target, last, f);
    EXPECT_EQ(f[0], 5);
    EXPECT_EQ(test.error(), GLenum{GL_NO_ERROR});
    for (const GLuint index : {last + 1, ~0u}) {
      glProgramEnvParameter4fvARB(target, index, f);
      EXPECT_EQ(test.error(), GLenum{GL_INVALID_VALUE});
      __glim_ProgramEnvParameter4fvARBFastPathDoom3(target, index, f);
      EXPECT_EQ(test.error(), GLenum{GL_INVALID_VALUE});
      glProgramLocalParameter4fvARB(target, index, f);
      EXPECT_EQ(test.error(), GLenum{GL_INVALID_VALUE});
      glGetProgramEnvParameterfvARB(target, index, f);
      EXPECT_EQ(test.error(), GLenum{GL_INVALID_VALUE});
    }
  }
}

TEST(FragmentPrograms, DetermineDerivedContextState) {
  const ProgramContext test;
  const EnableFlags& flags = test->attribs.enables.flags;
  glEnable(GL_FOG);
  glEnable(fragment);
  load(
      "!!ARBfp1.0 TEMP a, b; TEX a, fragment.texcoord[0], texture[1], 2D; MUL a, a, fragment.fogcoord.x;"
      "MAD a, fragment.texcoord[1], fragment.color.secondary, fragment.position; KIL a; MOV result.depth, a; END");
  EXPECT_EQ(test.error(), GLenum{GL_NO_ERROR}) << test->arbPrograms.errorString;
  EXPECT_EQ(test->vertexPrograms.fogSet, 2);
  EXPECT_EQ(test->vertexPrograms.positionSet, 3);
  EXPECT_TRUE(flags[ENABLE_FOG_THROUGH_TEX_COORD] && flags[ENABLE_FRAGMENT_READS_SECONDARY] &&
              flags[ENABLE_FRAGMENT_PROGRAM_KILLS] && flags[ENABLE_FRAGMENT_PROGRAM_WRITES_DEPTH]);
  EXPECT_FALSE(flags[ENABLE_FOG_IN_EFFECT]);
  EXPECT_EQ(test->attribs.enables.effectiveTextureEnables[1] & TEXTURE_ENABLE_TARGETS,
            std::uint32_t{TEXTURE_ENABLE_2D});
  EXPECT_GE(test->misc.enables.textureUnitsInUse, 4);
  glDisable(fragment);
  EXPECT_TRUE(flags[ENABLE_FOG_IN_EFFECT]);
  EXPECT_FALSE(flags[ENABLE_FRAGMENT_READS_SECONDARY]);

  // If the program reads all sets, there is none left for fog. (This chip could not run the program.)
  test->chip.fragment.compileProgram = nullptr;
  std::string all = "!!ARBfp1.0 TEMP a; MOV a, fragment.fogcoord;";
  for (int i = 0; i < 8; i++) all += "ADD a, a, fragment.texcoord[" + std::to_string(i) + "];";
  glEnable(fragment);
  load(all + "END");
  EXPECT_EQ(test->vertexPrograms.fogSet, -1);
}

// A binding, and its value in the state that the test sets.
struct StateCase {
  const char* binding;
  std::array<float, 4> value;
};

TEST(FragmentPrograms, ParametersFollowGlState) {
  const ProgramContext test;
  glMatrixMode(GL_MODELVIEW);
  const float modelview[] = {2, 0, 0, 0, 0, 4, 0, 0, 0, 0, 1, 0, 5, 6, 7, 1};
  const float projection[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0, 0, 3, 0};
  glLoadMatrixf(modelview);
  const float position[] = {1, 0, -1, 0}, direction[] = {0, 0, -2}, half[] = {0.5f, 0.5f, 0.5f, 0.5f};
  glLoadIdentity();
  glLightfv(GL_LIGHT1, GL_POSITION, position);
  glLightfv(GL_LIGHT1, GL_SPOT_DIRECTION, direction);
  glLightf(GL_LIGHT1, GL_SPOT_CUTOFF, 60);
  glLightfv(GL_LIGHT1, GL_AMBIENT, half);
  glLoadMatrixf(modelview);
  glMaterialfv(GL_BACK, GL_EMISSION, half);
  glMaterialf(GL_BACK, GL_SHININESS, 9);
  glFogf(GL_FOG_START, 4), glFogf(GL_FOG_END, 4);
  glMatrixMode(GL_PROJECTION);
  glLoadMatrixf(projection);
  glDepthRange(0.25, 0.75);
  glProgramEnvParameter4fARB(fragment, 3, 1, 2, 3, 4);
  glProgramLocalParameter4fARB(fragment, 3, 5, 6, 7, 8);
  const StateCase cases[] = {
      {"program.env[3]", {1, 2, 3, 4}},
      {"program.local[3]", {5, 6, 7, 8}},
      {"state.material.back.shininess", {9, 0, 0, 1}},
      {"state.light[1].position", {1, 0, -1, 0}},
      {"state.light[1].half", {0.92388f, 0, 0.382683f, 1}},
      {"state.light[1].spot.direction", {0, 0, -2, 0.5f}},
      {"state.light[1].attenuation", {1, 0, 0, 0}},
      {"state.lightmodel.back.scenecolor", {0.54f, 0.54f, 0.54f, 1}},
      {"state.lightprod[1].back.ambient", {0.1f, 0.1f, 0.1f, 1}},
      {"state.fog.params", {1, 4, 4, 1}},
      {"state.depth.range", {0.25f, 0.75f, 0.5f, 1}},
      {"state.matrix.modelview.row[0]", {2, 0, 0, 5}},
      {"state.matrix.modelview.inverse.row[1]", {0, 0.25f, 0, -1.5f}},
      {"state.matrix.modelview.transpose.row[3]", {5, 6, 7, 1}},
      {"state.matrix.modelview.invtrans.row[3]", {-2.5f, -1.5f, -7, 1}},
      {"state.matrix.mvp.row[3]", {0, 0, 1, 7}},
      {"state.matrix.program[2].row[2]", {0, 0, 1, 0}},
      {"state.matrix.texture[1].row[1]", {0, 1, 0, 0}},
  };
  for (const StateCase& c : cases) {
    ParsedFragmentProgram parsed;
    __glParseFragmentProgram("!!ARBfp1.0 PARAM p = " + std::string(c.binding) + "; END", test->fragmentPrograms.limits,
                             test->limits, parsed);
    ASSERT_EQ(parsed.parameters.size(), 1u) << c.binding;
    float value[4] = {};
    EXPECT_TRUE(__glUpdateFragmentProgramParameter(test.get(), parsed.parameters[0], value)) << c.binding;
    for (std::size_t i = 0; i < 4; i++) EXPECT_NEAR(value[i], c.value[i], 1e-5) << c.binding << " " << i;
  }

  // Vertex programs encode the same bindings as words, and have some that fragment programs lack.
  glProgramEnvParameter4fARB(vertex, 3, 1, 2, 3, 4);
  glProgramLocalParameter4fARB(vertex, 3, 5, 6, 7, 8);
  glPointSize(3);
  std::vector<StateCase> ofVertices(std::begin(cases), std::end(cases));
  std::erase_if(ofVertices, [](const StateCase& c) {
    return std::string_view(c.binding).find("depth") != std::string_view::npos ||
           std::string_view(c.binding).find("mvp") != std::string_view::npos;
  });
  ofVertices.push_back({"state.texgen[1].object.t", {0, 1, 0, 0}});
  ofVertices.push_back({"state.point.attenuation", {1, 0, 0, 1}});
  ofVertices.push_back({"state.clip[2].plane", {0, 0, 0, 0}});
  for (const StateCase& c : ofVertices) {
    const PPStreamBlock parsed =
        __glParseVertexProgramString(test.get(), "!!ARBvp1.0 PARAM p = " + std::string(c.binding) + "; END");
    ASSERT_FALSE(parsed.empty()) << c.binding;
    float value[4] = {};
    EXPECT_TRUE(__glVertexShaderLookupStateBinding(test.get(), sectionWords(parsed, PP_PARAMETERS)[0], value))
        << c.binding;
    for (std::size_t i = 0; i < 4; i++) EXPECT_NEAR(value[i], c.value[i], 1e-5) << c.binding << " " << i;
  }
}

}  // namespace
