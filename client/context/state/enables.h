// What glEnable and glDisable keep.
#pragma once

#include <initializer_list>

#include "client/core/forward.h"

// Every flag: byte, bit, name, GL capability (0: derived, or not asked for by glEnable alone), and the groups of
// glPushAttrib, besides GL_ENABLE_BIT, that save it.
#define ENABLE_FLAGS(FLAG)                                                                   \
  FLAG(0, 0, ALPHA_TEST, GL_ALPHA_TEST, GL_COLOR_BUFFER_BIT)                                 \
  FLAG(0, 1, BLEND, GL_BLEND, GL_COLOR_BUFFER_BIT)                                           \
  FLAG(0, 2, INDEX_LOGIC_OP, GL_INDEX_LOGIC_OP, GL_COLOR_BUFFER_BIT)                         \
  FLAG(0, 3, COLOR_LOGIC_OP, GL_COLOR_LOGIC_OP, GL_COLOR_BUFFER_BIT)                         \
  FLAG(0, 4, DITHER, GL_DITHER, GL_COLOR_BUFFER_BIT)                                         \
  FLAG(0, 5, LIGHTING, GL_LIGHTING, GL_LIGHTING_BIT)                                         \
  FLAG(0, 6, COLOR_MATERIAL, GL_COLOR_MATERIAL, GL_LIGHTING_BIT)                             \
  FLAG(0, 7, POINT_SMOOTH, GL_POINT_SMOOTH, GL_POINT_BIT)                                    \
  FLAG(1, 0, POINT_SPRITE, GL_POINT_SPRITE_ARB, GL_POINT_BIT)                                \
  FLAG(1, 1, LINE_SMOOTH, GL_LINE_SMOOTH, GL_LINE_BIT)                                       \
  FLAG(1, 2, LINE_STIPPLE, GL_LINE_STIPPLE, GL_LINE_BIT)                                     \
  FLAG(1, 3, POLYGON_SMOOTH, GL_POLYGON_SMOOTH, GL_POLYGON_BIT)                              \
  FLAG(1, 4, POLYGON_STIPPLE, GL_POLYGON_STIPPLE, GL_POLYGON_BIT | GL_POLYGON_STIPPLE_BIT)   \
  FLAG(1, 5, CULL_FACE, GL_CULL_FACE, GL_POLYGON_BIT)                                        \
  FLAG(1, 6, POLYGON_OFFSET_POINT, GL_POLYGON_OFFSET_POINT, GL_POLYGON_BIT)                  \
  FLAG(1, 7, POLYGON_OFFSET_LINE, GL_POLYGON_OFFSET_LINE, GL_POLYGON_BIT)                    \
  FLAG(2, 0, POLYGON_OFFSET_FILL, GL_POLYGON_OFFSET_FILL, GL_POLYGON_BIT)                    \
  FLAG(2, 1, MULTISAMPLE, GL_MULTISAMPLE, GL_MULTISAMPLE_BIT)                                \
  FLAG(2, 2, SAMPLE_ALPHA_TO_COVERAGE, GL_SAMPLE_ALPHA_TO_COVERAGE, GL_MULTISAMPLE_BIT)      \
  FLAG(2, 3, SAMPLE_ALPHA_TO_ONE, GL_SAMPLE_ALPHA_TO_ONE, GL_MULTISAMPLE_BIT)                \
  FLAG(2, 4, SAMPLE_COVERAGE, GL_SAMPLE_COVERAGE, GL_MULTISAMPLE_BIT)                        \
  FLAG(2, 5, DEPTH_TEST, GL_DEPTH_TEST, GL_DEPTH_BUFFER_BIT)                                 \
  FLAG(2, 6, FOG_IN_EFFECT, 0, 0) /* asked for, and no fragment program has taken over */    \
  FLAG(2, 7, FOG, GL_FOG, GL_FOG_BIT)                                                        \
  FLAG(3, 0, SCISSOR_TEST, GL_SCISSOR_TEST, GL_SCISSOR_BIT)                                  \
  FLAG(3, 1, STENCIL_TEST, GL_STENCIL_TEST, GL_STENCIL_BUFFER_BIT)                           \
  FLAG(3, 2, NORMALIZE, GL_NORMALIZE, GL_TRANSFORM_BIT)                                      \
  FLAG(3, 3, AUTO_NORMAL, GL_AUTO_NORMAL, GL_EVAL_BIT)                                       \
  FLAG(3, 4, VERTEX_BLEND, GL_VERTEX_BLEND_ARB, 0)                                           \
  FLAG(3, 5, COLOR_SUM, GL_COLOR_SUM_EXT, 0)                                                 \
  FLAG(3, 6, RESCALE_NORMAL, GL_RESCALE_NORMAL, GL_TRANSFORM_BIT)                            \
  FLAG(3, 7, WEIGHT_SUM_UNITY, GL_WEIGHT_SUM_UNITY_ARB, 0)                                   \
  FLAG(4, 0, PN_TRIANGLES, GL_PN_TRIANGLES_ZOX, 0)                                           \
  FLAG(4, 1, WEIGHT_ARRAYS, 0, 0)                                                            \
  FLAG(4, 2, COMBINER_READS_SECONDARY, 0, 0) /* kept by the texture environment */           \
  FLAG(4, 3, VERTEX_PROGRAMMABLE, 0, 0)      /* either of the next two */                    \
  FLAG(4, 4, VERTEX_PROGRAM, GL_VERTEX_PROGRAM_ARB, 0)                                       \
  FLAG(4, 5, VERTEX_SHADER, GL_VERTEX_SHADER_EXT, 0)                                         \
  FLAG(4, 6, OCCLUSION_TEST, GL_OCCLUSION_TEST_HP, 0)                                        \
  FLAG(4, 7, QUERY_ACTIVE, 0, 0) /* between the begin and the end of an occlusion query */   \
  FLAG(5, 0, COLOR_TABLE, GL_COLOR_TABLE, 0)                                                 \
  FLAG(5, 1, POST_CONVOLUTION_COLOR_TABLE, GL_POST_CONVOLUTION_COLOR_TABLE, 0)               \
  FLAG(5, 2, POST_COLOR_MATRIX_COLOR_TABLE, GL_POST_COLOR_MATRIX_COLOR_TABLE, 0)             \
  FLAG(5, 3, CONVOLUTION_1D, GL_CONVOLUTION_1D, 0)                                           \
  FLAG(5, 4, CONVOLUTION_2D, GL_CONVOLUTION_2D, 0)                                           \
  FLAG(5, 5, SEPARABLE_2D, GL_SEPARABLE_2D, 0)                                               \
  FLAG(5, 6, HISTOGRAM, GL_HISTOGRAM, 0)                                                     \
  FLAG(5, 7, MINMAX, GL_MINMAX, 0)                                                           \
  FLAG(6, 0, FRAGMENT_PROGRAMMABLE, 0, 0)    /* a fragment program or shader is in effect */ \
  FLAG(6, 1, FRAGMENT_READS_SECONDARY, 0, 0) /* and reads the secondary colour */            \
  FLAG(6, 2, FRAGMENT_SHADER, GL_FRAGMENT_SHADER_ZOX, 0)                                     \
  FLAG(6, 3, FRAGMENT_SHADER_READS_SECONDARY, 0, 0)                                          \
  FLAG(6, 4, FRAGMENT_PROGRAM, GL_FRAGMENT_PROGRAM_ARB, 0)                                   \
  FLAG(6, 5, FRAGMENT_PROGRAM_READS_SECONDARY, 0, 0) /* the last five follow the program */  \
  FLAG(6, 6, FOG_THROUGH_TEX_COORD, 0, 0)                                                    \
  FLAG(6, 7, POSITION_THROUGH_TEX_COORD, 0, 0)                                               \
  FLAG(7, 0, FRAGMENT_PROGRAM_KILLS, 0, 0)                                                   \
  FLAG(7, 1, FRAGMENT_PROGRAM_WRITES_DEPTH, 0, 0)                                            \
  FLAG(7, 2, VERTEX_PROGRAM_POINT_SIZE, GL_VERTEX_PROGRAM_POINT_SIZE_ARB, 0)                 \
  FLAG(7, 3, VERTEX_PROGRAM_TWO_SIDE, GL_VERTEX_PROGRAM_TWO_SIDE_ARB, 0)

