// For tests: runs a vertex program on every path (interpreter, vertex-engine arithmetic on the CPU, chip model) and
// compares the outputs by name.
#pragma once

#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "client/context/chip/register_fields.h"
#include "client/context/chip/registers.h"
#include "client/context/context.h"
#include "client/shaders/vertex/compiled_program.h"
#include "client/shaders/vertex/engine_registers.h"
#include "client/shaders/vertex/il_program.h"
#include "client/shaders/vertex/pvs_core.h"
#include "platform/chip/vertex_unit_state.h"

struct LockstepInputs {
  std::array<PvsVector, 8> inputs;
  std::array<PvsVector, 16> constants;
};

// position, point size, colours 0 to 3 (front, front secondary, back, back secondary), texture sets 0 to 7
inline constexpr unsigned lockstepOutputs = 14;
inline constexpr const char* lockstepNames[lockstepOutputs] = {
    "position", "point size", "front", "front secondary", "back",  "back secondary", "set 0",
    "set 1",    "set 2",      "set 3", "set 4",           "set 5", "set 6",          "set 7"};
struct LockstepResult {
  // Outputs that the program does not write are 0, 0, 0, 1.
  std::array<PvsVector, lockstepOutputs> outputs;
  std::uint32_t present = 0;  // one bit per output
  LockstepResult() { outputs.fill({{0, 0, 0, 1}}); }
};

// Runs the program in the interpreter. `afterStep`, if given, runs after each instruction and may change the machine.
template <class AfterStep = std::nullptr_t>
LockstepResult runInterpreter(ContextRecord* context, std::span<const std::uint32_t> program, const LockstepInputs& in,
                              AfterStep afterStep = nullptr) {
  ILVirtualMachine* machine = nullptr;
  __glAllocateILVM(context, &machine);
  const auto words = [](const PvsVector& v) { return std::bit_cast<std::array<std::uint32_t, 4>>(v); };
  for (std::size_t i = 0; i < in.constants.size(); ++i) {
    const auto w = words(in.constants[i]);
    __glSetILConstFloat(context, machine, static_cast<std::int32_t>(i), w[0], w[1], w[2], w[3]);
  }
  const auto load = [&](const ILRegisterFile& file, std::size_t i, const PvsVector& v) {
    file.registers[i] = std::bit_cast<ILRegister>(v);
  };
  for (std::size_t i = 0; i < in.inputs.size(); ++i) load(machine->inputs, i, in.inputs[i]);
  struct Output {
    ILRegisterFile ILVirtualMachine::*file;
    int number;
  };
  using M = ILVirtualMachine;
  std::vector<Output> outputs = {{&M::position, 0},         {&M::pointSize, 0}, {&M::colours, 0},
                                 {&M::secondaryColours, 0}, {&M::colours, 1},   {&M::secondaryColours, 1}};
  for (int i = 0; i < 8; ++i) outputs.push_back({&M::texcoords, i});
  for (const auto& [file, number] : outputs) load(machine->*file, static_cast<std::size_t>(number), {{0, 0, 0, 1}});

  LockstepResult result;
  if (__glBindILProgram(machine, program) == IL_FAULT_NONE) {
    if constexpr (std::is_same_v<AfterStep, std::nullptr_t>) {
      __glRunILProgram(machine, -1, false);
    } else {
      for (__glRunILProgram(machine, 0, false); !machine->halted;) {
        const std::uint32_t step = machine->pc;
        __glRunILProgram(machine, static_cast<std::int32_t>(step) + 1, true);
        afterStep(*machine, step);
      }
    }
    for (std::size_t i = 0; i < outputs.size(); ++i)
      result.outputs[i] = std::bit_cast<PvsVector>((machine->*outputs[i].file).registers[outputs[i].number]);
    result.present = (1u << lockstepOutputs) - 1;
  }
  __glFreeILVM(context, &machine);
  return result;
}

