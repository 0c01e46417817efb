// Scope for draws with internal shaders: at its end, the application's shader is selected and loaded again.
#pragma once

#include <utility>

#include "client/context/chip/pixel_shader_state.h"
#include "client/context/context.h"
#include "client/context/shaders/pixel_shader.h"

class SavedPixelShader {
 public:
  explicit SavedPixelShader(ContextRecord* ctx)
      : ctx_(ctx),
        state_(*ctx->chipContext.pixelShader),
        current_(state_.current),
        currentProgram_(state_.currentProgram),
        record_(state_.record),
        stippled_(std::exchange(state_.stippled, false)),
        softwareRaster_(std::exchange(ctx->path.softwareRaster, false)) {}
  ~SavedPixelShader() {
    state_.current = current_;
    state_.currentProgram = currentProgram_;
    state_.record = record_;
    state_.stippled = stippled_;
    __TavikReloadCurrentPixelShader(ctx_);
    sendPixelShader(ctx_, HW_PIXEL_ALL);
    ctx_->path.softwareRaster = softwareRaster_;
  }
  SavedPixelShader(const SavedPixelShader&) = delete;
  SavedPixelShader& operator=(const SavedPixelShader&) = delete;

 private:
  ContextRecord* ctx_;
  PixelShaderState& state_;
  CompiledPixelShader *current_, *currentProgram_;
  ProgramPrivateData* record_;
  bool stippled_, softwareRaster_;
};
