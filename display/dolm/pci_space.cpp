#include "display/dolm/pci_space.h"

bool PciSpace::read(std::uint32_t reg, std::uint32_t size, void* buffer) const {
  return !(slot == ownSpace ? DolmReadPCIConfigData(context, reg, size, buffer)
                            : ReadPCIConfig(context, slot, reg, size, buffer));
}

bool PciSpace::write(std::uint32_t reg, std::uint32_t size, const void* data) const {
  return !(slot == ownSpace ? DolmWritePCIConfigData(context, reg, size, data)
                            : WritePCIConfig(context, slot, reg, size, data));
}

std::uint32_t PciSpace::capability(std::uint32_t id) const {
  std::uint32_t found = 0;
  eachCapability([&](std::uint32_t entry, std::uint32_t offset) {
    if (entry == id) found = offset;
    return found != 0;
  });
  return found;
}
