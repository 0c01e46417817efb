// The host's bridges above the chip, and their AGP capabilities.
#include "display/dolm/bridges.h"

namespace {

constexpr std::uint32_t noSlot = ~0u;

// Calls `found(slot, header)` for each bridge of this kind on bus 0 until it returns true.
template <class Found>
void eachBridge(DolmContext* context, std::uint8_t subClass, Found found) {
  constexpr std::uint8_t bridge = 6;
  for (std::uint32_t slot = 0; slot < 256; slot++) {
    const std::optional<PciHeader> header = PciSpace(context, slot).get<PciHeader>(0);
    if (!header || header->vendor == 0xFFFF) continue;
    if (header->baseClass == bridge && header->subClass == subClass && found(slot, *header)) return;
  }
}

void findTarget(DolmContext* context, std::uint32_t slot, std::uint32_t force) {
  PciSpace(context, slot).eachCapability([&](std::uint32_t id, std::uint32_t offset) {
    if (id == PCI_AGP || id == PCI_AGP_TARGET) DolmSetAgpTargetInfo(context, slot, offset, force);
    return false;
  });
}

}  // namespace

extern "C" {

void DolmSetAgpTargetInfo(DolmContext* context, std::uint32_t slot, std::uint32_t offset, std::uint32_t force) {
  constexpr std::uint32_t enabled = 1 << 8, thirdMode = 1 << 3;
  const PciSpace bridge(context, slot);
  const std::uint32_t head = bridge.get<std::uint32_t>(offset).value_or(0);
  const std::uint32_t status = bridge.get<std::uint32_t>(offset + 4).value_or(0);
  if ((head & 0xFF) == PCI_AGP_TARGET) context->slot0E = slot, context->offset0E = offset;
  if (!force && !(bridge.get<std::uint32_t>(offset + 8).value_or(0) & enabled)) return;
  context->agpTargetSlot = slot;
  context->agpTargetOffset = offset;
  const std::uint32_t major = head >> 20 & 15;
  const bool third = major > 2 && status & thirdMode;
  context->agpMajor = third ? major : 2;
  context->agpMinor = third ? head >> 16 & 15 : 0;
}

std::uint32_t DolmCheckNorthAndSouthBridgeInfo(DolmContext* context) {
  constexpr std::uint8_t host = 0, pciToPci = 4;
  constexpr std::uint32_t bridgeControl = 62, showsVga = 1 << 3;
  context->agpTargetSlot = context->slot0E = context->ownNorthSlot = noSlot;
  context->agpTargetOffset = context->agpMajor = context->agpMinor = context->offset0E = 0;
  context->vgaSlot = 1;
  eachBridge(context, host, [&](std::uint32_t slot, const PciHeader& header) {
    if (header.interface != 0) return false;
    context->northSlot = slot;
    context->north = header;
    if (header.vendor == 0x1002) context->ownNorthSlot = slot;
    findTarget(context, slot, 1);
    return true;
  });
  eachBridge(context, pciToPci, [&](std::uint32_t slot, const PciHeader& header) {
    if (!(PciSpace(context, slot).get<std::uint8_t>(bridgeControl).value_or(0) & showsVga)) return false;
    context->vgaSlot = slot;
    context->vga = header;
    findTarget(context, slot, 0);
    return true;
  });
  return DOLM_SUCCESS;
}

std::uint32_t DolmGetMasterOffsetToAgpCaps(DolmContext* context) { return PciSpace::chip(context).capability(PCI_AGP); }
std::uint32_t DolmGetTargetOffsetToAgpCaps(DolmContext* context) {
  return context->agpTargetSlot == noSlot ? 0 : context->agpTargetOffset;
}

std::uint32_t dolmAgpMasterStatus(DolmContext* context) {
  const std::uint32_t offset = DolmGetMasterOffsetToAgpCaps(context);
  return offset ? PciSpace::chip(context).get<std::uint32_t>(offset + 4).value_or(0) : 0;
}
std::uint32_t dolmAgpTargetStatus(DolmContext* context) {
  const std::uint32_t offset = DolmGetTargetOffsetToAgpCaps(context);
  return offset ? PciSpace(context, context->agpTargetSlot).get<std::uint32_t>(offset + 4).value_or(0) : 0;
}
std::uint32_t DolmIsAGPMasterEnabled(DolmContext* context) {
  const std::uint32_t offset = DolmGetMasterOffsetToAgpCaps(context);
  return offset && PciSpace::chip(context).get<std::uint32_t>(offset + 8).value_or(0) & 0x100;
}
std::uint32_t DolmIsAGPMasterFastWriteSupported(DolmContext* context) { return dolmAgpMasterStatus(context) >> 4 & 1; }
std::uint32_t DolmIsAGPTargetFastWriteSupported(DolmContext* context) { return dolmAgpTargetStatus(context) >> 4 & 1; }
std::uint32_t DolmIsPCIExpressBoard(DolmContext* context) {
  return PciSpace::chip(context).capability(PCI_EXPRESS) != 0;
}
}
