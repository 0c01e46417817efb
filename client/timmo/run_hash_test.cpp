#include "client/timmo/run_hash.h"

#include <gtest/gtest.h>

#include <set>
#include <vector>

namespace {

// Every change of an array must change its hash, which must be the same with and without AVX2.
TEST(RunHash, DetectsAllChanges) {
  std::vector<float> regular(300), equal(300, 1.0f), zeros(300);
  for (std::size_t i = 0; i < regular.size(); i++) regular[i] = static_cast<float>(i / 3 % 10);
  for (std::vector<float> run : {regular, equal, zeros}) {
    std::set<std::uint64_t> numbers;
    std::size_t changes = 0;
    const auto add = [&](std::size_t count) {
      const std::uint64_t number = hashRun(1, run.data(), 4 * count, false);
      if (hasAvx2()) {
        EXPECT_EQ(hashRun(1, run.data(), 4 * count, true), number) << count;
      }
      numbers.insert(number >> 34);
      changes++;
    };
    for (std::size_t count = 1; count <= run.size(); count++) add(count);
    for (std::size_t i = 0; i < run.size(); i++) {
      const float before = run[i];
      for (const float value : {-1.0f, before + 0.001f, before + 64}) run[i] = value, add(run.size());
      run[i] = before;
      if (i + 3 >= run.size() || run[i] == run[i + 3]) continue;
      std::swap(run[i], run[i + 3]);
      add(run.size());
      std::swap(run[i], run[i + 3]);
    }
    EXPECT_EQ(numbers.size(), changes);
  }
}

}  // namespace
