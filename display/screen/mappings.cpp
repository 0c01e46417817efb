// CPU mappings of the card. Mapping twice, or unmapping what is not mapped, is a bug in the driver and ends the server.
#include <xf86drm.h>

#include "display/pieces.h"
#include "display/screen/families.h"
#include "display/screen/life.h"

namespace {

void need(XScreen* screen, bool right, const char* failure) {
  if (right) return;
  xf86DrvMsg(screen->index, X_ERROR, "%s", failure);
  xf86Exit(1);
}
constexpr char registersLost[] = "MMIO register map/unmap sequence error!",
               memoryLost[] = "FB  map/unmap sequence error!";

}  // namespace

extern "C" {

int MolenMapMMIO(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  const MolenEntityPrivate* card = entityRecord(screen);
  need(screen, !record->MMIO, registersLost);
  void* mapping = record->FBDev
                      ? fbdevHWMapMMIO(screen)
                      : xf86MapPciMem(screen->index, X_MAP_REGISTERS, record->PciTag, card->MMIOAddr, card->MMIOSize);
  record->MMIO = static_cast<volatile std::uint32_t*>(mapping);
  if (!mapping) xf86DrvMsg(screen->index, X_ERROR, "failed to map MMIO register space!");
  return mapping != nullptr;
}

int MolenUnmapMMIO(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  need(screen, record->MMIO, registersLost);
  if (record->FBDev)
    fbdevHWUnmapMMIO(screen);
  else
    xf86UnMapVidMem(screen->index, const_cast<std::uint32_t*>(record->MMIO), entityRecord(screen)->MMIOSize);
  record->MMIO = nullptr;
  return 1;
}

int MolenMapFB(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  need(screen, !record->FB, memoryLost);
  void* mapping = nullptr;
  if (record->FBDev) {
    mapping = fbdevHWMapVidmem(screen);
  } else if (const Word handle = record->frontBuffer.handle) {
    if (drmMap(record->drmFD, static_cast<drm_handle_t>(handle), static_cast<drmSize>(record->FbMapSize), &mapping)) {
      xf86DrvMsg(screen->index, X_ERROR, "drmMap() failed to map xserver FB memory!");
      mapping = nullptr;
    }
  } else {
    const unsigned long address =
        isIntegrated(record->ChipFamily) ? record->frontBuffer.busAddress : record->FbLocation;
    mapping = xf86MapPciMem(screen->index, X_MAP_FRAME_BUFFER, record->PciTag, address, record->FbMapSize);
  }
  record->FB = static_cast<std::uint8_t*>(mapping);
  return mapping != nullptr;
}
}

void unmapFrameBuffer(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  need(screen, record->FB, memoryLost);
  if (record->FBDev)
    fbdevHWUnmapVidmem(screen);
  else if (record->frontBuffer.handle)
    drmUnmap(record->FB, static_cast<drmSize>(record->FbMapSize));
  else
    xf86UnMapVidMem(screen->index, record->FB, record->FbMapSize);
  record->FB = nullptr;
}
