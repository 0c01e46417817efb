// Generates the imaging subset's pixel programs: the stages of a transfer, in GL's order, which work on the first
// registers. Stages before a convolution process one register for each pixel that it reads.
#include <algorithm>

#include "client/context/context.h"
#include "client/context/pixel/imaging_shader.h"

namespace {

constexpr std::uint32_t declareInput = ilOpcodeToken(IL_DCL, ilFragmentInput);
constexpr std::uint32_t surfaceSampler = ilOpcodeToken(IL_DCLSAMPLER, ilSampler(IL_2D)),
                        mapSampler = ilOpcodeToken(IL_DCLSAMPLER, ilSampler(IL_1D));
constexpr std::uint32_t secondOfPair = ilSelect(IL_W, IL_Z, IL_Y, IL_W);  // its coordinates are w and z

struct Writer {
  ZOXImagingState& state;
  ImagingShaderRecord& record = *state.current;

  void emit(std::uint32_t opcode, std::initializer_list<ILOperand> operands) const {
    ilEmit(state.instructions, state.context, opcode, operands);
  }
  void sample(int sampler, ILOperand to, ILOperand at) const {
    emit(ilOpcodeToken(IL_TEX, static_cast<std::uint32_t>(sampler)), {to, at});
  }
  int newSampler(std::uint32_t declaration) const {
    const int sampler = record.nextSampler++;
    ilAppend(state.declarations, state.context, static_cast<std::uint32_t>(sampler) << 16 | declaration);
    return sampler;
  }
  int newConstant() const { return record.nextConstant++; }
  void declare(int input) const {
    ilEmit(state.declarations, state.context, declareInput, {ilSource(IL_REG_TEXCOORD, std::uint32_t(input))});
  }
};

ILOperand temp(int number, std::uint32_t modifier = ilIdentitySelect) {
  return ilSource(IL_REG_TEMP, static_cast<std::uint32_t>(number), modifier);
}
ILOperand toTemp(int number, std::uint32_t components = 15) {
  return ilDestination(IL_REG_TEMP, static_cast<std::uint32_t>(number), ilWriteMask(components));
}
ILOperand constant(int number, std::uint32_t modifier = ilIdentitySelect) {
  return ilSource(IL_REG_CONST, static_cast<std::uint32_t>(number), modifier);
}
ILOperand input(int number, std::uint32_t modifier = ilIdentitySelect) {
  return ilSource(IL_REG_TEXCOORD, static_cast<std::uint32_t>(number), modifier);
}

void scaleAndBias(const Writer& w, int scale, int bias) {
  for (int i = 0; i < w.record.workRegisters; ++i)
    w.emit(IL_MAD, {toTemp(i), temp(i), constant(scale), constant(bias)});
}

// ---- Source image --------------------------------------------------------------------------------------------------

// Coordinates for the taps of a pass. The rasteriser interpolates one in the first input, together with the steps to
// the next column and row, and two in each further input; the others are computed from these.
struct Taps {
  const Writer& w;
  int width, first, count;
  int interpolated;
  bool isChunk;

  explicit Taps(const Writer& writer) : w(writer) {
    const ImagingShaderRecord& record = w.record;
    isChunk = record.isChunk;
    width = record.key.kernelWidth();
    first = isChunk ? record.chunkFirstTap : 0;
    count = record.taps();
    const int pairs = 2 * (w.state.capabilities.inputs - 1);
    interpolated = std::min(count, isChunk ? pairs : pairs + 1);
  }
  int inputs() const {
    const int paired = isChunk ? interpolated : interpolated - 1;
    return 1 + (paired + 1) / 2;
  }
  // `tap` counts within the pass.
  ILOperand coordinate(int tap) const {
    if (tap >= interpolated) return temp(tap - interpolated);
    if (!isChunk && tap == 0) return input(0);
    const int place = isChunk ? tap : tap - 1;
    return input(1 + place / 2, place % 2 ? secondOfPair : ilIdentitySelect);
  }
  int columnStep() const { return w.state.capabilities.temporaries - 2; }
  int rowStep() const { return columnStep() + 1; }

