// Partitioning of the depth and the colour cache. It affects only speed, never a pixel.
#include "client/chip/registers/register_rows.h"
#include "client/context/chip/register_fields.h"
#include "client/context/context.h"
#include "client/context/entry/device.h"
#include "client/context/entry/drawable.h"

namespace {

struct TuningRow {
  std::uint32_t word[9];
};

constexpr std::uint32_t tuningEnable = 1;  // in the first word of each cache

// Indexed by sample class.
constexpr TuningRow tuningRows[5] = {
    {},
    {{0x000F2101, 0x05432000, 0x05432000, 0x00005432, 0x00005432}},
    {{0x000F1101, 0x04320000, 0, 0x00005000, 0x00004320}},
    {{0x001F2101, 0x04320000, 0x04320000, 0x00043200, 0x00043200}},
    {{0x001F1101, 0x03200000, 0, 0x00040000, 0x00032000}},
};
constexpr TuningRow threePipes = {{0x000F1103, 0x06540000, 0x06540000, 0x00000032, 0x00003200}};
constexpr TuningRow mappedTwoPipes[] = {
    {{0x00061103, 0x03200000, 0x00032000, 0x00000654, 0x00000654, 0, 0, 0x00001480, 0}},
    {{0x00000101, 0x04003200, 0x00320000}},
};

// The special rows are for chips with both blocks of depth-cache registers.
const TuningRow& tuningRow(std::uint32_t sampleClass, std::uint32_t pipes, bool mapped) {
  if (__glDevice->asic.has(SUPPORT_DEPTH_CACHE_2)) {
    if (pipes == 3 && sampleClass == 1) return threePipes;
    if (pipes == 2 && mapped && (sampleClass == 2 || sampleClass == 3)) return mappedTwoPipes[sampleClass - 2];
  }
  return tuningRows[sampleClass];
}

std::uint32_t sampleClass(bool tuned, bool multisampling, std::uint32_t sampleCode) {
  constexpr std::uint32_t byCode[4] = {2, 1, 3, 4};
  if (!tuned) return 0;
  return multisampling && sampleCode < 4 ? byCode[sampleCode] : 1;
}

std::uint32_t depthClass(std::uint32_t sampleClass, bool ferron, const DrawBuf* buffer) {
  if (!ferron || !sampleClass) return 0;
  return buffer && buffer->bitsPerPixel == 16 ? sampleClass - 1 : sampleClass;
}

std::uint32_t sampleClass(const RegisterShadow& shadow, bool tuned) {
  return sampleClass(tuned, shadow[REG_MULTISAMPLE] & MULTISAMPLE_ENABLE,
                     unpackField(MULTISAMPLE_CODE, shadow[REG_MULTISAMPLE]));
}

// Register i gets word order[i]; configured words have another order.
void setWords(RegisterShadow& shadow, std::uint32_t address, const std::uint32_t* words,
              std::initializer_list<std::uint8_t> order) {
  for (std::uint8_t word : order) {
    shadow[address] = words[word];
    address += 4;
  }
}

}  // namespace

extern "C" {

void __SelvoSetupDepthCache(ContextRecord* ctx, DrawBuf* buffer) {
  if (!__glDevice->asic.has(SUPPORT_DEPTH_CACHE)) return;
  ChipContext& chip = ctx->chipContext;
  const bool configured = chip.options.depthTuning && chip.options.depthWords[0];
  const std::uint32_t* words = chip.options.depthWords;
  if (!configured) {
    const std::uint32_t row =
        depthClass(sampleClass(chip.shadow, chip.options.depthTuning), chip.flags & CHIP_FERRON, buffer);
    words = tuningRow(row, chip.pipeCount, buffer && buffer->mapped).word;
  }
  if (configured) {
    setWords(chip.shadow, REG_DEPTH_TUNING, words, {0, 1, 3, 2, 4});
    chip.shadow[REG_DEPTH_TUNING] |= tuningEnable;
  } else {
    setWords(chip.shadow, REG_DEPTH_TUNING, words, {0, 1, 2, 3, 4});
  }
  if (__glDevice->asic.has(SUPPORT_DEPTH_CACHE_2)) setWords(chip.shadow, REG_DEPTH_TUNING_2, words, {5, 6, 7, 8});
  chip.shadow.hwDirty |= HW_DEPTH_TUNING;
}

void __FerronSetupColorCache(ContextRecord* ctx, DrawBuf* buffer) {
  if (!__glDevice->asic.has(SUPPORT_COLOR_CACHE)) return;
  ChipContext& chip = ctx->chipContext;
  if (chip.options.colorTuning && chip.options.colorWords[0]) {
    setWords(chip.shadow, REG_COLOR_TUNING, chip.options.colorWords, {0, 1, 3, 5, 6, 2, 4, 7, 8});
    chip.shadow[REG_COLOR_TUNING] |= tuningEnable;
  } else {
    const TuningRow& row =
        tuningRow(sampleClass(chip.shadow, chip.options.colorTuning), chip.pipeCount, buffer && buffer->mapped);
    setWords(chip.shadow, REG_COLOR_TUNING, row.word, {0, 1, 2, 5, 6, 3, 4, 7, 8});
  }
  chip.shadow.hwDirty |= HW_COLOR_TUNING;
}

// For copies without a context: the request has the values that a context would know.
std::uint32_t* __SelvoNoGCSetupDepthCache(BlitRequest* request, const DrawBuf* buffer, std::uint32_t* out,
                                          int multisampling, std::uint32_t sampleCode) {
  const AsicInfo& asic = __glDevice->asic;
  if (!asic.has(SUPPORT_DEPTH_CACHE) || (request->depthTuning && request->depthWord)) return out;
  const bool ferron = isFerron(asic.pciDeviceId) || isQuisk(asic.pciDeviceId);
  const std::uint32_t row = depthClass(sampleClass(request->depthTuning, multisampling, sampleCode), ferron, buffer);
  const TuningRow& words = tuningRow(row, __TavikGetPipeCount(request->tileConfig), buffer && buffer->mapped);
  out = writeRegisters(out, REG_DEPTH_TUNING, words.word, 5);
  return asic.has(SUPPORT_DEPTH_CACHE_2) ? writeRegisters(out, REG_DEPTH_TUNING_2, words.word + 5, 4) : out;
}
}
