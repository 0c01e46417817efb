// Iteration over the hash tables of libdrm.
#pragma once

#include <xf86drm.h>

#include <map>

// Returns a copy, because a look-up in the table ends the iteration, and a map, because some entries come twice.
template <class Value>
std::map<unsigned long, Value*> hashEntries(void* table) {
  std::map<unsigned long, Value*> entries;
  unsigned long key;
  void* value;
  for (int more = table ? drmHashFirst(table, &key, &value) : 0; more == 1; more = drmHashNext(table, &key, &value))
    entries.emplace(key, static_cast<Value*>(value));
  return entries;
}
