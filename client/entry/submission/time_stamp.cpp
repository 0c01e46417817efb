#include "client/context/entry/time_stamp.h"

#include "client/context/context.h"
#include "client/entry/submission/drm_ring.h"
#include "client/entry/submission/qs_connection.h"

static TrackerNode* findNode(TrackerNode* list, const ContextRecord* owner) {
  while (list && list->owner != owner) list = list->next;
  return list;
}

static void replaceTracker(TrackerNode* node, TimeStampTracker* tracker) {
  if (tracker) __glZOXUseTimeStampTracker(tracker);
  __glZOXReleaseTimeStampTracker(node->tracker);
  node->tracker = tracker;
}

extern "C" {

TimeStampTracker* __glZOXAllocTimeStampTracker(ContextRecord* ctx) {
  auto* tracker = static_cast<TimeStampTracker*>(ctx->imports.malloc(sizeof(TimeStampTracker)));
  if (tracker) *tracker = {ctx->chipContext.commands.lastSubmitted, ctx, 1, true};
  return tracker;
}

void __glZOXUseTimeStampTracker(TimeStampTracker* tracker) { tracker->refCount++; }

void __glZOXReleaseTimeStampTracker(TimeStampTracker* tracker) {
  if (tracker && --tracker->refCount == 0) tnxx11Free(tracker);
}

void __glZOXTimeStampUpdate(TrackerNode** list, TimeStampTracker* tracker) {
  if (!tracker) {
    for (TrackerNode* node = *list; node; node = node->next) replaceTracker(node, nullptr);
    return;
  }
  ContextRecord* owner = tracker->owner;
  TrackerNode* node = findNode(*list, owner);
  if (!node) {
    node = static_cast<TrackerNode*>(tnxx11Malloc(sizeof(TrackerNode)));
    if (!node) {
      // Out of memory: the use cannot be tracked, so it has to be completed now.
      __glZOXSubmitBM(owner);
      __glZOXWaitForTimestamp(owner);
      return;
    }
    *node = {nullptr, owner, *list};
    *list = node;
  }
  if (node->tracker != tracker) replaceTracker(node, tracker);
}

int __glZOXQueuedForOwner(TrackerNode* list, ContextRecord* ctx) {
  for (; list; list = list->next)
    if (list->tracker && list->tracker->owner == ctx && list->tracker->pending) return 1;
  return 0;
}

void __glZOXReleaseTsTrackers(TrackerNode** list) {
  while (TrackerNode* node = *list) {
    *list = node->next;
    __glZOXReleaseTimeStampTracker(node->tracker);
    tnxx11Free(node);
  }
}

void __glZOXWaitAndReleaseTimeStampTracker(QSConnection* qs, TimeStampTracker* tracker) {
  if (tracker && !tracker->pending) waitUntilCompleted(qs->connection, tracker->stamp);
  __glZOXReleaseTimeStampTracker(tracker);
}

int __glZOXCheckTimeStampTracker(QSConnection* qs, TimeStampTracker* tracker) {
  if (tracker->pending) return 0;
  Stamp completed;
  __tnxDRMGetTimeStamps(qs->connection, nullptr, &completed);
  return completed >= tracker->stamp;
}

}  // extern "C"
