/*
 * Provides zeroed memory and string copies on top of xf86malloc: xf86calloc passes a null on,
 * whereas xf86NeverFail and xf86Duplicate call xf86Exit instead.
 */
#include <cstring>

#include "platform/driver_host/driver_host.h"

extern "C" {
void* xf86calloc(unsigned long size) {
  void* memory = xf86malloc(size);
  if (memory) std::memset(memory, 0, size);
  return memory;
}
void* xf86NeverFail(unsigned long size) {
  void* memory = xf86calloc(size);
  if (!memory) xf86Exit(1);
  return memory;
}
char* xf86Duplicate(const char* text) {
  const std::size_t size = std::strlen(text) + 1;
  return static_cast<char*>(std::memcpy(xf86NeverFail(size), text, size));
}
}
