// Forward declarations of shared records, for headers that only need pointers to them.
#pragma once

#include <cstddef>
#include <cstdint>

#include "client/core/gl_zox.h"

struct ContextRecord;

// Drawables, memory and submission
struct BltSurface;
struct BufferRecord;
struct ColorBufferRecord;
struct DRIContextNode;
struct DrawBuf;
struct DrawablePrivate;
struct GLDrawable;
struct ManagedSurface;
struct Pbuffer;
struct QSConnection;
struct ScreenPrivate;
struct SurfaceOps;
struct TimeStampTracker;
struct VmmFreeOptions;
struct VmmMemoryRange;
struct VmmSurface;
struct VmmSurfaceRecord;
struct VmmSurfaceRequest;

// State
struct LightRecord;
struct MaterialRecord;
struct NameArray;
struct ObjectBuffer;
struct QueryRecord;

// Vertices
struct LightDerivedRecord;
struct MaterialDerivedRecord;
struct Matrix;
struct SoftwareVertex;
struct SpecularLUT;
struct TransformRecord;
struct VertexArrayDescriptor;
struct VertexCacheRecord;

// Pixels and textures
struct BitmapRequest;
struct FragmentRecord;
struct ILVirtualMachine;
struct PixelSpanInfo;
struct TextureLevel;
struct TextureObject;
