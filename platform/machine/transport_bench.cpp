// What a call into the kernel costs, and a submission beside it.
#include <benchmark/benchmark.h>

#include <stdexcept>

#include "platform/machine/machine.h"
#include "platform/machine/test_ring.h"

using namespace machine;

namespace {

struct Setting {
  Machine board{MachineSettings{.xserver = false}};
  RingHandles handles;
  int file;
  Setting() {
    setenv("MIRVO_MACHINE", board.folder().c_str(), 1);
    setenv("MIRVO_ADMINISTRATOR", "1", 1);
    file = open("/dev/dri/card0", O_RDWR | O_CLOEXEC);
    if (file < 0 || !setUpRing(file, false, handles)) throw std::runtime_error("no machine: " + board.deviceLog());
  }
};

TestRing& theRing() {
  static Setting setting;
  static TestRing ring(setting.file, setting.handles);
  return ring;
}

void emptySystemCall(benchmark::State& state) {
  for (auto _ : state) syscall(SYS_getppid);
}
BENCHMARK(emptySystemCall)->Name("call/empty system call");

void roundTrip(benchmark::State& state) {
  const int file = theRing().file;
  for (auto _ : state) ioctl(file, ioctls::resumeCommandProcessor);
}
BENCHMARK(roundTrip)->Name("call/round trip to the kernel");
BENCHMARK(roundTrip)->Name("submission/round trip to the kernel");

// Sixteen dwords of nothing: reserve, commit with its flush, start with another.
void emptySubmission(benchmark::State& state) {
  TestRing& ring = theRing();
  ring.lock();
  for (auto _ : state) {
    std::uint32_t* place = ringReserve(ring, 1);
    *place = packetFiller;
    if (ringCommit(ring, place + 1)) ringStart(ring);
  }
  ring.unlock();
}
BENCHMARK(emptySubmission)->Name("submission/empty submission");

}  // namespace
