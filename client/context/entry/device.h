// What the driver knows of the graphics card: one record for the process, made when its first screen is opened.
#pragma once

#include <type_traits>

#include "client/core/forward.h"

struct DRIUtilScreen;
struct DRMConnection;
struct GLModes;
struct TexelFormat;

// What the chip generations can do, by their place in AsicInfo::support. The table that fills them has more columns
// than the driver has questions.
enum ChipSupport : int {
  SUPPORT_TRANSFORM = 6,  // it has a vertex engine
  SUPPORT_MOBILE = 7,
  SUPPORT_NEW_WAIT = 11,          // the 2D engine's cache needs no flush of its own
  SUPPORT_BYTE_MASKS = 16,        // locked pages are written with byte masks
  SUPPORT_DEPTH_CACHE = 17,       // depth-cache tuning
  SUPPORT_DEPTH_CACHE_2 = 18,     // and a second block of it
  SUPPORT_BLEND_REWRITE = 20,     // factors that read the destination must be written in another way
  SUPPORT_BAND_COMPRESSION = 22,  // colour compression survives drawing in bands
  SUPPORT_COLOR_CACHE = 23,       // colour-cache tuning
  SUPPORT_MAPPED_SURFACES = 24,
  SUPPORT_ANISOTROPY_2 = 25,  // the second way of tuning anisotropic filters
  SUPPORT_COLOR_MASK = 26,    // colour compression
  SUPPORT_COUNT = 30,
};

struct AsicInfo {
  std::uint32_t frameBufferAddress;
  std::uint32_t agpBase;
  std::uint32_t pciDeviceId;
  std::uint32_t revision;  // 255: not determined
  std::uint32_t memorySize;
  std::uint32_t fill0[3];
  std::uint32_t memoryClock, engineClock, memoryBusWidth;
  std::int32_t chipClass;  // this driver draws on class 3
  std::uint8_t capability48;
  std::uint8_t fill1;
  std::uint8_t capability50;  // textures may lie in AGP memory
  std::uint8_t fill2[4];
  std::uint8_t capability55;
  std::uint8_t fill3;
  std::uint8_t capability57;
  std::uint8_t stereoOutput;
  std::uint8_t workstation;
  std::uint8_t mobile;  // support[SUPPORT_MOBILE]
  std::uint8_t fill4;
  std::uint8_t support[SUPPORT_COUNT];

  bool has(ChipSupport what) const { return support[what]; }
};

// Bits of DeviceRecord::options, which the display driver hands over.
enum DeviceOption : std::uint32_t {
  DEVICE_NO_HIZ = 0x1,
  DEVICE_NO_COLOR_MASK = 0x2,
  DEVICE_KEEP_LINE_STRIPS = 0x4,
  DEVICE_BIT_4 = 0x10,
  DEVICE_VERSION_1_3 = 0x20,
  DEVICE_PAD_PRIMITIVES = 0x80,
  DEVICE_VERSION_1_1 = 0x200,
  DEVICE_VERSION_1_2 = 0x400,
  DEVICE_SYNC_SWAPS = 0x800,          // to the vertical blank
  DEVICE_NO_RECORDING = 0x8000,       // of frames; this one and the next are the driver's own
  DEVICE_KEEPS_REPLAYING = 0x200000,  // also when it does not pay
  DEVICE_HEAPS_IN_AGP = 0x10000,
  DEVICE_NO_READ_LOCK = 0x20000,        // the chip writes no pixels into the application's memory
  DEVICE_NO_STAGING = 0x40000,          // of pixels in memory that all share
  DEVICE_NO_PROCESSOR_ACCUM = 0x60000,  // either of the two
  DEVICE_LIST_PACKETS = 0x100000,       // display lists keep short primitives as packets, only long ones as vertices
  DEVICE_VERTEX_UNITS_3 = 0x00800000,
  DEVICE_VERTEX_UNITS_2 = 0x22000000,
  DEVICE_SYSTEM_ACCUM = 0x08000000,
  DEVICE_RECORDING = 0x80000000,  // clients may record frames
};

