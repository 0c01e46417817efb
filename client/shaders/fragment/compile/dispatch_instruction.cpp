#include <algorithm>
#include <bit>

#include "client/context/shaders/component_wise.h"
#include "client/shaders/fragment/compile/scan.h"
#include "client/shaders/fragment/compile/translate.h"

namespace {

// Sets the operand to the source's register, and `rows` to the other rows of a matrix. If an ALU pair cannot read the
// source directly, it is first computed into scratch registers.
FSResult prepareSource(const FSTranslation& t, unsigned index, std::uint8_t channels, std::uint16_t& scratch,
                       FSOperation& operation) {
  const bool isMatrix = fsMatrixSource(t.scan.opcode) == static_cast<int>(index);
  FSSource source = t.scan.source[index];
  const bool readable = fsMakeReadable(source, channels, fsSwizzlesSources(t.scan.opcode));
  FSOperand& operand = operation.source[index];
  for (unsigned row = 0; row < (isMatrix ? 4 : 1); ++row) {
    std::uint16_t reg = __TavikFSSourceRegister(t.scan, index, row);
    if (!readable) {
      if (const FSResult error = __TavikFSExpandSourceModifiers(t, source, reg, scratch)) return error;
      reg = scratch++;
    }
    (row ? operation.rows[row - 1] : operand.reg) = reg;
  }
  if (readable) {
    std::copy_n(source.select, 4, operand.select);
    std::copy_n(source.negate, 4, operand.negate);
    operand.absolute = source.absolute;
  }
  return FS_OK;
}

// Largest subset of the channels that one pair can read from all sources.
std::uint8_t readableTogether(const FSScanState& scan, std::uint8_t channels) {
  std::uint8_t maximum = 0;
  for (std::uint8_t part = 1; part < 16; ++part) {
    if (part & ~channels || std::popcount(part) <= std::popcount(maximum)) continue;
    const auto isReadable = [&](FSSource source) { return fsMakeReadable(source, part, false); };
    if (std::all_of(scan.source, scan.source + scan.sourceCount, isReadable)) maximum = part;
  }
  return maximum;
}

// Channels to compute first if one pair cannot read all components with their swizzles. A second operation for the rest
// costs one instruction, moves would cost two or more. 0: not split.
std::uint8_t firstChannels(const FSScanState& scan, const FSOperation& operation, std::uint8_t channels) {
  if (!__TavikFSIsComponentWise(scan.opcode) || __TavikFSOpExpansionSize(scan.opcode) != 1 ||
      scan.destinationType == IL_REG_DEPTH_OUT)
    return 0;
  for (unsigned i = 0; i < scan.sourceCount; ++i)
    if (__TavikFSSourceRegister(scan, i, 0) == operation.destination) return 0;
  const std::uint8_t first = readableTogether(scan, channels), rest = channels & static_cast<std::uint8_t>(~first);
  return first && rest && readableTogether(scan, rest) == rest ? first : 0;
}

// Every call reuses the same scratch registers, as no value in them is needed after the operation.
FSResult emitChannels(const FSTranslation& t, FSOperation operation, std::uint8_t channels, std::uint8_t read) {
  for (unsigned i = 0; i < 4; ++i)
    if (operation.writeMode[i] == IL_WRITE && !(channels >> i & 1)) operation.writeMode[i] = IL_KEEP;
  std::uint16_t scratch = t.work.firstExpansion;
  for (unsigned i = 0; i < t.scan.sourceCount; ++i)
    if (const FSResult error = prepareSource(t, i, read, scratch, operation)) return error;
  return t.emit(operation);
}

}  // namespace

FSResult __TavikFSWriteConstantComponents(const FSTranslation& t, std::uint16_t destination) {
  const auto channels = [&](std::uint8_t mode) {
    std::uint8_t mask = 0;
    for (unsigned i = 0; i < 4; ++i) mask |= static_cast<std::uint8_t>((t.scan.writeMode[i] == mode) << i);
    return mask;
  };
  const std::uint8_t zeros = channels(IL_WRITE_ZERO), ones = channels(IL_WRITE_ONE);
  if (!(zeros | ones)) return FS_OK;
  // A single pair can write different constants to alpha and RGB.
  FSOperand constant = fsReplicated(0, zeros & 7 || !ones ? IL_0 : IL_1);
  const std::uint8_t same = constant.select[0] == IL_0 ? zeros : ones;
  constant.select[3] = zeros & 8 ? IL_0 : IL_1;
  const auto first = static_cast<std::uint8_t>((same & 7) | ((zeros | ones) & 8));
  if (const FSResult error = t.move(destination, first, constant)) return error;
  const auto rest = static_cast<std::uint8_t>((zeros | ones) & ~first);
  return rest ? t.move(destination, rest, fsReplicated(0, IL_1)) : FS_OK;
}

FSResult __TavikFSDispatchInstruction(const FSTranslation& t) {
  const FSScanState& scan = t.scan;
  switch (scan.opcode) {
    case 0:  // a header token
    case IL_COMMENT:
    case IL_DCL:
    case IL_DCLSAMPLER:
    case IL_DEF:
    case IL_END:
    case IL_NOP:
      return FS_OK;
    case IL_KILL:
    case IL_TEX:
    case IL_TEXLOD:
      return fsTranslateTexture(t);
    default:
      break;
  }

  FSOperation operation = {.opcode = scan.opcode,
                           .token = scan.token,
                           .destination = __TavikFSDestRegister(scan),
                           .clamp = scan.clamp,
                           .scale = scan.scale};
  std::copy_n(scan.writeMode, 4, operation.writeMode);
  const std::uint8_t channels = __TavikFSIsComponentWise(scan.opcode) ? fsWriteMask(scan.writeMode) : 15;
  const std::uint8_t first = firstChannels(scan, operation, channels),
                     rest = channels & static_cast<std::uint8_t>(~first);
  if (first)
    if (const FSResult error = emitChannels(t, operation, first, first)) return error;
  if (const FSResult error = emitChannels(t, operation, first ? rest : 15, rest)) return error;

  // CMOV has already written its forced channels, where the condition was true.
  const unsigned rows = scan.opcode == IL_CMOV ? 0 : scan.opcode == IL_TRANSPOSE ? 4 : 1;
  for (unsigned row = 0; row < rows; ++row)
    if (const FSResult error =
            __TavikFSWriteConstantComponents(t, static_cast<std::uint16_t>(operation.destination + row)))
      return error;

  if (scan.destinationType == IL_REG_COLOR_OUT)
    for (unsigned i = 0; i < 4; ++i)
      if (scan.writeMode[i] != IL_KEEP)
        t.work.textureWritten[scan.destination & 3] &= static_cast<std::uint8_t>(~(1 << i));
  return FS_OK;
}
