// The X server's interface for display drivers, as far as the driver of this machine's card uses it. Drivers are built
// with these headers and not linked to a library: the server that loads them provides the functions.
#pragma once

#include <cstdint>

struct XScreen;        // an X screen, as its driver sees it
struct XServerScreen;  // a running screen, as the server's layers see it: xf86screen.h
struct XEdid;          // xf86ddc.h
using XPciTag = std::uint32_t;

// Modes. The list of a screen is circular, that of a monitor ends with null.

enum XModeStatus : int { X_MODE_VALID = 0 };
enum XModeType : int { X_MODE_FROM_DRIVER = 0x10, X_MODE_FROM_USER = 0x20 };
enum XModeFlags : std::uint32_t {
  X_MODE_POSITIVE_HSYNC = 0x01,
  X_MODE_NEGATIVE_HSYNC = 0x02,
  X_MODE_POSITIVE_VSYNC = 0x04,
  X_MODE_NEGATIVE_VSYNC = 0x08,
  X_MODE_INTERLACE = 0x10,
  X_MODE_DOUBLE_SCAN = 0x20,
};

struct XMode {
  XMode *prev, *next;
  char* name;  // allocated by the server, like the mode itself
  int status;  // XModeStatus
  int type;    // XModeType
  int Clock;   // kHz
  int HDisplay, HSyncStart, HSyncEnd, HTotal;
  int VDisplay, VSyncStart, VSyncEnd, VTotal;
  std::uint32_t Flags;
  // Timing of the display controller.
  int CrtcHDisplay, CrtcHSyncStart, CrtcHSyncEnd, CrtcHTotal;
  int CrtcVDisplay, CrtcVSyncStart, CrtcVSyncEnd, CrtcVTotal;
};

struct XRange {
  float hi, lo;
};
struct XGamma {
  float red, green, blue;
};
struct XMonitor {
  const char* id;
  int nHsync;
  XRange hsync[8];  // kHz
  int nVrefresh;
  XRange vrefresh[8];  // Hz
  XMode* Modes;
  XEdid* DDC;
  float gamma[3];
};

struct XClockRange {
  int minimum, maximum;  // kHz
  int clockIndex;
  int interlaceAllowed, doubleScanAllowed;
};

// Sections of the configuration file.

struct XConfigOption {
  const char *name, *value;  // no value: null
};
// The "Display" part of a screen section.
struct XDisplay {
  const char* const* modes;  // ends with null; may be null
  int virtualX, virtualY;
};
struct XDevice {
  const char *identifier, *driver;
  const char* chipset;                         // may be null
  int chipId;                                  // -1: not given
  unsigned long memoryBase, ioBase, biosBase;  // 0: not given
  int videoRam;                                // KiB, 0: not given
  const XConfigOption* options;                // ends with a null name; may be null
};

// Options: a driver has a table of them, which the server fills from the configuration.

enum XOptionType : int {
  X_OPTION_NONE,
  X_OPTION_INTEGER,
  X_OPTION_STRING,
  X_OPTION_ANY_STRING,
  X_OPTION_REAL,
  X_OPTION_BOOLEAN
};
struct XOption {
  int token;  // -1 ends the table
  const char* name;
  XOptionType type;
  union {
    unsigned long number;
    const char* text;
    double real;
    int boolean;
  } value;
  int found;
};

// Cards.

enum XBusType : int { X_BUS_NONE, X_BUS_ISA, X_BUS_PCI };
struct XPciDevice {
  int bus, device, function;
  XPciTag tag;
  std::uint16_t vendor, chip, subsystemVendor, subsystemDevice;
  unsigned long memoryBase[6], biosBase;
};
struct XEntity {
  int index;
  int busType;
  XPciDevice* pci;
  XDevice* device;  // section of the screen that asks
};

// Tables of a driver's chips; a negative number ends each.
struct XChipset {
  int token;
  const char* name;
};
struct XPciChipset {
  int token, pciId;
  const void* resources;
};
extern "C" const int xf86SharedVgaResources[];

// Screens.

struct XScreen {
  int index;               // the screen's number in the server
  int entity;              // the card that drives it
  void* driverRecord;      // the driver's own
  const XOption* options;  // the driver's table, as xf86ProcessOptions left it
  int entityCount;         // number of cards that the screen uses
  int entityInstance;      // which of the card's screens it is
  XServerScreen* running;  // null before ScreenInit

