// Optimiser for fragment programs that are already microcode.
#include <algorithm>
#include <new>
#include <vector>

#include "client/shaders/fragment/microcode/image_format.h"
#include "client/shaders/fragment/optimiser/depend.h"
#include "client/shaders/fragment/optimiser/passes.h"

namespace {

template <class Format>
PSOptImageInfo describe(const typename Format::Inputs& inputs, const typename Format::Image& image) {
  PSOptImageInfo info = {.levels = Format::levelCount(image), .inputs = Format::inputCount(inputs)};
  if (!Format::isWhole(image)) return info;
  for (std::uint32_t i = 0; i < info.levels; ++i) {
    const ImageLevel level = Format::levelOf(image, i);
    info.textures += level.textures;
    info.pairs += level.pairs;
    for (std::uint32_t t = 0; t < level.textures; ++t) {
      const std::uint32_t unit = Format::Words::readTexture(image.texture[level.firstTexture + t]).texUnit;
      if (std::find(info.unit, info.unit + info.units, unit) == info.unit + info.units) info.unit[info.units++] = unit;
    }
  }
  return info;
}

template <class Format>
void initDepend(DependRecord& record, const typename Format::Inputs& inputs, const typename Format::Image& image) {
  const std::uint32_t index = record.imageIndex;
  NeutralInstruction instruction = {};
  if (record.recordKind == DEPEND_INPUT)
    instruction.input = Format::Words::readInput(inputs.word[index]);
  else if (record.recordKind == DEPEND_TEXTURE)
    instruction.tex = Format::Words::readTexture(image.texture[index]);
  else
    instruction.alu = Format::Words::readPair(image, index);
  record = dependRecordOf(instruction);
  record.imageIndex = index;
  tavikPSOptCanonDepend(&record);
}

template <class Format>
std::uint32_t updateProgram(const DependGraph& graph, typename Format::Inputs& inputs, typename Format::Image& image) {
  NeutralInstruction instruction;
  for (std::uint32_t i = 0; i < graph.count; ++i) {
    const DependRecord& record = graph.records[i];
    if (!instructionOf(record, instruction)) return PSOPT_BAD_PROGRAM;
    if (record.recordKind == DEPEND_INPUT)
      inputs.word[record.imageIndex] = static_cast<std::uint32_t>(packFields(Format::Words::input, instruction.input));
    else if (record.recordKind == DEPEND_TEXTURE)
      image.texture[record.imageIndex] =
          static_cast<std::uint32_t>(packFields(Format::Words::texture, instruction.tex));
    else
      Format::Words::writePair(image, record.imageIndex, instruction.alu);
  }
  return 0;
}

template <class Format>
class ImageOptimiser {
 public:
  using Inputs = typename Format::Inputs;
  using Image = typename Format::Image;
  // Works on copies in the context's buffers, which must be large enough for the format.
  ImageOptimiser(const Inputs& inputs, const Image& image, PSOptContext* context)
      : inputs_(*new (context->routingImage) Inputs(inputs)), image_(*new (context->programImage) Image(image)) {}

  std::uint32_t run(std::uint32_t flags, const KnownConstants* constants, PSOptContext* context) {
    if (!Format::isWhole(image_)) return PSOPT_BAD_PROGRAM;
    const PSOptImageInfo size = describe<Format>(inputs_, image_);
    const std::uint32_t count = size.inputs + size.textures + size.pairs;
    if (const std::uint32_t error = tavikPSOptReserveProgram(*context, count)) return error;
    if (const std::uint32_t error = tavikPSOptReserveRename(*context, Format::Words::registers + 2 * count))
      return error;

    constexpr KnownConstants unknown = {};
    DependGraph graph = {.records = context->depList, .workArea = context->workArea};
    readRecords(graph);
    const PassState state = {context, &graph, constants && flags & PSOPT_KNOWN_CONSTANTS ? constants : &unknown};
    std::uint32_t error = tavikPSOptRunPasses(flags, state);
    if (!error) error = tavikPSOptKillAndSqueeze(context, &graph, Format::Words::registers);
    if (!error) error = updateProgram<Format>(graph, inputs_, image_);
    return error ? error : compact(graph);
  }

  void get(Inputs& inputs, Image& image) const {
    inputs = newInputs_;
    image = newImage_;
  }

 private:
  void readRecords(DependGraph& graph) {
    const auto add = [&](DependKind kind, std::uint32_t index) {
      DependRecord& record = graph.records[graph.count++];
      record.recordKind = kind;
      record.imageIndex = index;
      initDepend<Format>(record, inputs_, image_);
    };
    for (std::uint32_t i = 0; i < Format::inputCount(inputs_); ++i) add(DEPEND_INPUT, i);
    for (std::uint32_t i = 0; i < Format::levelCount(image_); ++i) {
      const ImageLevel level = Format::levelOf(image_, i);
      for (std::uint32_t t = 0; t < level.textures; ++t) {
        levelOfTexture_[level.firstTexture + t] = static_cast<std::uint8_t>(i);
        add(DEPEND_TEXTURE, level.firstTexture + t);
      }
      for (std::uint32_t p = 0; p < level.pairs; ++p) add(DEPEND_ALU, level.firstPair + p);
    }
  }

  // Assigns the remaining instructions to levels, counted from the program's end: a new one begins before each group of
  // texture instructions. Empty: too many levels.
  std::vector<std::uint8_t> assignLevels(const DependGraph& graph) const {
    std::vector<std::uint8_t> result(graph.count);
    std::uint8_t level = Format::levels - 1, group = 0;
    bool inTextures = false;
    for (std::uint32_t i = graph.count; i-- > 0;) {
      const DependRecord& record = graph.records[i];
      if (record.recordKind == DEPEND_INPUT) continue;
      const bool texture = record.recordKind == DEPEND_TEXTURE;
      const std::uint8_t before = texture ? levelOfTexture_[record.imageIndex] : 0;
      if (inTextures && (!texture || before < group) && level-- == 0) return {};
      inTextures = texture;
      group = before;
      result[i] = level;
    }
    return result;
  }

