// Stress test: several processes send random ioctls to the device, and some of them are killed. Afterwards all memory
// must be free again and a well-behaved client must work.
//   kernel_stress [SEED [SECONDS]]
#include <fcntl.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/wait.h>

#include <chrono>
#include <cstdlib>
#include <cstring>
#include <random>

#include "platform/machine/machine.h"
#include "platform/machine/test_ring.h"

using namespace machine;

namespace {

// Fields of an ioctl's record, in order:
//   h value that an earlier call returned    p address of memory    l length    i id of a client or context
//   n small number    s size    a alignment    c pages that the preceding p and l span    0 zero    w any value
// h, p and l are pointer-sized.
struct Shape {
  std::uint32_t slot;
  // Each letter takes 4 or 8 bytes at its natural alignment. "hns0a" puts the handle at 0, then
  // four fields at 8, 12, 16 and 20, which makes 24 bytes.
  const char* fields;
};

// Entries are picked with equal probability, so a repeated one is called more often. Buffer
// allocation has three entries.
constexpr Shape clientCalls[] = {
    {0x00, "nnn0lplplp"}, {0x01, "lp"},    {0x02, "w"},     {0x23, "nn"},       {0x26, "n0p"}, {0x2A, "i0"},
    {0x2B, "i0"},         {0x40, "hns0a"}, {0x40, "hns0a"}, {0x40, "hns00"},    {0x41, "h"},   {0x41, "h"},
    {0x45, "psnhw"},      {0x45, "psnhw"}, {0x46, "w"},     {0x47, "i"},        {0x48, "ii"},  {0x49, "i"},
    {0x4B, "hplc0p"},     {0x4C, "h"},     {0x4D, ""},      {0x50, "lpllllll"}, {0x51, "pll"}, {0x54, "w"},
    {0x56, "w"},          {0x57, "w"},     {0x58, "w"},     {0x59, "w"},        {0x60, "hn"},  {0x62, "n"},
    {0x64, ""},
};
// Slots that the ioctl table reserves for administrators, though not all of them. The others can
// only come up when call() replaces a slot at random.
constexpr Shape administratorCalls[] = {
    {0x10, "lp"},    {0x11, "i"},      {0x15, "hlnnhw"}, {0x15, "wlnnhw"}, {0x1B, "llnnhw"}, {0x20, "nn"},
    {0x21, "nn"},    {0x22, "nn"},     {0x24, "nn"},     {0x27, "w"},      {0x28, "n"},      {0x30, ""},
    {0x32, "l"},     {0x33, "w"},      {0x34, "llll"},   {0x35, "lh"},     {0x36, "hl"},     {0x37, "h"},
    {0x4A, "n"},     {0x4E, "wwwwww"}, {0x4F, "llnnhw"}, {0x52, "w"},      {0x53, "hhhns"},  {0x5A, "n"},
    {0x5B, "wwwss"}, {0x5D, "ww"},     {0x61, ""},       {0x63, "n"},      {0x65, "i"},      {0x66, "lhhlh"},
    {0x67, "lhhlh"},
};

// One misbehaving client, meant to run in a process of its own. It mixes nearly valid calls with
// invalid ones and feeds results of earlier calls into later ones, so that it gets past the first
// argument checks. The seed determines its choices, but not how they interleave with other
// processes.
class Attacker {
 public:
  // An administrator also overwrites memory that clients share with the kernel and the chip.
  Attacker(unsigned seed, bool administrator, const RingHandles& handles)
      : random(seed), administrator(administrator), handles(handles) {
    file = open("/dev/dri/card0", O_RDWR | O_CLOEXEC);
    arena = static_cast<std::uint8_t*>(
        mmap(nullptr, arenaSize + 4096, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    // The page after the arena is inaccessible, so that a range running over the end faults.
    mprotect(arena + arenaSize, 4096, PROT_NONE);
    ioctl(file, ioctls::lockId, &id);
  }

  bool attack(int calls) {
    // The constructor cannot report failure, so a device that did not open or gave no id shows up
    // here.
    if (file < 0 || !id) return false;
    while (calls-- > 0) {
      // One step in six uses a buffer properly. For administrators, one in 24 corrupts shared
      // memory, and the rest is split evenly between the two tables. Results of single ioctls are
      // not judged, since refusal is a valid answer.
      if (below(6) == 0) {
        if (!useBuffer()) return false;
      } else if (administrator && below(20) == 0) {
        vandalise();
      } else if (administrator && below(2)) {
        call(administratorCalls[below(std::size(administratorCalls))]);
      } else {
        call(clientCalls[below(std::size(clientCalls))]);
      }
    }
    return true;
  }

 private:
  static constexpr std::size_t arenaSize = 1 << 20;

  std::uint32_t below(std::size_t n) { return static_cast<std::uint32_t>(random() % n); }

  // An invalid address. None may be in the sanitizer's shadow memory, which starts at 0x7FFF7000.
  Word nowhere() {
    // The last value lies at most 63 bytes before the inaccessible page, so a record can begin in
    // readable memory and end outside it.
    const Word values[] = {0, ~Word{0}, 16, 0xFFFF880000000000, reinterpret_cast<Word>(arena) + arenaSize - below(64)};
    return values[below(std::size(values))];
  }

  Word wild() {
    // Favours the edges of signed and unsigned 32-bit numbers and single bits, where size
    // calculations tend to overflow.
    const Word values[] = {0,        ~Word{0}, 0x7FFFFFFF, 0x80000000, Word{1} << below(64), random() * Word{random()},
                           nowhere()};
    return values[below(std::size(values))];
  }

  Word value(char field) {
    // One field in twelve is replaced whatever its letter, so even fields that should be zero
    // sometimes are not.
    if (below(12) == 0) return field == 'p' ? nowhere() : wild();
    switch (field) {
      case 'h':
        // The pool starts out as zeros and fills up as calls succeed.
        return given[below(std::size(given))];
      case 'p':
        // Leaves 65536 bytes behind the address, so that an ordinary length, at most 65535, stays
        // inside the arena.
        return reinterpret_cast<Word>(arena) + below(arenaSize - 65536);
      case 'l':
        return below(3) ? below(65536) : 4096 * below(16);
      case 'i':
        // A quarter of the ids are random and may belong to another client.
        return below(4) ? id : below(200);
      case 'n':
        return below(8);
      case 's':
        return 1 + below(below(4) ? 1 << 16 : 1 << 24);
      case 'a':
        return 1u << below(17);
      case 'w':
        return random();
      default:
        return 0;
    }
  }

  void call(const Shape& shape) {
    alignas(8) std::uint8_t record[512];
    // About a quarter of the bytes start out random, so a handler that reads more than the shape
    // describes does not just find zeros.
    for (std::uint8_t& byte : record) byte = below(4) ? 0 : static_cast<std::uint8_t>(random());
    std::size_t size = 0;
    Word address = 0, length = 0;
    for (const char* field = shape.fields; *field; field++) {
      const std::size_t width = std::strchr("hpl", *field) ? 8 : 4;
      // Rounds up to the field's width, as a compiler lays out a structure.
      size = (size + width - 1) / width * width;
      // Counts the pages touched: 4000 bytes from page offset 100 end in the second page, and (100
      // + 4000 + 4095) / 4096 is 2.
      const Word content = *field == 'c' ? (address % 4096 + length + 4095) / 4096 : value(*field);
      if (*field == 'p') address = content;
      if (*field == 'l') length = content;
      std::memcpy(record + size, &content, width);
      size += width;
    }
    // One call in fifty goes to any of 256 slots, including those beyond the table, with a record
    // made for another ioctl.
    const std::uint32_t slot = below(50) ? shape.slot : below(256);
    void* place = below(50) ? static_cast<void*>(record) : reinterpret_cast<void*>(nowhere());
    // The direction bits are random as well. After a success, the record's first 8 bytes join the
    // pool, since that is where handles are returned.
    if (ioctl(file, ioctls::number(below(4), slot, size), place) == 0)
      std::memcpy(&given[below(std::size(given))], record, sizeof(Word));
  }

  // False: a new buffer cannot be mapped or contains data of another client. Only video memory is not cleared.
  bool useBuffer() {
    const std::uint32_t kind = below(3);
    BufferRequest buffer{0, kind, static_cast<std::int32_t>(1 + below(1 << 16))};
    // Being refused memory is normal while other processes are allocating.
    if (ioctl(file, ioctls::allocBuffer, &buffer)) return true;
    void* place =
        mmap(nullptr, buffer.size, PROT_READ | PROT_WRITE, MAP_SHARED, file, static_cast<off_t>(buffer.handle));
    if (place == MAP_FAILED) return false;
    auto* words = static_cast<std::uint32_t*>(place);
    for (std::int32_t i = 0; i < buffer.size / 4; i++) {
      // The words written below are not zero, so memory that reaches another client uncleared is
      // noticed here.
      if (kind != kernelVisibleVideo && words[i]) return false;
      words[i] = 0xBAD00000 + id;
    }
    // The handle is kept even if the buffer is freed below, so later calls also try stale handles.
    given[below(std::size(given))] = buffer.handle;
    // A quarter of the mappings stay, so some buffers are freed while still mapped. Half are not
    // freed explicitly and are left to the closing of the file.
    if (below(4)) munmap(place, buffer.size);
    if (below(2)) ioctl(file, ioctls::freeBuffer, &buffer);
    return true;
  }

  void vandalise() {
    const struct {
      std::uint32_t handle, size;
    } places[] = {{handles.control, sizeof(RingControlBlock)}, {handles.sarea, 256}, {handles.ring, 65536}};
    const auto& place = places[below(std::size(places))];
    void* memory = mmap(nullptr, place.size, PROT_READ | PROT_WRITE, MAP_SHARED, file, place.handle);
    if (memory == MAP_FAILED) return;
    // Overwrites four random words, inside the mapping, of the control block, the shared area or
    // the ring.
    for (int i = 0; i < 4; i++)
      static_cast<volatile std::uint32_t*>(memory)[below(place.size / 4)] = static_cast<std::uint32_t>(wild());
    munmap(memory, place.size);
  }

  std::mt19937 random;
  bool administrator;
  RingHandles handles;
  int file;
  std::uint8_t* arena;
  std::uint32_t id = 0;
  Word given[32] = {};
};

struct Failure {
  std::string what;
};
// Throws, so it belongs in the parent process, where stress() and main() catch it. The forked
// clients report through their exit status instead.
void require(bool good, const std::string& what) {
  if (!good) throw Failure{what};
}

// The X server's connection to the device, open while clients come and go.
struct Server {
  int file;
  RingHandles handles{};

  explicit Server(bool pciExpress) {
    // Must be set before the device is opened and removed afterwards, or the clients forked later
    // would inherit it.
    setenv("MIRVO_ADMINISTRATOR", "1", 1);
    file = open("/dev/dri/card0", O_RDWR | O_CLOEXEC);
    require(file >= 0, "the device does not open");
    require(setUpRing(file, pciExpress, handles), "the ring cannot be set up");
    unsetenv("MIRVO_ADMINISTRATOR");
    // The clients here do not go through authentication, so the demand for it is switched off.
    std::uint32_t off = 0;
    ioctl(file, ioctls::enableAuthentication, &off);
  }
  ~Server() { close(file); }

  BufferMemInfo memory() const {
    BufferMemInfo info{};
    require(ioctl(file, ioctls::memInfo, &info) == 0, "the device does not tell its memory");
    return info;
  }
  void serveClient() const {
    const int client = open("/dev/dri/card0", O_RDWR | O_CLOEXEC);
    require(client >= 0, "a client cannot open the device");
    {
      // The inner block ends the ring's use of the descriptor before it is closed.
      TestRing ring(client, handles);
      require(ring.waitFor(ring.submit({packetFiller, packetFiller})), "a submission is never done");
    }
    close(client);
  }
};

int attackersSent;

// Runs four attackers at a time, for `seconds`.
void attack(std::mt19937& random, double seconds, bool administrators, const RingHandles& handles) {
  using namespace std::chrono;
  // The time is checked between rounds only, so the last round may run past the end.
  const auto end = steady_clock::now() + duration<double>(seconds);
  while (steady_clock::now() < end) {
    pid_t attackers[4];
    const unsigned seed = random();
    for (int i = 0; i < 4; i++)
      if ((attackers[i] = fork()) == 0) {
        if (administrators) setenv("MIRVO_ADMINISTRATOR", "1", 1);
        // _exit skips destructors and output buffers that the child has copied from the parent.
        // The four clients make 300, 500, 700 and 900 calls.
        _exit(Attacker(seed + i, administrators, handles).attack(300 + i * 200) ? 0 : 1);
      }
    // The random pause makes the kills hit clients at different points of their work.
    usleep(random() % 30'000);
    for (int i = 0; i < 4; i++) {
      // The others may block on a lock that their own random calls hold: they are killed after 100 ms.
      if (i % 2 == 0) kill(attackers[i], SIGKILL);
      int status = 0;
      for (int wait = 0; waitpid(attackers[i], &status, WNOHANG) == 0; wait++) {
        if (wait == 100) kill(attackers[i], SIGKILL);
        usleep(1000);
      }
      attackersSent++;
      const std::string who = "the attacker with seed " + std::to_string(seed + i);
      // SIGKILL is sent by this function. Any other signal means that a call damaged the client.
      require(!WIFSIGNALED(status) || WTERMSIG(status) == SIGKILL,
              who + " got signal " + std::to_string(WTERMSIG(status)));
      require(!WIFEXITED(status) || WEXITSTATUS(status) == 0, who + " found others' data, or no device");
    }
  }
}

void stress(const char* card, std::mt19937& random, double seconds) {
  Machine board({.card = card, .xserver = false});
  // The environment variable tells this process and its children which simulated machine to use.
  setenv("MIRVO_MACHINE", board.folder().c_str(), 1);
  try {
    const bool pciExpress = card == std::string("0x5B60");
    BufferMemInfo atFirst;
    {
      Server server(pciExpress);
      // Measured with the ring already set up, so the server's own memory is part of the
      // reference.
      atFirst = server.memory();
      attack(random, seconds, false, server.handles);
      BufferMemInfo now = server.memory();
      // The device may release the files of killed processes with some delay, so this polls for
      // about two seconds before it gives up.
      for (int i = 0; i < 2000 && std::memcmp(&now, &atFirst, sizeof now); i++, now = server.memory()) usleep(1000);
      require(!std::memcmp(&now, &atFirst, sizeof now), "memory of programs that ended is missing");
      // Has to come before the administrators' round, which may leave the ring unusable.
      server.serveClient();
      attack(random, seconds / 2, true, server.handles);
    }
    // State that administrators have corrupted lasts until the device's last close.
    usleep(100'000);
    // The first server was closed at the end of the block above, so this one sets the device up
    // anew and must see the same amounts of memory.
    Server server(pciExpress);
    const BufferMemInfo now = server.memory();
    require(!std::memcmp(&now, &atFirst, sizeof now), "the last close has not given all memory back");
    server.serveClient();
    const std::string log = board.deviceLog();
    require(log.find("Sanitizer") == log.npos && log.find("runtime error") == log.npos, "the device is ill");
  } catch (const Failure& failure) {
    // The log is added here because the machine still exists at this point.
    throw Failure{std::string("on card ") + card + ": " + failure.what + "\n" + board.deviceLog()};
  }
}

}  // namespace

int main(int argc, char** argv) {
  const unsigned seed = argc > 1 ? static_cast<unsigned>(std::strtoul(argv[1], nullptr, 0)) : std::random_device{}();
  const double seconds = argc > 2 ? std::atof(argv[2]) : 10;
  // Printed and flushed before anything is forked, so that a run that hangs can be repeated, and
  // children do not inherit buffered output.
  std::printf("seed %u\n", seed);
  std::fflush(stdout);
  std::mt19937 random(seed);
  try {
    // Each card takes about one and a half times `seconds`: the default of 10 makes some 30
    // seconds in total.
    for (const char* card : {"0x4E44", "0x5B60"}) stress(card, random, seconds);
  } catch (const Failure& failure) {
    std::printf("%s\n", failure.what.c_str());
    return 1;
  }
  std::printf("withstood %d attackers\n", attackersSent);
  return 0;
}
