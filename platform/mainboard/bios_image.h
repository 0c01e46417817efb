// Video BIOS images, in both layouts of the drivers.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <vector>

struct BiosOptions {
  std::uint16_t deviceId = 0x4E44;
  int channels = 2;
  std::uint32_t memoryMegabytes = 128;
  bool sizeInMisc = true;  // for the legacy layout: the image holds the memory size; false: it must be probed
  bool panel = false;
};

class BiosImage {
 public:
  static BiosImage legacy(const BiosOptions& options);
  static BiosImage quarz(const BiosOptions& options);

  // These patch the image, for tests.
  void putHalf(std::uint32_t offset, std::uint32_t value);
  void putWord(std::uint32_t offset, std::uint32_t value);
  void putBytes(std::uint32_t offset, std::initializer_list<int> values);
  std::uint32_t half(std::uint32_t offset) const { return bytes[offset] | bytes[offset + 1] << 8; }
  std::uint32_t header() const { return half(0x48); }
  std::uint32_t slot(std::uint32_t headerByte) const { return half(header() + headerByte); }
  // The offset of the list entry that holds a table's offset.
  std::uint32_t dataEntry(std::uint32_t index) const { return slot(32) + 4 + 2 * index; }
  std::uint32_t commandEntry(std::uint32_t index) const { return slot(30) + 4 + 2 * index; }

  void addVgaConnector();  // with its DDC lines on the monitor ID register

  // Appends a table and returns its offset.
  std::uint32_t add(std::initializer_list<int> values);

  std::vector<std::uint8_t> bytes;

 private:
  explicit BiosImage(std::uint16_t deviceId);
  std::uint32_t room(std::uint32_t size);

  std::uint32_t end = 0x400;
};
