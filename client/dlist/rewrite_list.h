// How the optimiser's passes read a finished list and write a new one in its place.
#pragma once

#include <cstring>

#include "client/dlist/name_space.h"

struct ListRecord {
  const std::uint8_t* start = nullptr;
  std::uint32_t size = 0;  // with the header
  std::uint32_t opcode = 0;
  const std::uint8_t* payload = nullptr;
  std::uint32_t bytes = 0;  // of the payload
};

// All records of a list in their order.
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

// Without memory it only counts.
class ListOutput {
 public:
  explicit ListOutput(std::uint8_t* memory = nullptr) : memory_(memory) {}
  void put(const void* data, std::uint32_t bytes) {
    if (memory_) std::memcpy(memory_ + used_, data, bytes);
    used_ += bytes;
  }
  void put(const ListRecord& record) { put(record.start, record.size); }
  std::uint64_t used() const { return used_; }

 private:
  std::uint8_t* memory_;
  std::uint64_t used_ = 0;
};

// pass(output) writes the whole list anew: twice, first for its size, and both times the same. It answers whether that
// is worth anything. Without memory the list stays as it is, and nobody hears of it.
template <class Pass>
void rewriteList(ContextRecord* ctx, DisplayList* list, Pass pass) {
  ListOutput counted;
  if (!pass(counted) || counted.used() > 0x7FFFFFFF) return;
  const GLenum error = ctx->misc.error;
  const auto bytes = static_cast<std::uint32_t>(counted.used());
  DisplayListBlock* const block = __glNewItem(ctx, bytes);
  ctx->misc.error = error;
  if (!block) return;
  ListOutput written(block->records());
  pass(written);
  block->used = bytes;
  while (DisplayListBlock* old = list->first) {
    list->first = old->next;
    DlHeapFree(ctx->lists.space->heap, old);
  }
  list->first = list->current = block;
}
