// Drawing on a screen with overlay planes. The server has one pixmap for all windows: before each operation it is
// pointed to the planes or to the frame buffer below, depending on the depth of the graphics context.
#include "display/overlay/overlay_drawing.h"

#include <algorithm>
#include <vector>

#include "display/drawing/copy_order.h"
#include "display/drawing/drawing_hooks.h"
#include "display/drawing/engine_packets.h"
#include "display/overlay/overlay_regions.h"
#include "display/overlay/underlay_tree.h"
#include "display/pieces.h"

int OverlayGCIndex;

namespace {

constexpr int copyRop = 3, planesDepth = 8, pictureDepth = 24;

struct WrappedGC {
  const XGCFuncs* funcs;
  const XGCOps* ops;  // null: not wrapped
};
WrappedGC* wrappedOf(XGC* gc) { return static_cast<WrappedGC*>(gc->privates[OverlayGCIndex]); }

extern const XGCFuncs OverlayGCFuncs;
extern const XGCOps OverlayGCOps;

// Unwraps a graphics context for one call.
class Unwrapped {
 public:
  explicit Unwrapped(XGC* gc) : gc(gc), own(wrappedOf(gc)) {
    gc->funcs = own->funcs;
    if (own->ops) gc->ops = own->ops;
  }
  ~Unwrapped() {
    own->funcs = gc->funcs;
    gc->funcs = &OverlayGCFuncs;
    if (!own->ops) return;
    own->ops = gc->ops;
    gc->ops = &OverlayGCOps;
  }
  Unwrapped(const Unwrapped&) = delete;

