// Switches vertex and fragment programs on and off. While a GLSL program holds the stage, the request is only stored in
// deferredProgramEnables; it takes effect when the GLSL program is left.
#pragma once

#include "client/core/forward.h"

void setVertexProgram(ContextRecord* ctx, bool on);
void setVertexShader(ContextRecord* ctx, bool on);
void setFragmentProgram(ContextRecord* ctx, bool on);
void setFragmentShader(ContextRecord* ctx, bool on);
// Fog applies if it is enabled and no fragment program or GLSL fragment shader is in use. Updates ENABLE_FOG_IN_EFFECT,
// and returns whether it has changed.
bool updateFogInEffect(ContextRecord* ctx);
// Textures and programs determine which coordinate set passes the fog factor to the fragments. Called after they have
// been switched on or off.
void markFogRoute(ContextRecord* ctx);
// Called after another fragment shader was bound or defined.
void updateFragmentShaderInputs(ContextRecord* ctx);

// The enableMask bits of a client array: 0 for GL_INDEX_ARRAY, whose flag is elsewhere, and for other enums.
std::uint32_t arrayEnableBits(const ContextRecord* ctx, GLenum array);

extern "C" {
// Makes the program or shader that the vertex enables select the current one.
void __glSelectVertexProgram(ContextRecord* ctx);
void __glDisableForcedTextureCompression(ContextRecord* ctx);
void __ZOXTCLFFXFreeHashTable(ContextRecord* ctx);
int __glFragmentShaderReadsSecondary(ContextRecord* ctx);
}
