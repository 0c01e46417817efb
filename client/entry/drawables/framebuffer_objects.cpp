// Framebuffers and renderbuffers exist, but nothing can be attached to a framebuffer: the extension is not advertised.
#include "client/context/entry/framebuffer_objects.h"

#include <type_traits>
#include <utility>

#include "client/context/state/setter.h"
#include "client/context/state/shared_objects.h"
#include "client/dispatch/gl_routines.h"

namespace {

constexpr GLint largestSide = 2048;

// The differences between framebuffers and renderbuffers.
template <class Object>
struct Kind;
template <>
struct Kind<Framebuffer> {
  static constexpr GLenum target = GL_FRAMEBUFFER_EXT;
  static constexpr auto names = &FramebufferObjectState::framebufferNames;
  static constexpr auto bound = &FramebufferObjectState::framebuffer;
  static constexpr auto none = &FramebufferObjectState::defaultFramebuffer;
};
template <>
struct Kind<Renderbuffer> {
  static constexpr GLenum target = GL_RENDERBUFFER_EXT;
  static constexpr auto names = &FramebufferObjectState::renderbufferNames;
  static constexpr auto bound = &FramebufferObjectState::renderbuffer;
  static constexpr auto none = &FramebufferObjectState::defaultRenderbuffer;
};

// Null: the call is invalid, and the GL error is set.
ContextRecord* contextFor(GLenum target, GLenum expected) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx || target == expected) return ctx;
  __glSetError(GL_INVALID_ENUM);
  return nullptr;
}
ContextRecord* contextFor(GLsizei count) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx || count >= 0) return ctx;
  __glSetError(GL_INVALID_VALUE);
  return nullptr;
}

// Takes a reference for the binding. Null: out of memory.
template <class Object>
Object* lockOrCreate(ContextRecord* ctx, NameArray* names, GLuint name) {
  if (void* known = __glNamesLockData(names, name)) return static_cast<Object*>(known);
  auto* object = static_cast<Object*>(ctx->imports.malloc(sizeof(Object)));
  if (!object) return nullptr;
  if constexpr (std::is_same_v<Object, Renderbuffer>) __glZOXVirtSurfInit(ctx, &object->storage);
  if (!__glNamesNewData(ctx, names, name, object)) {
    ctx->imports.free(object);
    return nullptr;
  }
  object->refCount++;
  return object;
}

template <class Object>
void bind(GLenum target, GLuint name) {
  ContextRecord* ctx = contextFor(target, Kind<Object>::target);
  if (!ctx) return;
  FramebufferObjectState& state = ctx->entry.framebuffers;
  Object*& bound = state.*Kind<Object>::bound;
  if (bound->name == name && !bound->deleted) return;
  const SharedObjects lock(ctx);
  Object* object = name ? lockOrCreate<Object>(ctx, state.*Kind<Object>::names, name) : &(state.*Kind<Object>::none);
  if (!object) {
    __glSetError(GL_OUT_OF_MEMORY);
    return;
  }
  Object* const previous = std::exchange(bound, object);
  if (previous->name) __glNamesUnlockData(ctx, previous);
}

// Bound objects stay, without their names.
template <class Object>
void deleteNames(GLsizei count, const GLuint* names) {
  ContextRecord* ctx = contextFor(count);
  if (!ctx) return;
  const SharedObjects lock(ctx);
  for (const GLuint* name = names; name != names + count; ++name)
    if (*name) __glNamesDeleteName(ctx, ctx->entry.framebuffers.*Kind<Object>::names, *name);
}

template <class Object>
void generate(GLsizei count, GLuint* names) {
  ContextRecord* ctx = contextFor(count);
  if (!ctx || !count || !names) return;
  const SharedObjects lock(ctx);
  __glNamesGenNames(ctx, ctx->entry.framebuffers.*Kind<Object>::names, count, names);
}

