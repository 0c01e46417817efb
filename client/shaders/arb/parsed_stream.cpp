#include "client/shaders/arb/parsed_stream.h"

#include <algorithm>
#include <bit>
#include <unordered_map>
#include <utility>

namespace {

std::uint32_t slotFor(const std::vector<std::uint32_t>& bindings) {
  return BOUND_SLOT(static_cast<std::uint32_t>(bindings.size()));
}

}  // namespace

void PPStreamAddParamBinding(PPStream& stream, ParameterKind kind, std::uint32_t fields) {
  stream.parameters.push_back(slotFor(stream.parameters) | PARAMETER_KIND(kind) | fields);
}
void PPStreamAddParamBindingArray(PPStream& stream, std::size_t first) {
  stream.parameterArrays.push_back(ARRAY_FIRST(static_cast<std::uint32_t>(first)) |
                                   ARRAY_LAST(static_cast<std::uint32_t>(stream.parameters.size() - 1)));
}
void PPStreamAddAttribBinding(PPStream& stream, std::uint32_t kind, std::uint32_t fields) {
  stream.attributes.push_back(slotFor(stream.attributes) | ATTRIBUTE_KIND(kind) | fields);
}
void PPStreamAddOutputBinding(PPStream& stream, std::uint32_t kind, std::uint32_t fields) {
  stream.outputs.push_back(slotFor(stream.outputs) | OUTPUT_KIND(kind) | fields);
}
void PPStreamAddConstant(PPStream& stream, const std::array<float, 4>& values) {
  PPStreamAddParamBinding(stream, PARAMETER_CONSTANT,
                          PARAMETER_INDEX(static_cast<std::uint32_t>(stream.constants.size())));
  stream.constants.push_back(values);
}
void PPStreamAddOption(PPStream& stream, std::uint32_t code) { stream.options.push_back(OPTION_CODE(code)); }
void PPStreamAddLabel(PPStream& stream, std::string name) {
  stream.labels.push_back({std::move(name), static_cast<std::uint32_t>(stream.operations.size())});
}
void PPStreamAddOperation(PPStream& stream, PPOperation operation) {
  const std::uint32_t previous = stream.operations.empty() ? 0 : SOURCE_COUNT.of(stream.operations.back().operation);
  operation.operation |=
      PREVIOUS_COUNT(previous) | INSTRUCTION_INDEX(static_cast<std::uint32_t>(stream.operations.size()));
  stream.operations.push_back(std::move(operation));
}
void PPStreamAddTempUsage(PPStream& stream, std::int64_t count) {
  stream.temporaries = std::max(stream.temporaries, static_cast<std::uint32_t>(count));
}
void PPStreamAddAddressUsage(PPStream& stream, std::int64_t count) {
  stream.addressRegisters = std::max(stream.addressRegisters, static_cast<std::uint32_t>(count));
}

bool PPStreamResolveBranches(PPStream& stream) {
  std::unordered_map<std::string_view, std::uint32_t> labels;
  for (const PPLabel& label : stream.labels) labels.emplace(label.name, label.instruction);
  for (PPOperation& operation : stream.operations) {
    if (operation.label.empty()) continue;
    const auto found = labels.find(operation.label);
    if (found == labels.end()) return false;
    operation.operation |= BRANCH_TARGET(found->second);
  }
  return true;
}

PPStreamBlock PPStreamGetStream(const PPStream& stream) {
  PPStreamBlock block(PP_SECTIONS);
  const auto begin = [&](PPSection section, std::size_t count) {
    block[section] =
        SECTION_COUNT(static_cast<std::uint32_t>(count)) | SECTION_OFFSET(static_cast<std::uint32_t>(block.size()));
  };
  const auto write = [&](PPSection section, const std::vector<std::uint32_t>& words) {
    begin(section, words.size());
    block.insert(block.end(), words.begin(), words.end());
  };
  block[PP_TEMPORARIES] = SECTION_COUNT(stream.temporaries);
  block[PP_ADDRESS_REGISTERS] = SECTION_COUNT(stream.addressRegisters);
  write(PP_ATTRIBUTES, stream.attributes);
  write(PP_PARAMETERS, stream.parameters);
  write(PP_OUTPUTS, stream.outputs);
  write(PP_PARAMETER_ARRAYS, stream.parameterArrays);
  write(PP_OPTIONS, stream.options);

  begin(PP_INSTRUCTIONS, stream.operations.size());
  std::uint32_t last = 0;
  for (const PPOperation& operation : stream.operations) {
    last = SOURCE_COUNT.of(operation.operation);
    block.push_back(operation.operation);
    block.push_back(operation.destination);
    block.insert(block.end(), operation.source, operation.source + last);
  }
  begin(PP_RASTER_OPERATIONS, 0);
  begin(PP_LABELS, 0);

  // Whoever walks the instructions backwards finds the last one's length behind it.
  block.push_back(PREVIOUS_COUNT(last));
  block.resize((block.size() + 3) & ~std::size_t{3});
  begin(PP_CONSTANTS, stream.constants.size());
  for (const auto& constant : stream.constants)
    for (const float v : constant) block.push_back(std::bit_cast<std::uint32_t>(v));
  return block;
}

void PPStreamAttachStream(PPStream& stream, const PPStreamBlock& block) {
  const auto section = [&](PPSection which) { return block.begin() + SECTION_OFFSET.of(block[which]); };
  const auto append = [&](PPSection which, std::vector<std::uint32_t>& words) {
    words.insert(words.end(), section(which), section(which) + SECTION_COUNT.of(block[which]));
  };
  stream.temporaries = std::max(stream.temporaries, SECTION_COUNT.of(block[PP_TEMPORARIES]));
  stream.addressRegisters = std::max(stream.addressRegisters, SECTION_COUNT.of(block[PP_ADDRESS_REGISTERS]));
  append(PP_ATTRIBUTES, stream.attributes);
  append(PP_PARAMETERS, stream.parameters);
  append(PP_OUTPUTS, stream.outputs);
  append(PP_PARAMETER_ARRAYS, stream.parameterArrays);
  append(PP_OPTIONS, stream.options);
  auto word = section(PP_INSTRUCTIONS);
  for (std::uint32_t i = SECTION_COUNT.of(block[PP_INSTRUCTIONS]); i; i--) {
    PPOperation& operation = stream.operations.emplace_back();
    operation.operation = *word++;
    operation.destination = *word++;
    for (std::uint32_t k = 0; k < SOURCE_COUNT.of(operation.operation); k++) operation.source[k] = *word++;
  }
  word = section(PP_CONSTANTS);
  for (std::uint32_t i = SECTION_COUNT.of(block[PP_CONSTANTS]); i; i--)
    for (float& v : stream.constants.emplace_back()) v = std::bit_cast<float>(*word++);
}

bool PPStreamCompare(const PPStream& a, const PPStream& b) {
  return a.temporaries == b.temporaries && a.addressRegisters == b.addressRegisters && a.parameters == b.parameters &&
         a.parameterArrays == b.parameterArrays && a.attributes == b.attributes && a.outputs == b.outputs &&
         a.operations == b.operations && a.constants == b.constants && a.options == b.options;
}

std::size_t PPStreamGetTexOperationCount(const PPStream& stream) {
  return static_cast<std::size_t>(std::ranges::count_if(stream.operations, [](const PPOperation& operation) {
    const std::uint32_t opcode = OPCODE.of(operation.operation);
    return opcode >= 39 && opcode <= 41;
  }));
}
