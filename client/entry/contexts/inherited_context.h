// A forked child begins with its parent's current context, whose commands lie in memory that both processes write.
#pragma once

#include "client/context/entry/locks.h"

// In the child, right after the fork.
void noteInheritedContext();

// True in a child that has not drawn with the context since: what is in its buffers is the parent's to send, as is
// every word to the chip or the server about it.
bool belongsToParent(const DRIContextNode* node);
