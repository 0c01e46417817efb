// The driver's records of the current context: a test has to know whether its frames are recorded at all.
#pragma once

enum class FrameKind { plain, recorded, replayed };
FrameKind frameKind();     // of the frame that is being drawn
void replaySmallFrames();  // however little there is in them
