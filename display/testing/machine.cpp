#include "display/testing/machine.h"

#include <gtest/gtest.h>

#include <cstdarg>
#include <cstdlib>
#include <cstring>

#include "platform/chip/bus_windows.h"

Machine* Machine::current = nullptr;

namespace {

constexpr std::uint64_t mostAccesses = 40'000'000;  // a run that takes more would never end

// The model lacks the oldest chips; what the library does to them are plain register accesses.
std::uint16_t modelOf(std::uint16_t deviceId) {
  switch (deviceId >> 4) {
    case 0x4E4 ... 0x4E5:
    case 0x414 ... 0x415:
    case 0x315:
    case 0x3E5:
    case 0x546:
    case 0x5B6:
    case 0x4A4 ... 0x4A5:
    case 0x554 ... 0x555:
    case 0x5D4 ... 0x5D5:
    case 0x564 ... 0x565:
    case 0x5E4 ... 0x5E5:
      return deviceId;
    default:
      return 0x4E44;
  }
}

bool isExpress(std::uint16_t deviceId) {
  const int page = deviceId >> 8;
  return page == 0x31 || page == 0x3E || page == 0x54 || page == 0x5B || page == 0x55 || page == 0x5D || page == 0x56 ||
         page == 0x5E;
}

BiosImage imageFor(const BoardSetup& setup) {
  const BiosOptions options = {.deviceId = setup.deviceId,
                               .channels = setup.channels,
                               .memoryMegabytes = setup.megabytes,
                               .sizeInMisc = setup.sizeInMisc,
                               .panel = setup.panel};
  return setup.quarz ? BiosImage::quarz(options) : BiosImage::legacy(options);
}

enum : std::uint32_t {
  clockIndex = 0x08,
  clockData = 0x0C,
  bridgeIndex = 0xA0,
  bridgeData = 0xA4,
  paletteIndex = 0xB0,
  paletteData = 0xB4,
  widePaletteData = 0xB8,
  tvAccess = 0x848
};

}  // namespace

Machine::Machine(const BoardSetup& setup) : setup(setup), bios(imageFor(setup)) {
  current = this;
  chipMemory.resize(std::size_t{setup.pictureMegabytes} << 20);
  chip = std::make_unique<chip::Chip>(chip::ChipSetup{
      .deviceId = modelOf(setup.deviceId), .videoMemory = chipMemory, .videoAddress = 0xE0000000, .threads = 1});

  const auto device = [&](XPciTag tag, std::uint32_t ids, std::uint32_t classAndRevision) {
    config[tag] = {};
    setConfig(tag, 0, ids);
    setConfig(tag, 4, 0x00100007);
    setConfig(tag, 8, classAndRevision);
  };
  device(north, 0x25608086, 0x06000000);
  device(vga, 0x25618086, 0x06040000);
  setConfig(vga, 4, 7);
  setConfig(vga, 62, 8, 2);
  device(chipTag, setup.deviceId << 16 | 0x1002, 0x03000000);
  setConfig(chipTag, 0x10, 0xE0000000);
  setConfig(chipTag, 0x18, registerBase);
  setConfig(chipTag, 0x2C, 0x00021002);
  for (const XPciTag tag : {north, chipTag}) {
    if (isExpress(setup.deviceId) && tag == north) continue;
    setConfig(tag, 0x34, 0x58, 1);
    setConfig(tag, 0x58, isExpress(setup.deviceId) ? 0x00010010 : 0x00300002);
    setConfig(tag, 0x5C, 0x1B);
    setConfig(tag, 0x60, isExpress(setup.deviceId) ? 0 : 0x100);
  }
  if (isExpress(setup.deviceId)) setConfig(north, 6, 0, 2);

  if (setup.cold) {
    makeCold();
  } else {
    const std::uint32_t size = setup.megabytes << 20, start = 0xE0000000;
    chip->registers.store(0xF8, size);
    chip->registers.store(0x148, ((start + size - 1) & 0xFFFF0000) | start >> 16);
    chip->registers.store(0x140, 0x1A001A00 | (setup.channels == 2));
    chip->registers.store(0x15C, chip->registers.read(0x148));  // an integrated chip's share of the memory
    pll(0x0A) = 0x0036370C;
  }
}

