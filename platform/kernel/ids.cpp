#include "platform/kernel/ids.h"

#include <mutex>
#include <unordered_set>

namespace machine {
namespace {

constexpr std::uint32_t idLimit = 0x40000000;

std::mutex lock;
std::unordered_set<std::uint32_t> used;
std::uint32_t last;

}  // namespace

std::uint32_t newId() {
  std::lock_guard guard(lock);
  do {
    last = last + 1 == idLimit ? 1 : last + 1;
  } while (!used.insert(last).second);
  return last;
}

void freeId(std::uint32_t id) {
  std::lock_guard guard(lock);
  used.erase(id);
}

}  // namespace machine
