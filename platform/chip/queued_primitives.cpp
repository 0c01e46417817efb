#include "platform/chip/queued_primitives.h"

#include <algorithm>
#include <utility>

#include "platform/chip/command_state.h"
#include "platform/chip/units.h"
#include "platform/chip/vertex_unit_state.h"

namespace chip {

namespace {

// Can rows that were prepared for one draw be used for the next? Inputs that are not written keep their initial values,
// so both must write the same ones.
bool sameRows(const QueuedPrimitive& a, const QueuedPrimitive& b) {
  const VertexJob &one = a.setup.job, &other = b.setup.job;
  return one.program == other.program && a.constants == b.constants && one.constants.first == other.constants.first &&
         std::equal(one.elements.begin(), one.elements.end(), other.elements.begin(), other.elements.end(),
                    [](const Element& x, const Element& y) { return x.to == y.to && x.written == y.written; });
}

void draw(const QueuedPrimitive& queued, VertexStorage& room, Row* rows, PrimitiveBatch& to) {
  room.reset(queued.count, queued.setup.job.outputs.values);
  shadeVertices(queued.setup.job, rows, 0, queued.count, room);
  Assembly assembly{.code = queued.code, .vertices = &room, .count = queued.count};
  const std::uint32_t elements = elementCount(assembly);
  const View& view = queued.setup.job.view;
  const std::vector<double> runs = patternRuns(assembly, queued.shapes, queued.setup.format, view, 0, elements);
  assemble(assembly, queued.shapes, queued.setup.format, view, 0, elements, runs.empty() ? nullptr : runs.data(), to);
}

}  // namespace

void queuePrimitive(Chip& chip, VertexSetup& setup, CompletePrimitive primitive) {
  VertexState& vertex = *chip.vertex;
  const SetupState shapes = readSetup(chip, setup.format);
  std::shared_ptr<const DrawState> pixels = currentDrawState(chip);
  if (!pixels) return;

  if (!vertex.sharedConstants) vertex.sharedConstants = std::make_shared<const ConstantMemory>(vertex.constants);
  setup.job.constants.memory = *vertex.sharedConstants;
  if (vertex.queued.size() == vertex.queuedCount) vertex.queued.emplace_back();
  QueuedPrimitive& queued = vertex.queued[vertex.queuedCount++];
  queued.pixels = std::move(pixels);
  queued.constants = vertex.sharedConstants;
  queued.shapes = shapes;
  queued.setup = std::move(setup);
  queued.code = primitive.code;
  queued.count = primitive.count;
  // The job's elements point into these lists.
  queued.rows.swap(primitive.rows);
  if (primitive.edges) queued.edges.swap(*primitive.edges);
  vertex.queuedVertices += queued.count;
  constexpr std::uint32_t enoughVertices = 1 << 16, enoughDraws = 1 << 11;
  if (vertex.queuedVertices >= enoughVertices || vertex.queuedCount >= enoughDraws) drawQueued(chip);
}

void drawQueued(Chip& chip) {
  VertexState& vertex = *chip.vertex;
  if (vertex.queuedCount == 0) return;
  const std::span<QueuedPrimitive> draws(vertex.queued.data(), std::exchange(vertex.queuedCount, 0));
  vertex.queuedVertices = 0;

  constexpr std::uint32_t fewest = 512;  // minimum number of vertices in a worker's group
  std::vector<std::uint32_t> ends;
  for (std::uint32_t i = 0, sum = 0; i < draws.size(); ++i) {
    sum += draws[i].count;
    if (sum < fewest && i + 1 < draws.size()) continue;
    ends.push_back(i + 1);
    sum = 0;
  }
  std::vector<BatchPointer> batches(draws.size());
  vertex.workerRows.resize(chip.workers.count());
  chip.workers.forEach(static_cast<std::uint32_t>(ends.size()), [&](std::uint32_t group, unsigned worker) {
    VertexState::WorkerRows& own = vertex.workerRows[worker];
    own.preparedFor = 0;
    const QueuedPrimitive* before = nullptr;
    PrimitiveBatch* batch = nullptr;  // shared by draws with equal state
    for (std::uint32_t i = group ? ends[group - 1] : 0; i < ends[group]; ++i) {
      const QueuedPrimitive& queued = draws[i];
      const VertexJob& job = queued.setup.job;
      if (!before || !sameRows(*before, queued)) {
        if (own.rows.size() < job.program->rows()) own.rows.resize(job.program->rows());
        prepareRows(*job.program, job.constants, own.rows);
      }
      if (!before || before->pixels != queued.pixels || before->shapes.grid != queued.shapes.grid ||
          before->shapes.components != queued.shapes.components) {
        batches[i] = takeBatch();
        batch = batches[i].get();
      }
      before = &queued;
      draw(queued, own.room, own.rows.data(), *batch);
    }
  });

  // Each primitive is drawn with the state that it was queued with. A refusal now must not end the current buffer,
  // which has not caused it.
  const bool ended = chip.command->ended;
  for (std::size_t i = 0; i < draws.size(); ++i) {
    const std::shared_ptr<const DrawState> state = std::move(draws[i].pixels);
    if (!batches[i] || batches[i]->primitives.empty()) continue;
    useDrawState(chip, state);
    chip.drawPrimitives(std::move(batches[i]));
  }
  useDrawState(chip, nullptr);
  chip.command->ended = ended;
}

bool hasQueuedPrimitives(const Chip& chip) { return chip.vertex->queuedCount != 0; }

bool queuedPrimitivesWrite(const Chip& chip, std::uint64_t address, std::uint64_t size) {
  const VertexState& vertex = *chip.vertex;
  const DrawState* before = nullptr;
  for (std::uint32_t i = 0; i < vertex.queuedCount; ++i) {
    const DrawState* state = vertex.queued[i].pixels.get();
    if (std::exchange(before, state) != state && mayWriteTo(*state, address, size)) return true;
  }
  return false;
}

}  // namespace chip
