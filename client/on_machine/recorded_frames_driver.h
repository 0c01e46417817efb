// The driver's records of the current context: a test has to know whether its frames are recorded at all.
#pragma once

enum class FrameKind { plain, recorded, replayed };
struct RecordedFrame {
  FrameKind kind = FrameKind::plain;
  unsigned misses = 0;                      // calls that were not the recorded ones
  unsigned recordedDwords, replayedDwords;  // the second: what the chip has got by now
  bool byReference;
};
RecordedFrame recordedFrame();  // that which is being drawn
void recordNextFrame();         // if it does not replay, whatever the driver thinks of the last ones
void replaySmallFrames();       // however little there is in them
void neverRecord();
