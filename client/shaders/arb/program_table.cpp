#include "client/shaders/arb/program_table.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "client/core/current_context.h"
#include "client/core/optional.h"
#include "client/entry/context_updates.h"
#include "client/shaders/fragment/arb_program.h"
#include "client/state/shared_objects.h"

namespace {

ProgramEntry* newDefault(const ContextRecord* ctx, GLenum target) {
  auto* entry = new ProgramEntry{.target = target};
  const bool fragment = target == GL_FRAGMENT_PROGRAM_ARB;
  entry->localParameters.resize(fragment ? static_cast<std::size_t>(ctx->fragmentPrograms.limits.localParameters)
                                         : maxVertexEnvParameters);
  if (fragment) entry->fragment = std::make_unique<FragmentProgramObject>();
  return entry;
}

void loadEmptyProgram(ContextRecord* ctx, ProgramEntry* entry) {
  __glParseFragmentProgram("!!ARBfp1.0\nEND\n", ctx->fragmentPrograms.limits, ctx->limits, entry->fragment->parsed);
}

void takeSlot(ContextRecord* ctx, ProgramNameTable* table) {
  const auto free = std::ranges::find(table->slots, nullptr, &ProgramNameTable::Slot::context);
  ctx->arbPrograms.contextSlot = static_cast<std::uint32_t>(free - table->slots.begin());
  if (free == table->slots.end())
    table->slots.push_back({ctx, {}});
  else
    free->context = ctx;
}

template <class Do>
void forEachEntry(ProgramNameTable* table, Do&& run) {
  for (ProgramEntry* entry : {table->defaultVertex, table->defaultFragment, table->emptyFragment})
    if (entry) run(entry);
  for (const auto& [name, entry] : table->entries) run(entry);
}

void holdDefaults(ContextRecord* ctx) {
  ArbProgramState& programs = ctx->arbPrograms;
  programs.currentVertex = programs.programTable->defaultVertex;
  programs.currentFragment = programs.programTable->defaultFragment;
  programs.currentVertex->references++;
  programs.currentFragment->references++;
}

// The context's compiled programs go with its slot, and the table with its last context.
void leaveTable(ContextRecord* ctx) {
  ArbProgramState& programs = ctx->arbPrograms;
  ProgramNameTable* table = programs.programTable;
  if (!table) return;
  for (ProgramEntry* entry : {programs.currentVertex, programs.currentFragment})
    if (entry) releaseProgram(ctx, entry);
  programs.currentVertex = programs.currentFragment = nullptr;

  ProgramNameTable::Slot& slot = table->slots[programs.contextSlot];
  forEachEntry(table, [&](ProgramEntry* entry) {
    if (!entry->fragment || entry->fragment->compiled.size() <= programs.contextSlot) return;
    ProgramPrivateData*& record = entry->fragment->compiled[programs.contextSlot];
    if (record) slot.retired.push_back(std::exchange(record, nullptr));
  });
  freeRetired(ctx);
  slot.context = nullptr;
  programs.programTable = nullptr;
  if (std::ranges::any_of(table->slots, &ProgramNameTable::Slot::context)) return;
  forEachEntry(table, [&](ProgramEntry* entry) { releaseProgram(ctx, entry); });
  delete table;
}

}  // namespace

void setProgramErrorString(ContextRecord* ctx, const char* text) {
  const std::size_t size = std::strlen(text) + 1;
  char* copy = static_cast<char*>(ctx->imports.malloc(size));
  if (copy) std::memcpy(copy, text, size);
  ctx->imports.free(std::exchange(ctx->arbPrograms.errorString, copy));
}

void freeRetired(ContextRecord* ctx) {
  auto& retired = ctx->arbPrograms.programTable->slots[ctx->arbPrograms.contextSlot].retired;
  for (ProgramPrivateData* record : std::exchange(retired, {})) discardCompiled(ctx, record);
}

void retireCompiled(ContextRecord* ctx, FragmentProgramObject& object) {
  auto& slots = ctx->arbPrograms.programTable->slots;
  for (std::size_t i = 0; i < object.compiled.size(); i++)
    if (object.compiled[i]) slots[i].retired.push_back(std::exchange(object.compiled[i], nullptr));
}

void releaseProgram(ContextRecord* ctx, ProgramEntry* entry) {
  if (--entry->references) return;
  if (entry->fragment && ctx->arbPrograms.programTable) retireCompiled(ctx, *entry->fragment);
  if (entry->vertex) __glFreeVertexProgramObject(ctx, entry);
  delete entry;
}

FragmentProgramObject& fragmentProgramInUse(const ContextRecord* ctx) {
  FragmentProgramObject& bound = *ctx->arbPrograms.currentFragment->fragment;
  return bound.parsed.valid ? bound : *ctx->arbPrograms.programTable->emptyFragment->fragment;
}

