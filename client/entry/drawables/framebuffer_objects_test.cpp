#include <gtest/gtest.h>

#include "client/dispatch/gl_routines.h"
#include "client/testing/test_context.h"

namespace {

TEST(Renderbuffers, HaveGLsErrorsAndLifetimes) {
  WholeContext ctx;
  FramebufferObjectState& state = ctx->entry.framebuffers;
  state.allocate = [](ContextRecord*, Renderbuffer* renderbuffer) {
    return renderbuffer->storage.size < 10000000 ? 1 : 0;
  };
  const auto store = [&ctx](GLenum format, int width, int height) {
    __glim_RenderbufferStorageEXT(GL_RENDERBUFFER_EXT, format, width, height);
    return ctx.error();
  };
  ctx->chip.computeBufferConfig = [](const BufferConfigRequest* request, BufferConfig* config) {
    config->pitch = static_cast<std::uint32_t>(request->width) * 4;
    config->alignedHeight = request->height;
  };
  EXPECT_EQ(store(GL_RGBA, 8, 8), GLenum{GL_INVALID_OPERATION}) << "none is bound";
  __glim_BindRenderbufferEXT(GL_RENDERBUFFER_EXT, 5);
  EXPECT_EQ(state.renderbuffer->refCount, 2);
  EXPECT_EQ(store(GL_RGBA, 4096, 8), GLenum{GL_INVALID_ENUM});
  EXPECT_EQ(store(GL_RGB8, 8, 8), GLenum{GL_INVALID_ENUM});
  EXPECT_EQ(store(GL_RGBA, -1, 8), GLenum{GL_INVALID_OPERATION});
  EXPECT_EQ(store(GL_RGBA, 2048, 2048), GLenum{GL_OUT_OF_MEMORY});
  EXPECT_EQ(store(GL_RGBA, 0, 7), GLenum{GL_NO_ERROR}) << "an empty one needs no memory";
  EXPECT_EQ(store(GL_DEPTH_COMPONENT, 20, 30), GLenum{GL_NO_ERROR});
  GLint height = 0;
  __glim_GetRenderbufferParameterivEXT(GL_RENDERBUFFER_EXT, GL_RENDERBUFFER_HEIGHT_EXT, &height);
  EXPECT_EQ(height, 30);

  // A deleted renderbuffer stays bound, and its name can be used again.
  constexpr GLuint name = 5;
  Renderbuffer* const old = state.renderbuffer;
  __glim_DeleteRenderbuffersEXT(1, &name);
  EXPECT_FALSE(__glim_IsRenderbufferEXT(name));
  EXPECT_EQ(state.renderbuffer, old);
  __glim_BindRenderbufferEXT(GL_RENDERBUFFER_EXT, name);
  EXPECT_TRUE(__glim_IsRenderbufferEXT(name));
  EXPECT_EQ(state.renderbuffer->buffer.height, 0);
  EXPECT_EQ(ctx.error(), GLenum{GL_NO_ERROR});
}

}  // namespace
