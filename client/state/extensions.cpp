#include "client/state/extensions.h"

#include <cstring>

#include "client/chip/device_ids.h"
#include "client/dispatch/dispatch_table.h"
#include "client/pending/pending.h"
#include "client/shaders/arb/program_table.h"
#include "client/state/device_offers.h"

namespace {

using Condition = bool (*)(const ContextRecord* ctx);

const AsicInfo& asic() { return __glDevice->asic; }

bool always(const ContextRecord*) { return true; }
bool hasFragmentPrograms(const ContextRecord*) { return asic().chipClass == 3; }
bool hasVertexPrograms(const ContextRecord*) { return !isPending(__glVertexProgramString); }
bool hasVertexEngine(const ContextRecord*) { return asic().has(SUPPORT_TRANSFORM); }
bool isWorkstation(const ContextRecord*) { return asic().workstation; }
bool hasImaging(const ContextRecord*) { return offersImaging(); }
template <bool Options::*option>
bool allows(const ContextRecord* ctx) {
  return ctx->options.*option;
}
bool hasMultitexture(const ContextRecord* ctx) { return ctx->options.multitexture && ctx->limits.textureUnits > 1; }
bool hasMultisampling(const ContextRecord* ctx) { return !asic().workstation || hasFragmentPrograms(ctx); }
bool hasArrayObjects(const ContextRecord* ctx) { return hasVertexEngine(ctx) && ctx->options.vertexArrayObject; }
bool hasTwoChannelFormat(const ContextRecord*) { return isFerron(asic().pciDeviceId); }
bool hasFloatTextures(const ContextRecord* ctx) { return ctx->texture.floatTextures; }

// Name, condition, and a function without which it would be an empty promise: while that one is a stub, the name is
// left out. Programs that know the list by heart expect this order.
#define EXTENSIONS(EXTENSION)                                                                               \
  EXTENSION(GL_ARB_multitexture, hasMultitexture, ActiveTextureARB)                                         \
  EXTENSION(GL_EXT_texture_env_add, always, TexEnvi)                                                        \
  EXTENSION(GL_EXT_compiled_vertex_array, always, LockArraysEXT)                                            \
  EXTENSION(GL_S3_s3tc, allows<&Options::textureCompression>, CompressedTexImage2DARB)                      \
  EXTENSION(GL_ARB_depth_texture, always, TexImage2D)                                                       \
  EXTENSION(GL_ARB_fragment_program, hasFragmentPrograms, ProgramStringARB)                                 \
  EXTENSION(GL_ARB_fragment_program_shadow, always, ProgramStringARB)                                       \
  EXTENSION(GL_ARB_fragment_shader, allows<&Options::glslFragmentShader>, CompileShaderARB)                 \
  EXTENSION(GL_ARB_imaging, hasImaging, ConvolutionFilter2D)                                                \
  EXTENSION(GL_ARB_multisample, hasMultisampling, SampleCoverageARB)                                        \
  EXTENSION(GL_ARB_occlusion_query, always, BeginQueryARB)                                                  \
  EXTENSION(GL_ARB_point_parameters, always, PointParameterfvARB)                                           \
  EXTENSION(GL_ARB_point_sprite, always, TexEnvi)                                                           \
  EXTENSION(GL_ARB_shader_objects, allows<&Options::glslObjects>, CreateProgramObjectARB)                   \
  EXTENSION(GL_ARB_shading_language_100, allows<&Options::glslObjects>, CompileShaderARB)                   \
  EXTENSION(GL_ARB_shadow, always, TexParameteri)                                                           \
  EXTENSION(GL_ARB_shadow_ambient, always, TexParameteri)                                                   \
  EXTENSION(GL_ARB_texture_border_clamp, always, TexParameteri)                                             \
  EXTENSION(GL_ARB_texture_compression, allows<&Options::textureCompression>, CompressedTexImage2DARB)      \
  EXTENSION(GL_ARB_texture_cube_map, always, TexImage2D)                                                    \
  EXTENSION(GL_ARB_texture_env_add, always, TexEnvi)                                                        \
  EXTENSION(GL_ARB_texture_env_combine, always, TexEnvi)                                                    \
  EXTENSION(GL_ARB_texture_env_crossbar, always, TexEnvi)                                                   \
  EXTENSION(GL_ARB_texture_env_dot3, always, TexEnvi)                                                       \
  EXTENSION(GL_ARB_texture_mirrored_repeat, always, TexParameteri)                                          \
  EXTENSION(GL_ARB_transpose_matrix, always, LoadTransposeMatrixfARB)                                       \
  EXTENSION(GL_ARB_vertex_blend, always, VertexBlendARB)                                                    \
  EXTENSION(GL_ARB_vertex_buffer_object, allows<&Options::vertexBufferObject>, BufferDataARB)               \
  EXTENSION(GL_ARB_vertex_program, hasVertexPrograms, ProgramStringARB)                                     \
  EXTENSION(GL_ARB_vertex_shader, allows<&Options::glslVertexShader>, CompileShaderARB)                     \
  EXTENSION(GL_ARB_window_pos, always, WindowPos3fARB)                                                      \
  EXTENSION(GL_ZOX_draw_buffers, hasFragmentPrograms, DrawBuffersZOX)                                       \
  EXTENSION(GL_ZOX_element_array, hasVertexEngine, ElementPointerZOX)                                       \
  EXTENSION(GL_ZOX_envmap_bumpmap, always, TexBumpParameterfvZOX)                                           \
  EXTENSION(GL_ZOX_fragment_shader, always, EndFragmentShaderZOX)                                           \
  EXTENSION(GL_ZOX_map_object_buffer, hasVertexEngine, MapObjectBufferZOX)                                  \
  EXTENSION(GL_ZOX_pn_triangles, offersPNTriangles, PNTrianglesiZOX)                                        \
  EXTENSION(GL_ZOX_separate_stencil, always, StencilOpSeparateZOX)                                          \
  EXTENSION(GL_ZOX_texture_compression_nolt, hasTwoChannelFormat, CompressedTexImage2DARB)                  \
  EXTENSION(GL_ZOX_texture_env_combine3, always, TexEnvi)                                                   \
  EXTENSION(GL_ZOX_texture_float, hasFloatTextures, TexImage2D)                                             \
  EXTENSION(GL_ZOX_texture_mirror_once, always, TexParameteri)                                              \
  EXTENSION(GL_ZOX_vertex_array_object, hasArrayObjects, ArrayObjectZOX)                                    \
  EXTENSION(GL_ZOX_vertex_attrib_array_object, hasVertexEngine, VertexAttribArrayObjectZOX)                 \
  EXTENSION(GL_ZOX_vertex_streams, always, VertexStream3fZOX)                                               \
  EXTENSION(GL_ZOXX_il_fshader, allows<&Options::ilFragmentShaderExtension>, ProgramStringARB)              \
  EXTENSION(GL_ZOXX_texture_env_combine3, always, TexEnvi)                                                  \
  EXTENSION(GL_ZOXX_texture_env_route, always, TexEnvi)                                                     \
  EXTENSION(GL_ZOXX_vertex_shader_output_point_size, always, EndVertexShaderEXT)                            \
  EXTENSION(GL_EXT_abgr, always, DrawPixels)                                                                \
  EXTENSION(GL_EXT_bgra, always, DrawPixels)                                                                \
  EXTENSION(GL_EXT_blend_color, always, BlendColor)                                                         \
  EXTENSION(GL_EXT_blend_func_separate, always, BlendFuncSeparateEXT)                                       \
  EXTENSION(GL_EXT_blend_minmax, always, BlendEquation)                                                     \
  EXTENSION(GL_EXT_blend_subtract, always, BlendEquation)                                                   \
  EXTENSION(GL_EXT_clip_volume_hint, always, Hint)                                                          \
  EXTENSION(GL_EXT_draw_range_elements, always, DrawRangeElementsEXT)                                       \
  EXTENSION(GL_EXT_fog_coord, always, FogCoordfEXT)                                                         \
  EXTENSION(GL_EXT_multi_draw_arrays, always, MultiDrawArraysEXT)                                           \
  EXTENSION(GL_EXT_packed_pixels, always, DrawPixels)                                                       \
  EXTENSION(GL_EXT_point_parameters, always, PointParameterfvEXT)                                           \
  EXTENSION(GL_EXT_polygon_offset, isWorkstation, PolygonOffsetEXT)                                         \
  EXTENSION(GL_EXT_rescale_normal, always, Enable)                                                          \
  EXTENSION(GL_EXT_secondary_color, always, SecondaryColor3fEXT)                                            \
  EXTENSION(GL_EXT_separate_specular_color, always, LightModeli)                                            \
  EXTENSION(GL_EXT_shadow_funcs, always, TexParameteri)                                                     \
  EXTENSION(GL_EXT_stencil_wrap, always, StencilOp)                                                         \
  EXTENSION(GL_EXT_texgen_reflection, always, TexGeni)                                                      \
  EXTENSION(GL_EXT_texture3D, always, TexImage3D)                                                           \
  EXTENSION(GL_EXT_texture_compression_s3tc, allows<&Options::textureCompression>, CompressedTexImage2DARB) \
  EXTENSION(GL_EXT_texture_cube_map, always, TexImage2D)                                                    \
  EXTENSION(GL_EXT_texture_edge_clamp, always, TexParameteri)                                               \
  EXTENSION(GL_EXT_texture_env_combine, always, TexEnvi)                                                    \
  EXTENSION(GL_EXT_texture_env_dot3, always, TexEnvi)                                                       \
  EXTENSION(GL_EXT_texture_filter_anisotropic, always, TexParameterf)                                       \
  EXTENSION(GL_EXT_texture_lod_bias, always, TexEnvf)                                                       \
  EXTENSION(GL_EXT_texture_mirror_clamp, always, TexParameteri)                                             \
  EXTENSION(GL_EXT_texture_object, always, BindTexture)                                                     \
  EXTENSION(GL_EXT_texture_rectangle, always, TexImage2D)                                                   \
  EXTENSION(GL_EXT_vertex_array, always, ArrayElement)                                                      \
  EXTENSION(GL_EXT_vertex_shader, always, EndVertexShaderEXT)                                               \
  EXTENSION(GL_HP_occlusion_test, always, Enable)                                                           \
  EXTENSION(GL_NV_blend_square, always, BlendFunc)                                                          \
  EXTENSION(GL_NV_occlusion_query, always, BeginOcclusionQueryNV)                                           \
  EXTENSION(GL_NV_texgen_reflection, always, TexGeni)                                                       \
  EXTENSION(GL_SGI_color_matrix, always, MatrixMode)                                                        \
  EXTENSION(GL_SGIS_generate_mipmap, always, TexParameteri)                                                 \
  EXTENSION(GL_SGIS_texture_border_clamp, always, TexParameteri)                                            \
  EXTENSION(GL_SGIS_texture_edge_clamp, always, TexParameteri)                                              \
  EXTENSION(GL_SGIS_texture_lod, always, TexParameteri)                                                     \
  EXTENSION(GL_SUN_multi_draw_arrays, always, MultiDrawArraysEXT)

}  // namespace

void writeExtensions(ContextRecord* ctx) {
  char* const text = ctx->misc.extensions;
  const std::size_t limit = ctx->options.shortExtensionString ? 100 : sizeof ctx->misc.extensions;
  std::size_t length = 0;
  const auto append = [&](const char* name) {
    const std::size_t size = std::strlen(name);
    if (length + size + 2 >= limit) return;  // a shorter one may still fit
    std::memcpy(text + length, name, size);
    length += size;
    text[length++] = ' ';
  };
#define EXTENSION(name, condition, function) \
  if (static_cast<Condition>(condition)(ctx) && !isPending(__glImmedState.function)) append(#name);
  EXTENSIONS(EXTENSION)
#undef EXTENSION
  text[length] = '\0';
}
