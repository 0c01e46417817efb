// What the vertex fetcher reads for each vertex, one stream after the other.
#pragma once

#include "client/core/forward.h"

constexpr int maxStreams = 16;
constexpr int vertexInputs = 22;

// Places in StreamControlList::streamOf.
enum StreamAttribute : int {
  STREAM_POSITION = 0,
  STREAM_NORMAL = 1,
  STREAM_COLOR = 3,
  STREAM_LIGHT_COLORS = 4,  // 3
  STREAM_BACK_COLORS = 7,   // 4
  STREAM_TEX_COORDS = 11,   // 8
  STREAM_FOG_COORD = 20,
  STREAM_FOG_FLAG = 21,
  STREAM_LIGHT_EXTRA = 22,
  STREAM_WEIGHTS = 23,  // 3
  STREAM_ATTRIBUTE_COUNT = 26,
};

struct StreamControlList {
  std::uint32_t count;           // of the list that is emitted
  std::uint32_t immediateCount;  // of the two lists that there are
  std::uint32_t arrayCount;
  // The list that is emitted: the immediate one lies in the register image, the array one below.
  const std::uint16_t* control;
  const std::uint16_t* swizzle;
  std::uint16_t arrayControl[maxStreams];
  std::uint16_t arraySwizzle[maxStreams];
  std::int32_t streamOf[STREAM_ATTRIBUTE_COUNT];       // -1: not sent
  std::int32_t arrayStreamOf[STREAM_ATTRIBUTE_COUNT];  // the same for the array list
  std::uint32_t inputOf[vertexInputs];                 // by the vertex program in use
};

// How the fetcher reads one attribute, and where it goes.
struct StreamEntry {
  std::uint16_t control, swizzle;
  std::uint32_t dwords;  // 0: there is no such format
};
StreamEntry streamEntry(std::uint32_t input, GLenum type, int size, bool normalised);
constexpr std::uint16_t lastStream = 1 << 13;  // of a control word

extern "C" {
int __TavikVarrayAddPSC(ContextRecord* ctx, int attribute, GLenum type, int size, int normalise);
int __TavikVarraySetLastPSC(ContextRecord* ctx);
int __TavikSetPscReg(ContextRecord* ctx, int stream, int dataType, int skip, int attribute, int isSigned, int normalise,
                     int last);
// Entry i of a list of its own: `size` floats, or 5 for four bytes, for an input of the vertex program.
void __TavikTCLSetStreamControlEntry(std::uint16_t* control, std::uint16_t* swizzle, int i, std::uint32_t input,
                                     int size, std::uint32_t mask, int normalise);
void __TavikValidateProgStreamControl(ContextRecord* ctx);
void __TavikPSCWrite(ContextRecord* ctx);
void __TavikTCLConfigureVAP_CNTL(ContextRecord* ctx, std::uint32_t a, std::uint32_t b, std::uint32_t c);
void __TavikUpdateVertexFormat(ContextRecord* ctx);
}
