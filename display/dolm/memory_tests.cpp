// Tests for memory, through the chip's index and data registers for the frame buffer.
#include "display/dolm/memory_sizing.h"

namespace {

enum : std::uint32_t { regStrobe1 = 0x17C, regStrobe2 = 0x184, regStrobes = 0x18C };
constexpr std::uint32_t mebibyte = 1 << 20;

struct FrameBuffer {
  volatile std::uint32_t* registers;
  std::uint32_t read(std::uint32_t offset) const {
    vWriteMmRegisterUlong(registers, regWindowIndex / 4, offset | 0x80000000);
    return ulReadMmRegisterUlong(registers, regWindowData / 4);
  }
  void write(std::uint32_t offset, std::uint32_t value) const {
    vWriteMmRegisterUlong(registers, regWindowIndex / 4, offset | 0x80000000);
    vWriteMmRegisterUlong(registers, regWindowData / 4, value);
  }
  bool keeps(std::uint32_t offset, std::uint32_t value) const {
    write(offset, value);
    return read(offset) == value;
  }
};

// Registers that select the data strobe of a channel. `channel` is 12 or 28.
struct Strobe {
  std::uint32_t clock, field, mode;
};
Strobe strobeOf(std::uint32_t channel) {
  return channel == 12 ? Strobe{0x10, 0xF00, 0x1000} : Strobe{0x11, 0xF000000, 0x10000000};
}
void selectStrobe(DolmContext* context, std::uint32_t value, std::uint32_t clockBits, std::uint32_t channel,
                  bool singleRate) {
  constexpr std::uint32_t clockMask = 0x08000800;
  const DolmRegisters io(context);
  const Strobe strobe = strobeOf(channel);
  io.change(regStrobes, ~(3 * strobe.mode), singleRate ? 2 * strobe.mode : 0);
  io.changePll(strobe.clock, ~clockMask, clockBits & clockMask);
  io.change(regStrobes, ~strobe.field, value & strobe.field);
}

}  // namespace