 private:
  XGC* gc;
  WrappedGC* own;
};

void switchEngine(MolenScreenPrivate* record, int depth) {
  if (static_cast<std::uint32_t>(depth) == record->overlayAccelDepth) return;
  record->overlayAccelDepth = static_cast<std::uint32_t>(depth);
  if (record->accel && (depth == planesDepth || depth == pictureDepth))
    MolenCPAccelInitFuncs(record->accel, depth == planesDepth);
}
void switchEngine(const XGC* gc) { switchEngine(screenRecord(gc->screen->driver), gc->depth); }

void selectPixmapBuffer(XServerScreen* running, bool planes) {
  const MolenScreenPrivate* record = screenRecord(running->driver);
  if (planes)
    *running->pixmap = {record->overlayFrontMap, static_cast<int>(record->ddxParameters.frontOverlayBuffer.pitch),
                        planesDepth, planesDepth};
  else
    *running->pixmap = {record->FB, static_cast<int>(record->frontBuffer.pitch), pictureDepth,
                        running->driver->bitsPerPixel};
}

// Points the screen's pixmap to the right buffer. Other pixmaps are never changed.
void VALIDATE_DRAWABLE(const XGC* gc, const XDrawable* drawable) {
  XServerScreen* running = gc->screen;
  if (!drawable->window && drawable->pixmap != running->pixmap) return;
  const bool planes = gc->depth == planesDepth;
  if (planes != (running->pixmap->bitsPerPixel == planesDepth)) selectPixmapBuffer(running, planes);
  if (planes) screenRecord(running->driver)->overlayDirty = 1;
}

// ---- the operations

template <class First, class... Rest>
XGC* contextIn(First first, Rest... rest) {
  if constexpr (std::is_same_v<First, XGC*>)
    return first;
  else
    return contextIn(rest...);
}
template <class Argument>
void validate(const XGC* gc, Argument argument) {
  if constexpr (std::is_same_v<Argument, XDrawable*>) VALIDATE_DRAWABLE(gc, argument);
}

template <auto operation>
struct Drawing;
template <class Result, class... Arguments, Result (*XGCOps::*operation)(Arguments...)>
struct Drawing<operation> {
  static Result draw(Arguments... arguments) {
    XGC* gc = contextIn(arguments...);
    const Unwrapped own(gc);
    switchEngine(gc);
    (validate(gc, arguments), ...);
    return (gc->ops->*operation)(arguments...);
  }
};

constexpr auto TARNEX_OverlayFillSpans = Drawing<&XGCOps::FillSpans>::draw;
constexpr auto TARNEX_OverlaySetSpans = Drawing<&XGCOps::SetSpans>::draw;
constexpr auto TARNEX_OverlayPutImage = Drawing<&XGCOps::PutImage>::draw;
constexpr auto TARNEX_OverlayCopyArea = Drawing<&XGCOps::CopyArea>::draw;
constexpr auto TARNEX_OverlayCopyPlane = Drawing<&XGCOps::CopyPlane>::draw;
constexpr auto TARNEX_OverlayPolyPoint = Drawing<&XGCOps::PolyPoint>::draw;
constexpr auto TARNEX_OverlayPolylines = Drawing<&XGCOps::Polylines>::draw;
constexpr auto TARNEX_OverlayPolySegment = Drawing<&XGCOps::PolySegment>::draw;
constexpr auto TARNEX_OverlayPolyRectangle = Drawing<&XGCOps::PolyRectangle>::draw;
constexpr auto TARNEX_OverlayPolyArc = Drawing<&XGCOps::PolyArc>::draw;
constexpr auto TARNEX_OverlayFillPolygon = Drawing<&XGCOps::FillPolygon>::draw;
constexpr auto TARNEX_OverlayPolyFillRect = Drawing<&XGCOps::PolyFillRect>::draw;
constexpr auto TARNEX_OverlayPolyFillArc = Drawing<&XGCOps::PolyFillArc>::draw;
constexpr auto TARNEX_OverlayPolyText8 = Drawing<&XGCOps::PolyText8>::draw;
constexpr auto TARNEX_OverlayPolyText16 = Drawing<&XGCOps::PolyText16>::draw;
constexpr auto TARNEX_OverlayImageText8 = Drawing<&XGCOps::ImageText8>::draw;
constexpr auto TARNEX_OverlayImageText16 = Drawing<&XGCOps::ImageText16>::draw;
constexpr auto TARNEX_OverlayImageGlyphBlt = Drawing<&XGCOps::ImageGlyphBlt>::draw;
constexpr auto TARNEX_OverlayPolyGlyphBlt = Drawing<&XGCOps::PolyGlyphBlt>::draw;
constexpr auto TARNEX_OverlayPushPixels = Drawing<&XGCOps::PushPixels>::draw;

const XGCOps OverlayGCOps = {
    TARNEX_OverlayFillSpans,     TARNEX_OverlaySetSpans,      TARNEX_OverlayPutImage,     TARNEX_OverlayCopyArea,
    TARNEX_OverlayCopyPlane,     TARNEX_OverlayPolyPoint,     TARNEX_OverlayPolylines,    TARNEX_OverlayPolySegment,
    TARNEX_OverlayPolyRectangle, TARNEX_OverlayPolyArc,       TARNEX_OverlayFillPolygon,  TARNEX_OverlayPolyFillRect,
    TARNEX_OverlayPolyFillArc,   TARNEX_OverlayPolyText8,     TARNEX_OverlayPolyText16,   TARNEX_OverlayImageText8,
    TARNEX_OverlayImageText16,   TARNEX_OverlayImageGlyphBlt, TARNEX_OverlayPolyGlyphBlt, TARNEX_OverlayPushPixels};

// ---- the context's functions

void TARNEX_OverlayValidateGC(XGC* gc, unsigned long changes, XDrawable* drawable) {
  constexpr unsigned long clipBits = 0xE8000;
  constexpr std::uint32_t changed = 0x80000000;
  const Unwrapped own(gc);
  switchEngine(gc);
  VALIDATE_DRAWABLE(gc, drawable);
  const std::uint32_t serial = gc->serial & ~changed;
  gc->funcs->ValidateGC(gc, changes, drawable);
  if (drawable->window && (changes & clipBits || serial != drawable->window->serial))
    TARNEX_OverlayComputeCompositeClip(gc, drawable->window);
}
void TARNEX_OverlayChangeGC(XGC* gc, unsigned long mask) {
  const Unwrapped own(gc);
  switchEngine(gc);
  gc->funcs->ChangeGC(gc, mask);
}
void TARNEX_OverlayCopyGC(XGC* source, unsigned long mask, XGC* target) {
  const Unwrapped own(target);
  target->funcs->CopyGC(source, mask, target);
}
void TARNEX_OverlayDestroyGC(XGC* gc) {
  {
    const Unwrapped own(gc);
    gc->funcs->DestroyGC(gc);
  }
  xf86free(wrappedOf(gc));
  gc->privates[OverlayGCIndex] = nullptr;
}
void TARNEX_OverlayChangeClip(XGC* gc, int type, void* value, int count) {
  const Unwrapped own(gc);
  gc->funcs->ChangeClip(gc, type, value, count);
}
void TARNEX_OverlayDestroyClip(XGC* gc) {
  const Unwrapped own(gc);
  gc->funcs->DestroyClip(gc);
}
void TARNEX_OverlayCopyClip(XGC* target, XGC* source) {
  const Unwrapped own(target);
  target->funcs->CopyClip(target, source);
}
const XGCFuncs OverlayGCFuncs = {TARNEX_OverlayValidateGC, TARNEX_OverlayChangeGC,   TARNEX_OverlayCopyGC,
                                 TARNEX_OverlayDestroyGC,  TARNEX_OverlayChangeClip, TARNEX_OverlayDestroyClip,
                                 TARNEX_OverlayCopyClip};

int TARNEX_OverlayCreateGC(XGC* gc) {
  if (!screenRecord(gc->screen->driver)->savedCreateGC(gc)) return 0;
  if (gc->depth == 1) return 1;
  auto* own = static_cast<WrappedGC*>(xf86calloc(sizeof(WrappedGC)));
  if (!own) return 0;
  *own = {gc->funcs, gc->ops};
  gc->privates[OverlayGCIndex] = own;
  gc->funcs = &OverlayGCFuncs;
  gc->ops = &OverlayGCOps;
  return 1;
}

// ---- windows

void syncEngine(XScreen* screen) {
  XAccel* draw = screenRecord(screen)->accel;
  if (!screen->vtSema || !draw || !draw->NeedToSync) return;
  draw->Sync(screen);
  draw->NeedToSync = 0;
}

// In the planes, the clients' back buffer moves too.
void doBitBlt(XScreen* screen, const XRegion& region, int dx, int dy, bool planes) {
  std::vector<XBox> boxes(region.boxes, region.boxes + region.count);
  orderForCopy(
      boxes, [](const XBox& box) { return box.y1; }, dy < 0, dx < 0);
  // Uses its own set of hooks: the server's record may be set up for either buffer.
  XAccel hooks{};
  installRingHooks(&hooks, planes);
  const unsigned all = planes ? 0xFF : 0xFFFFFF;
  hooks.SetupForScreenToScreenCopy(screen, dx < 0 ? -1 : 1, dy < 0 ? -1 : 1, copyRop, all, -1);
  for (const XBox& box : boxes)
    hooks.SubsequentScreenToScreenCopy(screen, box.x1 + dx, box.y1 + dy, box.x1, box.y1, box.x2 - box.x1,
                                       box.y2 - box.y1);
  if (!planes) return;
  const MolenScreenPrivate* record = screenRecord(screen);
  for (const XBox& box : boxes)
    EnginePackets(record, EnginePackets::copyWords)
        .copy(0x52CC32F3, record->overlayBackPitchOffset, record->overlayBackPitchOffset,
              {static_cast<std::int16_t>(box.x1 + dx), static_cast<std::int16_t>(box.y1 + dy)}, box);
}

void TARNEX_ClipNotify(XWindow* window, int dx, int dy) {
  XServerScreen* running = window->screen;
  MolenScreenPrivate* record = screenRecord(running->driver);
  running->ClipNotify = record->savedClipNotify;
  struct Notice {
    int dx, dy;
  } notice = {dx, dy};
  const auto notify = [](XWindow* one, void* data) -> int {
    const auto* by = static_cast<const Notice*>(data);
    if (one->screen->ClipNotify) one->screen->ClipNotify(one, by->dx, by->dy);
    return X_WALK_CHILDREN;
  };
  // A window in the planes also affects the windows that it covers.
  if (isInPlanes(window))
    xf86TraverseTree(window->parent, notify, &notice);
  else
    notify(window, &notice);
  record->savedClipNotify = running->ClipNotify;
  running->ClipNotify = TARNEX_ClipNotify;
}

}  // namespace

