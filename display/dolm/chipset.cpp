// Disables bus features of the chip that the host's chipset does not support.
#include "display/dolm/bridges.h"

namespace {

constexpr std::uint32_t hiddenBridge = 0x25708086;

void keepIf(DolmContext* context, int capability, bool keep) {
  if (!keep) DolmUnSetCaps(&context->asic, capability);
}

// Some bridges of this vendor report the id of another bridge until bit 0 of byte 252 is clear.
void unmaskNorthBridge(DolmContext* context) {
  const PciSpace bridge(context, context->northSlot);
  if (context->north.vendor != 0x1106 || bridge.get<std::uint16_t>(2) == bridge.get<std::uint16_t>(254)) return;
  bridge.change<std::uint8_t>(252, 0xFE, 0);
  if (const auto header = bridge.get<PciHeader>(0)) context->north = *header;
  bridge.change<std::uint8_t>(252, 0xFF, 1);
}

void checkRates(DolmContext* context) {
  constexpr int rates[] = {CAP_AGP_1X, CAP_AGP_2X, CAP_AGP_4X, CAP_AGP_8X};
  constexpr std::uint32_t thirdMode = 1 << 3;
  const std::uint32_t master = dolmAgpMasterStatus(context), both = master & dolmAgpTargetStatus(context);
  if (!DolmGetMasterOffsetToAgpCaps(context)) {
    for (const int rate : rates) DolmUnSetCaps(&context->asic, rate);
  } else if (isThirdAgp(context) && master & thirdMode) {
    keepIf(context, CAP_AGP_1X, false);
    keepIf(context, CAP_AGP_2X, false);
    keepIf(context, CAP_AGP_4X, both & 1);
    keepIf(context, CAP_AGP_8X, both & 2);
  } else {
    keepIf(context, CAP_AGP_1X, both & 1);
    keepIf(context, CAP_AGP_2X, both & 2);
    keepIf(context, CAP_AGP_4X, both & 4);
    keepIf(context, CAP_AGP_8X, false);
  }
}

// The north bridge's control registers are in the memory of a PCI device that is hidden unless bit 1 of byte 244 is
// set.
void findHiddenFunction(DolmContext* context) {
  if (north(context) != hiddenBridge) return;
  constexpr std::uint16_t hiddenDevice = 0x2576;
  const PciSpace bridge(context, context->northSlot);
  const auto saved = bridge.get<std::uint8_t>(244);
  if (!saved || !bridge.put<std::uint8_t>(244, *saved | 2)) return;
  for (std::uint32_t slot = 0; slot < 256; slot++) {
    const PciSpace device(context, slot);
    const auto header = device.get<PciHeader>(0);
    if (!header || header->vendor != 0x8086 || header->device != hiddenDevice) continue;
    context->hiddenBase = device.get<std::uint32_t>(16).value_or(0);
    break;
  }
  bridge.put<std::uint8_t>(244, *saved);
}

bool supportsFastWrites(DolmContext* context) {
  const std::uint32_t bridge = north(context), vendor = bridge & 0xFFFF;
  const DolmRegisters io(context);
  if (!io.has(CAP_AGP)) return false;
  if (io.has(CAP_TAVIK) || isAnyOf(bridge, {0x06451039, 0x31681106, 0x31891106, 0x700E1022})) return true;
  if (bridge == 0x06481039) return !io.has(CAP_MOLEN_HOST);
  return (vendor == 0x8086 || vendor == 0x1002) &&
         !isAnyOf(bridge, {0x250B8086, 0x25008086, 0x25018086, 0x35758086, 0xCAB11002});
}

void checkAgpWrites(DolmContext* context) {
  const std::uint32_t bridge = north(context);
  const DolmRegisters io(context);
  const bool ownRow = isAnyOf(bridge, {0x78301002, 0x78311002, 0x78321002, 0x78331002, 0x74541022});
  bool stands = io.has(CAP_AGP);
  if (!isThirdAgp(context) && (io.has(CAP_FERRON) || (io.has(CAP_STAGED_RESET) && !io.has(CAP_AGP_PADS))))
    stands = false;
  if (isAnyOf(bridge, {0x03051106, 0x03911106, 0x05971106, 0x06051106, 0x06911106, 0x154110B9, 0x165110B9, 0x56001039,
                       0x700C1022, 0x700E1022}))
    stands = false;
  if (isAnyOf(bridge, {0x31681106, 0x31891106}) && !io.has(CAP_MOLEN_HOST) && !io.has(CAP_AGP_PADS)) stands = false;
  if (bridge == 0xCAB21002 && !io.has(CAP_MOLEN_HOST) && !io.has(CAP_TAVIK)) stands = false;
  keepIf(context, CAP_AGP_WRITE, stands);
  if (stands && ownRow && io.has(CAP_AGP_CALIBRATION)) DolmUnSetCaps(&context->asic, CAP_AGP_WRITE_2);
}

std::uint32_t checkCalibration(DolmContext* context) {
  const std::uint32_t bridge = north(context), vendor = bridge & 0xFFFF;
  const DolmRegisters io(context);
  const bool third = isThirdAgp(context);
  keepIf(context, CAP_CALIBRATION_FIX,
         io.has(CAP_AGP) && third && ((vendor == 0x1039 && context->agpMinor == 5) || vendor == 0x8086));

  DolmUnSetCaps(&context->asic, CAP_NORTH_CALIBRATION);
  if (!io.has(CAP_AGP)) return DOLM_SUCCESS;
  bool automatic = isOwnNorthBridge(bridge);
  if (isAnyOf(bridge, {0x31681106, 0x31891106})) {
    const auto control = PciSpace(context, context->northSlot).get<std::uint8_t>(175);
    if (!control) return DOLM_FAILURE;
    automatic = !(*control & 0x40);
  }
  if (automatic) DolmSetCaps(&context->asic, CAP_NORTH_CALIBRATION);
  return DOLM_SUCCESS;
}

// Sets the hidden function to `value` 0 or 1; any other value only reads its state, which two words encode. `before`
// and `after` receive the state and may be null.
std::uint32_t accessHiddenFunction(DolmContext* context, std::uint32_t value, std::uint32_t* before,
                                   std::uint32_t* after) {
  constexpr std::uint32_t page = 4096, place = 2090;
  constexpr std::uint16_t firstBit = 1 << 14, secondBit = 1;
  void* mapping = nullptr;
  const auto& host = context->routines;
  const std::uint32_t base = context->hiddenBase & ~(page - 1);
  if (!base || !host.mapIo || host.mapIo(context->host, base, page, &mapping) || !mapping) return DOLM_FAILURE;
  auto* pair = reinterpret_cast<volatile std::uint16_t*>(static_cast<std::uint8_t*>(mapping) + place);
  const auto state = [&]() -> std::uint32_t {
    const std::uint16_t first = pair[0], second = pair[1];
    if (first & firstBit && !(second & secondBit)) return 1;
    return !(first & firstBit) && second & secondBit ? 0 : ~0u;
  };
  const std::uint32_t old = state();
  if (value <= 1 && old != value) {
    const std::uint16_t first = pair[0], second = pair[1];
    pair[0] = static_cast<std::uint16_t>(value ? first | firstBit : first & ~firstBit);
    pair[1] = static_cast<std::uint16_t>(value ? second & ~secondBit : second | secondBit);
  }
  if (before) *before = old;
  if (after) *after = state();
  if (host.unmapIo) host.unmapIo(context->host, mapping, page);
  return DOLM_SUCCESS;
}

}  // namespace