Machine::~Machine() { current = nullptr; }

void Machine::makeCold() {
  constexpr std::uint32_t kept[] = {0x10, 0x14, 0x18, 0x1C, 0x20, 0x24, 0x28, 0x2C};
  std::uint32_t scratch[std::size(kept)];
  for (std::size_t i = 0; i < std::size(kept); i++) scratch[i] = chip->readRegister(kept[i]);
  chip->reset();
  for (std::size_t i = 0; i < std::size(kept); i++) chip->registers.store(kept[i], scratch[i]);
  const struct {
    std::uint32_t address, value;
  } start[] = {{0x200, 0}, {0xF8, 0}, {0x140, 0}, {0x148, 0xFFFF0000}, {0x23C, 0}, {0x33C, 0}};
  for (const auto& row : start) chip->registers.store(row.address, row.value);
  for (const std::uint32_t clock : {0x02, 0x0B, 0x0C, 0x0E}) pll(clock) = 3;
  setConfig(chipTag, 4, 0, 2);
}

std::uint32_t& Machine::pll(std::uint32_t reg) { return chip->windows->clocks[reg]; }

volatile std::uint32_t* Machine::mapRegisters() {
  mappings.clear();
  return static_cast<volatile std::uint32_t*>(map(true, registerBase, 0));
}
void* Machine::map(bool registers, unsigned long base, unsigned long size) {
  if (registers && base == registerBase) {
    mappings.insert(mapping += 0x100000);
    return reinterpret_cast<void*>(mapping);
  }
  const unsigned long offset = base - getConfig(chipTag, 0x10);
  if (!registers && offset + size <= chipMemory.size()) return &chipMemory[offset];
  return registers ? std::calloc(1, size) : nullptr;
}
void Machine::unmap(void* mapped) {
  const auto* byte = static_cast<std::byte*>(mapped);
  if (mappings.erase(reinterpret_cast<std::uintptr_t>(mapped))) return;
  if (byte < chipMemory.data() || byte >= chipMemory.data() + chipMemory.size()) std::free(mapped);
}

std::uint32_t Machine::readAperture(volatile std::uint32_t* aperture, std::uint32_t index) {
  if (!aperture) return 0;
  EXPECT_TRUE(mappings.contains(reinterpret_cast<std::uintptr_t>(aperture))) << "read through a mapping that has gone";
  if (++accesses == mostAccesses) {
    ADD_FAILURE() << "an endless wait";
    std::abort();
  }
  return read(4 * index);
}
void Machine::writeAperture(volatile std::uint32_t* aperture, std::uint32_t index, std::uint32_t value) {
  if (!aperture) return;
  EXPECT_TRUE(mappings.contains(reinterpret_cast<std::uintptr_t>(aperture))) << "write through a mapping that has gone";
  writes.push_back(4 * index);
  write(4 * index, value);
}

