// Does the chip still need an object? Every context has one current tracker, which stands for all that it has written
// since its last submission. Objects remember the trackers of the contexts that used them; a submission turns the
// context's tracker into a stamp that can be waited for.
#pragma once

#include "abi/word.h"
#include "client/core/forward.h"

struct TimeStampTracker {
  Stamp stamp;  // of the submission; while pending, of the owner's last one
  ContextRecord* owner;
  std::uint32_t refCount;
  bool pending;  // the work is still in the owner's command buffer
};

// An object's list of trackers: at most one node for each context that used it.
struct TrackerNode {
  TimeStampTracker* tracker;  // null: what it stood for is done
  ContextRecord* owner;
  TrackerNode* next;
};

extern "C" {
TimeStampTracker* __glZOXAllocTimeStampTracker(ContextRecord* ctx);  // pending, one reference; null without memory
void __glZOXUseTimeStampTracker(TimeStampTracker* tracker);
void __glZOXReleaseTimeStampTracker(TimeStampTracker* tracker);  // ignores null

void __glZOXTimeStampUpdate(TrackerNode** list, TimeStampTracker* tracker);  // null releases them all
int __glZOXQueuedForOwner(TrackerNode* list, ContextRecord* ctx);
void __glZOXReleaseTsTrackers(TrackerNode** list);
void __glZOXWaitAndReleaseTimeStampTracker(QSConnection* qs, TimeStampTracker* tracker);  // does not wait for pending
int __glZOXCheckTimeStampTracker(QSConnection* qs, TimeStampTracker* tracker);            // 1: the chip is done

// The disc of alpha values that smooth points are drawn with.
int __glZOXAllocatePointTexture(ContextRecord* ctx);
void __glZOXFreePointTexture(ContextRecord* ctx);
}
