/*
 * Builds a shader program as lists of chunks, one list per chunk type, and turns them into one
 * flat block of 32-bit words and back. A stream is created, filled through the add functions, has
 * its branch labels resolved, and is then written out as a header of section counts and offsets
 * followed by the section contents. Labels must be resolved before writing, since branch targets
 * are put into the operation words. The stream owns its lists, including those attached whole from
 * outside. Reading a block back appends to a stream but does not bring back label names.
 */
#include "client/shaders/arb/parsed_stream.h"

#include <algorithm>
#include <bit>
#include <unordered_map>

namespace {

// `words` must fit into the chunk; the longest used here is an operation with five. The holder
// lets go only after the list has the chunk, so an exception in between still frees it.
void append(PPStream& stream, PPChunkType type, std::span<const std::uint32_t> words, std::string_view name = {}) {
  PPHeld<PPStreamChunk> chunk(PPStreamChunkCreate(type), PPStreamChunkFree);
  std::ranges::copy(words, chunk->words);
  chunk->name = name;
  PPStreamChunkListAddChunk(*stream.lists[type], chunk.get());
  chunk.release();
}
void append(PPStream& stream, PPChunkType type, std::uint32_t word, std::string_view name = {}) {
  append(stream, type, std::span(&word, 1), name);
}

// Takes ownership of `list`. The old list is freed first, so `list` must not be the one the stream
// already holds.
void attachList(PPStream& stream, PPChunkType type, PPStreamChunkList* list) {
  PPStreamChunkListFree(stream.lists[type]);
  stream.lists[type] = list;
}

}  // namespace

// Gives each chunk type its own list from the start, which the other functions rely on when they
// dereference a list without a check.
PPStream* PPStreamCreate() {
  PPHeld<PPStream> stream(new PPStream{}, PPStreamFree);
  for (PPStreamChunkList*& list : stream->lists) list = PPStreamChunkListCreate();
  return stream.release();
}

// `stream` must not be null. The lists go first because their pointers are stored in the stream
// itself.
void PPStreamFree(PPStream* stream) {
  for (PPStreamChunkList* list : stream->lists) PPStreamChunkListFree(list);
  delete stream;
}

void PPStreamAddTempUsage(PPStream& stream, std::uint32_t index) { append(stream, PP_CHUNK_TEMPORARY, index); }
void PPStreamAddAddressUsage(PPStream& stream, std::uint32_t index) {
  append(stream, PP_CHUNK_ADDRESS_REGISTER, index);
}
void PPStreamAddAttribBinding(PPStream& stream, std::uint32_t word) { append(stream, PP_CHUNK_ATTRIBUTE, word); }
void PPStreamAddParamBinding(PPStream& stream, std::uint32_t word) { append(stream, PP_CHUNK_PARAMETER, word); }
void PPStreamAddParamBindingArray(PPStream& stream, std::uint32_t word) {
  append(stream, PP_CHUNK_PARAMETER_ARRAY, word);
}
void PPStreamAddOutputBinding(PPStream& stream, std::uint32_t word) { append(stream, PP_CHUNK_OUTPUT, word); }
void PPStreamAddOption(PPStream& stream, std::uint32_t code) { append(stream, PP_CHUNK_OPTION, OPTION_CODE(code)); }
void PPStreamAddRasterOp(PPStream& stream, std::uint32_t word) { append(stream, PP_CHUNK_RASTER_OPERATION, word); }
// Stores the bit patterns of the floats, not converted numbers, so constantsOf gets the same
// values back.
void PPStreamAddConstant(PPStream& stream, const std::array<float, 4>& values) {
  append(stream, PP_CHUNK_CONSTANT, std::bit_cast<std::array<std::uint32_t, 4>>(values));
}
// The cast compiles only while PPOperation is exactly five words. Its first word must stay the
// operation, as other functions read the opcode and source count from words[0]. `label` names a
// branch target and is empty for other operations.
void PPStreamAddOperation(PPStream& stream, const PPOperation& operation, std::string_view label) {
  append(stream, PP_CHUNK_OPERATION, std::bit_cast<std::array<std::uint32_t, 5>>(operation), label);
}
void PPStreamAddLabel(PPStream& stream, std::string_view name, std::uint32_t instruction) {
  append(stream, PP_CHUNK_LABEL, instruction, name);
}

