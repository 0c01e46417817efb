// Tree of the windows below the overlay planes. Windows in the planes do not clip them, so each has clips of its own.
// Windows of depth 8 are in the planes and have no node here, except for a root.
#pragma once

#include "xf86window.h"

struct UnderlayValData {
  XRegion exposed, borderExposed;
  XRegion* oldVisibleBorder;  // may be null
  XPoint oldCorner;
};
inline UnderlayValData* const nodeUnmapping = reinterpret_cast<UnderlayValData*>(1);

enum NodeVisibility : int { NODE_VISIBLE, NODE_PARTLY, NODE_HIDDEN, NODE_NOT_VIEWABLE };
struct UnderlayTreeNode {
  XWindow* window;
  UnderlayTreeNode *parent, *firstChild, *lastChild, *previous, *next;  // in stacking order, like the windows
  XRegion borderClip, clipList;
  int visibility;            // NodeVisibility
  UnderlayValData* valData;  // null: no change; or nodeUnmapping
};

extern int OverlayWindowIndex;
inline UnderlayTreeNode*& nodeOf(XWindow* window) {
  return reinterpret_cast<UnderlayTreeNode*&>(window->privates[OverlayWindowIndex]);
}

// Visits the topmost nodes below a window. Stops when `visit` returns true.
template <class Visit>
bool eachTopNode(XWindow* window, Visit visit) {
  for (XWindow* child = window->firstChild; child; child = child->nextSibling)
    if (UnderlayTreeNode* node = nodeOf(child); node ? visit(node) : eachTopNode(child, visit)) return true;
  return false;
}

void RebuildTree(XWindow* window);
bool HasUnderlayChildren(XWindow* window);
bool CollectUnderlayChildrenRegions(XWindow* window, XRegion* region);
void MarkUnderlayWindow(XWindow* window);
inline bool isInPlanes(const XWindow* window) { return window->parent && window->depth == 8; }
inline bool hasBorder(const XWindow* window) { return window->borderWidth || window->boundingShape; }

// Visits windows whose contents have moved: these regions, in the planes and below, need no exposure.
struct MovedRegions {
  const XRegion *over, *under;
};
int TARNEX_OverlayRecomputeExposures(XWindow* window, void* moved);

void installUnderlayTree(XServerScreen* running);  // replaces the screen's procedures
