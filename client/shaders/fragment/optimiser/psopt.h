// Optimiser for fragment programs: interface for the translator, and records that the passes share.
#pragma once

#include <cstddef>
#include <cstdint>

#include "client/context/shaders/microcode.h"
#include "client/context/shaders/neutral.h"

// ---- Interface for the translator ----------------------------------------------------------------------------------

enum PSOptFlag : std::uint32_t {
  PSOPT_CLEAN = 0x1,  // dead code elimination and renaming; every other flag implies it
  PSOPT_PAIR_NEIGHBOURS = 0x2,
  PSOPT_PROPAGATE = 0x4,
  PSOPT_KNOWN_CONSTANTS = 0x10,
  PSOPT_SCALAR_TO_ALPHA = 0x20,
  PSOPT_DOUBLING = 0x40,
  PSOPT_FORWARD_MOVES = 0x80,
  PSOPT_SIGNED_EXPAND = 0x100,
  PSOPT_COISSUE = 0x200,
  PSOPT_SECOND = 0x400,
  PSOPT_SELF_TEST = 0x10000,
  PSOPT_DEFAULT = 0x3FF,
};

// Constants whose values the program defines; bit s of the mask is for slot s.
struct KnownConstants {
  std::uint64_t mask;
  float value[64][4];

  bool has(unsigned slot) const { return slot < 64 && mask >> slot & 1; }
};

struct DependRecord;

struct PSOptContext {
  void* (*allocHook)(std::size_t bytes);
  void (*freeHook)(void* block);
  NeutralInstruction* workProgram;  // the classic passes' program
  NeutralInstruction* altProgram;   // the second optimiser's result
  std::byte* routingImage;          // copies of the program image that is being optimised
  std::byte* programImage;
  std::size_t programImageSize;  // identifies the image format that the context was created for
  DependRecord* depList;         // one for each instruction
  std::byte* workArea;           // used in turn by register tables, value tables, second optimiser and tester
  void* depListRaw;              // allocated blocks that contain the two above
  void* workAreaRaw;
  std::size_t workAreaSize;
  std::uint32_t programCapacity;  // instructions
  std::uint32_t workCapacity;     // registers for which the tables in the work area have room
  std::uint32_t magic;
};
inline constexpr std::uint32_t psOptMagic = 0xABADF00D;

extern "C" {
// Splits long runs of pairs into several levels. Returns the program to use from now on; `program` is freed if
// replaced.
NeutralInstruction* PatchShaderTexNOP(NeutralInstruction* program);
std::uint32_t tavikPSOptCreate(void* (*alloc)(std::size_t), void (*release)(void*), PSOptContext** context);
std::uint32_t tavikPSOptCreate_EXP(void* (*alloc)(std::size_t), void (*release)(void*), PSOptContext** context);
std::uint32_t tavikPSOptDestroy(PSOptContext* context);
// `*output`: null, to allocate the result with the context's allocator, or a buffer with its capacity. `limits`: of the
// chip that will run the result. `constants` may be null. `input` is not changed.
std::uint32_t tavikPSOptOptimizer(std::uint32_t flags, const NeutralInstruction* input, NeutralInstruction** output,
                                  const KnownConstants* constants, const ProgramLimits* limits, PSOptContext* context);
}

// ---- Dependency records --------------------------------------------------------------------------------------------

// Operations, with the same values for both halves.
enum DependOp : std::uint16_t {
  DEPEND_MAD,
  DEPEND_DP3,
  DEPEND_DP4,
  DEPEND_D2A,
  DEPEND_MIN,
  DEPEND_MAX,
  DEPEND_CND,
  DEPEND_CMP,
  DEPEND_FRC,
  DEPEND_EX2,
  DEPEND_LN2,
  DEPEND_RCP,
  DEPEND_RSQ,
  DEPEND_OTHER_HALF,  // takes the other half's result
  DEPEND_NONE,
};

enum DependFlag : std::uint32_t {
  DEPEND_KEEP = 1u << 0,  // live although it writes nothing
  DEPEND_READS_OTHER_SET = 1u << 1,
  DEPEND_RESULT_OF_OTHER = 1u << 2,
  DEPEND_CLAMP = 1u << 3,
  DEPEND_BOTH_SETS = 1u << 4,
  DEPEND_OTHER_PRESUB = 1u << 5,
  DEPEND_DOT4 = 1u << 6,
  DEPEND_PRODUCT = 1u << 8,  // the result is A times B
  DEPEND_SUM = 1u << 9,      // the result is A plus C
  DEPEND_COPY = 1u << 10,    // the result is A, with the modifiers that the next two flags indicate
  DEPEND_COPY_NEGATED = 1u << 11,
  DEPEND_COPY_ABSOLUTE = 1u << 12,
};

enum DependArgFlag : std::uint16_t {
  DEPEND_ARG_ZERO = 1,
  DEPEND_ARG_ONE = 2,
  DEPEND_ARG_HALF = 4,
  DEPEND_ARG_MOVED = 8,  // a written channel is read from another channel
  DEPEND_ARG_PRESUB = 16,
  DEPEND_ARG_NEGATE = 32,
  DEPEND_ARG_ABSOLUTE = 64,
};

struct DependHalf {
  std::uint16_t target, outputMask;  // rgb in bits 0-2, alpha bit 3, depth bit 4
  std::uint16_t dest, writeMask;
  std::uint32_t operand[3];
  std::uint16_t rgbSetReads[3], alphaSetReads[3];
  std::uint16_t presubRgbReads[2], presubAlphaReads[2];
  std::uint16_t op;  // of a texture record: the texture operation and, in the high byte, the unit
  std::uint16_t presubOp;
  float scale;
  std::uint32_t flags;
  std::uint16_t argFlags[3];
  std::uint16_t writeMode;
};

enum DependKind : std::uint32_t { DEPEND_INPUT = 0, DEPEND_TEXTURE = 1, DEPEND_ALU = 2 };
inline constexpr std::uint16_t dependNoRegister = 0xFFFF;

struct DependRecord {
  DependHalf half[2];          // RGB, alpha
  std::uint16_t sourceReg[6];  // RGB set, alpha set
  std::uint32_t recordKind;
  std::uint32_t imageIndex;
};

struct DependGraph {
  std::uint32_t count, tempCount;
  DependRecord* records;
  std::byte* workArea;
  std::uint8_t routeFlag, routeMode;
};

extern "C" {
void tavikPSOptInitDependNeutral(DependGraph* graph, const NeutralInstruction* program);
// PSOPT_BAD_PROGRAM: the chip has no code for an operand, operation or scale. `outFlags` 1: writes depth.
std::uint32_t tavikPSOptUpdateProgramNeutral(const DependGraph* graph, NeutralInstruction* program,
                                             std::uint32_t* outFlags);
// Eliminates dead code and renames the registers. `registers` 0: every live range gets a register of its own. Otherwise
// registers are reused, and the call fails if that many are not enough.
std::uint32_t tavikPSOptKillAndSqueeze(PSOptContext* context, DependGraph* graph, std::uint32_t registers);
}