void bindProgram(ContextRecord* ctx, ProgramEntry* entry) {
  const bool fragment = entry->target == GL_FRAGMENT_PROGRAM_ARB;
  ProgramEntry*& current = fragment ? ctx->arbPrograms.currentFragment : ctx->arbPrograms.currentVertex;
  // Not for a sleeping context: what it has on the chip is put right in its own thread.
  if (fragment && ctx == currentContext()) freeRetired(ctx);
  if (current == entry) return;
  entry->references++;
  releaseProgram(ctx, std::exchange(current, entry));
  if (fragment) {
    __glSetupFragmentProgramDerivedState(ctx);
    ctx->arbPrograms.programChanged = true;
  } else {
    __glBindVertexProgramObject(ctx, entry);
    if (!ctx->attribs.enables.flags[ENABLE_VERTEX_PROGRAM]) return;
    markGroup(ctx, DIRTY_VERTEX_PROGRAM);
    ctx->dirty.dirtyVertexProgramParts |= VERTEX_PROGRAM_ALL;
  }
}

extern "C" {

int __glEarlyInitProgramObjects(ContextRecord* ctx) {
  ArbProgramState& programs = ctx->arbPrograms;
  callOptional(ctx->chip.fragment.initProgramState, ctx);
  programs.errorPosition = -1;
  setProgramErrorString(ctx, "");
  auto table = std::unique_ptr<ProgramNameTable>(new (std::nothrow) ProgramNameTable);
  if (!table || !programs.errorString) return 0;
  try {
    programs.programTable = table.get();
    table->slots.push_back({ctx, {}});
    programs.contextSlot = 0;
    table->defaultVertex = newDefault(ctx, GL_VERTEX_PROGRAM_ARB);
    table->defaultFragment = newDefault(ctx, GL_FRAGMENT_PROGRAM_ARB);
    table->emptyFragment = newDefault(ctx, GL_FRAGMENT_PROGRAM_ARB);
    loadEmptyProgram(ctx, table->emptyFragment);
    holdDefaults(ctx);
  } catch (const std::bad_alloc&) {
    for (ProgramEntry* entry : {table->defaultVertex, table->defaultFragment, table->emptyFragment}) delete entry;
    programs.programTable = nullptr;
    return 0;
  }
  table.release();
  return 1;
}

void __glInitVertexProgramObjects(ContextRecord* ctx) {
  const SharedObjects shared(ctx);
  bindProgram(ctx, ctx->arbPrograms.programTable->defaultVertex);
}

// The empty program is as it was made: other contexts may be drawing with it.
void __glInitFragmentProgramObjects(ContextRecord* ctx) {
  const SharedObjects shared(ctx);
  bindProgram(ctx, ctx->arbPrograms.programTable->defaultFragment);
  ctx->arbPrograms.programChanged = true;
}

void __glFreeProgramObjects(ContextRecord* ctx) {
  const SharedObjects shared(ctx);
  leaveTable(ctx);
  callOptional(ctx->chip.fragment.freeProgramState, ctx);
  ctx->imports.free(std::exchange(ctx->arbPrograms.errorString, nullptr));
}

void __glShareProgramObjects(ContextRecord* ctx, ContextRecord* other) {
  if (ctx->arbPrograms.programTable == other->arbPrograms.programTable) return;
  leaveTable(ctx);
  ctx->arbPrograms.programTable = other->arbPrograms.programTable;
  takeSlot(ctx, ctx->arbPrograms.programTable);
  holdDefaults(ctx);
  ctx->arbPrograms.programChanged = true;
}

}  // extern "C"

// The new program is compiled when the context next draws: this may run while it sleeps, in somebody else's thread.
const SharedChanges programChanges = {[](const ContextRecord* a, const ContextRecord* b) {
                                        return a->arbPrograms.programTable == b->arbPrograms.programTable;
                                      },
                                      [](ContextRecord* ctx, ContextUpdate type, std::uintptr_t argument) {
                                        const ArbProgramState& programs = ctx->arbPrograms;
                                        const auto* entry = reinterpret_cast<const ProgramEntry*>(argument);
                                        if (type == UPDATE_FRAGMENT_PROGRAM && programs.currentFragment == entry) {
                                          __glSetupFragmentProgramDerivedState(ctx);
                                          ctx->arbPrograms.programChanged = true;
                                        }
                                        if (type == FRAGMENT_PROGRAM_DELETED && programs.currentFragment == entry)
                                          bindProgram(ctx, programs.programTable->defaultFragment);
                                        if (type == VERTEX_PROGRAM_DELETED && programs.currentVertex == entry)
                                          bindProgram(ctx, programs.programTable->defaultVertex);
                                      }};
