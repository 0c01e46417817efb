// The page that the X server shares with every direct-rendering client of a screen.
#pragma once

#include "abi/word.h"

// The lock word contains the context that held the lock last; this bit is set while it is held.
constexpr std::uint32_t hardwareLockHeld = 0x80000000;
constexpr int sareaDrawables = 256;

struct SareaDrawable {
  std::uint32_t stamp;  // changes whenever the window moves
  std::uint32_t flags;
};

// The display driver's own part.
struct SareaPrivate {
  std::uint32_t primaryContext;  // only on a card's second screen
};

struct Sarea {
  std::uint32_t hardwareLock;
  std::uint32_t fill0[15];
  std::uint32_t drawableLock;  // 0: free, else the id of the client that reads drawable information
  std::uint32_t fill1[15];
  SareaDrawable drawables[sareaDrawables];
  std::int32_t fullScreenX, fullScreenY, fullScreenWidth, fullScreenHeight;
  std::int32_t fullScreenOpen;
  std::uint32_t fill2;
  SareaPrivate driver;
  std::uint32_t fill3[1497];
};