enum EnableFlag : std::uint8_t {
#define FLAG(byte, bit, name, capability, groups) ENABLE_##name = byte * 8 + bit,
  ENABLE_FLAGS(FLAG)
#undef FLAG
};

// The 64 flags: flags[ENABLE_BLEND], flags.set(ENABLE_BLEND, true).
struct EnableFlags {
  std::uint64_t bits = std::uint64_t{1} << ENABLE_DITHER | std::uint64_t{1} << ENABLE_MULTISAMPLE;

  bool operator[](EnableFlag flag) const { return bits >> flag & 1; }
  void set(EnableFlag flag, bool on) { bits = (bits & ~(std::uint64_t{1} << flag)) | std::uint64_t{on} << flag; }
};

// Unlit fragments take the secondary colour that the vertices bring.
inline bool readsSecondaryColor(const EnableFlags& flags) {
  return flags[ENABLE_COLOR_SUM] || flags[ENABLE_COMBINER_READS_SECONDARY] || flags[ENABLE_FRAGMENT_READS_SECONDARY];
}

constexpr std::uint64_t flagBits(std::initializer_list<EnableFlag> flags) {
  std::uint64_t bits = 0;
  for (const EnableFlag flag : flags) bits |= std::uint64_t{1} << flag;
  return bits;
}

