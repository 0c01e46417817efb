#include "platform/mainboard/bios_image.h"

#include <cstring>

#include "display/dolm/vbios.h"

BiosImage::BiosImage(std::uint16_t deviceId) : bytes(0x10000) {
  constexpr std::uint32_t pciData = 0x200, header = 0x300;
  putBytes(0, {0x55, 0xAA, 0x80, 0xCB});
  putHalf(BIOS_PCI_DATA, pciData);
  putBytes(pciData, {'P', 'C', 'I', 'R', 0x02, 0x10});
  putHalf(pciData + 6, deviceId);
  putHalf(pciData + 0xA, 24);
  putBytes(pciData + 0x12, {7, 8});
  putHalf(BIOS_HEADER, header);
  constexpr char texts[] =
      "TEST BOARD\0"
      "1.0\0"
      "DDR TEST";
  std::memcpy(&bytes[BIOS_TEXT], texts, sizeof texts);
}

void BiosImage::putHalf(std::uint32_t offset, std::uint32_t value) {
  bytes[offset] = static_cast<std::uint8_t>(value);
  bytes[offset + 1] = static_cast<std::uint8_t>(value >> 8);
}
void BiosImage::putWord(std::uint32_t offset, std::uint32_t value) {
  putHalf(offset, value & 0xFFFF);
  putHalf(offset + 2, value >> 16);
}
void BiosImage::putBytes(std::uint32_t offset, std::initializer_list<int> values) {
  for (const int value : values) bytes[offset++] = static_cast<std::uint8_t>(value);
}

std::uint32_t BiosImage::room(std::uint32_t size) {
  const std::uint32_t start = end;
  end += (size + 31) & ~15u;
  return start;
}
std::uint32_t BiosImage::add(std::initializer_list<int> values) {
  const std::uint32_t start = room(static_cast<std::uint32_t>(values.size()));
  putBytes(start, values);
  return start;
}

void BiosImage::addVgaConnector() {
  putHalf(header() + 0x50, add({1, 1, 0x01, 0x21, 0}));
  putHalf(header() + 0x70, 0);
}

BiosImage BiosImage::legacy(const BiosOptions& options) {
  BiosImage image(options.deviceId);
  const std::uint32_t header = image.header();
  const auto slot = [&](std::uint32_t headerByte, std::uint32_t offset) { image.putHalf(header + headerByte, offset); };
  image.bytes[header] = 8;
  slot(6, legacyHeaderSize);

  // A register write, a read-modify-write, and two kinds of waits.
  slot(LEGACY_REGISTERS, 1 + image.add({1,    0x20, 0x01, 0x11, 0,    0,    0,              //
                                        0x80, 0x41, 0xFF, 0xFF, 0xFF, 0xFF, 0x00, 0, 0, 0,  //
                                        0x00, 0x80, 0x64, 0x00, 0,    0}));
  slot(LEGACY_MEMORY_BLOCK, image.add({0, 0, 0, 0, 0, 0, 0, 0, 'D', 'G', 'D', '1'}));

  const std::uint32_t plls = image.room(110);
  slot(LEGACY_PLL_BLOCK, plls);
  image.bytes[plls + 1] = 110;
  image.putHalf(plls + 8, 35000);
  image.putHalf(plls + 10, 30000);
  image.putHalf(plls + 14, 2700);
  image.putHalf(plls + 16, 12);
  image.putWord(plls + 18, 12500);
  for (const std::uint32_t limit : {22, 34, 46}) image.putWord(plls + limit, 35000);
  image.putWord(plls + 106, 40000);

  // Starts the four clocks that are stopped on a cold chip.
  slot(LEGACY_PLLS,
       1 + image.add({1,    0x42, 0x00, 0xFC, 0x00, 0x4B, 0x00, 0xFC, 0x00, 0x4C, 0x00, 0xFC, 0x00, 0x4E, 0x00,
                      0xFC, 0x00, 0x81, 0x52, 0x00, 0xF8, 0x01, 0x0A, 0x0C, 0x37, 0x36, 0x00, 0x83, 0x00}));

  // The sizes' unit in MiB is 2 bytes before them; 3 bytes before them is the offset to the memory's reset table.
  const std::uint32_t sizes = 3 + image.add({0x10, options.channels == 2 ? 1 : 2,
                                             0,    0x80,
                                             0x2A, 0x40,
                                             0x1A, 0x00,
                                             0,    0,
                                             0,    0,
                                             0,    0,
                                             0,    0,
                                             0,    0,
                                             0,    1,
                                             1,    0x10,
                                             0x22, 0x00,
                                             0x0F, 0xFF,
                                             0xFF, 0xFF,
                                             0xFF, 0xFF,
                                             0xFF});
  slot(LEGACY_MEMORY_SIZES, sizes);
  slot(LEGACY_CHAINED_REGISTERS, image.add({0x24, 0x01, 0x05, 0, 0, 0, 0, 0}));
  slot(80, image.add({0, 0, 0x00, 0x32, 0x01, 0x23, 0, 0}));
  slot(LEGACY_RESERVES, image.add({64, 0, 64, 0, 0, 0, 0, 0}));

  const std::uint32_t misc = image.add({1, 1, 9, 0, 0, 0, 0, 0, 0});
  slot(LEGACY_MISC, misc);
  if (options.sizeInMisc)
    image.putHalf(misc + 7,
                  image.add({options.channels == 2, 0, 0, 0, 0, static_cast<int>(options.memoryMegabytes), 0}));

  if (options.panel) {
    const std::uint32_t mode =
        image.add({0x00, 0x04, 0x00, 0x03, 0,    0,    0,    0,    0,    0x64, 0x19, 0,    0,    0,    0,
                   0,    0,    0xA8, 0x00, 0x80, 0x00, 0x84, 0x00, 0x11, 0x26, 0x03, 0x00, 0x03, 0x03, 0x33});
    const std::uint32_t panel = image.room(0x80);
    slot(LEGACY_PANEL, panel);
    std::memcpy(&image.bytes[panel + 1], "TEST PANEL 1024x768 LVDS", 24);
    image.putHalf(panel + 0x19, 1024);
    image.putHalf(panel + 0x1B, 768);
    image.putHalf(panel + 0x2C, 200);
    image.putHalf(panel + 0x40, mode);
  }
  return image;
}