// Slot of each output, from the two output format registers; -1: absent.
inline std::array<int, lockstepOutputs> outputSlots(std::uint32_t format0, std::uint32_t format1) {
  std::array<int, lockstepOutputs> slots;
  int next = 0;
  const std::uint32_t bits[] = {VERTEX_OUTPUT_POSITION,  VERTEX_OUTPUT_POINT_SIZE, VERTEX_OUTPUT_COLOR,
                                VERTEX_OUTPUT_SECONDARY, VERTEX_OUTPUT_BACK_COLOR, VERTEX_OUTPUT_BACK_SECONDARY};
  for (unsigned i = 0; i < 6; ++i) slots[i] = format0 & bits[i] ? next++ : -1;
  for (unsigned i = 0; i < 8; ++i) slots[6 + i] = componentsOfSet(format1, i) ? next++ : -1;
  return slots;
}

inline LockstepResult nameOutputs(std::uint32_t format0, std::uint32_t format1, std::span<const PvsVector> outputs) {
  LockstepResult result;
  const auto slots = outputSlots(format0, format1);
  for (unsigned i = 0; i < lockstepOutputs; ++i)
    if (slots[i] >= 0) result.outputs[i] = outputs[static_cast<std::size_t>(slots[i])], result.present |= 1u << i;
  return result;
}

inline std::vector<PvsVector> programConstants(const CompiledVertexProgram& program, const LockstepInputs& in) {
  std::vector<PvsVector> constants(vsConstants);
  std::copy(in.constants.begin(), in.constants.end(), constants.begin());
  for (std::uint32_t i = 0; i < program.constantCount; ++i)
    if (program.constants[i].defined) constants[i] = std::bit_cast<PvsVector>(program.constants[i].value);
  return constants;
}

// Runs the vertex engine's arithmetic on the CPU. No result: the program has an invalid operation.
inline std::optional<LockstepResult> runCore(const CompiledVertexProgram& program, const LockstepInputs& in) {
  std::vector<PvsVector> temporaries(pvsTemporaries), inputs(vsInputs), outputs(pvsOutputs, {{0, 0, 0, 1}});
  std::copy(in.inputs.begin(), in.inputs.end(), inputs.begin());
  const std::vector<PvsVector> constants = programConstants(program, in);
  PvsRegisters registers = {temporaries, inputs, constants, outputs, {}, {}, 0};
  if (!pvsRun({program.instructions, program.instructionCount}, registers)) return std::nullopt;
  return nameOutputs(program.outputFormat0, program.outputFormat1, outputs);
}

// Runs the program on the chip model. No result: the model reports a fault.
inline std::optional<LockstepResult> runChip(const CompiledVertexProgram& program, const LockstepInputs& in) {
  std::vector<chip::VectorWords> words;
  for (std::uint32_t i = 0; i < program.instructionCount; ++i)
    words.push_back(std::bit_cast<chip::VectorWords>(program.instructions[i]));
  const auto vectors = [](std::span<const PvsVector> from) {
    std::vector<chip::Vector> to;
    for (const PvsVector& v : from) to.push_back(std::bit_cast<chip::Vector>(v));
    return to;
  };
  chip::FlowControl flow;
  flow.kinds = program.flowControlOpcodes;
  std::copy(std::begin(program.flowAddresses), std::end(program.flowAddresses), flow.records.begin());
  std::copy(std::begin(program.loopControls), std::end(program.loopControls), flow.loops.begin());
  const auto run = chip::runVertexProgram(words, vectors(programConstants(program, in)), vectors(in.inputs),
                                          chip::Generation::ferron, flow);
  if (!run.fault.empty()) return std::nullopt;
  std::vector<PvsVector> outputs;
  for (const chip::Vector& output : run.outputs) outputs.push_back(std::bit_cast<PvsVector>(output));
  return nameOutputs(program.outputFormat0, program.outputFormat1, outputs);
}