template <class Object>
GLboolean exists(GLuint name) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx || !name) return GL_FALSE;
  const SharedObjects lock(ctx);
  return __glNamesLookupData(ctx->entry.framebuffers.*Kind<Object>::names, name) != nullptr;
}

template <class Object>
void releaseNames(ContextRecord* ctx) {
  FramebufferObjectState& state = ctx->entry.framebuffers;
  Object*& bound = state.*Kind<Object>::bound;
  Object* const previous = std::exchange(bound, &(state.*Kind<Object>::none));
  if (previous && previous->name) __glNamesUnlockData(ctx, previous);
  __glNamesReleaseArray(ctx, std::exchange(state.*Kind<Object>::names, nullptr));
}

// 0: not a renderbuffer format.
std::uint32_t kindOf(GLenum internalFormat) {
  switch (internalFormat) {
    case GL_RGBA:
      return RENDERBUFFER_COLOR;
    case GL_DEPTH_COMPONENT:
      return RENDERBUFFER_DEPTH;
    default:
      return 0;
  }
}

bool allocate(ContextRecord* ctx, Renderbuffer& renderbuffer, std::uint32_t kind) {
  constexpr std::uint32_t bits = 32;
  const BufferConfigRequest request{bits, renderbuffer.buffer.width, renderbuffer.buffer.height, kind};
  BufferConfig config{};
  if (ctx->chip.computeBufferConfig) ctx->chip.computeBufferConfig(&request, &config);
  __glSetupDrawBufFromBufConfig(&renderbuffer.buffer, &config);
  renderbuffer.storage.size = config.pitch * static_cast<std::uint32_t>(config.alignedHeight);
  return renderbuffer.storage.size && ctx->entry.framebuffers.allocate(ctx, &renderbuffer);
}

}  // namespace

