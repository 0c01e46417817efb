// Chunks of a parsed program, and lists of them.
#include <algorithm>

#include "client/shaders/arb/parsed_stream.h"

namespace {

std::uint32_t numberOf(const PPStreamChunk& chunk, std::uint32_t place) {
  switch (chunk.type) {
    case PP_CHUNK_TEMPORARY:
    case PP_CHUNK_ADDRESS_REGISTER:
      return chunk.words[0];
    case PP_CHUNK_ATTRIBUTE:
    case PP_CHUNK_PARAMETER:
    case PP_CHUNK_OUTPUT:
      return BOUND_SLOT.of(chunk.words[0]);
    default:
      return place;
  }
}

}  // namespace

PPStreamChunk* PPStreamChunkCreate(PPChunkType type) {
  return new PPStreamChunk{.type = type, .words = {}, .name = {}};
}
PPStreamChunk* PPStreamChunkCreateFromChunk(const PPStreamChunk& chunk) { return new PPStreamChunk(chunk); }
void PPStreamChunkFree(PPStreamChunk* chunk) { delete chunk; }

std::span<const std::uint32_t> PPStreamChunkGetStream(const PPStreamChunk& chunk) {
  switch (chunk.type) {
    case PP_CHUNK_TEMPORARY:
    case PP_CHUNK_ADDRESS_REGISTER:
    case PP_CHUNK_LABEL:
      return {};
    case PP_CHUNK_OPERATION:
      return std::span(chunk.words).first(2 + SOURCE_COUNT.of(chunk.words[0]));
    case PP_CHUNK_CONSTANT:
      return std::span(chunk.words).first(4);
    default:
      return std::span(chunk.words).first(1);
  }
}

bool PPStreamChunkCompare(const PPStreamChunk& a, const PPStreamChunk& b) {
  return a.type == b.type && a.type != PP_CHUNK_LABEL && std::ranges::equal(a.words, b.words);
}

PPStreamChunkList* PPStreamChunkListCreate() { return new PPStreamChunkList; }

PPStreamChunkList* PPStreamChunkListCreateFromChunkList(const PPStreamChunkList& list) {
  PPHeld<PPStreamChunkList> copy(PPStreamChunkListCreate(), PPStreamChunkListFree);
  copy->chunks.reserve(list.chunks.size());
  for (const PPStreamChunk* chunk : list.chunks) copy->chunks.push_back(PPStreamChunkCreateFromChunk(*chunk));
  return copy.release();
}

void PPStreamChunkListFree(PPStreamChunkList* list) {
  if (!list) return;
  for (PPStreamChunk* chunk : list->chunks) PPStreamChunkFree(chunk);
  delete list;
}

void PPStreamChunkListAddChunk(PPStreamChunkList& list, PPStreamChunk* chunk) { list.chunks.push_back(chunk); }

void PPStreamChunkListRemoveChunk(PPStreamChunkList& list, PPStreamChunk* chunk) {
  PPStreamChunkListRemoveChunkNoFree(list, chunk);
  PPStreamChunkFree(chunk);
}
void PPStreamChunkListRemoveChunkNoFree(PPStreamChunkList& list, PPStreamChunk* chunk) {
  std::erase(list.chunks, chunk);
}

bool PPStreamChunkListCompare(const PPStreamChunkList& a, const PPStreamChunkList& b) {
  return std::ranges::equal(a.chunks, b.chunks, [](const PPStreamChunk* one, const PPStreamChunk* other) {
    return PPStreamChunkCompare(*one, *other);
  });
}

void PPStreamChunkListSort(PPStreamChunkList& list) {
  std::ranges::stable_sort(list.chunks, {}, [](const PPStreamChunk* chunk) { return BOUND_SLOT.of(chunk->words[0]); });
}

void PPStreamChunkListGetStream(const PPStreamChunkList& list, PPStreamBlock& block) {
  for (const PPStreamChunk* chunk : list.chunks) {
    const std::span<const std::uint32_t> words = PPStreamChunkGetStream(*chunk);
    block.insert(block.end(), words.begin(), words.end());
  }
}

PPStreamChunk* PPStreamChunkListChunkAtIndex(const PPStreamChunkList& list, std::uint32_t index) {
  std::uint32_t place = 0;
  for (PPStreamChunk* chunk : list.chunks)
    if (chunk->type != PP_CHUNK_LABEL && numberOf(*chunk, place++) == index) return chunk;
  return nullptr;
}

std::uint32_t PPStreamChunkListGetMaxIndex(const PPStreamChunkList& list) {
  std::uint32_t place = 1, highest = 0;
  for (const PPStreamChunk* chunk : list.chunks)
    if (chunk->type != PP_CHUNK_LABEL) highest = std::max(highest, numberOf(*chunk, place++));
  return highest;
}
