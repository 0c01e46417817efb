// Writes registers of the 2D engine, through the command ring or directly. Both classes are used alike:
//   { Writes out(screen, 2); out(reg, value); out(reg, value); }
// The second argument is the maximum number of writes. RingWrites submits them at the end of the scope.
#pragma once

#include "abi/ring.h"
#include "client/entry/submission/drm_ring.h"
#include "client/entry/submission/kernel_interface.h"
#include "display/display_registers.h"
#include "display/pieces.h"

// Reserves dwords in the command ring. Null: the ring is not running.
inline std::uint32_t* reserveCommands(DRMConnection* connection, std::uint32_t dwords) {
  const RingState& ring = *connection->state;
  const std::uint32_t write = ringWriteIndex(*connection);
  const std::uint64_t room = ringRoom(*connection, write, dwords);
  if (ring.flags & ringRunning && write + room < connection->ringSize && ring.freeCount >= room)
    return connection->ring + write;
  return tarnex_PM4Alloc(connection, dwords);
}
inline void commitCommands(const MolenScreenPrivate* record, std::uint32_t* end) {
  DRMConnection* connection = record->drmConnection;
  if (!__tnxDRMPM4Queue(connection, end)) return;
  tarnex_FlushCache(connection->fd);
  ScreenRegisters(record).write(regRingWriteIndex, connection->state->writeIndex);
}

class RingWrites {
 public:
  RingWrites(XScreen* screen, std::uint32_t registers)
      : record(screenRecord(screen)), next(reserveCommands(record->drmConnection, 2 * registers)) {}
  ~RingWrites() { commitCommands(record, next); }
  RingWrites(const RingWrites&) = delete;
  void operator()(std::uint32_t reg, std::uint32_t value) {
    if (!next) return;
    *next++ = reg / 4;
    *next++ = value;
  }

 private:
  const MolenScreenPrivate* record;
  std::uint32_t* next;
};

// The engine queues writes. Reading the number of free slots costs more than a write, so the driver counts them.
class DirectWrites {
 public:
  DirectWrites(XScreen* screen, int registers) : io(screen) {
    int& slots = screenRecord(screen)->fifo_slots;
    if (slots < registers) MolenWaitForFifoFunction(screen, registers);
    slots -= registers;
  }
  void operator()(std::uint32_t reg, std::uint32_t value) const { io.write(reg, value); }

 private:
  ScreenRegisters io;
};