extern "C" {

int __glFramebufferObjectInit(ContextRecord* ctx) {
  FramebufferObjectState& state = ctx->entry.framebuffers;
  state.defaultFramebuffer.refCount = state.defaultRenderbuffer.refCount = 1;
  __glZOXVirtSurfInit(ctx, &state.defaultRenderbuffer.storage);
  state.framebuffer = &state.defaultFramebuffer;
  state.renderbuffer = &state.defaultRenderbuffer;
  state.framebufferNames = __glNamesNewArray(ctx, NAMES_FRAMEBUFFERS);
  state.renderbufferNames = __glNamesNewArray(ctx, NAMES_RENDERBUFFERS);
  if (ctx->imports.initFramebufferObjectManager) ctx->imports.initFramebufferObjectManager(ctx);
  return state.framebufferNames && state.renderbufferNames;
}

void __glFreeFramebufferObjectState(ContextRecord* ctx) {
  const SharedObjects lock(ctx);
  releaseNames<Framebuffer>(ctx);
  releaseNames<Renderbuffer>(ctx);
}

void __glShareFramebufferObject(ContextRecord* ctx, ContextRecord* other) {
  __glFreeFramebufferObjectState(ctx);
  const HardwareLockGuard lock(ctx);
  FramebufferObjectState &state = ctx->entry.framebuffers, &shared = other->entry.framebuffers;
  __glNamesUseArray(state.framebufferNames = shared.framebufferNames);
  __glNamesUseArray(state.renderbufferNames = shared.renderbufferNames);
}

void __glDisposeFramebuffer(ContextRecord* ctx, NamedObject* framebuffer) { ctx->imports.free(framebuffer); }

void __glDisposeRenderbuffer(ContextRecord* ctx, NamedObject* object) {
  auto* renderbuffer = static_cast<Renderbuffer*>(object);
  FramebufferObjectState& state = ctx->entry.framebuffers;
  if (renderbuffer->storage.video) {
    if (state.queued(ctx, renderbuffer)) __glZOXSubmitBM(ctx);
    state.free(ctx, renderbuffer);
  }
  __glZOXVirtSurfFreeSysMem(&renderbuffer->storage);
  ctx->imports.free(renderbuffer);
}

void __glim_BindRenderbufferEXT(GLenum target, GLuint name) { bind<Renderbuffer>(target, name); }
void __glim_DeleteRenderbuffersEXT(GLsizei n, const GLuint* names) { deleteNames<Renderbuffer>(n, names); }
void __glim_GenRenderbuffersEXT(GLsizei n, GLuint* names) { generate<Renderbuffer>(n, names); }
GLboolean __glim_IsRenderbufferEXT(GLuint name) { return exists<Renderbuffer>(name); }
void __glim_BindFramebufferEXT(GLenum target, GLuint name) { bind<Framebuffer>(target, name); }
void __glim_DeleteFramebuffersEXT(GLsizei n, const GLuint* names) { deleteNames<Framebuffer>(n, names); }
void __glim_GenFramebuffersEXT(GLsizei n, GLuint* names) { generate<Framebuffer>(n, names); }
GLboolean __glim_IsFramebufferEXT(GLuint name) { return exists<Framebuffer>(name); }

void __glim_RenderbufferStorageEXT(GLenum target, GLenum internalFormat, GLsizei width, GLsizei height) {
  ContextRecord* ctx = contextFor(target, GL_RENDERBUFFER_EXT);
  if (!ctx) return;
  const std::uint32_t kind = kindOf(internalFormat);
  if (!kind || width > largestSide || height > largestSide) {
    __glSetError(GL_INVALID_ENUM);
    return;
  }
  Renderbuffer& renderbuffer = *ctx->entry.framebuffers.renderbuffer;
  if (width < 0 || height < 0 || !renderbuffer.name) {
    __glSetError(GL_INVALID_OPERATION);
    return;
  }
  const SharedObjects lock(ctx);
  if (renderbuffer.storage.video) ctx->entry.framebuffers.free(ctx, &renderbuffer);
  __glInitDrawBuf(&renderbuffer.buffer, 32);
  renderbuffer.internalFormat = internalFormat;
  renderbuffer.buffer.width = width;
  renderbuffer.buffer.height = height;
  if (width && height && !allocate(ctx, renderbuffer, kind)) __glSetError(GL_OUT_OF_MEMORY);
}

void __glim_GetRenderbufferParameterivEXT(GLenum target, GLenum pname, GLint* params) {
  ContextRecord* ctx = contextFor(target, GL_RENDERBUFFER_EXT);
  if (!ctx) return;
  const Renderbuffer& renderbuffer = *ctx->entry.framebuffers.renderbuffer;
  if (!renderbuffer.name)
    __glSetError(GL_INVALID_OPERATION);
  else if (pname == GL_RENDERBUFFER_WIDTH_EXT)
    *params = renderbuffer.buffer.width;
  else if (pname == GL_RENDERBUFFER_HEIGHT_EXT)
    *params = renderbuffer.buffer.height;
  else if (pname == GL_RENDERBUFFER_INTERNAL_FORMAT_EXT)
    *params = static_cast<GLint>(renderbuffer.internalFormat);
  else
    __glSetError(GL_INVALID_ENUM);
}

// These do nothing and set no error.
GLenum __glim_CheckFramebufferStatusEXT(GLenum) { return 0; }
void __glim_FramebufferTexture1DEXT(GLenum, GLenum, GLenum, GLuint, GLint) {}
void __glim_FramebufferTexture2DEXT(GLenum, GLenum, GLenum, GLuint, GLint) {}
void __glim_FramebufferTexture3DEXT(GLenum, GLenum, GLenum, GLuint, GLint, GLint) {}
void __glim_FramebufferRenderbufferEXT(GLenum, GLenum, GLenum, GLuint) {}
void __glim_GetFramebufferAttachmentParameterivEXT(GLenum, GLenum, GLenum, GLint*) {}
void __glim_GenerateMipmapEXT(GLenum) {}

}  // extern "C"