void TARNEX_OverlayComputeCompositeClip(XGC* gc, XWindow* window) {
  UnderlayTreeNode* node = nodeOf(window);
  if (!node) return miComputeCompositeClip(gc, window);
  if (gc->ownsCompositeClip && gc->compositeClip) {
    xf86RegionRelease(gc->compositeClip);
    xf86free(gc->compositeClip);
  }
  gc->compositeClip = &node->clipList;
  gc->ownsCompositeClip = gc->includeInferiors || gc->clientClip;
  if (!gc->ownsCompositeClip) return;
  auto* made = static_cast<XRegion*>(xf86NeverFail(sizeof(XRegion)));
  if (gc->includeInferiors)
    xf86RegionIntersect(made, &node->borderClip, &window->winSize);
  else
    copyRegion(made, &node->clipList);
  if (gc->clientClip) {
    OwnRegion clip(*gc->clientClip);
    xf86RegionTranslate(&clip, window->x + gc->clipOrigin.x, window->y + gc->clipOrigin.y);
    xf86RegionIntersect(made, made, &clip);
  }
  gc->compositeClip = made;
}

void installOverlayDrawing(XServerScreen* running) {
  MolenScreenPrivate* record = screenRecord(running->driver);
  record->savedCreateGC = running->CreateGC;
  record->savedClipNotify = running->ClipNotify;
  running->CreateGC = TARNEX_OverlayCreateGC;
  running->ClipNotify = TARNEX_ClipNotify;
}

