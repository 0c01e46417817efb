// Servers that start at the same moment each get a display of their own.
#include "platform/xserver/connection.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <set>

namespace {

TEST(Displays, AreUniqueForConcurrentServers) {
  constexpr int rounds = 20, servers = 16;
  for (int round = 0; round < rounds; ++round) {
    int answers[2], ends[2];
    ASSERT_EQ(pipe(answers) | pipe(ends), 0);
    for (int i = 0; i < servers; ++i) {
      if (fork()) continue;
      close(ends[1]);
      const int number = xserver::listenAt(-1);
      char end;
      (void)!write(answers[1], &number, sizeof(number));
      (void)!read(ends[0], &end, 1);  // until all servers have started
      xserver::stopListening();
      _exit(0);
    }
    std::set<int> numbers;
    for (int i = 0, number; i < servers && read(answers[0], &number, sizeof(number)) == sizeof(number); ++i)
      if (number >= 0) numbers.insert(number);
    for (const int file : {answers[0], answers[1], ends[0], ends[1]}) close(file);
    while (wait(nullptr) > 0) {
    }
    ASSERT_EQ(numbers.size(), size_t(servers));
  }
}

}  // namespace
