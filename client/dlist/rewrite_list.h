// Helpers with which optimiser passes read a finished list and replace it.
#pragma once

#include <array>
#include <cstring>
#include <type_traits>

#include "client/context/dlist/name_space.h"

struct ListRecord {
  std::uint8_t* start = nullptr;
  std::uint32_t size = 0;  // including the header
  std::uint32_t opcode = 0;
  std::uint8_t* payload = nullptr;
  std::uint32_t bytes = 0;  // size of the payload

  bool isPacked() const {
    return opcode >= LIST_FastDrawArrays && opcode <= LIST_IndirectMultiDrawElementsBoundingTree;
  }
  PackedVertexBlock& block() const { return *reinterpret_cast<PackedVertexBlock*>(payload); }
};

// Iterates over the records of a list.
class ListRecords {
 public:
  explicit ListRecords(DisplayListBlock* first) : block_(first) { read(); }
  bool atEnd() const { return !block_; }
  const ListRecord& record() const { return record_; }
  void next() {
    at_ += record_.size;
    read();
  }

 private:
  void read() {
    while (block_ && at_ >= block_->used) {
      block_ = block_->next;
      at_ = 0;
    }
    if (!block_) return;
    record_.start = block_->records() + at_;
    std::uint32_t words[2];
    std::memcpy(words, record_.start, 4);
    record_.opcode = words[0] & 0xFFFF;
    const bool isLong = isLongRecord(record_.opcode);
    if (isLong) std::memcpy(words + 1, record_.start + 4, 4);
    record_.bytes = isLong ? words[1] : words[0] >> 16;
    record_.payload = record_.start + (isLong ? 8 : 4);
    record_.size = record_.bytes + (isLong ? 8 : 4);
  }

  DisplayListBlock* block_;
  std::uint32_t at_ = 0;
  ListRecord record_;
};

// Without memory it only counts the size.
class ListOutput {
 public:
  explicit ListOutput(std::uint8_t* memory = nullptr) : memory_(memory) {}
  void put(const void* data, std::size_t bytes) {
    if (memory_) std::memcpy(memory_ + used_, data, bytes);
    used_ += bytes;
  }
  void put(const ListRecord& record) { put(record.start, record.size); }
  template <class Value>
  requires(!std::is_pointer_v<Value>) void put(const Value& value) { put(&value, sizeof value); }
  void putHeader(ListOpcode opcode, std::size_t bytes) {
    const std::uint32_t size = static_cast<std::uint32_t>(bytes);
    isLongRecord(opcode) ? put(std::array{longRecord | opcode, size}) : put(size << 16 | opcode);
  }
  std::uint64_t used() const { return used_; }

 private:
  std::uint8_t* memory_;
  std::uint64_t used_ = 0;
};

constexpr std::uint64_t maxListBytes = 0x7FFFFFFF;

// pass(output) writes the new list, of at most `maximum` bytes, and returns whether it is worth keeping. If memory runs
// out, the list stays unchanged, and no error is raised.
template <class Pass>
void rewriteWithin(ContextRecord* ctx, DisplayList* list, std::uint64_t maximum, Pass pass) {
  if (maximum > maxListBytes) return;
  const GLenum error = ctx->misc.error;
  DisplayListBlock* const block = __glNewItem(ctx, static_cast<std::uint32_t>(maximum));
  ctx->misc.error = error;
  if (!block) return;
  DlHeap* const heap = ctx->lists.space->heap;
  ListOutput written(block->records());
  if (!pass(written)) return DlHeapFree(heap, block);
  block->used = static_cast<std::uint32_t>(written.used());
  while (DisplayListBlock* old = list->first) {
    list->first = old->next;
    DlHeapFree(heap, old);
  }
  list->first = list->current = block;
  list->bytes = block->used;
}

// The same for passes with an unknown output size: the pass runs twice, first to count it.
template <class Pass>
void rewriteList(ContextRecord* ctx, DisplayList* list, Pass pass) {
  ListOutput counted;
  if (pass(counted)) rewriteWithin(ctx, list, counted.used(), pass);
}