extern "C" {

std::uint32_t Lumodolm_boolMemPresentDetect(volatile std::uint32_t* registers, std::uint32_t pattern) {
  const FrameBuffer memory{registers};
  memory.keeps(0, 0xA5A55A5A);  // overwrites old data, which an empty bus could still return
  return memory.keeps(0, pattern) && memory.keeps(0, ~pattern);
}

std::uint32_t Sulodolm_boolMemPresentDetect(DolmContext* context, volatile std::uint32_t* registers,
                                            std::uint32_t pattern) {
  constexpr std::uint32_t narrow = 8;
  const DolmRegisters io(context, registers);
  const FrameBuffer memory{registers};
  const auto bothHalves = [&] {
    memory.write(0, pattern);
    memory.write(4, ~pattern);
    return memory.read(0) == pattern && memory.read(4) == ~pattern;
  };
  io.clearBits(regMemoryControl, narrow);
  if (bothHalves()) return 1;
  io.setBits(regMemoryControl, narrow);
  if (bothHalves()) return 1;
  Sulodolm_vNextDQSSelect(context, registers);
  if (Lumodolm_boolMemPresentDetect(registers, pattern)) return 1;
  io.clearBits(regStrobe1, 0xC00000);
  return 0;
}

void Lumodolm_vSelectDQS(DolmContext* context, std::uint32_t value, std::uint32_t clockBits, std::uint32_t channel) {
  selectStrobe(context, value, clockBits, channel, false);
}
void Lumodolm_vSdrSelectDQS(DolmContext* context, std::uint32_t value, std::uint32_t clockBits, std::uint32_t channel) {
  selectStrobe(context, value, clockBits, channel, true);
}
void Paldodolm_vNextDQSSelect(DolmContext* context, volatile std::uint32_t* registers, std::uint32_t channel) {
  DolmRegisters(context, registers).clearBits(channel == 0 ? regStrobe1 : regStrobe2, 0xE0000000);
}
void Sulodolm_vNextDQSSelect(DolmContext* context, volatile std::uint32_t* registers) {
  Paldodolm_vNextDQSSelect(context, registers, 0);
}

void Molendolm_vGetMemSync(volatile std::uint32_t* registers, std::uint32_t fields[2]) {
  fields[0] = MCRegisterRead(registers, mcSync1) >> 24 & 3;
  fields[1] = MCRegisterRead(registers, mcSync2) >> 24 & 3;
}
void Molendolm_vSetMemSync(volatile std::uint32_t* registers, const std::uint32_t fields[2]) {
  const auto set = [registers](std::uint32_t reg, std::uint32_t field) {
    MCRegisterWrite(registers, reg, (MCRegisterRead(registers, reg) & ~0x3000000u) | field << 24);
  };
  set(mcSync1, fields[0]);
  set(mcSync2, fields[1]);
}

std::uint32_t Sorvandolm_boolMemMappingTest(volatile std::uint32_t* registers, std::uint32_t size,
                                            std::uint32_t pattern) {
  constexpr std::uint32_t step = 0x11111111;
  const FrameBuffer memory{registers};
  for (std::uint32_t i = 0; i < size / mebibyte; i++) memory.write(i * mebibyte, pattern + i * step);
  for (std::uint32_t i = 0; i < size / mebibyte; i++)
    if (memory.read(i * mebibyte) != pattern + i * step) return 0;
  return 1;
}

std::uint32_t Lumodolm_ulMemMappingDetect(DolmContext* context, volatile std::uint32_t* registers, std::uint32_t shift,
                                          std::uint32_t pattern, const MemoryTables* tables) {
  const DolmRegisters io(context, registers);
  return tables->sizes.find(context, [&](const MemorySize& entry) {
    io.change(regMemoryControl, ~(0xFFu << shift), entry.configuration << shift);
    Lumodolm_vResetSGRAM(context, registers, &tables->sgram);
    return Sorvandolm_boolMemMappingTest(registers, entry.bytes, pattern) != 0;
  });
}

std::uint32_t Sorvandolm_boolReadSgramResetTable(DolmContext* context, const LegacyHeader& header, SgramTable* table) {
  constexpr std::uint32_t kindSgram = 17, newestRevision = 2;
  const BiosReader bios(context);
  const std::uint32_t sizes = legacyTable(header, LEGACY_MEMORY_SIZES);
  std::uint32_t at = 0;
  if (hasAny(context, {CAP_AGP_CALIBRATION, CAP_STAGED_RESET}))
    at = Sorvandolm_usMultiMemTypeBIOSSuppport(context, header, kindSgram);
  if (!at && sizes > 3) at = sizes + bios.byte(sizes - 3);
  return at && bios.reads(at, table->bytes, sgramTableSize) && (!table->bytes[0] || table->bytes[1] <= newestRevision);
}

void Lumodolm_vResetSGRAM(DolmContext* context, volatile std::uint32_t* registers, const SgramTable* table) {
  constexpr std::uint32_t attempts = 4, wait = 0x0F, end = 0xFF, size = 3, registerFormat = 2;
  const DolmRegisters io(context, registers);
  const std::uint32_t first = table->bytes[0] ? 2 : 0;
  const bool newFormat = table->bytes[0] && table->bytes[1] == registerFormat;
  // False: the memory did not respond in time, and the table must run again.
  const auto run = [&] {
    for (std::uint32_t at = first; at + longestEntry <= sgramTableSize;) {
      const std::uint8_t* const entry = table->bytes + at;
      if (newFormat) {
        std::uint32_t result;
        const std::uint32_t length = Sorvandolm_ulREV3_5Decoder(context, registers, entry, &result);
        if (result) return false;
        if (!length) return true;
        at += length;
        continue;
      }
      if (entry[0] == end) return true;
      if (entry[0] != wait)
        io.write(regMemoryMode, std::uint32_t{entry[0]} << 24 |
                                    (((io.read(regMemoryMode) & 0xFFFF0000) | biosHalf(entry + 1)) & 0x6FFFFFFF));
      else if (!Sorvandolm_boolWaitForMcStatus(context, registers))
        return false;
      at += size;
    }
    return true;
  };
  for (std::uint32_t attempt = 0; attempt < attempts; attempt++)
    if (run()) return;
  context->flags |= FLAG_NO_STATUS;
}
}