std::uint32_t Machine::read(std::uint32_t offset) {
  std::uint32_t value = 0;
  if (touchEngine(offset, value, false)) return value;
  switch (offset) {
    case 0x04:
      if (const std::uint32_t index = chip->readRegister(0); index >> 31) {
        const std::uint32_t* cell = memoryCell(index & 0x7FFFFFFF);
        return cell ? *cell : 0;
      }
      break;
    case clockData: {
      const std::uint32_t reg = chip->readRegister(clockIndex) & 63;
      constexpr std::uint32_t settling = 1 << 16, settled = 1 << 19, updates = 1 << 15;
      if (reg == 0x03 || reg == 0x2B) {  // new dividers are taken between two looks
        const std::uint32_t value = pll(reg);
        pll(reg) &= ~updates;
        return value;
      }
      return reg == 0x14 ? (pll(reg) & ~settling) | settled : pll(reg);
    }
    case 0x16C:
      return chip->readRegister(0x168) == 0x1C ? 0x10 : chip->readRegister(offset);
    case bridgeData: {
      const std::uint32_t reg = chip->readRegister(bridgeIndex);
      return !bridgeChip ? 0 : reg == 0 ? 0x5A : bridge[reg];
    }
    case 0x60:
    case 0x64:
    case 0x68:
    case 0x6C: {
      const std::uint32_t value = chip->readRegister(offset) & ~0x300u;
      const auto display = ddc.find(offset);
      const bool data = display == ddc.end() ? !(value >> 16 & 1) : display->second.dataIsHigh();
      return value | data << 8 | (~value >> 17 & 1) << 9;
    }
    // The comparators of the analogue outputs, while a test level is on them.
    case 0x58:
      return (chip->readRegister(offset) & ~0x80u) | (crtOnFirstDac ? 0x80 : 0);
    case 0x88C:
      if (const std::uint32_t value = chip->readRegister(offset); (value & 0x13) == 0x13)
        return (value & 0x3FFFFFDF) | tvBits | (crtOnSecondDac ? 0x20 : 0);
      break;
    case paletteData:
      return paletteEntry(16);
    case 0x150:
      return stuck ? 0 : 0x14;
    case 0x1A4:
      return 0x100;
    case 0x410:  // the overlay scaler is locked at once
      return chip->readRegister(offset) | (chip->readRegister(offset) & 1) << 3;
    case 0xE40:
      return stuck ? 0xFFFFFFFF : 0x40;
  }
  if (pins && offset == pins->first + 8) return pins->display.dataIsHigh() << pins->data;
  return chip->readRegister(offset);
}

// The index moves on with every access: that for writing in the low byte, that for reading in the third.
std::uint32_t& Machine::paletteEntry(int shift) {
  const std::uint32_t indices = chip->readRegister(paletteIndex), index = indices >> shift & 0xFF;
  chip->registers.store(paletteIndex, (indices & ~(0xFFu << shift)) | ((index + 1) & 0xFF) << shift);
  return palettes[chip->readRegister(0x7C) >> 5 & 1][index];
}

void Machine::moveLines(std::uint32_t offset, std::uint32_t value) {
  if (const auto display = ddc.find(offset); display != ddc.end())
    display->second.setLines(!(value >> 17 & 1), !(value >> 16 & 1));
  if (!pins || (offset != pins->first && offset != pins->first + 4)) return;
  const std::uint32_t levels = chip->readRegister(pins->first), drives = chip->readRegister(pins->first + 4);
  const auto isHigh = [&](int bit) { return (levels >> bit & 1) || !(drives >> bit & 1); };
  pins->display.setLines(isHigh(pins->clock), isHigh(pins->data));
}

void Machine::write(std::uint32_t offset, std::uint32_t value) {
  if (touchEngine(offset, value, true)) return;
  const std::uint32_t index = chip->readRegister(0);
  if (offset == 0x04 && index >> 31) {
    if (std::uint32_t* cell = memoryCell(index & 0x7FFFFFFF)) *cell = value;
  } else if (offset == paletteData) {
    paletteEntry(0) = value;
  } else if (offset == widePaletteData) {
    const std::uint32_t index = chip->readRegister(paletteIndex) & 0xFF;
    paletteEntry(0) = (value >> 22 & 0xFF) << 16 | (value >> 12 & 0xFF) << 8 | (value >> 2 & 0xFF);
    widePalettes[chip->readRegister(0x7C) >> 5 & 1][index] = value;
  } else if (offset == tvAccess) {
    std::uint32_t& word = tvMemory[value & 0x1FF];
    if (value & 0x4000) word = chip->readRegister(0x844);
    if (value & 0x1000) chip->registers.store(0x840, word);
    chip->registers.store(offset, value | (value & 0x5000) << 1);  // done at once
  } else if (offset == bridgeData) {
    bridge[chip->readRegister(bridgeIndex)] = value;
  } else if (offset != 0xE40 && offset != 0x150) {
    chip->writeRegister(offset, value);
    moveLines(offset, value);
  }
}

