// What glPushAttrib and glPushClientAttrib save. Each area has a plain record of exactly the fields of its group; the
// context holds one of each, an entry of the stack another, and a save is a copy.
#pragma once

#include "client/context/pixel/pixel_attribs.h"
#include "client/context/state/enables.h"
#include "client/context/state/fragment.h"
#include "client/context/state/lighting.h"
#include "client/context/state/raster.h"
#include "client/context/texture/texture_attribs.h"
#include "client/context/vertex/arrays.h"
#include "client/context/vertex/current.h"
#include "client/context/vertex/evaluator.h"
#include "client/context/vertex/matrix.h"

struct ListAttribs {
  GLuint base;
};

struct AttribState {
  EnableAttribs enables;
  AccumAttribs accum;
  ColorBufferAttribs colorBuffer;
  CurrentAttributes current;
  DepthAttribs depth;
  EvalAttribs eval;
  FogAttribs fog;
  HintAttribs hints;
  LightingAttribs lighting;
  LineAttribs line;
  ListAttribs list;
  MultisampleAttribs multisample;
  PixelModeAttribs pixel;
  PointAttribs point;
  PolygonAttribs polygon;
  PolygonStippleAttribs polygonStipple;
  ScissorAttribs scissor;
  StencilAttribs stencil;
  TextureAttribs texture;
  TransformAttribs transform;
  ViewportAttribs viewport;
};

struct AttributeStackEntry {
  GLbitfield mask;
  AttribState saved;  // the groups of the mask and the enables; the rest is left from an earlier push
};

struct ClientAttributeStackEntry {
  GLbitfield mask;
  PixelStoreModes pack, unpack;
  ClientArrayAttribs arrays;  // holds a reference on every buffer that it names
};

struct AttribStacks {
  AttributeStackEntry** base;  // Limits::attribStack places; entries come with the first push that needs them
  AttributeStackEntry** top;   // the next free place
  ClientAttributeStackEntry** clientBase;
  ClientAttributeStackEntry** clientTop;
  AttributeStackEntry* inherited;  // copied from another context before this one had its first drawable
};

extern "C" {
int __glCopyContext(ContextRecord* destination, ContextRecord* source, GLbitfield mask);
void __glTakeInheritedState(ContextRecord* ctx);
void __icd_glFreeAttributeState(ContextRecord* ctx);
void freeClientAttributeState(ContextRecord* ctx);
void __glZOXUpdatePushAttribForTextureBit(ContextRecord* ctx, int unit, int target);  // TextureTargetIndex
}
