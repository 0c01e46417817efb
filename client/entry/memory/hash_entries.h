// Walking over the hash tables of libdrm.
#pragma once

#include <xf86drm.h>

#include <map>

// A copy, because a look-up in the table ends the walk. And a map, because the walk meets some entries twice.
template <class Value>
std::map<unsigned long, Value*> hashEntries(void* table) {
  std::map<unsigned long, Value*> entries;
  unsigned long key;
  void* value;
  for (int more = table ? drmHashFirst(table, &key, &value) : 0; more == 1; more = drmHashNext(table, &key, &value))
    entries.emplace(key, static_cast<Value*>(value));
  return entries;
}
