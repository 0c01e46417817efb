#include "platform/chip/primitive_batch.h"

#include <mutex>
#include <vector>

namespace chip {

namespace {

struct Pool {
  std::mutex mutex;
  std::vector<std::unique_ptr<PrimitiveBatch>> batches;
};
// Never destroyed: a chip may outlive it at the end of a program.
Pool& pool() {
  static Pool* const all = new Pool;
  return *all;
}
constexpr std::size_t kept = 256;

}  // namespace

BatchPointer takeBatch() {
  Pool& all = pool();
  const std::lock_guard hold(all.mutex);
  if (all.batches.empty()) return BatchPointer(new PrimitiveBatch);
  BatchPointer batch(all.batches.back().release());
  all.batches.pop_back();
  return batch;
}

void ReleaseBatch::operator()(PrimitiveBatch* batch) const {
  std::unique_ptr<PrimitiveBatch> mine(batch);
  mine->primitives.clear();
  mine->planes.clear();
  Pool& all = pool();
  const std::lock_guard hold(all.mutex);
  if (all.batches.size() < kept) all.batches.push_back(std::move(mine));
}

}  // namespace chip
