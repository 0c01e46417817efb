// The interpreter of the shader language: runs any vertex or fragment program on the processor. It is the reference for
// the chip's translators, and the fallback when the chip cannot run a program.
#pragma once

#include <cstdint>
#include <span>

#include "client/context/shaders/check.h"
#include "client/context/swrast/fragment_record.h"

struct ContextRecord;
struct SoftwareVertex;
struct ILStep;  // a decoded instruction; the interpreter's own

// Floats and integers share the same words; read them with std::bit_cast.
struct alignas(16) ILRegister {
  std::uint32_t word[4];
};

// Grows by itself; a register never written reads zero.
struct ILRegisterFile {
  std::int32_t count;
  ILRegister* registers;
};

struct InputBinding {
  std::int32_t inputRegister;
  std::int32_t type;  // always 5; not read
  std::int32_t kind;  // ILInputKind
};

struct ILSampler {
  std::int32_t dimension;       // 0 not declared, 1 to 3, 4 cube
  std::int32_t coordinateKind;  // 1 normalised, 2 texels
};

struct ILIndexRange {
  std::int32_t first, last;  // -1, -1: none declared
};

struct ILLoopState {
  std::int32_t remaining, counter, step;
};
struct ILCallState {
  std::uint32_t returnTo, loopDepth;
};

enum ILRunMode : std::int32_t {
  IL_RUN_TEST = 0,
  IL_RUN_SPAN = 1,
  IL_RUN_LINE = 2,
  IL_RUN_POINT = 3,
  IL_RUN_BITMAP = 4,
  IL_RUN_PIXELS = 5,
};

struct ILVirtualMachine {
  ContextRecord* context;
  ILVirtualMachine* xNeighbour;  // shades the fragment to the right; null in a neighbour and for vertices
  ILVirtualMachine* yNeighbour;  // shades the fragment one row further

  // The bound program; set only through __glBindILProgram, which also decodes it.
  const std::uint32_t* tokens;
  std::uint32_t tokenCount;
  ILStep* steps;
  std::uint32_t stepCount, stepCapacity;
  bool ownsSteps;  // false in a neighbour, which runs its fragment machine's steps

  ILFault fault;     // IL_FAULT_ENDLESS after a run that did not end: the program is not run again
  ILRegister spare;  // where registers go for which there is no memory

  // The run.
  std::uint32_t pc;  // step to execute next
  bool killed;       // the fragment is discarded
  bool halted;
  bool started;        // a neighbour: this fragment's run has begun
  bool served;         // and the instruction at pc has had its answer
  ILCallState* calls;  // room for the deepest allowed nesting
  ILLoopState* loops;
  std::uint32_t callDepth, loopDepth;
  std::int32_t loopCapacity;
  ILIndexRange genericRange, texcoordRange, temporaryRange;
  ILRunMode runMode;
  bool fragmentMode;     // derivatives and levels of detail exist
  bool unclampedColors;  // the first draw buffer holds floats

  // What the program used; also filled by the test run.
  bool multipleOutputs, depthWritten;
  std::uint8_t texcoordRead[16];
  ILSampler samplers[16];

  // Vertex inputs, filled by the program binders.
  bool bindingsValid;
  std::int32_t bindingCount;
  InputBinding bindings[48];

  FragmentRecord fragment;
  float xDerivative[4], yDerivative[4];

  // The finished result of one fragment, usually the next one of a span. Code that starts a new primitive or changes
  // what fragments depend on sets cachedX to -1.
  std::int32_t cachedX, cachedY;
  std::uint32_t cachedZ;
  std::uint32_t cachedDepth;
  float cachedColour[4][4];
  bool cachedKilled, cachedDepthWritten;

  ILRegisterFile booleanConstants, floatConstants, integerConstants, addressRegisters, temporaries, inputs, file6,
      file8, file9, file10, pointSize, position, varyings, texcoords, colours, secondaryColours, fog, file20,
      fragmentPosition, facing, colourOutputs, depthOutput, clipVertex;
};

// The four machines of a context.
struct ILMachines {
  ILVirtualMachine* fragment;
  ILVirtualMachine* fragmentX;
  ILVirtualMachine* fragmentY;
  ILVirtualMachine* vertex;
};

extern "C" {

int __glAllocateILVM(ContextRecord* context, ILVirtualMachine** machine);  // 1, or 0 and null
int __glFreeILVM(ContextRecord* context, ILVirtualMachine** machine);

// Makes `program` the machine's program; an empty one unbinds. The tokens stay the caller's and must outlive the
// binding. A broken program is refused: the machine then has none, and a run does nothing.
ILFault __glBindILProgram(ILVirtualMachine* machine, std::span<const std::uint32_t> program);

// Constants are words, never floats: floats go through std::bit_cast.
void __glSetILConstFloat(ContextRecord* context, ILVirtualMachine* machine, std::int32_t index, std::uint32_t x,
                         std::uint32_t y, std::uint32_t z, std::uint32_t w);
void __glSetILConstInt(ContextRecord* context, ILVirtualMachine* machine, std::int32_t index, std::uint32_t x,
                       std::uint32_t y, std::uint32_t z, std::uint32_t w);
void __glSetILConstBool(ContextRecord* context, ILVirtualMachine* machine, std::int32_t index, std::uint32_t value);
ILRegister __glGetILConstFloat(ContextRecord* context, ILVirtualMachine* machine, std::int32_t index);
ILRegister __glGetILConstInt(ContextRecord* context, ILVirtualMachine* machine, std::int32_t index);
std::uint8_t __glGetILConstBool(ContextRecord* context, ILVirtualMachine* machine, std::int32_t index);

// Runs from the first instruction, or with `resume` from where the machine stands, until `stop` (a step index; -1: the
// end of the program).
void __glRunILProgram(ILVirtualMachine* machine, std::int32_t stop, bool resume);

void __glRunILVertexShaderProgram(ContextRecord* context, SoftwareVertex* vertex);
// The caller reads the fragment machine's `killed` afterwards.
void __glRunILFragmentShaderProgram(ContextRecord* context, FragmentRecord* fragment, ILRunMode mode);
void __glPrepareILFragmentVM(ContextRecord* context, ILVirtualMachine* machine, ILVirtualMachine* xNeighbour,
                             ILVirtualMachine* yNeighbour, ILRunMode mode);
// Finds what the fragment machine's program uses (depthWritten, texcoordRead, samplers) without running it.
void __glTestRunILFragmentShaderProgram(ContextRecord* context);

}  // extern "C"
