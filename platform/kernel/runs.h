// A first-fit allocator of runs of consecutive elements, with a record for each allocated run.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <map>

namespace machine {

template <class Record>
class Runs {
 public:
  explicit Runs(std::uint32_t size) : total(size) {}

  // Allocates a run and returns its record; null: no room. `Record` has the members `first` and `count`.
  Record* take(std::uint32_t count, bool fromTop = false) {
    if (count == 0) return nullptr;
    if (fromTop) {
      std::uint32_t end = total;
      for (auto run = taken.rbegin();; ++run) {
        const std::uint32_t start = run == taken.rend() ? 0 : endOf(run->second);
        if (end - start >= count) return add(end - count, count);
        if (run == taken.rend()) return nullptr;
        end = run->first;
      }
    }
    std::uint32_t start = 0;
    for (auto run = taken.begin();; ++run) {
      const std::uint32_t end = run == taken.end() ? total : run->first;
      if (end - start >= count) return add(start, count);
      if (run == taken.end()) return nullptr;
      start = endOf(run->second);
    }
  }

  Record* takeAt(std::uint32_t first, std::uint32_t count) {
    if (count == 0 || first > total || total - first < count) return nullptr;
    const auto next = taken.lower_bound(first);
    if (next != taken.end() && next->first - first < count) return nullptr;
    if (next != taken.begin() && endOf(std::prev(next)->second) > first) return nullptr;
    return add(first, count);
  }

  // False: no such run.
  bool give(std::uint32_t first) { return taken.erase(first) != 0; }

  Record* find(std::uint32_t first) {
    const auto run = taken.find(first);
    return run == taken.end() ? nullptr : &run->second;
  }

  std::uint32_t size() const { return total; }
  std::uint32_t free() const {
    std::uint32_t sum = total;
    for (const auto& [first, run] : taken) sum -= run.count;
    return sum;
  }
  std::uint32_t largestFree() const {
    std::uint32_t start = 0, largest = 0;
    for (const auto& [first, run] : taken) {
      largest = std::max(largest, first - start);
      start = endOf(run);
    }
    return std::max(largest, total - start);
  }

 private:
  static std::uint32_t endOf(const Record& run) { return run.first + run.count; }
  Record* add(std::uint32_t first, std::uint32_t count) {
    Record& run = taken[first];
    run = {};
    run.first = first;
    run.count = count;
    return &run;
  }

  std::uint32_t total;
  std::map<std::uint32_t, Record> taken;  // a map, so that pointers to records stay valid
};

}  // namespace machine
