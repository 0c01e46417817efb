// Generates texture coordinates of a vertex for the active unit. The vertex must already have the application's
// coordinates: those that are not generated are kept.
#include <algorithm>
#include <cmath>

#include "client/context/context.h"
#include "client/context/texture/texture_procs.h"
#include "client/context/vertex/software_vertex.h"

namespace {

enum Coordinate { S, T, R, Q };

float dot4(const float a[4], const float b[4]) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3]; }

int activeUnit(const ContextRecord* ctx) { return ctx->attribs.texture.activeUnit; }

// Generates coordinates of one vertex. The reflection vector is computed at most once.
class Generator {
 public:
  Generator(ContextRecord* ctx, SoftwareVertex* vertex)
      : ctx_(ctx),
        vertex_(vertex),
        gen_(ctx->attribs.texture.unit[activeUnit(ctx)].gen),
        out_(vertex->texture[activeUnit(ctx)]) {}

  void generate(Coordinate c, GLenum mode) {
    switch (mode) {
      case GL_EYE_LINEAR:
        out_[c] = dot4(gen_[c].eyePlane, vertex_->eye);
        break;
      case GL_OBJECT_LINEAR:
        out_[c] = dot4(gen_[c].objectPlane, vertex_->obj);
        break;
      case GL_SPHERE_MAP:
        if (c <= T) out_[c] = sphere(c);
        break;
      case GL_REFLECTION_MAP:
        if (c <= R) out_[c] = reflection()[c];
        break;
      case GL_NORMAL_MAP:
        if (c <= R) out_[c] = vertex_->normal[c];
        break;
      default:
        break;
    }
  }

 private:
  const float* reflection() {
    if (haveReflection_) return reflection_;
    float u[3];
    ctx_->procs.normalize(u, vertex_->eye);
    const float* n = vertex_->normal;
    const float twice = 2 * (n[0] * u[0] + n[1] * u[1] + n[2] * u[2]);
    for (int i = 0; i < 3; i++) reflection_[i] = u[i] - n[i] * twice;
    haveReflection_ = true;
    return reflection_;
  }
  float sphere(Coordinate c) {
    const float* r = reflection();
    const float m = 2 * std::sqrt(r[0] * r[0] + r[1] * r[1] + (r[2] + 1) * (r[2] + 1));
    return m == 0 ? 0.5f : r[c] / m + 0.5f;
  }

  ContextRecord* ctx_;
  SoftwareVertex* vertex_;
  const TexGenRecord* gen_;
  float* out_;
  float reflection_[3];
  bool haveReflection_ = false;
};

template <GLenum mode, int count>
void generateFirst(ContextRecord* ctx, SoftwareVertex* vertex) {
  Generator generator(ctx, vertex);
  for (int c = 0; c < count; c++) generator.generate(Coordinate(c), mode);
}

}  // namespace

extern "C" {

void __glCalcEyeLinear(ContextRecord* ctx, SoftwareVertex* vertex) { generateFirst<GL_EYE_LINEAR, 4>(ctx, vertex); }
void __glCalcEyeLinearSTOnly(ContextRecord* ctx, SoftwareVertex* vertex) {
  generateFirst<GL_EYE_LINEAR, 2>(ctx, vertex);
}
void __glCalcObjectLinear(ContextRecord* ctx, SoftwareVertex* vertex) {
  generateFirst<GL_OBJECT_LINEAR, 4>(ctx, vertex);
}
void __glCalcObjectLinearSTOnly(ContextRecord* ctx, SoftwareVertex* vertex) {
  generateFirst<GL_OBJECT_LINEAR, 2>(ctx, vertex);
}
void __glCalcSphereMap(ContextRecord* ctx, SoftwareVertex* vertex) { generateFirst<GL_SPHERE_MAP, 2>(ctx, vertex); }
void __glCalcReflectMap(ContextRecord* ctx, SoftwareVertex* vertex) {
  generateFirst<GL_REFLECTION_MAP, 3>(ctx, vertex);
}
void __glCalcNormalMap(ContextRecord* ctx, SoftwareVertex* vertex) { generateFirst<GL_NORMAL_MAP, 3>(ctx, vertex); }

void __glCalcMixedTexture(ContextRecord* ctx, SoftwareVertex* vertex) {
  const int unit = activeUnit(ctx);
  const std::uint32_t enabled = ctx->attribs.enables.effectiveTextureEnables[unit];
  Generator generator(ctx, vertex);
  for (int c = S; c <= Q; c++)
    if (enabled & TEXTURE_GEN_S << c) generator.generate(Coordinate(c), ctx->attribs.texture.unit[unit].gen[c].mode);
}

void __glCalcMultiTexture(ContextRecord* ctx, SoftwareVertex* vertex) {
  const int unit = activeUnit(ctx);
  if (ctx->procs.texGen[unit]) ctx->procs.texGen[unit](ctx, vertex);
  float* coordinates = vertex->texture[unit];
  const Matrix& matrix = ctx->vertex.transform.texture[unit]->matrix;
  if (matrix.type != MATRIX_IDENTITY) {
    float before[4];
    std::copy_n(coordinates, 4, before);
    matrix.xf4(coordinates, before, &matrix);
  }
}

}  // extern "C"
