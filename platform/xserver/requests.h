// The requests of the core protocol: name, record, and whether more data may follow the record. The handler is called
// on<Name>.
#pragma once
#include "platform/xserver/server.h"

namespace xserver {

#define CORE_REQUESTS(ROW)                                         \
  ROW(CreateWindow, xCreateWindowReq, true)                        \
  ROW(ChangeWindowAttributes, xChangeWindowAttributesReq, true)    \
  ROW(GetWindowAttributes, xResourceReq, false)                    \
  ROW(DestroyWindow, xResourceReq, false)                          \
  ROW(DestroySubwindows, xResourceReq, false)                      \
  ROW(ChangeSaveSet, xChangeSaveSetReq, false)                     \
  ROW(ReparentWindow, xReparentWindowReq, false)                   \
  ROW(MapWindow, xResourceReq, false)                              \
  ROW(MapSubwindows, xResourceReq, false)                          \
  ROW(UnmapWindow, xResourceReq, false)                            \
  ROW(UnmapSubwindows, xResourceReq, false)                        \
  ROW(ConfigureWindow, xConfigureWindowReq, true)                  \
  ROW(CirculateWindow, xCirculateWindowReq, false)                 \
  ROW(GetGeometry, xResourceReq, false)                            \
  ROW(QueryTree, xResourceReq, false)                              \
  ROW(InternAtom, xInternAtomReq, true)                            \
  ROW(GetAtomName, xResourceReq, false)                            \
  ROW(ChangeProperty, xChangePropertyReq, true)                    \
  ROW(DeleteProperty, xDeletePropertyReq, false)                   \
  ROW(GetProperty, xGetPropertyReq, false)                         \
  ROW(ListProperties, xResourceReq, false)                         \
  ROW(SetSelectionOwner, xSetSelectionOwnerReq, false)             \
  ROW(GetSelectionOwner, xResourceReq, false)                      \
  ROW(ConvertSelection, xConvertSelectionReq, false)               \
  ROW(SendEvent, xSendEventReq, false)                             \
  ROW(GrabPointer, xGrabPointerReq, false)                         \
  ROW(UngrabPointer, xResourceReq, false)                          \
  ROW(GrabButton, xGrabButtonReq, false)                           \
  ROW(UngrabButton, xUngrabButtonReq, false)                       \
  ROW(ChangeActivePointerGrab, xChangeActivePointerGrabReq, false) \
  ROW(GrabKeyboard, xGrabKeyboardReq, false)                       \
  ROW(UngrabKeyboard, xResourceReq, false)                         \
  ROW(GrabKey, xGrabKeyReq, false)                                 \
  ROW(UngrabKey, xUngrabKeyReq, false)                             \
  ROW(AllowEvents, xAllowEventsReq, false)                         \
  ROW(GrabServer, xReq, false)                                     \
  ROW(UngrabServer, xReq, false)                                   \
  ROW(QueryPointer, xResourceReq, false)                           \
  ROW(GetMotionEvents, xGetMotionEventsReq, false)                 \
  ROW(TranslateCoords, xTranslateCoordsReq, false)                 \
  ROW(WarpPointer, xWarpPointerReq, false)                         \
  ROW(SetInputFocus, xSetInputFocusReq, false)                     \
  ROW(GetInputFocus, xReq, false)                                  \
  ROW(QueryKeymap, xReq, false)                                    \
  ROW(OpenFont, xOpenFontReq, true)                                \
  ROW(CloseFont, xResourceReq, false)                              \
  ROW(QueryFont, xResourceReq, false)                              \
  ROW(QueryTextExtents, xQueryTextExtentsReq, true)                \
  ROW(ListFonts, xListFontsReq, true)                              \
  ROW(ListFontsWithInfo, xListFontsReq, true)                      \
  ROW(SetFontPath, xSetFontPathReq, true)                          \
  ROW(GetFontPath, xReq, false)                                    \
  ROW(CreatePixmap, xCreatePixmapReq, false)                       \
  ROW(FreePixmap, xResourceReq, false)                             \
  ROW(CreateGC, xCreateGCReq, true)                                \
  ROW(ChangeGC, xChangeGCReq, true)                                \
  ROW(CopyGC, xCopyGCReq, false)                                   \
  ROW(SetDashes, xSetDashesReq, true)                              \
  ROW(SetClipRectangles, xSetClipRectanglesReq, true)              \
  ROW(FreeGC, xResourceReq, false)                                 \
  ROW(ClearArea, xClearAreaReq, false)                             \
  ROW(CopyArea, xCopyAreaReq, false)                               \
  ROW(CopyPlane, xCopyPlaneReq, false)                             \
  ROW(PolyPoint, xPolyPointReq, true)                              \
  ROW(PolyLine, xPolyLineReq, true)                                \
  ROW(PolySegment, xPolySegmentReq, true)                          \
  ROW(PolyRectangle, xPolyRectangleReq, true)                      \
  ROW(PolyArc, xPolyArcReq, true)                                  \
  ROW(FillPoly, xFillPolyReq, true)                                \
  ROW(PolyFillRectangle, xPolyFillRectangleReq, true)              \
  ROW(PolyFillArc, xPolyFillArcReq, true)                          \
  ROW(PutImage, xPutImageReq, true)                                \
  ROW(GetImage, xGetImageReq, false)                               \
  ROW(PolyText8, xPolyTextReq, true)                               \
  ROW(PolyText16, xPolyTextReq, true)                              \
  ROW(ImageText8, xImageTextReq, true)                             \
  ROW(ImageText16, xImageTextReq, true)                            \
  ROW(CreateColormap, xCreateColormapReq, false)                   \
  ROW(FreeColormap, xResourceReq, false)                           \
  ROW(CopyColormapAndFree, xCopyColormapAndFreeReq, false)         \
  ROW(InstallColormap, xResourceReq, false)                        \
  ROW(UninstallColormap, xResourceReq, false)                      \
  ROW(ListInstalledColormaps, xResourceReq, false)                 \
  ROW(AllocColor, xAllocColorReq, false)                           \
  ROW(AllocNamedColor, xAllocNamedColorReq, true)                  \
  ROW(AllocColorCells, xAllocColorCellsReq, false)                 \
  ROW(AllocColorPlanes, xAllocColorPlanesReq, false)               \
  ROW(FreeColors, xFreeColorsReq, true)                            \
  ROW(StoreColors, xStoreColorsReq, true)                          \
  ROW(StoreNamedColor, xStoreNamedColorReq, true)                  \
  ROW(QueryColors, xQueryColorsReq, true)                          \
  ROW(LookupColor, xLookupColorReq, true)                          \
  ROW(CreateCursor, xCreateCursorReq, false)                       \
  ROW(CreateGlyphCursor, xCreateGlyphCursorReq, false)             \
  ROW(FreeCursor, xResourceReq, false)                             \
  ROW(RecolorCursor, xRecolorCursorReq, false)                     \
  ROW(QueryBestSize, xQueryBestSizeReq, false)                     \
  ROW(QueryExtension, xQueryExtensionReq, true)                    \
  ROW(ListExtensions, xReq, false)                                 \
  ROW(ChangeKeyboardMapping, xChangeKeyboardMappingReq, true)      \
  ROW(GetKeyboardMapping, xGetKeyboardMappingReq, false)           \
  ROW(ChangeKeyboardControl, xChangeKeyboardControlReq, true)      \
  ROW(GetKeyboardControl, xReq, false)                             \
  ROW(Bell, xBellReq, false)                                       \
  ROW(ChangePointerControl, xChangePointerControlReq, false)       \
  ROW(GetPointerControl, xReq, false)                              \
  ROW(SetScreenSaver, xSetScreenSaverReq, false)                   \
  ROW(GetScreenSaver, xReq, false)                                 \
  ROW(ChangeHosts, xChangeHostsReq, true)                          \
  ROW(ListHosts, xListHostsReq, false)                             \
  ROW(SetAccessControl, xSetAccessControlReq, false)               \
  ROW(SetCloseDownMode, xSetCloseDownModeReq, false)               \
  ROW(KillClient, xResourceReq, false)                             \
  ROW(RotateProperties, xRotatePropertiesReq, true)                \
  ROW(ForceScreenSaver, xForceScreenSaverReq, false)               \
  ROW(SetPointerMapping, xSetPointerMappingReq, true)              \
  ROW(GetPointerMapping, xReq, false)                              \
  ROW(SetModifierMapping, xSetModifierMappingReq, true)            \
  ROW(GetModifierMapping, xReq, false)                             \
  ROW(NoOperation, xReq, true)

#define DECLARE_REQUEST(name, record, open) void on##name(const Request& request);
CORE_REQUESTS(DECLARE_REQUEST)
#undef DECLARE_REQUEST

}  // namespace xserver
