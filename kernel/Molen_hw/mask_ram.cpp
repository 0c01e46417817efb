// Sizes of the chip's mask memories, which hold the tile flags of depth and colour buffers.
#include "kernel/messages.h"
#include "kernel/module.h"

int _lumox_InitMaskRamSize(KernelDevice* device, MaskRamSize* zMask, MaskRamSize* hiZ, MaskRamSize* cMask) {
  static constexpr MaskRamSize sizes[][3] = {
      {{0, 1}, {0, 1}, {0, 1}},
      {{131072, 16}, {81920, 16}, {0, 1}},
      {{65536, 32}, {40960, 32}, {65536, 32}},
      {{131072, 32}, {81920, 32}, {131072, 32}},
      {{81920, 32}, {0, 32}, {81920, 32}},
  };
  const bool known = device->maskram_type >= 1 && device->maskram_type <= 4;
  const MaskRamSize(&size)[3] = sizes[known ? device->maskram_type : 0];
  *zMask = size[0];
  *hiZ = size[1];
  *cMask = size[2];
  if (!known) {
    KE_ERROR("maskram_type not detected\n");
    return 1;
  }
  KE_DEBUG("ZMask: sizeInBlocks=%d blockAlignment=%d\n", zMask->sizeInBlocks, zMask->blockAlignment);
  KE_DEBUG("HiZ: sizeInBlocks=%d blockAlignment=%d\n", hiZ->sizeInBlocks, hiZ->blockAlignment);
  KE_DEBUG("CMask: sizeInBlocks=%d blockAlignment=%d\n", cMask->sizeInBlocks, cMask->blockAlignment);
  return 0;
}
