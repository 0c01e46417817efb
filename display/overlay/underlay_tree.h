// Windows under the overlay planes see through them: each has clips of its own, as if windows in the planes were not
// there. Windows of depth 8 lie in the planes and have no node here, except a root.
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
  UnderlayTreeNode *parent, *firstChild, *lastChild, *previous, *next;  // in the windows' order
  XRegion borderClip, clipList;
  int visibility;            // NodeVisibility
  UnderlayValData* valData;  // null: nothing changes; nodeUnmapping
};

extern int OverlayWindowIndex;
inline UnderlayTreeNode*& nodeOf(XWindow* window) {
  return reinterpret_cast<UnderlayTreeNode*&>(window->privates[OverlayWindowIndex]);
}

// The nodes below a window that no other node below it contains. Stops when `visit` answers true.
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

// A visitor of windows whose contents were moved, in the planes and under them: that much of them is not new.
struct MovedRegions {
  const XRegion *over, *under;
};
int TARNEX_OverlayRecomputeExposures(XWindow* window, void* moved);

void installUnderlayTree(XServerScreen* running);  // its procedures in place of the screen's
