// ZOXTALMA: X extension with which a client takes control of a digital panel, and releases it.
#include "display/pieces.h"
#include "display/screen/Sorvan_talma.h"
#include "display/screen/extension_requests.h"

namespace {

constexpr std::uint32_t resultPlace = 28;

int ProcZOXTALMATMDSTransmit(XClient* client) {
  XScreen* screen = requestedScreen(client);
  if (!screen) return X_SUCCESS;
  const auto word = [&](std::uint32_t offset) { return requestWord(client, offset); };
  const auto half = [&](std::uint32_t offset) { return requestHalf(client, offset); };
  const TalmaTiming timing = {.flags = word(20),
                              .pixelFormat = word(24),
                              .pitch = word(28),
                              .displayOffset = word(32),
                              .rightOffset = word(36),
                              .controlBits = client->request[40],
                              .stereoControlBits = client->request[41],
                              .HTotal = half(44),
                              .HDisplay = half(46),
                              .HSyncStart = half(48),
                              .HSyncWidth = half(50),
                              .VTotal = half(52),
                              .VDisplay = half(54),
                              .VSyncStart = half(56),
                              .VSyncWidth = half(58),
                              .pixelClock = half(60),
                              .rightBorder = half(62),
                              .leftBorder = half(64),
                              .bottomBorder = half(66),
                              .topBorder = half(68),
                              .options = word(76),
                              .clientMagic = word(80)};
  screenRecord(screen)->TalmaActive = 1;
  return Reply(client).put(resultPlace, WEMBLINUX_AdapterTMDSTransmit(screen, &timing)).send();
}

// Ends the client's control of the panel. The screen must have been restored already.
int endPanelControl(XClient* client) {
  XScreen* screen = requestedScreen(client);
  if (!screen) return X_SUCCESS;
  const int status = Reply(client).send();
  screenRecord(screen)->TalmaActive = 0;
  screenRecord(screen)->TalmaSaved = 0;
  return status;
}

int restoreDesktop(XClient* client) {
  if (XScreen* screen = requestedScreen(client)) vTALMARedoAll(screen);
  return endPanelControl(client);
}

int ZOXTALMADispatch(XClient* client) {
  static constexpr RequestKind kinds[] = {
      {}, {ProcZOXTALMATMDSTransmit, 84, false, true}, {endPanelControl, 8}, {restoreDesktop, 8, false, true}};
  return serveRequest(client, kinds);
}
int ZOXTALMASwapDispatch(XClient*) { return X_BAD_REQUEST; }
void ZOXTALMAResetExtension() {}

void ZOXTALMAExtensionInit() {
  if (!AddExtension("ZOXTALMA", 3, 0, ZOXTALMADispatch, ZOXTALMASwapDispatch, ZOXTALMAResetExtension))
    FatalError("ZOXTALMAExtensionInit: AddExtension failed\n");
}
XExtensionModule ZOXTALMA_Ext = {ZOXTALMAExtensionInit, "ZOXTALMA"};
int ZOXTALMA_ExtLoaded;

}  // namespace

extern "C" int ZOXTALMAAddExtension(XServerScreen*) {
  if (!ZOXTALMA_ExtLoaded) LoadExtension(&ZOXTALMA_Ext);
  return ZOXTALMA_ExtLoaded = 1;
}
