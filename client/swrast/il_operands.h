// Register access of the interpreter.
#pragma once

#include <bit>

#include "client/swrast/il_numbers.h"
#include "client/swrast/il_step.h"

// Operands and results of an instruction. They are double, and rounded only when they are written to a register.
struct ILValue {
  double x, y, z, w;
};

inline ILValue ilReplicated(double value) { return {value, value, value, value}; }

// Grows the file if needed. Out of memory: returns a spare register, which is 0.
ILRegister* ilGrowForRegister(ILVirtualMachine* machine, ILRegisterFile& file, std::int64_t number);

// Shaders must not read a temporary before writing it. The checked build fills the temporaries with other values for
// each vertex and fragment, so that such a shader draws a different image each time and tests notice.
void ilPoisonTemporaries(ILVirtualMachine* machine);

// Allocates one more nested loop; false: out of memory.
bool ilGrowLoops(ILVirtualMachine* machine);

inline ILRegister* ilRegisterAt(ILVirtualMachine* machine, ILRegisterFile& file, std::int64_t number) {
  if (static_cast<std::uint64_t>(number) < static_cast<std::uint64_t>(file.count)) [[likely]]
    return &file.registers[number];
  return ilGrowForRegister(machine, file, number);
}

std::int64_t ilRelativeNumber(ILVirtualMachine* machine, std::uint32_t type, std::int64_t number,
                              std::uint32_t relative, bool isSource);
ILValue ilApplyArithmetic(ILValue value, std::uint32_t modifier);
void ilNoteRead(ILVirtualMachine* machine, std::uint32_t type, std::int64_t number);
void ilNoteWrite(ILVirtualMachine* machine, std::uint32_t type, std::int64_t number);
void ilWriteAddress(ILRegister* target, const ILValue& value, std::uint32_t controls);

// `extra` is added to the register number: matrix instructions read the registers that follow.
inline ILValue __glFetchILSource(ILVirtualMachine* machine, const ILStepSource& source, std::int32_t extra = 0) {
  if (!source.file) [[unlikely]]
    return {};
  std::int64_t number = source.number + extra;
  if (source.isRelative) number = ilRelativeNumber(machine, source.type, number, source.relative, true);
  if (source.type == IL_REG_TEXCOORD || source.type == IL_REG_WINDOW_POS) ilNoteRead(machine, source.type, number);
  const ILRegister* const from = ilRegisterAt(machine, machine->*source.file, number);
  if (source.plain)
    return {std::bit_cast<float>(from->word[0]), std::bit_cast<float>(from->word[1]),
            std::bit_cast<float>(from->word[2]), std::bit_cast<float>(from->word[3])};
  const float lanes[6] = {std::bit_cast<float>(from->word[0]),
                          std::bit_cast<float>(from->word[1]),
                          std::bit_cast<float>(from->word[2]),
                          std::bit_cast<float>(from->word[3]),
                          0.0f,
                          1.0f};
  ILValue value = {lanes[source.select[0]], lanes[source.select[1]], lanes[source.select[2]], lanes[source.select[3]]};
  if (source.arithmetic) value = ilApplyArithmetic(value, source.arithmetic);
  if (source.negate & 1) value.x = -value.x;
  if (source.negate & 2) value.y = -value.y;
  if (source.negate & 4) value.z = -value.z;
  if (source.negate & 8) value.w = -value.w;
  return value;
}

// `controls`: the destination's write controls, which the instruction may have changed.
inline void __glWriteILDestination(ILVirtualMachine* machine, const ILStepDestination& destination, ILValue value,
                                   std::uint32_t controls, std::int32_t extra = 0) {
  if (!destination.file) [[unlikely]]
    return;
  std::int64_t number = destination.number + extra;
  if (destination.isRelative) number = ilRelativeNumber(machine, destination.type, number, destination.relative, false);
  if (destination.type >= IL_REG_TEXCOORD) ilNoteWrite(machine, destination.type, number);
  ILRegister* const to = ilRegisterAt(machine, machine->*destination.file, number);
  if (!destination.plain) {
    value.x *= destination.scale, value.y *= destination.scale, value.z *= destination.scale,
        value.w *= destination.scale;
    if (destination.saturate) value = {ilClamp01(value.x), ilClamp01(value.y), ilClamp01(value.z), ilClamp01(value.w)};
  }
  if (destination.type == IL_REG_ADDRESS) [[unlikely]]
    return ilWriteAddress(to, value, controls);
  if (controls == ilWriteAll) [[likely]] {
    to->word[0] = std::bit_cast<std::uint32_t>(static_cast<float>(value.x));
    to->word[1] = std::bit_cast<std::uint32_t>(static_cast<float>(value.y));
    to->word[2] = std::bit_cast<std::uint32_t>(static_cast<float>(value.z));
    to->word[3] = std::bit_cast<std::uint32_t>(static_cast<float>(value.w));
    return;
  }
  const float lanes[4] = {static_cast<float>(value.x), static_cast<float>(value.y), static_cast<float>(value.z),
                          static_cast<float>(value.w)};
  for (unsigned i = 0; i < 4; ++i) {
    const std::uint32_t control = controls >> 2 * i & 3;
    if (control == IL_KEEP) continue;
    to->word[i] = std::bit_cast<std::uint32_t>(control == IL_WRITE ? lanes[i] : control == IL_WRITE_ZERO ? 0.0f : 1.0f);
  }
}
