// Drawables, command buffer and surfaces.
#pragma once

struct EntryState {};
