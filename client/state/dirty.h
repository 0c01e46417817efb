// What changed since the last validation.
#pragma once

struct DirtyMasks {};
