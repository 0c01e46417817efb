// The module's log messages. Their format is fixed.
#pragma once

#include "kernel/os_layer.h"

inline bool debugAbove(std::uint32_t level) { return (__ke_debuglevel & 0xFFFF) > level; }

// Converts a pointer for %lx in messages.
inline unsigned long shown(const volatile void* address) { return reinterpret_cast<unsigned long>(address); }

// Messages start with the name of the calling function. A file can define KE_FUNCTION first to print another one.
#ifndef KE_FUNCTION
#define KE_FUNCTION __func__
#endif

#define KE_DEBUG(format, ...)                                                                        \
  do {                                                                                               \
    if (debugAbove(0)) __ke_printk("<7>[mirvo:%s] " format, KE_FUNCTION __VA_OPT__(, ) __VA_ARGS__); \
  } while (0)
#define KE_INFO(format, ...) __ke_printk("<6>[mirvo] " format __VA_OPT__(, ) __VA_ARGS__)
#define KE_ERROR(format, ...) __ke_printk("<3>[mirvo:%s] *ERROR* " format, KE_FUNCTION __VA_OPT__(, ) __VA_ARGS__)
#define KE_ENTER() KE_DEBUG("\n")
