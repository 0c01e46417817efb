// One GL context. Each member belongs to one area and is declared in that area's own header; this file only puts them
// together, so nobody needs to change it. A new one holds GL's initial state, procedure slots that start as `nop`, and
// 0 everywhere else, which must be a safe value. In raw memory: `new (memory) ContextRecord()`.
#pragma once

#include "client/chip/chip_context.h"
#include "client/chip/hooks.h"
#include "client/core/flags.h"
#include "client/core/imports.h"
#include "client/dispatch/dispatch_state.h"
#include "client/dlist/dlist_state.h"
#include "client/entry/entry_state.h"
#include "client/pixel/pixel_state.h"
#include "client/shaders/arb/arb_program_state.h"
#include "client/shaders/fragment/fragment_program_state.h"
#include "client/shaders/glsl/glsl_state.h"
#include "client/shaders/vertex/vertex_program_state.h"
#include "client/state/attribs.h"
#include "client/state/dirty.h"
#include "client/state/misc.h"
#include "client/state/objects.h"
#include "client/state/procs.h"
#include "client/swrast/swrast_state.h"
#include "client/texture/texture_state.h"
#include "client/vertex/vertex_state.h"

struct TimmoState;

struct alignas(64) ContextRecord {
  ContextImports imports;
  ContextExports exports;
  DirtyMasks dirty;
  StateGroupUpdateList groups;
  PathFlags path;
  Options options;
  Limits limits;
  ContextProcTable procs;
  ChipHookTable chip;
  DispatchState dispatch;
  AttribState attribs;
  ObjectState objects;
  MiscState misc;
  EntryState entry;
  VertexState vertex;
  TextureState texture;
  VertexProgramState vertexPrograms;
  FragmentProgramState fragmentPrograms;
  ArbProgramState arbPrograms;
  GlslState glsl;
  ListContext lists;
  TimmoState* timmo;  // null: this context records no frames
  SoftRasterState soft;
  PixelState pixel;
  ChipContext chipContext;
};
