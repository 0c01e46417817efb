// Records commands whose number of values depends on the parameter name. Only the name is checked when the list is
// compiled; targets, lights and faces are checked when it runs.
#include <span>

#include "client/context/dlist/list_commands.h"
#include "client/dispatch/gl_routines.h"
#include "client/dlist/execute.h"

namespace {

struct NameRange {
  GLenum first, last;
  int values;
};
using Names = std::span<const NameRange>;

constexpr NameRange fogNames[] = {
    {GL_FOG_INDEX, GL_FOG_MODE, 1}, {GL_FOG_COORD_SRC, GL_FOG_COORD_SRC, 1}, {GL_FOG_COLOR, GL_FOG_COLOR, 4}};
constexpr NameRange lightNames[] = {{GL_SPOT_EXPONENT, GL_QUADRATIC_ATTENUATION, 1},
                                    {GL_AMBIENT, GL_POSITION, 4},
                                    {GL_SPOT_DIRECTION, GL_SPOT_DIRECTION, 3}};
constexpr NameRange lightModelNames[] = {{GL_LIGHT_MODEL_LOCAL_VIEWER, GL_LIGHT_MODEL_TWO_SIDE, 1},
                                         {GL_LIGHT_MODEL_COLOR_CONTROL, GL_LIGHT_MODEL_COLOR_CONTROL, 1},
                                         {GL_LIGHT_MODEL_AMBIENT, GL_LIGHT_MODEL_AMBIENT, 4}};
constexpr NameRange materialNames[] = {{GL_SHININESS, GL_SHININESS, 1},
                                       {GL_AMBIENT, GL_SPECULAR, 4},
                                       {GL_EMISSION, GL_EMISSION, 4},
                                       {GL_AMBIENT_AND_DIFFUSE, GL_AMBIENT_AND_DIFFUSE, 4},
                                       {GL_COLOR_INDEXES, GL_COLOR_INDEXES, 3}};
constexpr NameRange texParameterNames[] = {{GL_TEXTURE_MAG_FILTER, GL_TEXTURE_WRAP_T, 1},
                                           {GL_TEXTURE_PRIORITY, GL_TEXTURE_PRIORITY, 1},
                                           {GL_TEXTURE_WRAP_R, GL_TEXTURE_WRAP_R, 1},
                                           {GL_TEXTURE_COMPARE_FAIL_VALUE_ARB, GL_TEXTURE_COMPARE_FAIL_VALUE_ARB, 1},
                                           {GL_TEXTURE_MIN_LOD, GL_TEXTURE_MAX_LEVEL, 1},
                                           {GL_GENERATE_MIPMAP, GL_GENERATE_MIPMAP, 1},
                                           {GL_TEXTURE_MAX_ANISOTROPY_EXT, GL_TEXTURE_MAX_ANISOTROPY_EXT, 1},
                                           {GL_TEXTURE_LOD_BIAS, GL_TEXTURE_LOD_BIAS, 1},
                                           {GL_DEPTH_TEXTURE_MODE, GL_TEXTURE_COMPARE_FUNC, 1},
                                           {GL_TEXTURE_BORDER_COLOR, GL_TEXTURE_BORDER_COLOR, 4}};
constexpr NameRange texEnvNames[] = {
    {GL_ALPHA_SCALE, GL_ALPHA_SCALE, 1},         {GL_TEXTURE_ENV_MODE, GL_TEXTURE_ENV_MODE, 1},
    {GL_COMBINE_RGB, GL_RGB_SCALE, 1},           {GL_SRC0_RGB, GL_SRC2_RGB, 1},
    {GL_SRC0_ALPHA, GL_SRC2_ALPHA, 1},           {GL_OPERAND0_RGB, GL_OPERAND2_RGB, 1},
    {GL_OPERAND0_ALPHA, GL_OPERAND2_ALPHA, 1},   {GL_OUTPUT_RGB_ZOX, GL_OUTPUT_ALPHA_ZOX, 1},
    {GL_BUMP_TARGET_ZOX, GL_BUMP_TARGET_ZOX, 1}, {GL_TEXTURE_LOD_BIAS, GL_TEXTURE_LOD_BIAS, 1},
    {GL_COORD_REPLACE, GL_COORD_REPLACE, 1},     {GL_TEXTURE_ENV_COLOR, GL_TEXTURE_ENV_COLOR, 4}};
constexpr NameRange texGenNames[] = {{GL_TEXTURE_GEN_MODE, GL_TEXTURE_GEN_MODE, 1}, {GL_OBJECT_PLANE, GL_EYE_PLANE, 4}};
constexpr NameRange pointNames[] = {{GL_POINT_SIZE_MIN, GL_POINT_FADE_THRESHOLD_SIZE, 1},
                                    {GL_POINT_DISTANCE_ATTENUATION, GL_POINT_DISTANCE_ATTENUATION, 3}};
constexpr NameRange bumpNames[] = {{GL_BUMP_ROT_MATRIX_ZOX, GL_BUMP_ROT_MATRIX_ZOX, 4}};

constexpr NameRange colorTableNames[] = {{GL_COLOR_TABLE_SCALE, GL_COLOR_TABLE_BIAS, 4}};
constexpr NameRange convolutionNames[] = {{GL_CONVOLUTION_BORDER_MODE, GL_CONVOLUTION_BORDER_MODE, 1},
                                          {GL_CONVOLUTION_FILTER_SCALE, GL_CONVOLUTION_FILTER_BIAS, 4},
                                          {GL_CONVOLUTION_BORDER_COLOR, GL_CONVOLUTION_BORDER_COLOR, 4}};

// 0: invalid name; an error was recorded.
int valuesOf(Names names, GLenum pname) {
  for (const NameRange& range : names)
    if (pname >= range.first && pname <= range.last) return range.values;
  __gllc_Error(GL_INVALID_ENUM);
  return 0;
}

// `run` executes the call with the application's arguments.
template <std::uint32_t opcode, auto slot, class T, class Run>
void record(std::initializer_list<GLenum> words, const T* values, std::size_t count, Run run) {
  ContextRecord* const ctx = currentContext();
  const std::uint32_t offset = ListCommand<slot>::layout.offsets[words.size()];
  const auto size = static_cast<std::uint32_t>(count * sizeof(T));
  std::uint8_t* const payload = beginRecord(ctx, opcode, (offset + size + 3) & ~3u);
  if (!payload) return;
  std::memcpy(payload, words.begin(), words.size() * sizeof(GLenum));
  if (values && size) std::memcpy(payload + offset, values, size);
  if (compileAndExecute(ctx)) run(ctx->dispatch.immediateDispatch);
  endRecord(ctx);
}

}  // namespace