  void reckon() const {
    if (interpolated == count) return;
    w.emit(IL_MOV, {toTemp(rowStep()), input(0, ilSelect(IL_0, IL_W, IL_0, IL_0))});
    w.emit(IL_MOV, {toTemp(columnStep()), input(0, ilSelect(IL_Z, IL_0, IL_0, IL_0))});
    for (int tap = interpolated; tap < count; ++tap) {
      const bool below = tap >= width;
      w.emit(IL_ADD, {toTemp(tap - interpolated), coordinate(tap - (below ? width : 1)),
                      temp(below ? rowStep() : columnStep())});
    }
  }
};

void sampleTaps(const Writer& w, const Taps& taps, int firstTarget) {
  // A sample must not overwrite a coordinate that is still needed.
  for (int tap = taps.interpolated; tap < taps.count; ++tap) {
    if (taps.interpolated + firstTarget <= tap - taps.interpolated) {
      w.record.failed = true;
      return;
    }
    w.sample(w.record.sourceSampler, toTemp(tap + firstTarget), taps.coordinate(tap));
  }
  for (int tap = 0; tap < taps.interpolated; ++tap)
    w.sample(w.record.sourceSampler, toTemp(tap + firstTarget), taps.coordinate(tap));
}

void __glEmitImagingPrologue(const Writer& w) {
  ImagingShaderRecord& record = w.record;
  record.sourceSampler = w.newSampler(surfaceSampler);
  record.workRegisters = 1;
  if (!record.key.kernelKind() || !record.taps()) {
    w.declare(0);
    w.sample(record.sourceSampler, toTemp(0), input(0));
    return;
  }
  const Taps taps(w);
  const bool continues = record.isChunk && taps.first > 0;
  record.workRegisters = taps.count;
  for (int i = 0; i < taps.inputs(); ++i) w.declare(i);
  if (continues) record.partialSumSampler = w.newSampler(surfaceSampler);
  taps.reckon();
  sampleTaps(w, taps, continues);
  if (continues) w.sample(record.partialSumSampler, toTemp(0), input(0));
}

// ---- Lookups -------------------------------------------------------------------------------------------------------

int newPlaceConstants(const Writer& w) {
  const int scale = w.newConstant();
  w.newConstant();
  return scale;
}
// Maps 0 to 1 to the centres of a table's first and last entries.
void findPlaces(const Writer& w, int scratch, int value, int constants) {
  w.emit(IL_MAD, {toTemp(scratch), temp(value), constant(constants), constant(constants + 1)});
}

void __glEmitImagingPixelMaps(const Writer& w) {
  for (int& sampler : w.record.mapSamplers) sampler = w.newSampler(mapSampler);
  const int scratch = w.record.workRegisters, places = w.record.mapPlaceConstant = newPlaceConstants(w);
  for (int i = 0; i < w.record.workRegisters; ++i) {
    findPlaces(w, scratch, i, places);
    for (std::uint32_t c = 0; c < 4; ++c)
      w.sample(w.record.mapSamplers[c], toTemp(i, 1u << c), temp(scratch, ilReplicate(c)));
  }
}

void __glEmitImagingColorTable(const Writer& w, int table) {
  const std::uint32_t format = w.record.key.tables[table];
  if (!format) return;
  const int sampler = w.record.tableSamplers[table] = w.newSampler(surfaceSampler), scratch = w.record.workRegisters;
  const std::uint32_t looked = format == IMAGING_ALPHA                                ? 8
                               : format == IMAGING_RGB || format == IMAGING_LUMINANCE ? 7
                                                                                      : 15;
  const int places = w.record.tablePlaceConstants[table] = newPlaceConstants(w);
  for (int i = 0; i < w.record.workRegisters; ++i) {
    findPlaces(w, scratch, i, places);
    for (std::uint32_t c = 0; c < 4; ++c)
      if (looked >> c & 1) w.sample(sampler, toTemp(i, 1u << c), temp(scratch, ilReplicate(c)));
  }
}

// ---- Convolution ---------------------------------------------------------------------------------------------------

int elementsOf(std::uint32_t format) {
  return format == IMAGING_RGBA || format == IMAGING_RGB ? 4 : format == IMAGING_LUMINANCE_ALPHA ? 2 : 1;
}

// Weight of a tap, which counts within the pass. Channels without weights are copied from one of the pixels.
ILOperand __glImagingTapWeight(const ImagingShaderRecord& record, int place) {
  const ImagingShaderKey& key = record.key;
  const std::uint32_t format = key.kernelFormat();
  const int tap = place + (record.isChunk ? record.chunkFirstTap : 0), element = elementsOf(format) * place;
  const int own = key.kernelCentered() ? key.kernelHeight() / 2 * key.kernelWidth() + key.kernelWidth() / 2 : 0;
  const std::uint32_t kept = tap == own ? IL_1 : IL_0;
  const auto g = static_cast<std::uint32_t>(element % 4);
  const int number = record.firstWeightConstant + element / 4;
  switch (format) {
    case IMAGING_RGB:
      return constant(number, ilSelect(IL_X, IL_Y, IL_Z, kept));
    case IMAGING_LUMINANCE:
      return constant(number, ilSelect(g, g, g, kept));
    case IMAGING_LUMINANCE_ALPHA:
      return constant(number, ilSelect(g, g, g, g + 1));
    case IMAGING_ALPHA:
      return constant(number, ilSelect(kept, kept, kept, g));
    case IMAGING_INTENSITY:
      return constant(number, ilReplicate(g));
    default:
      return constant(number);
  }
}

// Lists the filter's elements that are loaded into the constants. False: out of memory.
bool listWeights(const Writer& w, int taps) {
  ImagingShaderRecord& record = w.record;
  const std::uint32_t format = record.key.kernelFormat();
  const int elements = elementsOf(format), stored = format == IMAGING_RGB ? 3 : elements;
  record.firstWeightConstant = record.nextConstant;
  record.weightConstantCount = (taps * elements + 3) / 4;
  record.nextConstant += record.weightConstantCount;
  const ContextImports& imports = w.state.context->imports;
  imports.free(record.weightElements);
  record.weightElements = static_cast<std::int32_t(*)[4]>(
      imports.calloc(static_cast<std::size_t>(record.weightConstantCount), sizeof *record.weightElements));
  if (!record.weightElements) return false;
  const int firstTap = record.isChunk ? record.chunkFirstTap : 0;
  for (int tap = 0; tap < taps; ++tap)
    for (int i = 0; i < elements; ++i) {
      const int place = tap * elements + i;
      record.weightElements[place / 4][place % 4] = (firstTap + tap) * stored + std::min(i, stored - 1);
    }
  return true;
}

void __glEmitImagingConvolution(const Writer& w) {
  ImagingShaderRecord& record = w.record;
  const std::uint32_t format = record.key.kernelFormat();
  const int taps = record.taps();
  if (!taps) {
    const std::uint32_t left = format == IMAGING_RGB || format == IMAGING_LUMINANCE ? ilSelect(IL_0, IL_0, IL_0, IL_1)
                               : format == IMAGING_ALPHA                            ? ilSelect(IL_1, IL_1, IL_1, IL_0)
                                                                                    : ilReplicate(IL_0);
    return w.emit(IL_MUL, {toTemp(0), temp(0), constant(w.newConstant(), left)});
  }
  if (!listWeights(w, taps)) {
    record.failed = true;
    return;
  }
  const int first = record.isChunk && record.chunkFirstTap > 0;
  for (int tap = 0; tap < taps; ++tap) {
    const ILOperand weight = __glImagingTapWeight(record, tap);
    if (tap + first == 0)
      w.emit(IL_MUL, {toTemp(0), temp(0), weight});
    else
      w.emit(IL_MAD, {toTemp(0), temp(tap + first), weight, temp(0)});
  }
  record.workRegisters = 1;
}

// ---- Colour matrix -------------------------------------------------------------------------------------------------

void __glEmitImagingColorMatrix(const Writer& w) {
  ImagingShaderRecord& record = w.record;
  const int scratch = record.workRegisters;
  record.scratchCount = std::max(record.scratchCount, 1);
  for (std::uint32_t i = 0; i < 4; ++i) {
    record.matrixConstants[i] = w.newConstant();
    w.emit(IL_DP4, {toTemp(scratch, 1u << i), constant(record.matrixConstants[i]), temp(0)});
  }
  if (!(record.key.colorMatrix & IMAGING_KEY_MATRIX_SCALE)) return w.emit(IL_MOV, {toTemp(0), temp(scratch)});
  record.postMatrixBiasConstant = w.newConstant();
  record.postMatrixScaleConstant = w.newConstant();
  w.emit(IL_MAD,
         {toTemp(0), temp(scratch), constant(record.postMatrixScaleConstant), constant(record.postMatrixBiasConstant)});
}

}  // namespace

extern "C" void __glEmitImagingProgram(ZOXImagingState* state) {
  const Writer w{*state};
  ImagingShaderRecord& record = w.record;
  const ImagingShaderKey& key = record.key;
  __glEmitImagingPrologue(w);
  if (key.refused || key.kernelKind() == KERNEL_1D) record.failed = true;
  if (record.failed) return;
  const auto scaled = [&w](int& scale, int& bias) {
    scale = w.newConstant();
    bias = w.newConstant();
    scaleAndBias(w, scale, bias);
  };
  if (key.scaleBias) scaled(record.scaleConstant, record.biasConstant);
  if (key.mapColors) __glEmitImagingPixelMaps(w);
  __glEmitImagingColorTable(w, 0);
  if (key.kernelKind()) __glEmitImagingConvolution(w);
  if (key.postConvolutionScaleBias) scaled(record.postConvolutionScaleConstant, record.postConvolutionBiasConstant);
  __glEmitImagingColorTable(w, 1);
  if (key.colorMatrix & IMAGING_KEY_MATRIX)
    __glEmitImagingColorMatrix(w);
  else if (key.colorMatrix)
    scaled(record.postMatrixScaleConstant, record.postMatrixBiasConstant);
  __glEmitImagingColorTable(w, 2);
}
