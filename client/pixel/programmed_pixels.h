// The application's fragment program also applies to pixels of images and bitmaps. The CPU runs it for these, even if
// the chip runs it for everything else.
#pragma once

#include "client/context/context.h"
#include "client/context/state/shared_objects.h"
#include "client/state/stages.h"

inline bool pixelsNeedProgram(const ContextRecord* ctx) {
  return fragmentStageProgrammed(ctx) && ctx->soft.il.fragment;
}

class ProgrammedPixels {
 public:
  explicit ProgrammedPixels(ContextRecord* ctx)
      : shared_(ctx), ctx_(ctx), lends_(pixelsNeedProgram(ctx) && !ctx->fragmentPrograms.softwareShader) {
    if (!lends_) return;
    ctx->fragmentPrograms.softwareShader = true;
    __glGenericPickTextureProcs(ctx);  // also loads the program's constants
    pickDrawPixelsStore(ctx);
  }
  ~ProgrammedPixels() {
    if (!lends_) return;
    ctx_->fragmentPrograms.softwareShader = false;
    pickDrawPixelsStore(ctx_);
  }
  ProgrammedPixels(const ProgrammedPixels&) = delete;
  ProgrammedPixels& operator=(const ProgrammedPixels&) = delete;

 private:
  const SharedObjects shared_;  // the textures and the program, until the last pixel
  ContextRecord* ctx_;
  bool lends_;
};
