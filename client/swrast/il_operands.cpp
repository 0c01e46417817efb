#include "client/swrast/il_operands.h"

#include <algorithm>

namespace {

// Registers that loop-relative addressing may reach; null: no declared range applies. -1, -1: the program declared
// none.
const ILIndexRange* declaredRange(const ILVirtualMachine* machine, std::uint32_t type, bool isSource) {
  switch (type) {
    case IL_REG_TEXCOORD:
      return &machine->texcoordRange;
    case IL_REG_GENERIC:
      return &machine->genericRange;
    case IL_REG_TEMP:
      return &machine->temporaryRange;
    default:
      return isSource ? nullptr : &machine->temporaryRange;
  }
}

std::int32_t boundingCount(const ILVirtualMachine* machine, std::uint32_t type, bool isSource) {
  if (type == IL_REG_TEMP) return machine->temporaries.count;
  if (isSource) {
    // Reads of constants must not depend on how far earlier programs have grown the file.
    if (type == IL_REG_CONST || type == IL_REG_CONST0) return std::max(machine->floatConstants.count, 256);
    if (type == IL_REG_TEXCOORD) return machine->texcoords.count;
  }
  return machine->varyings.count;
}

}  // namespace

std::int64_t ilRelativeNumber(ILVirtualMachine* machine, std::uint32_t type, std::int64_t number,
                              std::uint32_t relative, bool isSource) {
  if (relative & ilLoopRelative) {
    const std::int64_t moved = number + (machine->loopDepth ? machine->loops[machine->loopDepth - 1].counter : 0);
    const ILIndexRange* range = declaredRange(machine, type, isSource);
    const bool inside = range ? range->first <= moved && moved <= range->last : moved >= 0 && moved <= 0xFFFF;
    return inside ? moved : number;
  }
  const unsigned component = relative >> ilAddressComponentShift & 7;
  std::int64_t offset = component == 5;
  if (component < 4)
    offset =
        static_cast<std::int32_t>(ilRegisterAt(machine, machine->addressRegisters, relative & 0xFFFF)->word[component]);
  const std::int64_t moved = number + offset;
  return moved >= 0 && moved < boundingCount(machine, type, isSource) ? moved : number;
}

ILValue ilApplyArithmetic(ILValue v, std::uint32_t modifier) {
  if (modifier & ilComplement) v = {1 - v.x, 1 - v.y, 1 - v.z, 1 - v.w};
  if (modifier & ilBias) v = {v.x - 0.5, v.y - 0.5, v.z - 0.5, v.w - 0.5};
  if (modifier & ilDouble) v = {2 * v.x, 2 * v.y, 2 * v.z, 2 * v.w};
  if (modifier & ilSign) {
    const auto sign = [](double value) { return value < 0 ? -1.0 : value == 0 ? 0.0 : 1.0; };
    v = {sign(v.x), sign(v.y), sign(v.z), sign(v.w)};
  }
  switch (modifier >> ilDivideShift & 7) {
    case IL_BY_Y:
      v.x *= 1 / v.y;
      break;
    case IL_BY_Z:
      v = {v.x * (1 / v.z), v.y * (1 / v.z), v.z, v.w};
      break;
    case IL_BY_W:
      v = {v.x * (1 / v.w), v.y * (1 / v.w), v.z * (1 / v.w), v.w};
      break;
    default:
      break;
  }
  if (modifier & ilAbsolute) v = {std::fabs(v.x), std::fabs(v.y), std::fabs(v.z), std::fabs(v.w)};
  return v;
}

void ilNoteRead(ILVirtualMachine* machine, std::uint32_t type, std::int64_t number) {
  if (type != IL_REG_WINDOW_POS && number < 16) machine->texcoordRead[number] = 1;
}

void ilNoteWrite(ILVirtualMachine* machine, std::uint32_t type, std::int64_t number) {
  if (type == IL_REG_COLOR_OUT && number != 0)
    machine->multipleOutputs = true;
  else if (type == IL_REG_DEPTH_OUT)
    machine->depthWritten = true;
}

void ilWriteAddress(ILRegister* target, const ILValue& value, std::uint32_t controls) {
  const double lanes[4] = {value.x, value.y, value.z, value.w};
  for (unsigned i = 0; i < 4; ++i) {
    const std::uint32_t control = controls >> 2 * i & 3;
    if (control == IL_KEEP) continue;
    target->word[i] = control == IL_WRITE ? static_cast<std::uint32_t>(ilToInt(lanes[i])) : control == IL_WRITE_ONE;
  }
}
