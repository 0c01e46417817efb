// The server's socket and main loop.
#pragma once
#include <functional>
#include <string>

namespace xserver {

// Creates the socket of display `number`; -1: of the first free display. Returns the display's number; -1: it is taken.
int listenAt(int number);
void stopListening();

// An event source of the main loop besides the clients: a file descriptor, a timer, or both.
struct Watch {
  std::function<int()> fd;  // polled for input; negative: none
  std::function<void()> readable;
  std::function<int()> nextWork;  // milliseconds until `work` is due; -1: never
  std::function<void()> work;
};
void addWatch(Watch watch);

// Called around each wait of the main loop: the server holds the hardware lock only while it is awake.
struct SleepHooks {
  void (*awake)() = nullptr;
  void (*asleep)() = nullptr;
};
extern SleepHooks sleepHooks;

void serve();  // until server.running is false

}  // namespace xserver