// A chip model that executes the context's command buffer. Enables vertex programs in the context.
class LoadedChip {
 public:
  explicit LoadedChip(ContextRecord* context)
      : chip({.deviceId = 0x4E44, .videoMemory = memory_, .threads = 1}), context_(context) {
    ChipContext& c = context->chipContext;
    c.commands.begin = c.commands.write = words_.data();
    c.commands.hardEnd = words_.data() + words_.size();
    c.rsBlockRegister = REG_RASTER_BLOCK;
    c.vertexConstBase = 512;
    c.programInstructions = 256;
    context->attribs.enables.flags.set(ENABLE_VERTEX_PROGRAMMABLE, true);
  }
  bool submit() {
    CommandBuffer& commands = context_->chipContext.commands;
    return chip.execute({commands.begin, std::exchange(commands.write, commands.begin)});
  }
  // Runs one vertex through the program that the registers select.
  std::array<chip::Vector, chip::outputCount> run(const std::vector<chip::Vector>& inputs) {
    const std::uint32_t last = lastInstruction(chip.readRegister(REG_CODE_CONTROL_0));
    return chip::runVertexProgram({chip.vertex->instructions.data(), last + 1}, chip.vertex->constants, inputs,
                                  chip.generation)
        .outputs;
  }

 private:
  std::vector<std::byte> memory_ = std::vector<std::byte>(1 << 20);
  std::vector<std::uint32_t> words_ = std::vector<std::uint32_t>(8192);

 public:
  chip::Chip chip;

 private:
  ContextRecord* context_;
};

// The driver's whole path: compiles, activates and submits the program, runs it, and names the outputs by the format
// registers.
inline std::optional<LockstepResult> runLoaded(ContextRecord* context, LoadedChip& loaded,
                                               std::span<const std::uint32_t> tokens, const LockstepInputs& in) {
  ILVertexProgram program = {};
  for (const std::uint32_t token : tokens) ilAppend(program.stream, context, token);
  program.constantCount = static_cast<std::uint32_t>(in.constants.size());
  for (std::size_t i = 0; i < in.constants.size(); ++i)
    std::copy_n(std::bit_cast<std::array<std::uint32_t, 4>>(in.constants[i]).data(), 4, program.constants[i]);
  std::optional<LockstepResult> result;
  if (__TavikActivateILVS(context, &program, 8) == 0 && loaded.submit()) {
    std::vector<chip::Vector> inputs;
    for (const PvsVector& v : in.inputs) inputs.push_back(std::bit_cast<chip::Vector>(v));
    const auto found = loaded.run(inputs);
    std::vector<PvsVector> outputs;
    for (const chip::Vector& output : found) outputs.push_back(std::bit_cast<PvsVector>(output));
    result = nameOutputs(loaded.chip.readRegister(REG_VERTEX_OUTPUT_0), loaded.chip.readRegister(REG_VERTEX_OUTPUT_1),
                         outputs);
  }
  __TavikReleaseILVS(context, &program);
  ilRelease(program.stream, context);
  return result;
}

// Describes the first difference; empty: the results agree within `tolerance`, absolute below 1 and relative above.
inline std::string difference(const LockstepResult& expected, const LockstepResult& found, double tolerance) {
  for (unsigned i = 0; i < lockstepOutputs; ++i) {
    if (!(found.present >> i & 1)) continue;
    for (unsigned c = 0; c < 4; ++c) {
      const double a = expected.outputs[i].v[c], b = found.outputs[i].v[c];
      if (std::isnan(a) && std::isnan(b)) continue;
      if (a == b || std::fabs(a - b) <= tolerance * std::fmax(1, std::fabs(a))) continue;
      return std::string(lockstepNames[i]) + "." + "xyzw"[c] + ": " + std::to_string(a) + " expected, " +
             std::to_string(b) + " found";
    }
  }
  return {};
}
