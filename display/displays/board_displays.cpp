// Detects the displays of a graphics card: the BIOS lists the connectors, and DDC identifies the displays.
#include <utility>

#include "display/displays/detection.h"
#include "display/dolm/dolmcap.h"
#include "display/dolm/dolmsteps.h"
#include "display/dolm/vbios.h"
#include "display/pieces.h"
#include "display/screen/chosen.h"

namespace {

using Heads = MolenDisplayDescriptor[2];

int ddcOfRegister(std::uint32_t offset) {
  switch (offset) {
    case regDdcVga:
      return DDC_VGA;
    case regDdcDvi:
      return DDC_DVI;
    case regDdcCrt2:
      return DDC_CRT2;
    default:
      return DDC_MONID;
  }
}

// The BIOS has a list of devices, each with its connector, DAC and I2C line. Devices with the same line share a
// connector.
void readDeviceTable(XScreen* screen, Heads& heads) {
  constexpr int deviceCount = 9, digital = 3, secondDigital = 7;
  constexpr int connectors[16] = {CONNECTOR_UNSUPPORTED, CONNECTOR_VGA,     CONNECTOR_DVI_I,    CONNECTOR_DVI_D,
                                  CONNECTOR_UNSUPPORTED, CONNECTOR_S_VIDEO, CONNECTOR_COMPOSITE};
  DolmContext* context = &screenRecord(screen)->dolm;
  const std::uint8_t* devices = QUARZ_GetTablePointer(context, QUARZ_DATA, DATA_DISPLAYS, 0);
  const std::uint8_t* lines = QUARZ_GetTablePointer(context, QUARZ_DATA, DATA_I2C_LINES, 0);
  if (!devices) {
    xf86DrvMsg(screen->index, X_WARNING, "No Device Info Table was found!\n");
    return;
  }
  const BiosReader table = quarzTable(devices);
  const auto addDevice = [](MolenDisplayDescriptor& head, int device, int dac) {
    if (device == digital) head.TMDSType = TMDS_INTERNAL;
    if (device == secondDigital) head.TMDSType = TMDS_EXTERNAL;
    if (head.DACType == DAC_UNKNOWN) head.DACType = dac - 1;
  };
  int filled = 0, lineOf[2] = {};
  for (int device = 0; device < deviceCount; device++) {
    if (!(table.half(4) >> device & 1)) continue;
    const bool isTvOrPanel = device == 2 || device == 6;
    if (filled < 2 && isTvOrPanel) continue;
    const auto entry = static_cast<std::uint32_t>(6 + 2 * device);
    const int connector = table.byte(entry) >> 4, dac = table.byte(entry) & 15, line = table.byte(entry + 1) & 15;
    if (filled == 2) {
      for (int i = 0; i < 2; i++)
        if (lineOf[i] != line) addDevice(heads[i], device, dac);
    } else if (filled == 1 && line == lineOf[0]) {
      addDevice(heads[1], device, dac);
    } else {
      MolenDisplayDescriptor& head = heads[filled];
      head.ConnectorType = connectors[connector] ? connectors[connector] : int{CONNECTOR_UNSUPPORTED};
      addDevice(head, device, dac == 1 || dac == 2 ? dac : 0);
      head.DDCType = lines && line
                         ? ddcOfRegister(quarzTable(lines).half(static_cast<std::uint32_t>(4 + 27 * line)) * 4u)
                         : int{DDC_MONID};
      lineOf[filled++] = line;
    }
  }
  logConnector(screen, 0, heads[0]);
  logConnector(screen, 1, heads[1]);
}

void readConnectorTable(XScreen* screen, const BiosReader& bios, std::uint32_t table, Heads& heads) {
  for (std::uint32_t i = 0; i < 3; i++) {
    const int entry = bios.half(table + 2 + 2 * i);
    if (i && !(entry & 0xFF)) break;
    const int connector = entry >> 12, line = entry >> 8 & 15;
    if (!connector) continue;
    const int number = line == DDC_DVI ? 0 : 1;
    MolenDisplayDescriptor& head = heads[number];
    head.DDCType = line > DDC_CRT2 ? int{DDC_CRT2} : line;
    head.DACType = entry & 1;
    head.TMDSType = entry >> 4 & 1;
    head.ConnectorType = connector > CONNECTOR_S_VIDEO ? int{CONNECTOR_UNSUPPORTED} : connector;
    if (head.ConnectorType != CONNECTOR_DVI_I && head.ConnectorType != CONNECTOR_DVI_D && !head.TMDSType)
      head.TMDSType = TMDS_NONE;
    logConnector(screen, number, head);
  }
}

void readConnectors(XScreen* screen, Heads& heads) {
  constexpr std::uint32_t slotConnectors = 0x50, slotTuner = 0x38;
  MolenScreenPrivate* record = screenRecord(screen);
  const BiosReader bios({record->VBIOS, biosLargestImage});
  const auto header = static_cast<std::uint32_t>(record->BIOSInfoOffset);
  const auto begin = [&] { xf86DrvMsg(screen->index, X_INFO, "Connector Layout from BIOS -------- \n"); };
  if (DolmCapsEnabled(&record->dolm.asic, CAP_QUARZ)) {
    begin();
    readDeviceTable(screen, heads);
  } else if (const std::uint32_t table = header ? bios.half(header + slotConnectors) : 0) {
    begin();
    readConnectorTable(screen, bios, table, heads);
  }
  record->IsVantrel = header && bios.byte(header + slotTuner) & 0x1F;
  if (record->IsVantrel) xf86DrvMsg(screen->index, X_INFO, "Vantrel card detected\n");
}

void makeTv(MolenDisplayDescriptor& head, int kind) {
  head = {DDC_NONE, DAC_SECOND, TMDS_NONE, kind + 1, kind, nullptr};
}

// If the configuration names a TV and a CRT, the TV uses the second DAC.
void placeNamedTv(const MolenScreenPrivate* record, Heads& heads) {
  if (heads[1].MonitorType != DISPLAY_CRT || !isTv(heads[0].MonitorType)) return;
  const bool tuner = record->IsVantrel;
  heads[1].DACType = DAC_PRIMARY;
  heads[1].TMDSType = tuner ? TMDS_INTERNAL : TMDS_NONE;
  heads[1].DDCType = tuner ? DDC_DVI : DDC_VGA;
  heads[1].ConnectorType = tuner ? CONNECTOR_DVI_I : CONNECTOR_VGA;
  makeTv(heads[0], heads[0].MonitorType);
}

void detectOnTwoControllers(XScreen* screen, Heads& heads) {
  constexpr std::uint32_t panelNote = 4;
  if (heads[0].MonitorType == DISPLAY_AUTO) {
    int kind = MolenDisplayDDCConnected(screen, heads[0].DDCType, &heads[0].MonInfo);
    if (!kind)
      kind = biosFoundPanel(screen, panelNote) ? int{DISPLAY_PANEL}
                                               : MolenCrtIsPhysicallyConnected(screen, heads[0].DACType == DAC_PRIMARY);
    heads[0].MonitorType = kind;
  }
  if (heads[1].MonitorType == DISPLAY_AUTO)
    heads[1].MonitorType = MolenDisplayDDCConnected(screen, heads[1].DDCType, &heads[1].MonInfo);
}

void attach(Heads& heads) {
  gCRTC1.display = &heads[0];
  gCRTC2.display = &heads[1];
}

void detectOnOneController(XScreen* screen, bool ignoreEdid, Heads& heads) {
  int kind = DISPLAY_NONE;
  for (const int line : {DDC_DVI, DDC_VGA, DDC_CRT2})
    if (!kind) kind = MolenDisplayDDCConnected(screen, line, &heads[0].MonInfo);
  heads[0].MonitorType = kind ? kind : int{DISPLAY_CRT};
  if (!ignoreEdid && heads[0].MonInfo) {
    xf86DrvMsg(screen->index, X_INFO, "Monitor1 EDID data ---------------------------\n");
    xf86PrintEDID(heads[0].MonInfo);
    xf86DrvMsg(screen->index, X_INFO, "End of Monitor1 EDID data --------------------\n");
  }
  if (heads[1].MonitorType == DISPLAY_AUTO) heads[1].MonitorType = DISPLAY_NONE;
  attach(heads);
}

void placeDetectedTv(XScreen* screen, int kind, Heads& heads) {
  const bool first = heads[0].MonitorType != DISPLAY_NONE, second = heads[1].MonitorType != DISPLAY_NONE;
  if (!first && !second) {
    heads[0].MonitorType = kind;
    heads[0].DACType = DAC_SECOND;
  } else if (!first) {
    heads[0] = heads[1];
    makeTv(heads[1], kind);
  } else if (second) {
    xf86DrvMsg(screen->index, X_WARNING,
               "TV is detected, but it cannot be turned on\n                   with other 2 displays at the same "
               "time.\n");
  } else if (heads[0].MonitorType == DISPLAY_CRT && heads[0].DACType == DAC_SECOND) {
    xf86DrvMsg(screen->index, X_WARNING,
               "TV is detected, but it cannot be turned on\n               with the connected CRT at the same time.\n");
  } else {
    makeTv(heads[1], kind);
  }
}

}  // namespace

