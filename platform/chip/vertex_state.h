// The vertex half's own state. Its control registers lie in the aperture.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <vector>

#include "platform/chip/assembly.h"
#include "platform/chip/for_others.h"
#include "platform/chip/setup_state.h"
#include "platform/chip/vertex_program.h"
#include "platform/chip/vertex_stage.h"

namespace chip {

constexpr unsigned latchCount = 22;

struct DrawState;

using ConstantMemory = std::array<Vector, constantCount>;

// What a draw needs to know of the vertex registers, decoded.
struct VertexSetup {
  std::shared_ptr<const VertexProgram> program;
  VertexFormat format;
  VertexJob job;  // without elements
};

// A complete primitive that waits (late_draws.h).
struct LateDraw {
  VertexSetup setup;
  std::shared_ptr<const ConstantMemory> constants;
  SetupState shapes;
  std::shared_ptr<const DrawState> pixels;
  std::uint32_t code, count;
  ForOthers<Vector> rows;
  std::vector<std::uint8_t> edges;
};

struct VertexState {
  // The vertex engine's memory, by content.
  std::array<VectorWords, 1024> instructions{};
  ConstantMemory constants{};
  std::shared_ptr<const ConstantMemory> sharedConstants;  // the same, for late draws; null: not any more
  std::array<Vector, 6> planes{};
  std::uint32_t word = 0;  // of the vector that the data port writes
  VectorWords vector{};

  // Programs are decoded once; the drivers switch between a few.
  struct Decoded {
    std::uint32_t range;  // register 0x22D0
    FlowControl flow;
    std::vector<VectorWords> words;
    std::shared_ptr<const VertexProgram> program;
  };
  std::vector<Decoded> decoded;
  bool programChanged = true;  // the first of `decoded` may not be the one in effect

  // Behind the 22 latches lies the vertex colour.
  std::array<Vector, latchCount + 1> latches{};

  // A primitive that is being written to registers.
  struct Open {
    bool open = false;
    std::uint32_t latches = 0, colourSource = 0;  // as they were when the vertices in `rows` were taken
    ForOthers<Vector> rows;                       // vertices that the vertex engine has not seen
    std::vector<std::uint8_t> edges;
    std::uint32_t taken = 0, shaded = 0;
    unsigned values = 0;
    VertexRoom room;
    Assembly assembly{};
  } primitive;

  // The vertices of a short packet, which waits.
  struct Packet {
    ForOthers<Vector> rows;
    std::vector<std::uint8_t> edges;  // none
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

  std::vector<LateDraw> late;  // the first `lateCount` wait; the others keep their memory
  std::uint32_t lateCount = 0, lateVertices = 0;

  // A draw that waits for its index buffer.
  struct Waiting {
    bool waits = false;
    std::uint32_t control = 0;
  } indexed;

  VertexRoom room;
  struct WorkerRows {
    std::vector<Row> rows;
    std::uint64_t preparedFor = 0;
    VertexRoom room;
  };
  std::vector<WorkerRows> workerRows;
  std::uint64_t jobs = 0;
  std::vector<std::uint32_t> ids, places, slots;  // of an indexed draw
};

// False: refused.
bool readVertexSetup(Chip& chip, VertexSetup& setup);

// The stream control list. `offset`: the element's place, in bytes, where all elements of a vertex follow each other.
struct ListedElement {
  Element element;
  std::uint32_t offset;
};
// False: refused.
bool readElements(Chip& chip, std::vector<ListedElement>& elements);

// Runs the vertex engine on `count` vertices, from `first` on, on all cores.
void runJob(Chip& chip, const VertexJob& job, std::uint32_t first, std::uint32_t count, VertexRoom& to);

void addLatches(Decoder& decoder);  // vertices by register writes
void addDraws(Decoder& decoder);    // vertices by packets and streams

}  // namespace chip
