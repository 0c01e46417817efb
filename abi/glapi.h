// The GL library's per-thread services, as the driver reaches them: through a table that the library may offer, else
// through the functions that it exports.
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

// The driver's side.
void __glapiInitialize(const GlapiTable* table);
}