extern "C" {

void TARNEX_OverlayPaintWindow(XWindow* window, XRegion* region, int what) {
  enum { background, border };
  XServerScreen* running = window->screen;
  XScreen* screen = running->driver;
  XAccel* draw = screenRecord(screen)->accel;
  if (what != background && what != border) return;
  if (what == background && window->background == X_BACKGROUND_NONE) return;
  if (what == background && window->background == X_PARENT_RELATIVE) {
    XWindow* painted = window;
    while (painted->parent && painted->background == X_PARENT_RELATIVE) painted = painted->parent;
    return running->PaintWindowBackground(painted, region, what);
  }
  const bool planes = isInPlanes(window);
  if (planes) screenRecord(screen)->overlayDirty = 1;
  const bool solid = what == border ? window->borderIsPixel : window->background == X_BACKGROUND_PIXEL;
  if (screen->vtSema && draw && solid && !(draw->SolidFillFlags & 4)) {
    const std::uint32_t colour = what == border ? window->borderPixel : window->backgroundPixel;
    XAccel hooks{};
    installRingHooks(&hooks, planes);
    hooks.SetupForSolidFill(screen, static_cast<int>(colour), copyRop, planes ? 0xFF : 0xFFFFFF);
    for (const XBox* box = region->boxes; box != region->boxes + region->count; box++)
      hooks.SubsequentSolidFillRect(screen, box->x1, box->y1, box->x2 - box->x1, box->y2 - box->y1);
    draw->NeedToSync = 1;
    return;
  }
  // The server draws patterns itself: its pixmap must refer to the right buffer.
  if (screen->vtSema && draw) {
    switchEngine(screenRecord(screen), planes ? planesDepth : pictureDepth);
    selectPixmapBuffer(running, planes);
  }
  syncEngine(screen);
  XAAPaintWindow(window, region, what);
}

void TARNEX_OverlayCopyWindow(XWindow* window, XPoint oldOrigin, XRegion* source) {
  XServerScreen* running = window->screen;
  XScreen* screen = running->driver;
  MolenScreenPrivate* record = screenRecord(screen);
  if (!screen->vtSema || !record->accel || !record->accel->SetupForScreenToScreenCopy) {
    syncEngine(screen);
    return XAACopyWindow(window, oldOrigin, source);
  }
  int made = 0;
  XRegion* clip = record->copyUnderlay ? TARNEX_OverlayCollectUnderlayRegions(window, &made) : &window->borderClip;
  const int dx = oldOrigin.x - window->x, dy = oldOrigin.y - window->y;
  xf86RegionTranslate(source, -dx, -dy);
  OwnRegion target;
  xf86RegionIntersect(&target, clip, source);
  // In the planes, all visible pixels of the window move: its own, those of its children, and transparent ones.
  const bool planes = !record->copyUnderlay;
  if (target.count) {
    doBitBlt(screen, target, dx, dy, planes);
    if (planes) record->overlayDirty = 1;
    record->accel->NeedToSync = 1;
  }
  if (!made) return;
  xf86RegionRelease(clip);
  xf86free(clip);
}
}
