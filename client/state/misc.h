// Core state that is neither saved by glPushAttrib nor an object.
#pragma once

struct MiscState {};
