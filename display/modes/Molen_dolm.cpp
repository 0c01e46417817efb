#include "display/modes/Molen_dolm.h"

namespace {

DolmCallbacks callbacksOf(XScreen* screen) {
  return {.size = sizeof(DolmCallbacks),
          .host = screen,
          .deviceId = static_cast<std::uint32_t>(screenRecord(screen)->Chipset),
          .routines = {.readPci = CbDolmReadPciCfg,
                       .writePci = CbDolmWritePciCfg,
                       .readOwnPci = CbDolmGetPciBusData,
                       .writeOwnPci = CbDolmSetPciBusData,
                       .readRom = CbDolmReadRomImage,
                       .delay = CbDolmDelayInMicroseconds,
                       .getSetting = CbDolmGetRegistrykey,
                       .setSetting = CbDolmSetRegistrykey,
                       .getSettingWords = CbDolmGetRegistryDWORDArray,
                       .runSynchronised = CbDolmSyncExecution,
                       .allocate = CbDolmAllocateMemory,
                       .release = CbDolmReleaseMemory,
                       .mapIo = CbDolmMapIoSpace,
                       .unmapIo = CbDolmUnmapIoSpace}};
}

}  // namespace

extern "C" int MolenLinuxDolmInitDolm(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  DolmContext* context = &record->dolm;
  const std::uint32_t expected = sizeof(DolmContext);
  context->size = expected;
  if (const std::uint32_t size = DOLMGetExtensionSize(); size != expected) {
    xf86DrvMsg(screen->index, X_ERROR, "DOLM: DOLMGetExtensionSize returned %u, expected %u\n", size, expected);
    return 0;
  }

  const auto passes = [&](const char* failure, std::uint32_t result) {
    if (result) xf86DrvMsg(screen->index, X_ERROR, "DOLM: %s %d\n", failure, static_cast<int>(result));
    return result == DOLM_SUCCESS;
  };
  const DolmCallbacks callbacks = callbacksOf(screen);
  const DolmInitInfo init = {.size = sizeof init,
                             .flags = dolmInitFlags,
                             .host = screen,
                             .deviceId = callbacks.deviceId,
                             .romBase = record->BIOSAddr,
                             .registers = record->MMIO,
                             .options = 1};
  DolmAsicInfo asic = {.size = sizeof asic};
  DolmSystemInfo system = {.size = sizeof system};
  if (!passes("DOLMEarlyASICInit failed, error", DOLMEarlyASICInit(context, &asic, &callbacks)) ||
      !passes("DOLMInitialize failed, error", DOLMInitialize(context, &init)) ||
      !passes("DOLMQuerySystemInfo failed, error", DOLMQuerySystemInfo(context, &system)) ||
      !passes("DOLMQueryASICInfo failed, error", DOLMQueryASICInfo(context, &asic)) ||
      !passes("DOLMFixChipsetBugs failed, error", DOLMFixChipsetBugs(context)))
    return 0;

  const std::uint64_t address = entityRecord(screen)->FbAddr;
  const std::uint32_t frameBuffer[] = {static_cast<std::uint32_t>(address), static_cast<std::uint32_t>(address >> 32)};
  xf86DrvMsg(screen->index, X_INFO, "DOLM: before call DOLMNoBiosInitializeAdpater()\n");
  if (!passes("DOLMNoBiosInitializeAdpater() failed, error",
              DOLMNoBiosInitializeAdapter(context, record->MMIO, frameBuffer)))
    return 0;
  xf86DrvMsg(screen->index, X_INFO, "DOLM: DOLMNoBiosInitializeAdpater() returns fbAddr=%08x\n", frameBuffer[0]);
  return passes("DOLM_ASICSetup failed, error", DOLM_ASICSetup(context)) &&
         passes("DOLMResetAndInitializeGUI, error", DOLMResetAndInitializeGUI(context));
}
