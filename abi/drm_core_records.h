// Records of the direct-rendering core that this project uses. The core defines their layout.
#pragma once

#include "abi/word.h"

struct DrmVersionRecord {
  std::int32_t major, minor, patch;
  Word nameLength;
  char* name;
  Word dateLength;
  char* date;
  Word descriptionLength;
  char* description;
};

struct DrmMapRecord {
  Word offset;
  Word size;
  std::int32_t type;
  std::uint32_t flags;
  Word handle;
  std::int32_t mtrr;
};

struct DrmUniqueRecord {
  Word length;
  char* text;
};

// For contexts and drawables. Drawables have no `flags`.
struct DrmContextRecord {
  std::uint32_t handle;
  std::uint32_t flags;
};

struct DrmContextListRecord {
  std::int32_t count;
  DrmContextRecord* contexts;
};

struct DrmLockRecord {
  std::int32_t context;
  std::uint32_t flags;
};

struct DrmAgpModeRecord {
  Word mode;
};

struct DrmAgpInfoRecord {
  std::int32_t versionMajor, versionMinor;
  Word mode;
  Word apertureBase;
  Word apertureSize;  // in bytes, like the next two
  Word memoryAllowed;
  Word memoryUsed;
  std::uint16_t vendorId, deviceId;
};

struct DrmAgpBufferRecord {
  Word size;
  Word handle;
  Word type;
  Word physical;
};

struct DrmAgpBindingRecord {
  Word handle;
  Word offset;
};
