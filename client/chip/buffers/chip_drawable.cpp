// Initialises the chip's part of a new drawable.
#include "client/context/chip/chip_drawable.h"

#include <algorithm>

#include "abi/shared_registers.h"
#include "client/chip/buffers/sample_positions.h"
#include "client/context/chip/device_ids.h"
#include "client/context/chip/packets.h"
#include "client/context/chip/register_fields.h"
#include "client/context/chip/registers.h"
#include "client/context/chip/shadow.h"
#include "client/context/entry/command_buffer.h"
#include "client/context/entry/device.h"
#include "client/context/entry/drawable.h"
#include "client/context/shaders/pixel_shader.h"
#include "client/entry/screens/screen.h"
#include "client/entry/submission/drm_ring.h"
#include "client/shaders/fragment/program.h"

namespace {

// Rows of sample count and pixel width for it; the search for a pattern starts at the last row.
constexpr float sampleCounts[4][2] = {{1, 1}, {2, 1}, {4, 1}, {6, 1}};

constexpr std::uint32_t memoryBanks = 0x75;  // a register of the memory controller

// The engine must be idle: these registers change while it draws.
void readChip(ChipDrawable& chip, DRMConnection* connection) {
  tarnex_PM4WaitForIdle(connection);
  __glDRMReadRegister(connection, REG_TILE_CONFIG / 4, &chip.tileConfig);
  __glDRMReadRegister(connection, regSurfaceControl / 4, &chip.surfaceControl);
  __glDRMReadRegister(connection, regHostPath / 4, &chip.hostPath);
  __glDRMWriteRegister(connection, regMemoryIndex / 4, memoryBanks);
  std::uint32_t* banks = chip.bankChannel;
  __glZOXGetBankChannelSettings(__glDevice->asic.chipClass, connection, banks, banks + 1, banks + 2, banks + 3);
  chip.tileConfig &= ~TILE_GPUS_AND_GRID;
}

}  // namespace

extern "C" {

void __TavikInitDrawable(GLDrawable* drawable, void (*bind)(GLDrawable* drawable)) {
  ChipDrawable& chip = drawable->chip;
  const std::uint32_t deviceId = __glDevice->asic.pciDeviceId;
  chip.quisk = isQuisk(deviceId);
  const DrawableOptions& options = drawable->options;
  chip.programModes[0] = chip.quisk && !options.compressedDepth;
  chip.programModes[1] = chip.programModes[0] || options.programMode;
  chip.blit2D = true;  // all buffers of a drawable have the same pixel size, and the 2D engine copies those fastest
  installDrawableHooks(drawable);
  chip.cacheFlushHeader = registerHeader(REG_COLOR_CACHE);
  std::copy_n(&sampleCounts[0][0], 8, &chip.sampleCounts[0][0]);
  chip.samplePositions = makeSamplePositions(*drawable->screen->ddx, static_cast<int>(drawable->samples));
  readChip(chip, drawable->screen->connection);

  chip.subpixelGrid = 12;
  chip.coordinateLimit = isFerron(deviceId) ? 65536 / 12 - 1440 : 2656;
  chip.maxBlitWidth = chip.maxBlitHeight = 2048;
  chip.maxWidth = 4096;
  chip.pipeCount = __TavikGetPipeCount(chip.tileConfig);
  bind(drawable);
}

void __TavikBindWinSysPktRoutinesCMM(GLDrawable* drawable) {
  drawable->chip.hooks.loadDrawable = __TavikLoadDrawableCMM;
}

void __TavikDestroyDrawableShaders(GLDrawable* drawable) {
  for (ProgramPrivateData*& program : drawable->chip.programs)
    if (program) __TavikClearUSProgram(nullptr, &program->shader);
  __glZOXDestroyDrawablePrivateShaders(drawable);
}

void __TavikSpecialBackBuffer(GLDrawable*) {}
}