// Returns false at the first name without a label, with the operations before it already changed.
bool PPStreamResolveBranches(PPStream& stream) {
  std::unordered_map<std::string_view, std::uint32_t> labels;
  // The map holds views of the names in the chunks, so the chunks must stay in place meanwhile. Of
  // two labels with the same name the first one counts.
  for (const PPStreamChunk* label : stream.lists[PP_CHUNK_LABEL]->chunks) labels.emplace(label->name, label->words[0]);
  for (PPStreamChunk* operation : stream.lists[PP_CHUNK_OPERATION]->chunks) {
    if (operation->name.empty()) continue;
    const auto found = labels.find(operation->name);
    if (found == labels.end()) return false;
    // The target is merged into the word, so its bits must still be zero. Resolving again to
    // another target would mix them: 4 and 2 would give 6.
    operation->words[0] |= BRANCH_TARGET(found->second);
  }
  return true;
}

PPStreamBlock PPStreamGetStream(const PPStream& stream) {
  // The header words come first and are filled in by index, as the block may move in memory while
  // it grows.
  PPStreamBlock block(PP_SECTIONS);
  const auto write = [&](PPSection section, PPChunkType type) {
    const PPStreamChunkList& list = *stream.lists[type];
    // The offset is the block size before the words are added, so it counts from the start of the
    // block, header included.
    block[section] = SECTION_COUNT(static_cast<std::uint32_t>(list.chunks.size())) |
                     SECTION_OFFSET(static_cast<std::uint32_t>(block.size()));
    PPStreamChunkListGetStream(list, block);
  };
  // Registers have no words of their own, just a count of the highest index plus one: using 0 and
  // 5 gives 6. An empty list has no highest index and gives 0.
  const auto registers = [&](PPChunkType type) {
    const PPStreamChunkList& list = *stream.lists[type];
    return SECTION_COUNT(list.chunks.empty() ? 0 : PPStreamChunkListGetMaxIndex(list) + 1);
  };
  block[PP_TEMPORARIES] = registers(PP_CHUNK_TEMPORARY);
  block[PP_ADDRESS_REGISTERS] = registers(PP_CHUNK_ADDRESS_REGISTER);
  write(PP_ATTRIBUTES, PP_CHUNK_ATTRIBUTE);
  write(PP_PARAMETERS, PP_CHUNK_PARAMETER);
  write(PP_OUTPUTS, PP_CHUNK_OUTPUT);
  write(PP_PARAMETER_ARRAYS, PP_CHUNK_PARAMETER_ARRAY);
  write(PP_OPTIONS, PP_CHUNK_OPTION);
  write(PP_INSTRUCTIONS, PP_CHUNK_OPERATION);
  write(PP_RASTER_OPERATIONS, PP_CHUNK_RASTER_OPERATION);
  // Points at the extra word pushed next and leaves the count at zero.
  block[PP_LABELS] = SECTION_OFFSET(static_cast<std::uint32_t>(block.size()));

  // Each instruction has the source count of the previous one, for reading backwards. This word has that of the last.
  const auto& operations = stream.lists[PP_CHUNK_OPERATION]->chunks;
  block.push_back(PREVIOUS_COUNT(operations.empty() ? 0 : SOURCE_COUNT.of(operations.back()->words[0])));
  // Rounds up to a multiple of four words, so that constants start on a four-word boundary: 22
  // becomes 24, and 24 stays.
  block.resize((block.size() + 3) & ~std::size_t{3});
  write(PP_CONSTANTS, PP_CHUNK_CONSTANT);
  return block;
}

// Operations vary in length, so they can only be read in order from the first: two words plus one
// per source, or four words with two sources.
std::vector<PPOperation> operationsOf(const PPStreamBlock& block) {
  std::vector<PPOperation> operations(sectionCount(block, PP_INSTRUCTIONS));
  const std::uint32_t* word = block.data() + SECTION_OFFSET.of(block[PP_INSTRUCTIONS]);
  for (PPOperation& operation : operations) {
    operation.operation = *word++;
    operation.destination = *word++;
    for (std::uint32_t i = 0; i < SOURCE_COUNT.of(operation.operation); i++) operation.source[i] = *word++;
  }
  return operations;
}

