// VAVEDARIVUV: X extension for requests of the client driver that the server's own direct-rendering extension lacks.
#include "display/direct/Molen_dri.h"
#include "display/pieces.h"
#include "display/screen/extension_requests.h"

namespace {

int ProcTARNEX_DRIQueryVersion(XClient* client) {
  return Reply(client).put<std::uint16_t>(8, 8).put<std::uint16_t>(10, 13).put<std::uint32_t>(12, 4).send();
}

int ProcTARNEX_DRIGetDrawableInfo(XClient* client) {
  XScreen* screen = requestedScreen(client);
  XWindow* window = screen ? xf86LookupWindow(client, requestWord(client, 8)) : nullptr;
  XDriDrawable info{};
  if (!window || !DRIGetDrawableInfo(screen->running, window, &info)) return X_BAD_VALUE;
  const XRegion* clips = nullptr;
  if (screen->overlayFlags && screen->bitsPerPixel == 32 && info.clips == window->clipList.boxes &&
      info.clipCount == window->clipList.count && TARNEX_OverlayGetPrivateClips(window, &clips)) {
    info.clipCount = clips->count;
    info.clips = clips->boxes;
  }
  const auto count = static_cast<std::uint32_t>(info.clipCount);
  Reply reply(client, 32 + 8 * count);
  reply.put(8, info.index).put(12, info.stamp).put(24, count);
  std::uint32_t offset = 16;
  for (const int value : {info.x, info.y, info.width, info.height}) {
    reply.put(offset, static_cast<std::int16_t>(value));
    offset += 2;
  }
  for (std::uint32_t i = 0; i < count; i++) reply.put(32 + 8 * i, info.clips[i]);
  return reply.send();
}

int ProcTARNEX_DRIGetVisualConfigPrivates(XClient* client) {
  const XScreen* screen = requestedScreen(client);
  XGlxVisuals visuals{};
  if (!screen || !GlxGetVisuals(screen->index, &visuals)) {
    client->errorValue = requestWord(client, 4);
    return X_BAD_VALUE;
  }
  const auto count = static_cast<std::uint32_t>(visuals.count);
  Reply reply(client, 32 + 8 * count);
  reply.put(8, count);
  std::uint32_t written = 0;
  for (int i = 0; i < visuals.listed && written < count; i++) {
    if (!visuals.visualIds[i]) continue;
    const auto* own = static_cast<const VisualPrivate*>(visuals.privates[i]);
    reply.put(32 + 8 * written, visuals.visualIds[i]).put(36 + 8 * written, own ? own->samples : 0);
    written++;
  }
  return reply.send();
}

int TARNEX_DRIDispatch(XClient* client) {
  static constexpr RequestKind kinds[] = {{ProcTARNEX_DRIQueryVersion, 4, true, false},
                                          {ProcTARNEX_DRIGetDrawableInfo, 12, true, true},
                                          {ProcTARNEX_DRIGetVisualConfigPrivates, 8, true, true}};
  return serveRequest(client, kinds);
}
int TARNEX_DRISwapDispatch(XClient*) { return X_BAD_REQUEST; }
void TARNEX_DRIResetExtension() {}

void TARNEX_DRIExtensionInit() {
  if (!AddExtension("VAVEDARIVUV", 3, 0, TARNEX_DRIDispatch, TARNEX_DRISwapDispatch, TARNEX_DRIResetExtension))
    FatalError("TARNEX_DRIExtensionInit: AddExtension failed\n");
}
XExtensionModule TARNEX_DRIExt = {TARNEX_DRIExtensionInit, "VAVEDARIVUV"};
int TARNEX_DRIExtLoaded;

}  // namespace

extern "C" int TARNEX_DRIAddExtension(XServerScreen*) {
  if (!TARNEX_DRIExtLoaded) LoadExtension(&TARNEX_DRIExt);
  return TARNEX_DRIExtLoaded = 1;
}