  // Does the next pair's presubtract unit read a result that this pair has not finished?
  static bool mustWait(const DependGraph& graph, std::uint32_t i) {
    if (i + 1 == graph.count || graph.records[i + 1].recordKind != DEPEND_ALU) return false;
    const DependRecord& next = graph.records[i + 1];
    for (unsigned slot = 0; slot < 6; ++slot)
      if (const unsigned reads = presubSlotReads(next, slot);
          reads && WritesRegister(&graph.records[i], next.sourceReg[slot], reads))
        return true;
    return false;
  }

  std::uint32_t compact(const DependGraph& graph) {
    const std::vector<std::uint8_t> levels = assignLevels(graph);
    if (levels.size() != graph.count) return PSOPT_INDIRECTIONS;
    ImageLevel level[Format::levels] = {};
    std::uint32_t inputs = 0, textures = 0, pairs = 0, first = Format::levels;
    for (std::uint32_t i = 0; i < graph.count; ++i) {
      const DependRecord& record = graph.records[i];
      const std::uint32_t from = record.imageIndex;
      if (record.recordKind == DEPEND_INPUT) {
        newInputs_.word[inputs++] = inputs_.word[from];
        continue;
      }
      ImageLevel& now = level[levels[i]];
      if (!now.pairs && !now.textures) {
        // A level without ALU pairs needs an idle one.
        if (first < Format::levels && !level[levels[i] - 1].pairs) ++pairs;
        first = std::min<std::uint32_t>(first, levels[i]);
        now.firstPair = pairs;
        now.firstTexture = textures;
      }
      if (record.recordKind == DEPEND_TEXTURE) {
        newImage_.texture[textures++] = image_.texture[from];
        ++now.textures;
        continue;
      }
      if (pairs == Format::pairs) return PSOPT_ALU_INSTRUCTIONS;
      newImage_.rgbAddress[pairs] = image_.rgbAddress[from];
      newImage_.alphaAddress[pairs] = image_.alphaAddress[from];
      newImage_.rgb[pairs] = image_.rgb[from] | (mustWait(graph, i) ? 1u << 31 : 0);
      newImage_.alpha[pairs++] = image_.alpha[from];
      ++now.pairs;
      now.writesColour |= (record.half[0].outputMask | record.half[1].outputMask) & 15;
      now.writesDepth |= record.half[1].outputMask & 16;
    }
    if (first == Format::levels) return PSOPT_NOTHING_LEFT;
    for (std::uint32_t i = first; i < Format::levels; ++i) newImage_.level[i] = Format::levelWord(level[i]);
    newImage_.configuration = (Format::levels - 1 - first) | (level[first].textures ? PROGRAM_FIRST_SAMPLES : 0);
    newImage_.size = std::max(graph.tempCount, 1u) - 1;
    newInputs_.control = (inputs_.control & ~Format::inputMask) | (std::max(inputs, 1u) - 1);
    return 0;
  }

  Inputs &inputs_, newInputs_ = {};
  Image &image_, newImage_ = {};
  std::uint8_t levelOfTexture_[Format::textures];
};

template <class Format>
std::uint32_t optimise(std::uint32_t flags, typename Format::Inputs& inputs, typename Format::Image& image,
                       const KnownConstants* constants, PSOptContext* context, PSOptImageInfo& info) {
  std::uint32_t error = 0;
  if (flags && (!context || context->magic != psOptMagic || context->programImageSize < sizeof image)) {
    error = PSOPT_BAD_ARGUMENT;
  } else if (flags) {
    ImageOptimiser<Format> optimiser(inputs, image, context);
    error = optimiser.run(flags, constants, context);
    if (!error) optimiser.get(inputs, image);
  }
  info = describe<Format>(inputs, image);
  return error;
}

}  // namespace

std::uint32_t tavikPixelShaderOptimizer(std::uint32_t flags, InterpolatorBlock* inputs, TavikMicrocodeImage* image,
                                        const KnownConstants* constants, PSOptContext* context, PSOptImageInfo* info) {
  return optimise<TavikFormat>(flags, *inputs, *image, constants, context, *info);
}
std::uint32_t tavikPixelShaderOptimizer_EXP(std::uint32_t flags, ExtendedInterpolatorBlock* inputs,
                                            ExtendedMicrocodeImage* image, const KnownConstants* constants,
                                            PSOptContext* context, PSOptImageInfo* info) {
  return optimise<ExtendedFormat>(flags, *inputs, *image, constants, context, *info);
}

void tavikPSOptInitDepend(DependRecord* record, const InterpolatorBlock* inputs, const TavikMicrocodeImage* image) {
  initDepend<TavikFormat>(*record, *inputs, *image);
}
void tavikPSOptInitDepend_EXP(DependRecord* record, const ExtendedInterpolatorBlock* inputs,
                              const ExtendedMicrocodeImage* image) {
  initDepend<ExtendedFormat>(*record, *inputs, *image);
}

std::uint32_t tavikPSOptUpdateProgram(const DependGraph* graph, InterpolatorBlock* inputs, TavikMicrocodeImage* image) {
  return updateProgram<TavikFormat>(*graph, *inputs, *image);
}
std::uint32_t tavikPSOptUpdateProgram_EXP(const DependGraph* graph, ExtendedInterpolatorBlock* inputs,
                                          ExtendedMicrocodeImage* image) {
  return updateProgram<ExtendedFormat>(*graph, *inputs, *image);
}
