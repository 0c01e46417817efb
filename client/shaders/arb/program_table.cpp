#include "client/context/shaders/program_table.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "client/context/state/shared_objects.h"
#include "client/entry/contexts/context_updates.h"
#include "client/shaders/fragment/compile/arb_program.h"

namespace {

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

// Frees the context's slot in the table and the programs compiled for it. The last context frees the table.
void leaveTable(ContextRecord* ctx) {
  ArbProgramState& programs = ctx->arbPrograms;
  ProgramNameTable* table = programs.programTable;
  if (!table) return;
  ProgramNameTable::Slot& slot = table->slots[programs.contextSlot];
  const auto retire = [&](const ProgramEntry* entry) {
    if (!entry->fragment) return;
    if (ProgramPrivateData* record = std::exchange(compiledFor(ctx, *entry->fragment), nullptr))
      slot.retired.push_back(record);
  };
  retire(programs.currentFragment);  // its name may have been deleted
  forEachEntry(table, retire);
  freeRetired(ctx);
  __glFreeVertexProgramObjects(ctx);
  releaseProgram(ctx, std::exchange(programs.currentFragment, nullptr));
  slot.context = nullptr;
  if (std::ranges::none_of(table->slots, &ProgramNameTable::Slot::context)) {
    forEachEntry(table, [ctx](ProgramEntry* entry) { releaseProgram(ctx, entry); });
    delete table;
  }
  programs.programTable = nullptr;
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

ProgramEntry* newProgram(ContextRecord* ctx, GLenum target, GLuint name) {
  auto entry = std::make_unique<ProgramEntry>();
  __glInitProgramObject(ctx, entry.get());
  entry->name = name;
  entry->target = target;
  entry->references = 1;
  entry->localParameters.resize(static_cast<std::size_t>(programLimits(ctx, target).localParameters));
  if (target == GL_FRAGMENT_PROGRAM_ARB) {
    entry->fragment = std::make_unique<FragmentProgramObject>();
    __glInitFragmentProgramObject(ctx, entry->fragment.get());
  } else {
    __glInitVertexProgramObject(ctx, entry.get());
  }
  if (name) ctx->arbPrograms.programTable->entries.emplace(name, entry.get());
  return entry.release();
}

void releaseProgram(ContextRecord* ctx, ProgramEntry* entry) {
  if (--entry->references) return;
  __glFreeProgramObject(ctx, entry);
  delete entry;
}

bool replaceBound(ContextRecord* ctx, ProgramEntry*& bound, ProgramEntry* entry) {
  if (bound == entry) return false;
  entry->references++;
  releaseProgram(ctx, std::exchange(bound, entry));
  return true;
}

void bindProgram(ContextRecord* ctx, ProgramEntry* entry) {
  if (entry->target == GL_FRAGMENT_PROGRAM_ARB)
    __glBindFragmentProgramObject(ctx, entry);
  else
    __glBindVertexProgramObject(ctx, entry);
}

extern "C" {

void __glInitProgramObject(ContextRecord*, ProgramEntry* entry) {
  *entry = {};
  entry->length = -1;
}

void __glFreeProgramObject(ContextRecord* ctx, ProgramEntry* entry) {
  if (entry->fragment) __glFreeFragmentProgramObject(ctx, entry->fragment.get());
  if (entry->vertex) __glFreeVertexProgramObject(ctx, entry);
  __glInitProgramObject(ctx, entry);
}

int __glEarlyInitProgramObjects(ContextRecord* ctx) {
  ArbProgramState& programs = ctx->arbPrograms;
  programs.errorPosition = -1;
  setProgramErrorString(ctx, "");
  auto table = std::unique_ptr<ProgramNameTable>(new (std::nothrow) ProgramNameTable);
  if (!table || !programs.errorString) return 0;
  programs.programTable = table.get();
  try {
    takeSlot(ctx, table.get());
    __glEarlyInitVertexProgramObjects(ctx);
    __glEarlyInitFragmentProgramObjects(ctx);
    holdDefaults(ctx);
  } catch (const std::bad_alloc&) {
    forEachEntry(table.get(), [ctx](ProgramEntry* entry) { releaseProgram(ctx, entry); });
    programs.programTable = nullptr;
    return 0;
  }
  table.release();
  return 1;
}

// Called while the chip's state still exists: freeing compiled programs needs it.
void __glFreeProgramObjects(ContextRecord* ctx) {
  const SharedObjects shared(ctx);
  leaveTable(ctx);
  __glFreeFragmentProgramObjects(ctx);
  ctx->imports.free(std::exchange(ctx->arbPrograms.errorString, nullptr));
}

void __glShareProgramObjects(ContextRecord* ctx, ContextRecord* other) {
  ProgramNameTable* table = other->arbPrograms.programTable;
  if (ctx->arbPrograms.programTable == table) return;
  leaveTable(ctx);
  ctx->arbPrograms.programTable = table;
  takeSlot(ctx, table);
  forEachEntry(table, [ctx](ProgramEntry* entry) {
    if (entry->fragment) __glUpdateFragmentProgramObjects(ctx, entry->fragment.get());
  });
  holdDefaults(ctx);
  ctx->arbPrograms.programChanged = true;
}

}  // extern "C"

// Updates can run in another thread while the context is not current, so it compiles the new program at its next draw.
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
