// The server's socket and its loop: clients come, send requests, get answers and go.
#pragma once
#include <functional>
#include <string>

namespace xserver {

// Makes the socket of display `number`, or of a free one for -1. Returns the number; -1 when it is taken.
int listenAt(int number);
void stopListening();

// Something beside the clients that the loop waits for: a file descriptor, or a time, or both.
struct Watch {
  std::function<int()> fd;  // polled for reading when not negative
  std::function<void()> readable;
  std::function<int()> nextWork;  // milliseconds until `work` is due, -1 for never
  std::function<void()> work;
};
void addWatch(Watch watch);

// What surrounds every sleep of the server: the hardware lock is held only while it is awake.
struct SleepHooks {
  void (*awake)() = nullptr;
  void (*asleep)() = nullptr;
};
extern SleepHooks sleepHooks;

void serve();  // until server.running is false

}  // namespace xserver