  // The driver fills these when it probes.
  std::uint32_t driverVersion;
  const char *driverName, *name;
  int (*Probe)(struct XDriver* driver, int flags);
  int (*PreInit)(XScreen* screen, int flags);
  int (*ScreenInit)(int index, XServerScreen* screen, int argc, char** argv);
  int (*SwitchMode)(int index, XMode* mode, int flags);
  void (*AdjustFrame)(int index, int x, int y, int flags);
  int (*EnterVT)(int index, int flags);
  void (*LeaveVT)(int index, int flags);
  void (*FreeScreen)(int index, int flags);
  int (*ValidMode)(int index, XMode* mode, int verbose, int flags);
  int (*SetDGAMode)(int index, int mode, struct XDgaDevice* device);
  void (*EnableDisableFBAccess)(int index, int enable);
  int (*ChangeGamma)(int index, XGamma gamma);  // 0, or an error code

  // From the configuration.
  XMonitor *monitor, *configuredMonitor;
  XDisplay* display;
  const char* chipset;
  int memoryFlags;  // XMemoryFlags

  // Pixels.
  int depth, bitsPerPixel, rgbBits;
  int defaultVisual;  // XVisualClass, -1: the server's
  struct {
    std::uint32_t red, green, blue;
  } mask, offset;
  int xDpi, yDpi;

  // Modes, and the visible part of the virtual screen.
  XMode *modes, *modePool, *currentMode;
  int virtualX, virtualY;
  int displayWidth;  // pitch in pixels
  int frameX0, frameY0, frameX1, frameY1;
  int progClock;
  XClockRange clockRange;

  int videoRam;            // KiB
  unsigned long fbOffset;  // of the frame buffer in the mapped memory
  int overlayFlags, colorKey;
  int vtSema;  // the server owns the terminal
};

enum XVisualClass : int { X_STATIC_GRAY, X_GRAY_SCALE, X_STATIC_COLOR, X_PSEUDO_COLOR, X_TRUE_COLOR, X_DIRECT_COLOR };
enum XMemoryFlags : int { X_USES_FRAME_BUFFER = 1, X_USES_COLORMAP = 2 };
enum XMessage : int { X_PROBED, X_CONFIG, X_DEFAULT, X_ERROR, X_WARNING, X_INFO };
enum XMapping : int { X_MAP_REGISTERS = 1, X_MAP_FRAME_BUFFER = 2 };
enum : int { X_PROBE_DETECT = 1 };  // flag of Probe and PreInit: only detect cards

// The module. The server's loader looks for the symbol `<name>ModuleData`.

struct XDriver {
  std::uint32_t version;
  const char* name;
  void (*Identify)(int flags);
  int (*Probe)(XDriver* driver, int flags);
  const XOption* (*AvailableOptions)(int chip, int bus);
  void* module;
  int references;
};
struct XModuleVersion {
  const char *name, *vendor;
  std::uint32_t markers[2];
  std::uint32_t serverVersion;
  std::uint8_t major, minor;
  std::uint16_t patch;
  const char* abiClass;
  std::uint32_t abiVersion;  // major << 16 | minor
  const char* moduleClass;
  std::uint32_t checksum[4];
};
struct XModuleData {
  XModuleVersion* version;
  void* (*setUp)(void* module, void* options, int* majorError, int* minorError);
  void (*tearDown)(void* module);
};
constexpr std::uint32_t xModuleMarkers[2] = {0xB0C1E770, 0x0E771CB0};