// Commands with two names (a light, a face or a target first), and with one.
#define VECTOR_2(name, suffix, type, names)                                                                \
  void __gllc_##name##suffix(GLenum target, GLenum pname, const type* v) {                                 \
    if (const int count = valuesOf(names, pname))                                                          \
      record<LIST_##name##suffix, &DispatchTable::name##suffix>(                                           \
          {target, pname}, v, count, [=](const DispatchTable& gl) { gl.name##suffix(target, pname, v); }); \
  }
#define SCALAR_2(name, letter, type, run, names)                                                             \
  void __gllc_##name##letter(GLenum target, GLenum pname, type value) {                                      \
    if (isScalar(names, pname))                                                                              \
      record<LIST_##name##letter##v, &DispatchTable::name##letter##v>(                                       \
          {target, pname}, &value, 1, [=](const DispatchTable& gl) { gl.name##run(target, pname, value); }); \
  }
#define VECTOR_1(name, suffix, type, names)                                                \
  void __gllc_##name##suffix(GLenum pname, const type* v) {                                \
    if (const int count = valuesOf(names, pname))                                          \
      record<LIST_##name##suffix, &DispatchTable::name##suffix>(                           \
          {pname}, v, count, [=](const DispatchTable& gl) { gl.name##suffix(pname, v); }); \
  }
#define SCALAR_1(name, letter, tail, type, run, names)                                             \
  void __gllc_##name##letter##tail(GLenum pname, type value) {                                     \
    if (isScalar(names, pname))                                                                    \
      record<LIST_##name##letter##v##tail, &DispatchTable::name##letter##v##tail>(                 \
          {pname}, &value, 1, [=](const DispatchTable& gl) { gl.name##run##tail(pname, value); }); \
  }
// Calls with a single integer are executed as the float command.
#define FOUR_FORMS_2(name, names)      \
  VECTOR_2(name, fv, GLfloat, names)   \
  VECTOR_2(name, iv, GLint, names)     \
  SCALAR_2(name, f, GLfloat, f, names) \
  SCALAR_2(name, i, GLint, f, names)
#define FOUR_FORMS_1(name, names)        \
  VECTOR_1(name, fv, GLfloat, names)     \
  VECTOR_1(name, iv, GLint, names)       \
  SCALAR_1(name, f, , GLfloat, f, names) \
  SCALAR_1(name, i, , GLint, f, names)

static bool isScalar(Names names, GLenum pname) {
  for (const NameRange& range : names)
    if (pname >= range.first && pname <= range.last && range.values == 1) return true;
  __gllc_Error(GL_INVALID_ENUM);
  return false;
}

