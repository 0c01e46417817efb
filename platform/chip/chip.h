// The machine's graphics chip as a library. A device process or a test hands it memory, writes registers and rings the
// doorbell; the chip runs its command ring on a thread of its own, or when told to.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <thread>

#include "platform/chip/bell.h"
#include "platform/chip/decoder.h"
#include "platform/chip/memory.h"
#include "platform/chip/primitives.h"
#include "platform/chip/registers.h"
#include "platform/chip/reports.h"
#include "platform/chip/second_chip.h"
#include "platform/chip/workers.h"

namespace chip {

enum class Generation { tavik, ferron, quisk };

struct ChipSetup {
  std::uint16_t deviceId = 0x4E44;   // decides the generation and the bus
  std::span<std::byte> registers;    // 64 KiB; null: the chip's own
  std::span<std::byte> videoMemory;  // a multiple of 1 MiB
  std::uint32_t videoAddress = 0;    // its GPU address after power-on, a multiple of 64 KiB
  unsigned threads = 0;              // 0: as many as there are cores
  Bell* bell = nullptr;              // shared with programs; null: the chip's own
};

bool isKnown(std::uint16_t deviceId);  // false: no Chip can be made of it

struct CommandState;  // command_state.h
struct WindowState;   // bus_windows.h
struct BlitState;     // blit_state.h
struct VertexState;   // vertex_state.h
struct PixelState;    // pixel_state.h

class Chip {
 public:
  explicit Chip(const ChipSetup& setup);
  ~Chip();
  Chip(const Chip&) = delete;

  // As the processor sees the aperture: a write takes effect at once. Programs that store into shared registers
  // directly are noticed by doorbell, or by the thread's own look at the write index.
  std::uint32_t readRegister(std::uint32_t address);
  void writeRegister(std::uint32_t address, std::uint32_t value);

  // All registers have their power-on values, and the ring is off.
  void reset();

  // System memory that the chip may reach, at a bus address. Waits until the chip is between two packets.
  void attachMemory(std::uint32_t busAddress, std::span<std::byte> bytes);
  void detachMemory(std::uint32_t busAddress);

  // The chip's own thread takes over the ring. Until then a write of the write index returns when all is executed.
  void start();
  void stop();      // ends the thread, after the ring packet at hand
  void doorbell();  // the write index has changed, or is about to
  // Executes words as a buffer that the ring started, without a ring. True when nothing was refused.
  bool execute(std::span<const std::uint32_t> words);

  // For the units, on the chip's thread.
  void setRegister(std::uint32_t address, std::uint32_t value);  // with the register's effect
  void refuse(std::string reason, std::uint32_t where);          // reports and ends the buffer behind this packet
  void note(std::string reason, std::uint32_t where);            // reports and goes on
  void finishDrawing();                                          // all pixels are in memory

  const std::uint16_t deviceId;
  const Generation generation;
  const bool pciExpress, integrated;

 private:
  std::vector<std::byte> ownRegisters;

 public:
  Registers registers;
  Memory memory;
  Workers workers;
  Reports reports;
  const Decoder& decoder;

  // The pixel half's place; a test of the geometry half puts its own there.
  std::function<void(BatchPointer)> drawPrimitives;

  SecondChip second;
  std::shared_ptr<CommandState> command;
  std::shared_ptr<WindowState> windows;
  std::shared_ptr<BlitState> blit;
  std::shared_ptr<VertexState> vertex;
  std::shared_ptr<PixelState> pixel;

 private:
  // Keeps the chip between two packets while it lives.
  class Pause {
   public:
    explicit Pause(Chip& chip);

   private:
    std::unique_lock<std::mutex> hold;
  };
  void runRing();
  void threadMain();
  void takeWriteIndex(std::uint32_t value);
  bool idle();  // and then says so in the status registers
  bool noticeStores();

  const std::uint32_t videoAddress;
  std::thread thread;
  std::mutex running;  // held while packets execute
  std::atomic<int> pausing{0};
  std::mutex status;  // the write index and the busy bits change together
  Bell ownBell, *const bell;
  std::atomic<bool> ending{false};
};

}  // namespace chip
