// Copies the records of ioctls from and to user memory.
#pragma once

#include "kernel/os_layer.h"

inline int fail(KeError error) { return -__ke_error_code(error); }

template <class Record>
bool fetch(Record& record, Word argument) {
  return !__ke_copy_from_user(&record, reinterpret_cast<const void*>(argument), sizeof(Record));
}

template <class Record>
bool store(const Record& record, Word argument) {
  return !__ke_copy_to_user(reinterpret_cast<void*>(argument), &record, sizeof(Record));
}
