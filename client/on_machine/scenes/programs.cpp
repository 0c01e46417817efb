// Steps that replace fixed function by programs, in one stage or in both.
#include <cstring>
#include <map>

#include "client/on_machine/scenes/tables.h"
#include "client/on_machine/scenes/windows.h"

namespace scenes {
namespace {

// All results that a fragment stage may read: unwritten ones would be undefined.
#define SCENE_RESULTS                                                                                \
  "MOV result.color.secondary, vertex.color.secondary;\nMOV result.fogcoord.x, vertex.fogcoord.x;\n" \
  "MOV result.texcoord[0], vertex.texcoord[0];\nMOV result.texcoord[1], vertex.texcoord[1];\n"       \
  "MOV result.color.back.primary, vertex.color;\nMOV result.color.back.secondary, vertex.color.secondary;\nEND\n"

Step arbProgram(Dice& dice, GLenum target, const char* text) {
  const bool on = dice.below(3);
  const std::string name = target == GL_VERTEX_PROGRAM_ARB ? "vertex" : "fragment";
  return {(on ? "ARB " : "no ARB ") + name + " program: " + text, [=] {
            glProgramStringARB(target, GL_PROGRAM_FORMAT_ASCII_ARB, GLsizei(std::strlen(text)), text);
            (on ? glEnable : glDisable)(target);
          }};
}

// No shader reads the alpha of textures, which bump maps lack, or materials, which are undefined before glEnd if they
// follow the colour.
struct ShadingProgram {
  const char *vertex, *fragment;  // null: fixed function
};
constexpr ShadingProgram shadingPrograms[] = {
    {nullptr, nullptr},
    {"void main() { gl_Position = ftransform(); gl_FrontColor = gl_BackColor = gl_Color.brga;"
     "gl_FrontSecondaryColor = gl_BackSecondaryColor = gl_SecondaryColor; gl_FogFragCoord = gl_FogCoord;"
     "gl_TexCoord[0] = gl_MultiTexCoord0; gl_TexCoord[1] = gl_MultiTexCoord1; gl_PointSize = 5.0;"
     "gl_ClipVertex = gl_ModelViewMatrix * gl_Vertex; }",
     nullptr},
    {nullptr,
     "uniform sampler2D t; void main() { gl_FragColor = vec4(mix(texture2D(t, gl_TexCoord[0].xy).rgb, gl_Color.rgb, "
     "0.6), gl_Color.a)"
     " + vec4(gl_SecondaryColor.rgb * 0.5, 0.0); }"},
    {"varying vec3 n; void main() { gl_Position = gl_ModelViewProjectionMatrix * gl_Vertex; n = gl_Normal; "
     "gl_FrontColor = gl_BackColor = gl_Color;"
     "gl_PointSize = 3.0 + 4.0 * gl_Color.r; gl_ClipVertex = gl_ModelViewMatrix * gl_Vertex; }",
     "varying vec3 n; void main() { gl_FragColor = vec4(abs(n) * 0.8, gl_FrontFacing ? 0.9 : 0.4); }"},
    {"uniform vec4 own; void main() { gl_Position = ftransform(); gl_PointSize = 4.0;"
     "gl_FrontColor = gl_BackColor = 0.5 * gl_Color + 0.3 * own + 0.2 * gl_LightSource[0].diffuse;"
     "gl_TexCoord[0] = gl_TextureMatrix[0] * gl_MultiTexCoord0; gl_ClipVertex = gl_ModelViewMatrix * gl_Vertex; }",
     "uniform vec4 own; void main() { gl_FragColor = 0.5 * gl_Color + 0.2 * own.wzyx + 0.2 * gl_Fog.color"
     " + 0.1 * gl_TextureEnvColor[0] + 0.1 * clamp(gl_TexCoord[0], 0.0, 1.0); }"}};
constexpr int programWithValue = 4;

// A new context can have the address of a destroyed one: prepareContext removes that one's programs.
std::map<std::pair<GLXContext, int>, GLhandleARB> madePrograms;

// Returns the current context's program with this number. Links it on first use.
GLhandleARB linked(int number) {
  const ShadingProgram& source = shadingPrograms[number];
  if (!source.vertex && !source.fragment) return 0;
  GLhandleARB& program = madePrograms[{glXGetCurrentContext(), number}];
  if (program) return program;
  program = glCreateProgramObjectARB();
  for (const auto& [type, text] :
       {std::pair{GL_VERTEX_SHADER_ARB, source.vertex}, {GL_FRAGMENT_SHADER_ARB, source.fragment}}) {
    if (!text) continue;
    const GLhandleARB shader = glCreateShaderObjectARB(GLenum(type));
    const char* texts[] = {text};
    glShaderSourceARB(shader, 1, texts, nullptr);
    glCompileShaderARB(shader);
    glAttachObjectARB(program, shader);
  }
  glLinkProgramARB(program);
  return program;
}

Step valueOfProgram(Dice& dice) {
  const auto value = dice.vector(0, 1);
  std::ostringstream text;
  text << "GLSL program " << programWithValue << " with ", print(text, value);
  return {text.str(), [=] {
            const GLhandleARB program = linked(programWithValue);
            glUseProgramObjectARB(program);
            glUniform4fvARB(glGetUniformLocationARB(program, "own"), 1, value.data());
          }};
}

Step parameters(Dice& dice, GLenum target) {
  return GL_STEP(glProgramEnvParameter4fvARB, target, 3u, dice.vector(0, 1)) +
         GL_STEP(glProgramLocalParameter4fvARB, target, 1u, dice.vector(0, 1));
}

constexpr Kind kinds[] = {
    {2, valueOfProgram},
    {2,
     [](Dice& dice) {
       return parameters(dice, dice.of<GLenum>({GL_VERTEX_PROGRAM_ARB, GL_FRAGMENT_PROGRAM_ARB}));
     }},
    {1,
     [](Dice& dice) {
       return parameters(dice, GL_VERTEX_PROGRAM_ARB) +
              arbProgram(dice, GL_VERTEX_PROGRAM_ARB,
                         "!!ARBvp1.0\nOPTION ARB_position_invariant;\nTEMP a;\nMUL a, vertex.color, 0.4;\n"
                         "MAD a, program.env[3], 0.2, a;\nMAD a, program.local[1], 0.2, a;\n"
                         "MAD a, state.light[0].diffuse, 0.1, a;\nMAD result.color, state.fog.color, 0.1, a;\n"
                         "MOV result.pointsize.x, 5;\n" SCENE_RESULTS);
     }},
    {1,
     [](Dice& dice) {
       return parameters(dice, GL_FRAGMENT_PROGRAM_ARB) +
              arbProgram(dice, GL_FRAGMENT_PROGRAM_ARB,
                         "!!ARBfp1.0\nTEMP a;\nMUL a, fragment.color, 0.4;\nMAD a, program.env[3], 0.2, a;\n"
                         "MAD a, program.local[1], 0.2, a;\nMAD a, state.texenv[0].color, 0.1, a;\n"
                         "MAD result.color, state.fog.color, 0.1, a;\nEND\n");
     }},
    {1,
     [](Dice& dice) {
       return arbProgram(dice, GL_VERTEX_PROGRAM_ARB,
                         dice.of({"!!ARBvp1.0\nOPTION ARB_position_invariant;\nMOV result.color, vertex.color.zyxw;\n"
                                  "MOV result.pointsize.x, 7;\n" SCENE_RESULTS,
                                  "!!ARBvp1.0\nPARAM m[4] = {state.matrix.mvp};\nTEMP n;\n"
                                  "DP4 result.position.x, m[0], vertex.position;\n"
                                  "DP4 result.position.y, m[1], vertex.position;\n"
                                  "DP4 result.position.z, m[2], vertex.position;\n"
                                  "DP4 result.position.w, m[3], vertex.position;\n"
                                  "ABS n, vertex.normal;\nMAD result.color, n, 0.5, vertex.color;\n"
                                  "MOV result.pointsize.x, 4;\n" SCENE_RESULTS}));
     }},
    {1,
     [](Dice& dice) {
       return arbProgram(
           dice, GL_FRAGMENT_PROGRAM_ARB,
           dice.of({"!!ARBfp1.0\nTEMP a;\nTEX a, fragment.texcoord[0], texture[0], 2D;\n"
                    "LRP result.color, 0.4, a, fragment.color;\nMOV result.color.w, fragment.color.w;\nEND\n",
                    "!!ARBfp1.0\nTEMP a;\nMUL a, fragment.color, fragment.texcoord[1];\n"
                    "ADD_SAT result.color, a, fragment.color.secondary;\nEND\n",
                    "!!ARBfp1.0\nTEMP a;\nSUB a, fragment.color, 0.3;\nKIL a.x;\nMOV result.color, fragment.color;\n"
                    "MUL result.depth.z, fragment.position.z, 0.5;\nEND\n"}));
     }},
    {2,
     [](Dice& dice) {
       const int number = dice.below(programWithValue);
       return Step{"GLSL program " + std::to_string(number), [=] { glUseProgramObjectARB(linked(number)); }};
     }},
    {1,
     [](Dice& dice) {
       return flip(dice, dice.of<GLenum>({GL_VERTEX_PROGRAM_POINT_SIZE_ARB, GL_VERTEX_PROGRAM_TWO_SIDE_ARB}));
     }},
};

#undef SCENE_RESULTS

}  // namespace

void forgetPrograms() {
  std::erase_if(madePrograms, [](const auto& made) { return made.first.first == glXGetCurrentContext(); });
}

const std::span<const Kind> programSteps = kinds;

}  // namespace scenes