BiosImage BiosImage::quarz(const BiosOptions& options) {
  BiosImage image(options.deviceId);
  constexpr std::uint32_t dataSize = 52, commandSize = 152;
  const std::uint32_t header = image.header();
  image.putHalf(header, 64);
  std::memcpy(&image.bytes[header + 4], quarzSignature, sizeof quarzSignature);
  const auto list = [&](std::uint32_t headerByte, std::uint32_t size) {
    const std::uint32_t start = image.room(size);
    image.putHalf(header + headerByte, start);
    image.putHalf(start, size);
  };
  list(30, commandSize);
  list(32, dataSize);
  const auto table = [&](std::uint32_t entry, std::uint32_t size, int contentRevision = 1) {
    const std::uint32_t start = image.room(size);
    image.putHalf(entry, start);
    image.putHalf(start, size);
    image.putBytes(start + 2, {1, contentRevision});
    return start;
  };
  for (const std::uint32_t command : {COMMAND_INITIALISE, COMMAND_FAN, COMMAND_POWER})
    table(image.commandEntry(command), 6);
  table(image.dataEntry(DATA_PRESENCE), 4);

  const std::uint32_t firmware = table(image.dataEntry(DATA_FIRMWARE), 84);
  image.putWord(firmware + 8, 20000);
  image.putWord(firmware + 12, 25000);
  image.putWord(firmware + 24, 12500);
  image.putWord(firmware + 28, 35000);
  image.putHalf(firmware + 72, 40000);
  image.bytes[firmware + 80] = 4;
  image.putHalf(firmware + 82, 2700);
  image.putHalf(table(image.dataEntry(DATA_LAST_CLOCK), 6) + 4, 40000);

  if (options.panel) {
    std::uint32_t at = table(image.dataEntry(DATA_PANEL), 38) + 4;
    for (const std::uint32_t value : {6500, 1024, 320, 768, 38, 24, 136, 3, 6}) image.putHalf(at, value), at += 2;
    image.putHalf(image.half(image.dataEntry(DATA_PANEL)) + 0x24, 200);
  }
  const std::uint32_t displays = table(image.dataEntry(DATA_DISPLAYS), 24);
  image.putHalf(displays + 4, 9);
  image.putBytes(displays + 6, {0x11, 0x01});
  image.putBytes(displays + 12, {0x22, 0x02});
  const std::uint32_t lines = table(image.dataEntry(DATA_I2C_LINES), 4 + 5 * 27);
  for (std::uint32_t line = 1; line <= 4; line++) image.putHalf(lines + 4 + 27 * line, 0x17 + line);
  const std::uint32_t reserves = table(image.dataEntry(DATA_RESERVES), 12, 2);
  image.putWord(reserves + 4, 0x07FF0000);
  image.putHalf(reserves + 8, 64);
  return image;
}