extern "C" {

FOUR_FORMS_1(Fog, fogNames)
FOUR_FORMS_1(LightModel, lightModelNames)
FOUR_FORMS_2(Light, lightNames)
FOUR_FORMS_2(Material, materialNames)
FOUR_FORMS_2(TexParameter, texParameterNames)
FOUR_FORMS_2(TexEnv, texEnvNames)
FOUR_FORMS_2(TexGen, texGenNames)
VECTOR_2(TexGen, dv, GLdouble, texGenNames)
SCALAR_2(TexGen, d, GLdouble, d, texGenNames)
VECTOR_1(PointParameter, fvEXT, GLfloat, pointNames)
VECTOR_1(PointParameter, ivEXT, GLint, pointNames)
SCALAR_1(PointParameter, f, EXT, GLfloat, f, pointNames)
SCALAR_1(PointParameter, i, EXT, GLint, i, pointNames)
FOUR_FORMS_2(ConvolutionParameter, convolutionNames)
VECTOR_2(ColorTableParameter, fv, GLfloat, colorTableNames)
VECTOR_2(ColorTableParameter, iv, GLint, colorTableNames)
VECTOR_1(TexBumpParameter, fvZOX, GLfloat, bumpNames)
VECTOR_1(TexBumpParameter, ivZOX, GLint, bumpNames)

void __gllc_PointParameterfARB(GLenum pname, GLfloat value) { __gllc_PointParameterfEXT(pname, value); }
void __gllc_PointParameterfvARB(GLenum pname, const GLfloat* v) { __gllc_PointParameterfvEXT(pname, v); }

void __gllc_ClipPlane(GLenum plane, const GLdouble* equation) {
  record<LIST_ClipPlane, &DispatchTable::ClipPlane>({plane}, equation, 4,
                                                    [=](const DispatchTable& gl) { gl.ClipPlane(plane, equation); });
}

// A record's length has 15 bits, and no pixel map may be longer than GL_MAX_PIXEL_MAP_TABLE anyway.
#define PIXEL_MAP(suffix, type)                                                                         \
  void __gllc_PixelMap##suffix(GLenum map, GLsizei count, const type* values) {                         \
    if (count < 0 || std::size_t(count) * sizeof(type) > 0x7FF0) return __gllc_Error(GL_INVALID_VALUE); \
    record<LIST_PixelMap##suffix, &DispatchTable::PixelMap##suffix>(                                    \
        {map, GLenum(count)}, values, count,                                                            \
        [=](const DispatchTable& gl) { gl.PixelMap##suffix(map, count, values); });                     \
  }
PIXEL_MAP(fv, GLfloat)
PIXEL_MAP(uiv, GLuint)
PIXEL_MAP(usv, GLushort)

void __gllc_ProgramStringARB(GLenum target, GLenum format, GLsizei length, const void* text) {
  if (length <= 0) return;
  if (format != GL_PROGRAM_FORMAT_ASCII_ARB || (target != GL_VERTEX_PROGRAM_ARB && target != GL_FRAGMENT_PROGRAM_ARB))
    return __gllc_Error(GL_INVALID_ENUM);
  if (length > 0x7FFFFF00) return __gllc_Error(GL_INVALID_VALUE);
  record<LIST_ProgramStringARB, &DispatchTable::ProgramStringARB>(
      {target, format, GLenum(length)}, static_cast<const GLubyte*>(text), static_cast<std::size_t>(length),
      [=](const DispatchTable& gl) { gl.ProgramStringARB(target, format, length, text); });
}

void __gllc_PrioritizeTextures(GLsizei count, const GLuint* textures, const GLclampf* priorities) {
  if (count < 0 || count >= 0x10000000) return __gllc_Error(GL_INVALID_VALUE);
  ContextRecord* const ctx = currentContext();
  const std::size_t size = std::size_t(count) * 4;
  std::uint8_t* const payload = beginRecord(ctx, LIST_PrioritizeTextures, static_cast<std::uint32_t>(4 + 2 * size));
  if (!payload) return;
  std::memcpy(payload, &count, 4);
  if (size) {
    std::memcpy(payload + 4, textures, size);
    std::memcpy(payload + 4 + size, priorities, size);
  }
  if (compileAndExecute(ctx)) ctx->dispatch.immediateDispatch.PrioritizeTextures(count, textures, priorities);
  endRecord(ctx);
}

void __glle_PrioritizeTextures(ContextRecord* ctx, const std::uint8_t* payload, std::uint32_t) {
  GLsizei count;
  std::memcpy(&count, payload, 4);
  const auto* const names = reinterpret_cast<const GLuint*>(payload + 4);
  ctx->dispatch.immediateDispatch.PrioritizeTextures(count, names, reinterpret_cast<const GLclampf*>(names + count));
}

void __gllc_CallLists(GLsizei count, GLenum type, const void* names) {
  constexpr std::uint8_t sizes[] = {1, 1, 2, 2, 4, 4, 4, 2, 3, 4};
  if (count < 0) return __gllc_Error(GL_INVALID_VALUE);
  if (type < GL_BYTE || type > GL_4_BYTES) return __gllc_Error(GL_INVALID_ENUM);
  const std::uint64_t size = std::uint64_t{sizes[type - GL_BYTE]} * static_cast<GLuint>(count);
  if (size > 0x7FFFFFFC) return __gllc_Error(GL_INVALID_VALUE);
  ContextRecord* const ctx = currentContext();
  std::uint8_t* const payload = beginRecord(ctx, LIST_CallLists, (8 + static_cast<std::uint32_t>(size) + 3) & ~3u);
  if (!payload) return;
  const GLuint words[] = {static_cast<GLuint>(count), type};
  std::memcpy(payload, words, sizeof words);
  if (names && size) std::memcpy(payload + sizeof words, names, size);
  if (compileAndExecute(ctx)) ctx->dispatch.immediateDispatch.CallLists(count, type, names);
  endRecord(ctx);
}

}  // extern "C"