extern "C" {

// Two chipsets lose their configuration when the chip is suspended.
void DolmCheckSavePCIConfig(DolmContext* context) {
  if (isAnyOf(north(context), {0x03051106, 0x71908086}))
    context->enabled |= ENABLE_SAVE_NORTH;
  else
    context->enabled &= ~ENABLE_SAVE_NORTH;
}

std::uint32_t DolmCheckChipSetInfo(DolmContext* context) {
  unmaskNorthBridge(context);
  checkRates(context);
  findHiddenFunction(context);
  keepIf(context, CAP_FAST_WRITE,
         supportsFastWrites(context) && DolmIsAGPTargetFastWriteSupported(context) &&
             DolmIsAGPMasterFastWriteSupported(context));
  checkAgpWrites(context);
  DolmCheckSavePCIConfig(context);
  return checkCalibration(context);
}

std::uint32_t DOLM_AccessSpringDale(DolmContext* context, std::uint32_t value, std::uint32_t* before,
                                    std::uint32_t* after) {
  const PciSpace bridge(context, context->northSlot);
  const auto saved = bridge.get<std::uint8_t>(244);
  if (!saved || !bridge.put<std::uint8_t>(244, *saved | 2)) return DOLM_FAILURE;
  const std::uint32_t result = accessHiddenFunction(context, value, before, after);
  return bridge.put(244, *saved) ? result : std::uint32_t{DOLM_FAILURE};
}

std::uint32_t DolmSetupChipsetRegisters(DolmContext* context, std::uint32_t value) {
  const DolmRegisters io(context);
  if (north(context) != hiddenBridge || isDisabled(context, DISABLE_CHIPSET_FIXES) || !io.has(CAP_AGP_PADS) ||
      io.has(CAP_STRONG_PADS))
    return DOLM_SUCCESS;
  return DOLM_AccessSpringDale(context, value, nullptr, nullptr);
}

std::uint32_t DOLM_TuneNorthBridge(DolmContext* context, std::uint32_t value, std::uint32_t* before,
                                   std::uint32_t* after) {
  const std::uint32_t bridge = north(context), vendor = bridge & 0xFFFF;
  if (!isThirdAgp(context) || !DolmCapsEnabled(&context->asic, CAP_TUNING)) return DOLM_SUCCESS;
  if (bridge == hiddenBridge) return DOLM_AccessSpringDale(context, value, before, after);
  if (vendor != 0x1106 && vendor != 0x1039) return DOLM_SUCCESS;

  struct Field {
    std::uint32_t reg, shift, bits;
  };
  const Field field = vendor == 0x1106 ? Field{0xB2, 0, 3} : Field{0xE2, 5, 7};
  const bool onVgaBridge = bridge == 0x06611039 && context->north.revision == 0x11;
  const PciSpace space(context, onVgaBridge ? context->vgaSlot : context->northSlot);
  const auto old = space.get<std::uint8_t>(field.reg);
  if (!old) return DOLM_FAILURE;
  const auto tuned =
      static_cast<std::uint8_t>((*old & ~(field.bits << field.shift)) | (value & field.bits) << field.shift);
  if (before) *before = *old;
  if (after) *after = tuned;
  return tuned == *old || space.put(field.reg, tuned) ? DOLM_SUCCESS : DOLM_FAILURE;
}

std::uint32_t DolmSetOptimalNB(DolmContext* context) {
  constexpr std::uint32_t leave = 0xFFFFFFFF;
  const std::uint32_t value = dolmSetting(context, "OptimalNB", leave);
  return value == leave ? std::uint32_t{DOLM_SUCCESS} : DOLM_TuneNorthBridge(context, value, nullptr, nullptr);
}

// Not called by the initialisation: for hosts that need these bits.
std::uint32_t SetViaReadWriteBurst(DolmContext* context) {
  const PciSpace bridge(context, context->vgaSlot);
  return bridge.change<std::uint32_t>(0x40, ~0x20u, 0x100) ? DOLM_SUCCESS : DOLM_FAILURE;
}
}