// Memory lies in channels; the memory control register says which of them the window shows.
std::uint32_t* Machine::memoryCell(std::uint32_t offset) {
  const bool manyChannels = modelOf(setup.deviceId) == setup.deviceId;
  const std::uint32_t selected = chip->readRegister(0x140) & 7;
  int first = 0, count = 1;
  switch (selected) {
    case 1:
      count = 2;
      break;
    case 2:
      manyChannels ? count = 4 : first = 1;
      break;
    case 4:
      first = manyChannels;
      break;
    case 5:
      first = 2, count = 2;
      break;
  }
  const std::uint32_t channelSize = (setup.megabytes << 20) / static_cast<std::uint32_t>(setup.channels);
  if (!memoryAnswers || first + count > setup.channels || offset >= channelSize * static_cast<std::uint32_t>(count))
    return nullptr;
  return &memory[static_cast<std::uint64_t>(first) << 32 | offset];
}

bool Machine::touchEngine(std::uint32_t offset, std::uint32_t& value, bool writes) {
  constexpr std::uint32_t statusBits = 7, go = 1 << 12;
  Engine* engine = offset >= 0x90 && offset <= 0x98     ? &engines[0]
                   : offset >= 0x2E0 && offset <= 0x2E8 ? &engines[1]
                                                        : nullptr;
  if (!engine) return false;
  switch (offset & 0xF) {
    case 0x0:
      if (!writes) {
        value = engine->control0 | engine->status;
        break;
      }
      engine->status &= ~value;  // writing a 1 takes a status back
      engine->control0 = value & ~(statusBits | go);
      if (value & go) runEngine(*engine);
      break;
    case 0x4:
      (writes ? engine->control1 : value) = writes ? value : engine->control1;
      break;
    case 0x8:
      if (writes) {
        engine->sent.push_back(static_cast<std::uint8_t>(value));
      } else if (!engine->received.empty()) {
        value = engine->received.front();
        engine->received.erase(engine->received.begin());
      }
      break;
  }
  return true;
}

void Machine::runEngine(Engine& engine) {
  enum : std::uint32_t { done = 1, noAnswer = 2, halted = 4, start = 1 << 8, stop = 1 << 9, receives = 1 << 10 };
  constexpr std::uint8_t deviceAddress = 0x70;
  const std::uint32_t length = engine.control1 & 0xF;
  transfers.push_back({.start = (engine.control0 & start) != 0,
                       .stop = (engine.control0 & stop) != 0,
                       .receives = (engine.control0 & receives) != 0,
                       .sent = engine.sent,
                       .length = length});
  const bool addressed = engine.control1 & 0xFF0 && !engine.sent.empty();
  engine.status |= i2cHalted ? halted : addressed && (engine.sent[0] & 0xFE) != deviceAddress ? noAnswer : done;
  engine.sent.clear();
  engine.received.clear();
  for (std::uint32_t i = 0; engine.control0 & receives && i < length; i++)
    engine.received.push_back(static_cast<std::uint8_t>(0x10 + i));
}

void Machine::setConfig(XPciTag tag, std::uint32_t reg, std::uint32_t value, std::uint32_t bytes) {
  std::memcpy(&config.at(tag)[reg], &value, bytes);
}
std::uint32_t Machine::getConfig(XPciTag tag, std::uint32_t reg, std::uint32_t bytes) {
  std::uint32_t value = 0;
  const auto device = config.find(tag);
  if (device == config.end()) return 0xFFFFFFFF;
  std::memcpy(&value, &device->second[reg & 0xFF], bytes);
  return value;
}