extern "C" void MolenQueryConnectedDisplays(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  Heads& heads = entityRecord(screen)->displays;
  const bool noTv = chooseFlag(screen, OPTION_NO_TV).value;
  const bool ignoreEdid = chooseFlag(screen, OPTION_IGNORE_EDID).value;
  resetDisplays(heads);
  readConnectors(screen, heads);
  if (ignoreEdid) xf86DrvMsg(screen->index, X_CONFIG, "IgnoreEDID is specified, EDID data will be ignored\n");
  if (const char* layout = xf86GetOptValString(screen->options, OPTION_MONITOR_LAYOUT)) {
    readMonitorLayout(screen, layout, noTv, heads);
    placeNamedTv(record, heads);
    for (MolenDisplayDescriptor& head : heads)
      if (!ignoreEdid && head.MonitorType >= DISPLAY_CRT && head.MonitorType <= DISPLAY_COMPOSITE)
        MolenDisplayDDCConnected(screen, head.DDCType, &head.MonInfo);
  }
  if (record->HasCRTC2) {
    detectOnTwoControllers(screen, heads);
  } else if (heads[0].MonitorType == DISPLAY_AUTO) {
    return detectOnOneController(screen, ignoreEdid, heads);
  } else if (heads[1].MonitorType == DISPLAY_AUTO) {
    heads[1].MonitorType = MolenDisplayDDCConnected(screen, heads[1].DDCType, &heads[1].MonInfo);
  }
  if (!noTv)
    if (const int kind = MolenIsTVConnected(screen)) placeDetectedTv(screen, kind, heads);
  attach(heads);
  logHeads(screen, heads);
  if (heads[0].MonitorType == DISPLAY_NONE) {
    if (heads[1].MonitorType == DISPLAY_NONE)
      heads[0].MonitorType = DISPLAY_CRT;
    else
      std::swap(gCRTC1.display, gCRTC2.display);
  }
  finishEdid(screen, ignoreEdid, heads);
  record->OverlayOnCRTC2 = chooseFlag(screen, OPTION_OVERLAY_ON_CRTC2).value;
}