std::vector<std::array<float, 4>> constantsOf(const PPStreamBlock& block) {
  std::vector<std::array<float, 4>> constants(sectionCount(block, PP_CONSTANTS));
  const std::uint32_t* word = block.data() + SECTION_OFFSET.of(block[PP_CONSTANTS]);
  for (auto& constant : constants)
    for (float& v : constant) v = std::bit_cast<float>(*word++);
  return constants;
}

// Adds to what the stream already has, so it gives a copy of the block only for an empty stream.
void PPStreamAttachStream(PPStream& stream, const PPStreamBlock& block) {
  const auto attach = [&](PPSection section, PPChunkType type) {
    for (const std::uint32_t word : sectionWords(block, section)) append(stream, type, word);
  };
  // Marks each index below the count as used. A program that used just 0 and 5 comes back with 0
  // to 5, which writes the same count again.
  for (std::uint32_t i = 0; i < sectionCount(block, PP_TEMPORARIES); i++) PPStreamAddTempUsage(stream, i);
  for (std::uint32_t i = 0; i < sectionCount(block, PP_ADDRESS_REGISTERS); i++) PPStreamAddAddressUsage(stream, i);
  attach(PP_ATTRIBUTES, PP_CHUNK_ATTRIBUTE);
  attach(PP_PARAMETERS, PP_CHUNK_PARAMETER);
  attach(PP_OUTPUTS, PP_CHUNK_OUTPUT);
  attach(PP_PARAMETER_ARRAYS, PP_CHUNK_PARAMETER_ARRAY);
  attach(PP_OPTIONS, PP_CHUNK_OPTION);
  attach(PP_RASTER_OPERATIONS, PP_CHUNK_RASTER_OPERATION);
  // The label is empty because branch targets are already in the words, and
  // PPStreamResolveBranches then skips these operations.
  for (const PPOperation& operation : operationsOf(block)) PPStreamAddOperation(stream, operation, {});
  for (const auto& constant : constantsOf(block)) PPStreamAddConstant(stream, constant);
}

// Compares the types before PP_CHUNK_LABEL in the enum, so label names make no difference. The
// position of a new type in the enum decides whether it is compared.
bool PPStreamCompare(const PPStream& a, const PPStream& b) {
  for (std::uint32_t type = 0; type < PP_CHUNK_LABEL; type++)
    if (!PPStreamChunkListCompare(*a.lists[type], *b.lists[type])) return false;
  return true;
}

// Returns the first match, which still belongs to the stream, or null. `chunk` itself is not left
// out of the search if it is already in the list.
const PPStreamChunk* PPStreamFindDuplicateChunk(const PPStream& stream, const PPStreamChunk& chunk) {
  if (chunk.type >= PP_CHUNK_TYPES) return nullptr;
  const auto& chunks = stream.lists[chunk.type]->chunks;
  const auto found =
      std::ranges::find_if(chunks, [&](const PPStreamChunk* other) { return PPStreamChunkCompare(*other, chunk); });
  return found == chunks.end() ? nullptr : *found;
}

// Relies on the texture opcodes lying together from PP_TEX to PP_TXB. An opcode added between them
// is counted too.
std::size_t PPStreamGetTexOperationCount(const PPStream& stream) {
  return static_cast<std::size_t>(
      std::ranges::count_if(stream.lists[PP_CHUNK_OPERATION]->chunks, [](const PPStreamChunk* operation) {
        const std::uint32_t opcode = OPCODE.of(operation->words[0]);
        return opcode >= PP_TEX && opcode <= PP_TXB;
      }));
}

// Replaces all operations, and the stream frees `list` from now on. Branches in the new list need
// resolving again if they carry label names.
void PPStreamAttachOperationsChunkList(PPStream& stream, PPStreamChunkList* list) {
  attachList(stream, PP_CHUNK_OPERATION, list);
}
void PPStreamAttachParamBindingsChunkList(PPStream& stream, PPStreamChunkList* list) {
  attachList(stream, PP_CHUNK_PARAMETER, list);
}
void PPStreamAttachParamBindingArraysChunkList(PPStream& stream, PPStreamChunkList* list) {
  attachList(stream, PP_CHUNK_PARAMETER_ARRAY, list);
}