extern "C" {
// The log.
[[gnu::format(printf, 3, 4)]] void xf86DrvMsg(int screen, XMessage kind, const char* format, ...);
void xf86PrintChipsets(const char* driver, const char* message, const XChipset* chipsets);
[[noreturn]] void xf86Exit(int code);

// Modules and their symbols. A symbol list ends with null.
void xf86AddDriver(XDriver* driver, void* module, int flags);
void* xf86LoadSubModule(XScreen* screen, const char* name);
void xf86ReferenceSymbols(const char* const* symbols);  // may be missing
void xf86RequestSymbols(const char* const* symbols);    // have to exist
int xf86HasSymbol(const char* name);

// Cards and screens. Lists belong to the caller, which frees them with xf86free.
int xf86HasPciVideo();
int xf86DeviceSections(const char* driver, XDevice*** sections);
int xf86MatchPciInstances(const char* driver, int vendor, const XChipset* chipsets, const XPciChipset* pciChipsets,
                          XDevice** sections, int count, int** entities);
XScreen* xf86ConfigPciEntity(int entity, const XPciChipset* pciChipsets);
XScreen* xf86ScreenAt(int index);
XEntity* xf86GetEntityInfo(int entity);
int xf86RegisterResources(int entity);  // 0: the card is the driver's alone
void xf86SetEntitySharable(int entity);
int xf86IsEntityShared(int entity);
void xf86SetEntityInstance(XScreen* screen, int entity, int instance);
int xf86IsPrimaryDone(int entity);  // its first screen has been pre-initialised
void xf86SetPrimaryDone(int entity, int done);
int xf86AllocateEntityPrivate();
void** xf86EntityPrivateSlot(int entity, int index);
void* xf86GetEntityPrivate(int entity, int index);
const char* xf86TokenName(const XChipset* chipsets, int token);
int xf86NameToken(const XChipset* chipsets, const char* name);  // -1: none

// Memory. The first two return null if there is none, xf86NeverFail ends the server instead.
void* xf86malloc(unsigned long size);
void* xf86calloc(unsigned long size);
void xf86free(void* memory);
void* xf86NeverFail(unsigned long size);  // zeroed
char* xf86Duplicate(const char* text);
void xf86usleep(unsigned long microseconds);
std::uint32_t xf86Milliseconds();

// The machine.
int xf86ReadBIOS(unsigned long base, unsigned long offset, unsigned char* buffer, int length);  // bytes read
void* xf86MapVidMem(int screen, int kind, unsigned long base, unsigned long size);
void* xf86MapPciMem(int screen, int kind, XPciTag tag, unsigned long base, unsigned long size);
void xf86UnMapVidMem(int screen, void* mapping, unsigned long size);
int xf86RunInt10(int entity);  // runs the card's BIOS initialisation

XPciTag pciTag(int bus, int device, int function);
XPciTag pciFirst();  // the first device; xNoPciTag: no more devices
XPciTag pciNext(XPciTag previous);
std::uint8_t pciReadByte(XPciTag tag, int reg);
std::uint16_t pciReadWord(XPciTag tag, int reg);
std::uint32_t pciReadLong(XPciTag tag, int reg);
void pciWriteByte(XPciTag tag, int reg, std::uint8_t value);
void pciWriteWord(XPciTag tag, int reg, std::uint16_t value);
void pciWriteLong(XPciTag tag, int reg, std::uint32_t value);

// Options, by the token in the driver's table. The getters return whether the option is set and has a valid value.
void xf86ProcessOptions(XScreen* screen, XOption* table);
void xf86ShowUnusedOptions(XScreen* screen);
int xf86IsOptionSet(const XOption* options, int token);
int xf86GetOptValInteger(const XOption* options, int token, int* value);
int xf86GetOptValULong(const XOption* options, int token, unsigned long* value);
int xf86GetOptValReal(const XOption* options, int token, double* value);
int xf86GetOptValBool(const XOption* options, int token, int* value);
int xf86ReturnOptValBool(const XOption* options, int token, int defaultValue);
const char* xf86GetOptValString(const XOption* options, int token);

// Pixels and modes of a screen.
int xf86SetDepthBpp(XScreen* screen, int depth, int bitsPerPixel);  // default values; depth 24 may use 32 bits
void xf86PrintDepthBpp(XScreen* screen);
int xf86PixmapBitsPerPixel(XScreen* screen, int depth);
int xf86SetWeight(XScreen* screen);
int xf86SetDefaultVisual(XScreen* screen, int visual);
const char* xf86VisualName(int visual);
int xf86SetGamma(XScreen* screen, float red, float green, float blue);  // 0: as in the monitor section
void xf86SetDpi(XScreen* screen);

struct XModeLimits {
  const int* pitches;              // null: any from minimum to maximum
  int minimumPitch, maximumPitch;  // pixels
  int pitchIncrement;              // bits
  int minimumHeight, maximumHeight;
  int virtualX, virtualY;
  unsigned long memory;  // bytes
};
// Builds the screen's list of modes: those of `available` that are named, or all, if monitor, clocks and memory support
// them. Returns their number.
int xf86ValidateModes(XScreen* screen, XMode* available, const char* const* names, const XClockRange* clocks,
                      const XModeLimits* limits);
void xf86PruneModes(XScreen* screen);
void xf86SetCrtcForModes(XScreen* screen, int flags);
void xf86PrintModes(XScreen* screen);
void xf86DeleteMode(XMode** list, XMode* mode);
}
constexpr XPciTag xNoPciTag = 0xFFFFFFFF;
