// A forked child inherits its parent's current context, whose command buffer is in memory that both processes share.
#pragma once

#include "client/context/entry/locks.h"

// Called in the child, right after the fork.
void noteInheritedContext();

// True in a child that has not drawn with the context since the fork. Only the parent may then submit what its buffers
// hold, or send requests about it to the chip or the X server.
bool belongsToParent(const DRIContextNode* node);
