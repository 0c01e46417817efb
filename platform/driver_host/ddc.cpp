// Monitors on an I2C bus, and their EDID blocks.
#include <cstring>

#include "platform/driver_host/driver_host.h"
#include "xf86ddc.h"

namespace {

constexpr int blockSize = 128;

// The I2C master on the clock and data lines of a driver's bus.
class Master {
 public:
  explicit Master(XI2CBus* bus) : bus(bus) {}
  // Data falls while the clock is high, which marks a start. Raising both lines first allows a
  // repeated start in the middle of a transfer.
  void start() {
    set(1, 1);
    set(1, 0);
    set(0, 0);
  }
  // Data rises while the clock is high, which marks a stop and leaves both lines released.
  void stop() {
    set(0, 0);
    set(1, 0);
    set(1, 1);
  }
  // Sends the highest bit first. In the ninth clock the data line is released, and a device that
  // acknowledges pulls it to 0.
  bool write(int byte) {  // true: acknowledged
    for (int bit = 7; bit >= 0; bit--) clockBit(byte >> bit & 1);
    return clockBit(1) == 0;
  }
  // Sends ones to leave the data line to the device. The ninth bit answers it: 0 asks for another
  // byte, 1 ends the reading.
  int read(bool more) {
    int byte = 0;
    for (int bit = 0; bit < 8; bit++) byte = byte << 1 | clockBit(1);
    clockBit(more ? 0 : 1);
    return byte;
  }

 private:
  void set(int clock, int data) {
    bus->PutBits(bus, clock, data);
    xf86usleep(5);
  }
  // Data changes only while the clock is low, since a change while it is high would be a start or
  // a stop. The level is sampled before the clock falls again.
  int clockBit(int data) {
    int clock, level;
    set(0, data);
    set(1, data);
    bus->GetBits(bus, &clock, &level);
    set(0, data);
    return level;
  }
  XI2CBus* bus;
};

XEdidTiming timingOf(const std::uint8_t* d) {
  // Joins a low byte with its upper bits, which share another byte: d[2] = 0x80 and d[4] = 0x70
  // give 0x80 | 7 << 8 = 1920 active pixels.
  const auto wide = [&](int low, int high, int shift, int mask) { return d[low] | (d[high] >> shift & mask) << 8; };
  // The clock is stored in units of 10 kHz: 14850 becomes 148,500,000 Hz.
  return {.clock = (d[0] | d[1] << 8) * 10000,
          .hActive = wide(2, 4, 4, 15),
          .hBlank = wide(3, 4, 0, 15),
          .hSyncOffset = wide(8, 11, 6, 3),
          .hSyncWidth = wide(9, 11, 4, 3),
          .vActive = wide(5, 7, 4, 15),
          .vBlank = wide(6, 7, 0, 15),
          .vSyncOffset = d[10] >> 4 | (d[11] >> 2 & 3) << 4,
          .vSyncWidth = (d[10] & 15) | (d[11] & 3) << 4,
          .interlaced = d[17] >> 7,
          .sync = d[17] >> 3 & 3,
          .polarity = d[17] >> 1 & 3};
}

XEdidStandard standardOf(const std::uint8_t* d) {
  // A first byte of 0 or 1 marks an unused entry, returned as all zeros.
  if (d[0] <= 1) return {};
  // For the bytes 209 and 0xC0 the width is (209 + 31) * 8 = 1920, the aspect is entry 3, 16:9,
  // and so the height is 1920 * 9 / 16 = 1080, at 60 Hz.
  const int width = (d[0] + 31) * 8;
  constexpr int across[4] = {16, 4, 5, 16}, down[4] = {10, 3, 4, 9};
  const int aspect = d[1] >> 6;
  return {width, width * down[aspect] / across[aspect], (d[1] & 63) + 60};
}

}  // namespace

extern "C" {

XI2CBus* xf86CreateI2CBusRec() { return static_cast<XI2CBus*>(xf86calloc(sizeof(XI2CBus))); }
int xf86I2CBusInit(XI2CBus* bus) { return bus->PutBits && bus->GetBits; }

// Nonzero means a bad block. A block of zeros also sums to 0, so `seen` is needed to reject it.
int DDC_checksum(const std::uint8_t* block, int length) {
  int sum = 0, seen = 0;
  for (int i = 0; i < length; i++) sum += block[i], seen |= block[i];
  return (sum & 0xFF) != 0 || !seen;
}

XEdid* xf86DoEDID_DDC2(int screen, XI2CBus* bus) {
  constexpr int device = 0xA0;
  Master master(bus);
  master.start();
  // Sets the read position to byte 0. Without an acknowledgement there is no monitor to read, and
  // the bus is released.
  if (!master.write(device) || !master.write(0)) {
    master.stop();
    return nullptr;
  }
  // A repeated start turns the transfer round without giving up the bus; the lowest address bit
  // then selects reading.
  master.start();
  master.write(device | 1);
  auto* block = static_cast<std::uint8_t*>(xf86NeverFail(blockSize));
  for (int i = 0; i < blockSize; i++) block[i] = static_cast<std::uint8_t>(master.read(i + 1 < blockSize));
  master.stop();
  // A good block passes to the record, which points to it; a bad one is freed here.
  if (!DDC_checksum(block, blockSize)) return xf86InterpretEDID(screen, block);
  xf86free(block);
  return nullptr;
}

XEdid* xf86InterpretEDID(int, const std::uint8_t* block) {
  if (!block) return nullptr;
  auto* edid = static_cast<XEdid*>(xf86NeverFail(sizeof(XEdid)));
  DriverHost::now().displays.push_back(edid);
  // Not a copy: the block must live as long as the record.
  edid->raw = block;
  std::memcpy(edid->established, block + 35, 2);
  for (int i = 0; i < 8; i++) edid->standard[i] = standardOf(block + 38 + 2 * i);
  for (int i = 0; i < 4; i++) {
    // The four descriptors of 18 bytes start at 54, 72, 90 and 108.
    const std::uint8_t* d = block + 54 + 18 * i;
    XEdidSection& section = edid->sections[i];
    // A pixel clock other than zero means a timing; otherwise byte 3 tells what the descriptor
    // contains.
    if (d[0] || d[1]) {
      section.timing = timingOf(d);
    } else {
      section.type = d[3];
      if (section.type == X_EDID_RANGES) section.ranges = {d[5], d[6], d[7], d[8]};
    }
  }
  edid->extensions = block[126];
  return edid;
}
void* xf86InterpretVdif(const std::uint8_t* data) { return const_cast<std::uint8_t*>(data); }
XEdid* xf86PrintEDID(XEdid* edid) { return edid; }

// EDID cannot be read through the card's BIOS, which the machine does not run.
void* VBEInit(int) { return nullptr; }
XEdid* vbeDoEDID(void*) { return nullptr; }
}
