// Hash function for records that are compared byte by byte.
#pragma once

#include <functional>
#include <string_view>
#include <type_traits>

struct BytesHash {
  template <class Record>
  std::size_t operator()(const Record& record) const {
    static_assert(std::has_unique_object_representations_v<Record>);
    return std::hash<std::string_view>()({reinterpret_cast<const char*>(&record), sizeof record});
  }
};
