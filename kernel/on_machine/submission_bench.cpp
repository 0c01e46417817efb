// Measures the cost of a submission.
#include <benchmark/benchmark.h>

#include "client/entry/submission/drm_ring.h"
#include "client/entry/submission/kernel_interface.h"
#include "client/entry/submission/qs_connection.h"
#include "platform/machine/machine.h"
#include "platform/machine/test_ring.h"

using namespace machine;

namespace {

// Prepares everything before the timing starts: the constructor opens the device, sets up the
// ring, maps the registers, connects and fills one request. A failed step returns early, and
// measure takes a null connection as the sign of that. The board is the first member, so its
// folder exists when the constructor body asks for it.
struct Client {
  Machine board{{.xserver = false}};
  int file = -1;
  DRMConnection* connection = nullptr;
  QSConnection qs{};
  SubmitRequest request{};

  Client() {
    setenv("MIRVO_MACHINE", board.folder().c_str(), 1);
    setenv("MIRVO_ADMINISTRATOR", "1", 1);
    file = open("/dev/dri/card0", O_RDWR | O_CLOEXEC);
    RingHandles handles;
    drmAddress registers;
    if (file < 0 || !setUpRing(file, false, handles) || drmMap(file, handles.registers, registersSize, &registers))
      return;
    const DRMConnectionParams params{file,
                                     static_cast<volatile std::uint32_t*>(registers),
                                     handles.control,
                                     handles.ring,
                                     handles.buffers,
                                     handles.bufferCount,
                                     handles.bufferSize,
                                     handles.buffersAddress};
    if (tarnex_InitDRM(&params, &connection)) return;
    qs = {connection, 1, 0x4E44, __TavikDRMSubmitPM4};
    IndirectBuffer* buffer = tarnex_DRMPoll(connection, 1);
    // The buffer is polled for and written once, here, so the timed loop sends the same two words
    // again and again without the cost of filling them in.
    buffer->address[0] = buffer->address[1] = 0x80000000;
    request = {submitCompletedStamp, buffer->address, buffer->chipAddress, 2, -1};
  }
};

// The static client is built on the first call and shared by all three benchmarks, which keeps the
// machine's start outside the timed loop.
void measure(benchmark::State& state, void (*call)(Client&)) {
  static Client client;
  if (!client.connection) return state.SkipWithError("the machine does not start");
  for (auto _ : state) call(client);
}

// Measures an ioctl without a handler.
void bareCall(benchmark::State& state) {
  // The result is ignored, as only the time of the round trip counts.
  measure(state, [](Client& client) { ioctl(client.file, ioctls::bare(0x42)); });
}
BENCHMARK(bareCall)->Name("reaching the chip/a bare call to the kernel");

void emptySubmission(benchmark::State& state) {
  measure(state, [](Client& client) { startRing(client.connection); });
}
BENCHMARK(emptySubmission)->Name("reaching the chip/an empty submission");

void submission(benchmark::State& state) {
  measure(state, [](Client& client) { __tnxDRMSubmit(&client.qs, &client.request); });
}
BENCHMARK(submission)->Name("reaching the chip/a submission with its stamps");

}  // namespace
