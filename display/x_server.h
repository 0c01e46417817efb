// What the display driver calls of the X server that has loaded it.
#pragma once

#include <cstdint>

// One X screen, as far as the driver looks at it.
struct XScreen {
  int index;           // names the screen to the server
  int entity;          // the card that drives it
  void* driverRecord;  // ours: MolenScreenPrivate
  const struct XOption* options;
};

enum XMessage : int { X_CONFIG, X_DEFAULT, X_INFO, X_WARNING, X_ERROR };
enum XMapping : int { X_MAP_REGISTERS = 1, X_MAP_FRAME_BUFFER = 2 };
using XPciTag = std::uint32_t;

extern "C" {
[[gnu::format(printf, 3, 4)]] void xf86DrvMsg(int screen, XMessage kind, const char* format, ...);
void* xf86GetEntityPrivate(int entity, int index);

void* xf86malloc(unsigned long size);
void xf86free(void* memory);

int xf86ReadBIOS(unsigned long base, unsigned long offset, unsigned char* buffer, int length);  // bytes read
void* xf86MapVidMem(int screen, int kind, unsigned long base, unsigned long size);
void xf86UnMapVidMem(int screen, void* mapping, unsigned long size);

XPciTag pciTag(int bus, int device, int function);
std::uint8_t pciReadByte(XPciTag tag, int reg);
std::uint16_t pciReadWord(XPciTag tag, int reg);
std::uint32_t pciReadLong(XPciTag tag, int reg);
void pciWriteByte(XPciTag tag, int reg, std::uint8_t value);
void pciWriteWord(XPciTag tag, int reg, std::uint16_t value);
void pciWriteLong(XPciTag tag, int reg, std::uint32_t value);

// Options of the screen's device section, by the token of the driver's own list. The readers answer whether the option
// is set and its value could be read.
int xf86IsOptionSet(const XOption* options, int token);
int xf86GetOptValInteger(const XOption* options, int token, int* value);
int xf86GetOptValULong(const XOption* options, int token, unsigned long* value);
int xf86ReturnOptValBool(const XOption* options, int token, int defaultValue);
const char* xf86GetOptValString(const XOption* options, int token);
}
