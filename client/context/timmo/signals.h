// What the recording of frames hears from the rest of the driver.
#pragma once

#include <cstdint>

#include "client/core/forward.h"

extern "C" {
void __glZOXTCLResetTIMMO(ContextRecord* ctx);              // a frame begins
bool __glZOXTCLOnlyClearedTIMMO(const ContextRecord* ctx);  // since then
void __glZOXTCLClearedSignalTIMMO(ContextRecord* ctx);      // glClear has written its words
void __glZOXTCLShownSignalTIMMO(ContextRecord* ctx);        // the frame is in the window
void __glZOXTCLClipHintSignalTIMMO(ContextRecord* ctx);     // glHint has changed how volumes are clipped
void __glZOXTCLStartBufferSignalTIMMO(ContextRecord* ctx, std::uint32_t* write);
void __glZOXTCLSubmitSignalTIMMO(ContextRecord* ctx, std::uint32_t* write);
void* __getVirtAddressTIMMO(ContextRecord* ctx, std::uint32_t chipAddress);  // of recorded data
}
