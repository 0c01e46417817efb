// Per-thread services of the GL library. The driver calls them through a table, if the library offers one, or else
// through exported functions.
#pragma once

#include "abi/word.h"

constexpr Word glapiVersion = 0x43030004;

struct GlapiTable {
  Word version;
  void (*checkMultithread)();
  void (*setContext)(void* context);
  void* (*getContext)();
  void (*setDispatch)(void* table);  // null: a harmless table
  std::uint32_t (*getDispatchTableSize)();
  int (*addEntrypoint)(const char* name, std::uint32_t slot);
  int (*addEntrypoint2)(const char* name, std::uint32_t slot, void (*function)());
};

extern "C" {
void _glapi_check_multithread();
void _glapi_set_context(void* context);
void* _glapi_get_context();
void _glapi_set_dispatch(void* table);
std::uint32_t _glapi_get_dispatch_table_size();
int _glapi_add_entrypoint(const char* name, std::uint32_t slot);
int _glapi_add_entrypoint2(const char* name, std::uint32_t slot, void (*function)());

// Exported by the driver.
void __glapiInitialize(const GlapiTable* table);
}
