// PCI configuration space of a device on bus 0, or of the chip itself.
#pragma once

#include <optional>

#include "display/dolm/dolmio.h"

enum PciCapability : std::uint32_t { PCI_AGP = 2, PCI_AGP_TARGET = 14, PCI_EXPRESS = 16 };

class PciSpace {
 public:
  PciSpace(DolmContext* context, std::uint32_t slot) : context(context), slot(slot) {}
  static PciSpace chip(DolmContext* context) { return {context, ownSpace}; }

  bool read(std::uint32_t reg, std::uint32_t size, void* buffer) const;
  bool write(std::uint32_t reg, std::uint32_t size, const void* data) const;

  template <class T>
  std::optional<T> get(std::uint32_t reg) const {
    T value{};
    return read(reg, sizeof value, &value) ? std::optional(value) : std::nullopt;
  }
  template <class T>
  bool put(std::uint32_t reg, T value) const {
    return write(reg, sizeof value, &value);
  }
  // Keeps the bits of `keep` and sets those of `set`. False: an access has failed.
  template <class T>
  bool change(std::uint32_t reg, T keep, T set) const {
    const std::optional<T> old = get<T>(reg);
    return old && put<T>(reg, static_cast<T>((*old & keep) | set));
  }

  // Calls `visit(id, offset)` for each entry of the capability list until it returns true. Also ends if the device has
  // gone or its list loops.
  template <class Visit>
  void eachCapability(Visit visit) const {
    constexpr std::uint16_t hasList = 0x10;
    const std::optional<PciHeader> header = get<PciHeader>(0);
    if (!header || header->vendor == 0xFFFF || !(header->status & hasList)) return;
    std::uint32_t offset = get<std::uint8_t>(0x34).value_or(0) & ~3u;
    for (int entry = 0; entry < 48 && offset >= 0x40; entry++) {
      const std::optional<std::uint16_t> head = get<std::uint16_t>(offset);
      if (!head || visit(*head & 0xFFu, offset)) return;
      offset = *head >> 8 & ~3u;
    }
  }
  std::uint32_t capability(std::uint32_t id) const;  // offset; 0: not present

 private:
  static constexpr std::uint32_t ownSpace = ~0u;

  DolmContext* context;
  std::uint32_t slot;
};
