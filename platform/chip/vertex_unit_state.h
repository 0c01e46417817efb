// State of the vertex unit that is not in registers.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <vector>

#include "platform/chip/assembly.h"
#include "platform/chip/setup_state.h"
#include "platform/chip/streamed_list.h"
#include "platform/chip/vertex_program.h"
#include "platform/chip/vertex_stage.h"

namespace chip {

constexpr unsigned latchCount = 22;

struct DrawState;

using ConstantMemory = std::array<Vector, constantCount>;

// The vertex registers, decoded for a draw.
struct VertexSetup {
  std::shared_ptr<const VertexProgram> program;
  VertexFormat format;
  VertexJob job;  // without elements
};

// A complete primitive in the queue (queued_primitives.h).
struct QueuedPrimitive {
  VertexSetup setup;
  std::shared_ptr<const ConstantMemory> constants;
  SetupState shapes;
  std::shared_ptr<const DrawState> pixels;
  std::uint32_t code, count;
  StreamedList<Vector> rows;
  std::vector<std::uint8_t> edges;
};

struct VertexState {
  // The vertex engine's memory.
  std::array<VectorWords, 1024> instructions{};
  ConstantMemory constants{};
  std::shared_ptr<const ConstantMemory> sharedConstants;  // a copy for queued draws; null: out of date
  std::array<Vector, 6> planes{};
  std::uint32_t word = 0;  // where the data port writes next, in `vector`
  VectorWords vector{};

  // Cache of decoded programs, as drivers switch between a few.
  struct Decoded {
    std::uint32_t range;  // REG_CODE_CONTROL_0
    FlowControl flow;
    std::vector<VectorWords> words;
    std::shared_ptr<const VertexProgram> program;
  };
  std::vector<Decoded> decoded;
  bool programChanged = true;  // the current program may not be the first of `decoded`

  // The 22 latches, followed by the vertex colour.
  std::array<Vector, latchCount + 1> latches{};

  // A primitive whose vertices are being written to registers.
  struct Open {
    bool open = false;
    std::uint32_t latches = 0, colourSource = 0;  // registers when the vertices in `rows` were added
    StreamedList<Vector> rows;                    // attributes of vertices that have not been processed
    std::vector<std::uint8_t> edges;
    std::uint32_t taken = 0, shaded = 0;
    unsigned values = 0;
    VertexStorage room;
    Assembly assembly{};
  } primitive;

  // The vertices of a short packet, for the queue.
  struct Packet {
    StreamedList<Vector> rows;
    void take(std::span<const std::uint32_t> words) {
      const std::size_t whole = words.size() / 4;
      Vector last{};
      std::memcpy(last.data(), words.data() + 4 * whole, words.size() % 4 * 4);
      rows.clear();
      for (std::size_t i = 0; i < whole; ++i) {
        Vector row;
        std::memcpy(row.data(), words.data() + 4 * i, sizeof row);
        rows.push_back(row);
      }
      if (words.size() % 4) rows.push_back(last);
    }
  } packet;

  std::vector<QueuedPrimitive> queued;  // the first `queuedCount` are in the queue; the others only keep their memory
  std::uint32_t queuedCount = 0, queuedVertices = 0;

  // A draw that waits for its index buffer.
  struct Waiting {
    bool waits = false;
    std::uint32_t control = 0;
  } indexed;

  VertexStorage room;
  struct WorkerRows {
    std::vector<Row> rows;
    std::uint64_t preparedFor = 0;
    VertexStorage room;
  };
  std::vector<WorkerRows> workerRows;
  std::uint64_t jobs = 0;
  std::vector<std::uint32_t> ids, places, slots;  // of an indexed draw
};

// False: refused.
bool readVertexSetup(Chip& chip, VertexSetup& setup);

// An entry of the stream control list. `offset`: of the element, in bytes, if all elements of a vertex are contiguous.
struct ListedElement {
  Element element;
  std::uint32_t offset;
};
// False: refused.
bool readElements(Chip& chip, std::vector<ListedElement>& elements);

// Processes `count` vertices, from `first` on, on all cores.
void runJob(Chip& chip, const VertexJob& job, std::uint32_t first, std::uint32_t count, VertexStorage& to);

void addLatches(Decoder& decoder);  // vertices by register writes
void addDraws(Decoder& decoder);    // vertices by packets and streams

}  // namespace chip
