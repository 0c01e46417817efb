// Displays: each server gets one of its own.
#include "platform/xserver/connection.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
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

// Other X servers have lock files. Between bind and listen, their sockets look like those of dead servers.
TEST(Displays, OfOtherServersStay) {
  constexpr int number = 987;
  constexpr char lock[] = "/tmp/.X987-lock";
  const sockaddr_un address{AF_UNIX, "/tmp/.X11-unix/X987"};
  if (xserver::listenAt(number) != number) GTEST_SKIP();
  xserver::stopListening();
  const int other = socket(AF_UNIX, SOCK_STREAM, 0);
  if (bind(other, reinterpret_cast<const sockaddr*>(&address), sizeof address)) GTEST_SKIP();
  close(open(lock, O_CREAT | O_EXCL, 0600));
  EXPECT_EQ(xserver::listenAt(number), -1);
  EXPECT_EQ(access(address.sun_path, F_OK), 0);
  unlink(lock);
  EXPECT_EQ(xserver::listenAt(number), number);
  xserver::stopListening();
  close(other);
}

}  // namespace