struct CapabilityRow {
  GLenum capability;
  EnableFlag flag;
  GLbitfield groups;
};

// One row for each capability that glEnable takes and that has a flag.
inline constexpr CapabilityRow capabilityRows[] = {
#define FLAG(byte, bit, name, capability, groups) {capability, ENABLE_##name, groups},
    ENABLE_FLAGS(FLAG)
#undef FLAG
};

// The flags that the groups of a push mask save.
constexpr std::uint64_t enableFlagsOf(GLbitfield groups) {
  std::uint64_t bits = 0;
  for (const CapabilityRow& row : capabilityRows)
    if (row.groups & groups) bits |= std::uint64_t{1} << row.flag;
  return bits;
}

// Bits of the two texture-enable words of a unit.
enum : std::uint32_t {
  TEXTURE_ENABLE_1D = 0x1,
  TEXTURE_ENABLE_2D = 0x2,
  TEXTURE_GEN_S = 0x4,
  TEXTURE_GEN_T = 0x8,
  TEXTURE_GEN_R = 0x10,
  TEXTURE_GEN_Q = 0x20,
  TEXTURE_GEN_ALL = 0x3C,
  TEXTURE_ENABLE_3D = 0x40,
  TEXTURE_ENABLE_CUBE = 0x80,
  TEXTURE_ENABLE_RECTANGLE = 0x100,
  TEXTURE_ENABLE_TARGETS = 0x1C3,
  TEXTURE_ENABLE_SAVED = 0x1FF,
};

constexpr int textureUnitSlots = 16;

// Saved by every glPushAttrib.
struct EnableAttribs {
  EnableFlags flags;
  std::uint32_t textureEnables[textureUnitSlots];           // what the application asked for
  std::uint32_t effectiveTextureEnables[textureUnitSlots];  // a fragment program puts its own targets here
  std::uint32_t lightEnables;
  std::uint32_t clipPlaneEnables;
  std::uint32_t map1Enables;
  std::uint32_t map2Enables;
};

// Asked for by glEnable while a GLSL program holds the stage; given back when the program is left.
struct DeferredProgramEnables {
  bool vertexShader;
  bool vertexProgram;
  bool fragmentShader;
  bool fragmentProgram;
};

constexpr std::uint8_t AA_STIPPLE = 0x4;  // in aaStippleFlags

// Enable state that no push saves.
struct EnableState {
  DeferredProgramEnables deferredProgramEnables;
  int textureUnitsInUse;                              // one past the highest
  std::uint16_t texturePushRecord[textureUnitSlots];  // targets that the entries on the attribute stack carry
  std::uint8_t aaStippleFlags;                        // AA_STIPPLE: the chip must look at smoothing and stippling
  std::uint8_t chipHintFlags;                         // 0x2 polygon offset, 0x4 wide points, 0x8 fragment programs
  bool occlusionTestResult;
};

// These stay noted when the capability or the unit goes off again. All code that switches one on calls them: glEnable,
// glPopAttrib and a context that takes another's state over.
inline void noteEnabled(EnableState& state, std::uint64_t flags) {
  constexpr std::uint64_t coverage =
      flagBits({ENABLE_POINT_SMOOTH, ENABLE_LINE_SMOOTH, ENABLE_LINE_STIPPLE, ENABLE_POLYGON_STIPPLE});
  if (flags & coverage) state.aaStippleFlags |= AA_STIPPLE;
}
inline void noteTextureUnit(EnableState& state, int unit) {
  if (state.textureUnitsInUse <= unit) state.textureUnitsInUse = unit + 1;
}

void setOcclusionTest(ContextRecord* ctx, bool on);  // begins or ends a query

// The chip keeps lighting programs ready while lighting or colour material is on.
void tellLightingHook(ContextRecord* ctx, bool on);
