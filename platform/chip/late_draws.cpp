#include "platform/chip/late_draws.h"

#include <algorithm>
#include <utility>

#include "platform/chip/command_state.h"
#include "platform/chip/units.h"
#include "platform/chip/vertex_state.h"

namespace chip {

namespace {

void draw(const LateDraw& late, VertexRoom& room, Row* rows, PrimitiveBatch& to) {
  room.reset(late.count, late.setup.job.outputs.values);
  shadeVertices(late.setup.job, rows, 0, late.count, room);
  const Assembly assembly{.code = late.code, .vertices = &room, .count = late.count};
  assemble(assembly, late.shapes, late.setup.format, late.setup.job.view, 0, elementCount(assembly), nullptr, to);
}

}  // namespace

bool drawLater(Chip& chip, VertexSetup& setup) {
  VertexState& vertex = *chip.vertex;
  VertexState::Open& primitive = vertex.primitive;
  const std::uint32_t code = primitive.assembly.code;
  const SetupState shapes = readSetup(chip, setup.format);
  if (dependsOnEarlier(shapes, code)) return false;
  std::shared_ptr<const DrawState> pixels = currentDrawState(chip);
  if (!pixels) return true;

  if (!vertex.sharedConstants) vertex.sharedConstants = std::make_shared<const ConstantMemory>(vertex.constants);
  setup.job.constants.memory = *vertex.sharedConstants;
  if (vertex.late.size() == vertex.lateCount) vertex.late.emplace_back();
  LateDraw& late = vertex.late[vertex.lateCount++];
  late.pixels = std::move(pixels);
  late.constants = vertex.sharedConstants;
  late.shapes = shapes;
  late.setup = std::move(setup);
  late.code = code;
  late.count = primitive.taken;
  // The job's elements point into them.
  late.rows.swap(primitive.rows);
  late.edges.swap(primitive.edges);
  vertex.lateVertices += late.count;
  constexpr std::uint32_t enough = 1 << 16;
  if (vertex.lateVertices >= enough) drawLate(chip);
  return true;
}

void drawLate(Chip& chip) {
  VertexState& vertex = *chip.vertex;
  if (vertex.lateCount == 0) return;
  const std::span<LateDraw> draws(vertex.late.data(), std::exchange(vertex.lateCount, 0));
  vertex.lateVertices = 0;

  constexpr std::uint32_t fewest = 512;  // vertices that are worth a look at the list
  std::vector<std::uint32_t> ends;
  for (std::uint32_t i = 0, sum = 0; i < draws.size(); ++i) {
    sum += draws[i].count;
    if (sum < fewest && i + 1 < draws.size()) continue;
    ends.push_back(i + 1);
    sum = 0;
  }
  RowsForOthers::publish();
  std::vector<BatchPointer> batches(draws.size());
  vertex.workerRows.resize(chip.workers.count());
  chip.workers.forEach(static_cast<std::uint32_t>(ends.size()), [&](std::uint32_t group, unsigned worker) {
    VertexState::WorkerRows& own = vertex.workerRows[worker];
    own.preparedFor = 0;
    const LateDraw* before = nullptr;
    for (std::uint32_t i = group ? ends[group - 1] : 0; i < ends[group]; ++i) {
      const LateDraw& late = draws[i];
      const VertexJob& job = late.setup.job;
      if (!before || before->setup.job.program != job.program || before->constants != late.constants ||
          before->setup.job.constants.first != job.constants.first) {
        if (own.rows.size() < job.program->rows()) own.rows.resize(job.program->rows());
        prepareRows(*job.program, job.constants, own.rows);
      }
      before = &late;
      batches[i] = takeBatch();
      draw(late, own.room, own.rows.data(), *batches[i]);
    }
  });

  // The pixel half takes each with the state that it had then. Whatever it refuses now, the buffer at hand is innocent.
  const bool ended = chip.command->ended;
  for (std::size_t i = 0; i < draws.size(); ++i) {
    useDrawState(chip, std::exchange(draws[i].pixels, nullptr));
    if (!batches[i]->primitives.empty()) chip.drawPrimitives(std::move(batches[i]));
  }
  useDrawState(chip, nullptr);
  chip.command->ended = ended;
}

bool lateDrawsWait(const Chip& chip) { return chip.vertex->lateCount != 0; }

bool lateDrawsReach(const Chip& chip, std::uint64_t address, std::uint64_t size) {
  const VertexState& vertex = *chip.vertex;
  const DrawState* before = nullptr;
  for (std::uint32_t i = 0; i < vertex.lateCount; ++i) {
    const DrawState* state = vertex.late[i].pixels.get();
    if (std::exchange(before, state) != state && mayWriteTo(*state, address, size)) return true;
  }
  return false;
}

}  // namespace chip