// Bits of DeviceRecord::options2.
enum DeviceOption2 : std::uint32_t {
  DEVICE_QUADS_TO_FANS = 0x1,              // quadrangles of glBegin are drawn as fans of their own
  DEVICE_NO_REFERENCES = 0x2,              // recorded frames keep copies of client memory, never its addresses
  DEVICE_VERTEX_PROGRAM_RESOLVES = 0x200,  // a resolve runs a vertex program that changes nothing
  DEVICE_LARGE_VIEWPORTS = 0x400,
  DEVICE_KEEPS_REGISTERS = 0x800,    // a context that comes back finds them as it left them
  DEVICE_COLOR_DEBUG = 0x1000,       // register 0x4E48 must be written
  DEVICE_SEPARATE_TARGETS = 0x2000,  // no copies of one output into several buffers
  DEVICE_HALF_HIZ_OFFSETS = 0x4000,
  DEVICE_FOUR_PIPES = 0x8000,
};

struct DeviceRecord {
  const TexelFormat* (*lookupTextureFormat)(ContextRecord* ctx, GLint internalFormat, GLenum type, GLenum format,
                                            GLenum* baseFormat, int prefer32Bit);
  int (*initSurfaceManager)(ContextRecord* ctx);
  ContextRecord* (*createContext)(const struct ContextImports* imports, const GLModes* modes);
  AsicInfo asic;  // of the screen that was opened last
  std::uint32_t memorySize;    // bytes
  std::uint32_t hiddenMemory;  // bytes that the processor cannot reach
  std::uint32_t apertureSize;  // of AGP or PCI Express memory, bytes
  std::uint32_t options;       // DeviceOption
  std::uint32_t options2;      // DeviceOption2
  std::uint32_t pageTableWord;
  // Recorded frames, in dwords: of each buffer, of all buffers in the process, and of a group that is drawn as one
  std::uint32_t bufferDwords, timmoLimitDwords, timmoGroupDwords;
  std::uint32_t (*pipeCount)(std::int32_t chipClass);
  // Base-2 logarithms of the memory's bank and channel bits; 0: not known.
  int (*bankChannelSettings)(std::int32_t chipClass, DRMConnection* connection, std::uint32_t* a, std::uint32_t* b,
                             std::uint32_t* c, std::uint32_t* d);

  // Never set by this driver: overrides of what the chip set-up chooses.
  std::uint32_t vertexUnitOverride, vertexUnitAltOverride;
  std::uint32_t reserved;
  std::uint8_t vertexUnitAlt;

  std::uint8_t lockCapable;  // the chip may write into locked memory of the application
};

// Contexts settle some of the record when they are made, always to the same values. By then other threads read it.
template <class Field>
void settle(Field& field, std::type_identity_t<Field> value) {
  if (field != value) field = value;
}

extern "C" {
extern DeviceRecord* const __glDevice;

int tnxX11GetAsicInfo(DRIUtilScreen* screen, AsicInfo* info);
int tnxX11InitGlobals(ScreenPrivate* screen);
void tnxX11FreeGlobals(ScreenPrivate* screen);
void tnxX11ReadDrawableOptions(GLDrawable* drawable);

// Options: a compiled-in default, over it the environment variable lnx_NAME. The first argument is not read.
int ReadRegistry(void* ignored, const char* name, int defaultValue);
void ReadRegistryStr(void* ignored, char* destination, const char* name, const char* defaultText);
int GetPanelDefault(const char* name, int* value);
int GetPanelDefaultStr(const char* name, char* destination);
int GetDefaultAndReadRegistry(void* ignored, const char* name);
void GetDefaultAndReadRegistryStr(void* ignored, char* destination, const char* name);
int ReadRegistryVEK(void* ignored, const char* name, int defaultValue);
void __glZOXUpdatePanelDefaults(const AsicInfo* info, std::uint32_t ignored);
void UpdatePanelDefaultsWS(const AsicInfo* info);
std::uint32_t GetDbgLevelMask(void* ignored);
void LoadEnvironment(ContextRecord* ctx);
}