bool Machine::logged(const std::string& text) const {
  for (const std::string& line : log)
    if (line.find(text) != std::string::npos) return true;
  return false;
}

// What the board's program calls.

extern "C" {

std::uint32_t ulReadMmRegisterUlong(volatile std::uint32_t* aperture, std::uint32_t index) {
  return Machine::now().readAperture(aperture, index);
}
void vWriteMmRegisterUlong(volatile std::uint32_t* aperture, std::uint32_t index, std::uint32_t value) {
  Machine::now().writeAperture(aperture, index, value);
}
void TNXMDelay(std::uint32_t microseconds) { Machine::now().microseconds += microseconds; }

void xf86DrvMsg(int, XMessage, const char* format, ...) {
  char text[512];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  Machine::now().log.emplace_back(text);
}

void xf86Exit(int code) { throw ServerEnded{code}; }
void xf86usleep(unsigned long microseconds) { Machine::now().microseconds += microseconds; }
std::uint32_t xf86Milliseconds() { return static_cast<std::uint32_t>(Machine::now().microseconds / 1000); }

void* xf86malloc(unsigned long size) {
  Machine::now().allocations++;
  return std::malloc(size);
}
void xf86free(void* memory) {
  if (!memory) return;
  Machine::now().allocations--;
  std::free(memory);
}

int xf86ReadBIOS(unsigned long base, unsigned long offset, unsigned char* buffer, int length) {
  const Machine& board = Machine::now();
  const int available = std::min(length, board.biosBytesServed - static_cast<int>(offset));
  const bool own = base == board.ownRom || (base == 0xC0000 && !board.systemBios);
  if ((!own && base != 0xC0000) || available <= 0) return 0;
  const BiosImage& image = own ? board.bios : *board.systemBios;
  std::memcpy(buffer, &image.bytes[offset], static_cast<std::size_t>(available));
  return available;
}
void* xf86MapVidMem(int, int kind, unsigned long base, unsigned long size) {
  return Machine::now().map(kind == X_MAP_REGISTERS, base, size);
}
void* xf86MapPciMem(int, int kind, XPciTag, unsigned long base, unsigned long size) {
  return Machine::now().map(kind == X_MAP_REGISTERS, base, size);
}
void xf86UnMapVidMem(int, void* mapping, unsigned long) { Machine::now().unmap(mapping); }

XPciTag pciTag(int bus, int device, int function) {
  return static_cast<XPciTag>(bus << 16 | device << 11 | function << 8);
}
XPciTag pciFirst() { return Machine::now().config.begin()->first; }
XPciTag pciNext(XPciTag previous) {
  const auto& config = Machine::now().config;
  const auto next = config.upper_bound(previous);
  return next == config.end() ? xNoPciTag : next->first;
}
std::uint8_t pciReadByte(XPciTag tag, int reg) {
  return static_cast<std::uint8_t>(Machine::now().getConfig(tag, reg, 1));
}
std::uint16_t pciReadWord(XPciTag tag, int reg) {
  return static_cast<std::uint16_t>(Machine::now().getConfig(tag, reg, 2));
}
std::uint32_t pciReadLong(XPciTag tag, int reg) { return Machine::now().getConfig(tag, reg); }

void pciWriteByte(XPciTag tag, int reg, std::uint8_t value) { Machine::now().setConfig(tag, reg, value, 1); }
void pciWriteWord(XPciTag tag, int reg, std::uint16_t value) { Machine::now().setConfig(tag, reg, value, 2); }
void pciWriteLong(XPciTag tag, int reg, std::uint32_t value) {
  constexpr int resetKey = 0x7C;
  if (tag == Machine::chipTag && reg == resetKey) return Machine::now().makeCold();
  Machine::now().setConfig(tag, reg, value);
}
}
