// The driver's recording state for the current context: tests have to know whether their frames are recorded at all.
#pragma once

enum class FrameKind { plain, recorded, replayed };
struct RecordedFrame {
  FrameKind kind = FrameKind::plain;
  unsigned misses = 0;                      // calls that differed from the recorded ones
  unsigned recordedDwords, replayedDwords;  // replayed: as far as submitted
  bool byReference;
};
RecordedFrame recordedFrame();  // the frame that is being drawn
void recordNextFrame();         // unless it is replayed, whatever the driver concludes from earlier frames
void replaySmallFrames();       // without a minimum size
void neverRecord();
