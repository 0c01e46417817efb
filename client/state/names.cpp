#include "client/context/state/names.h"

#include <algorithm>
#include <atomic>

#include "client/context/context.h"
#include "client/context/entry/framebuffer_objects.h"
#include "client/context/state/buffers.h"
#include "client/context/texture/texture_object.h"

namespace {

const NameTypeRow nameTypes[NAMES_TYPE_COUNT] = {
    {__glDisposeTexObj, __glCheckTexObj, nullptr},  // NAMES_TEXTURES
    {__glDisposeObjBuf, nullptr, nullptr},          // NAMES_OBJECT_BUFFERS
    {__glDisposeObjBuf, nullptr, nullptr},          // NAMES_BUFFER_OBJECTS
    {__glDisposeOccQuery, nullptr, nullptr},        // NAMES_OCCLUSION_QUERIES
    {__glDisposeVisQuery, nullptr, nullptr},        // NAMES_VISIBILITY_QUERIES
    {__glDisposeFramebuffer, nullptr, nullptr},     // NAMES_FRAMEBUFFERS
    {__glDisposeRenderbuffer, nullptr, nullptr},    // NAMES_RENDERBUFFERS
};

constexpr int overflowStep = 8;

// The slot of a name. All null: an overflow name without an entry.
struct Slot {
  NamedObject** object = nullptr;
  NameSlotState* state = nullptr;
  NameOverflowEntry* overflow = nullptr;  // null for a direct name
};

Slot findSlot(NameArray* array, std::uint32_t name) {
  if (name < directNameCount) return {&array->directObjects[name], &array->slots[name].directState, nullptr};
  auto& bucket = array->slots[name % directNameCount];
  for (int i = 0; i < bucket.overflowCount; ++i) {
    NameOverflowEntry& entry = bucket.overflowEntries[i];
    if (entry.name == name) return {&entry.object, &entry.state, &entry};
  }
  return {};
}

// Finds or creates the slot of a name. All null: no memory for a longer bucket.
Slot makeSlot(ContextRecord* ctx, NameArray* array, std::uint32_t name) {
  Slot slot = findSlot(array, name);
  if (slot.state) return slot;
  auto& bucket = array->slots[name % directNameCount];
  const auto begin = bucket.overflowEntries, end = begin + bucket.overflowCount;
  NameOverflowEntry* entry = std::find_if(begin, end, [](const NameOverflowEntry& e) { return e.name == 0; });
  if (entry == end) {
    const int count = bucket.overflowCount;
    const std::size_t size = (count + overflowStep) * sizeof(NameOverflowEntry);
    auto* grown =
        static_cast<NameOverflowEntry*>(begin ? ctx->imports.realloc(begin, size) : ctx->imports.malloc(size));
    if (!grown) return {};
    std::fill_n(grown + count, overflowStep, NameOverflowEntry{});
    bucket.overflowEntries = grown;
    bucket.overflowCount = count + overflowStep;
    entry = grown + count;
  }
  entry->name = name;
  return {&entry->object, &entry->state, entry};
}

enum class Reserved { yes, taken, noMemory };

Reserved __glNamesReserveName(ContextRecord* ctx, NameArray* array, std::uint32_t name) {
  const Slot slot = makeSlot(ctx, array, name);
  if (!slot.state) return Reserved::noMemory;
  if (*slot.state != NAME_FREE) return Reserved::taken;
  *slot.state = NAME_RESERVED;
  return Reserved::yes;
}

using ObjectProcedure = void (*)(ContextRecord* ctx, NamedObject* object);

void __glNamesForEachData(ContextRecord* ctx, NameArray* array, ObjectProcedure procedure) {
  for (std::uint32_t i = 0; i < directNameCount; ++i) {
    if (array->directObjects[i]) procedure(ctx, array->directObjects[i]);
    // Read again each time: the procedure may change the array.
    for (int j = 0; j < array->slots[i].overflowCount; ++j)
      if (NamedObject* object = array->slots[i].overflowEntries[j].object) procedure(ctx, object);
  }
}

}  // namespace

extern "C" {

NameArray* __glNamesNewArray(ContextRecord* ctx, std::uint32_t typeId) {
  auto* array = static_cast<NameArray*>(ctx->imports.malloc(sizeof(NameArray)));
  if (!array) {
    __glSetError(GL_OUT_OF_MEMORY);
    return nullptr;
  }
  array->refCount = 1;
  array->nameHint = 1;  // name 0 is never generated
  array->typeRow = &nameTypes[typeId];
  return array;
}

void __glNamesUseArray(NameArray* array) { ++array->refCount; }

void __glNamesReleaseArray(ContextRecord* ctx, NameArray* array) {
  if (array && --array->refCount == 0) __glNamesFreeArray(ctx, array);
}

void __glNamesFreeArray(ContextRecord* ctx, NameArray* array) {
  __glNamesForEachData(ctx, array, [](ContextRecord* c, NamedObject* object) { __glNamesUnlockData(c, object); });
  for (auto& bucket : array->slots)
    if (bucket.overflowEntries) ctx->imports.free(bucket.overflowEntries);
  ctx->imports.free(array);
}

int __glNamesNewData(ContextRecord* ctx, NameArray* array, GLuint name, void* data) {
  const Slot slot = makeSlot(ctx, array, name);
  if (!slot.state || *slot.state == NAME_BOUND) return 0;
  auto* object = static_cast<NamedObject*>(data);
  object->refCount = 1;
  object->name = name;
  object->type = array->typeRow;
  *slot.object = object;
  *slot.state = NAME_BOUND;
  return 1;
}

void* __glNamesLookupData(NameArray* array, GLuint name) {
  const Slot slot = findSlot(array, name);
  return slot.object ? *slot.object : nullptr;
}

void* __glNamesLockData(NameArray* array, GLuint name) {
  auto* object = static_cast<NamedObject*>(__glNamesLookupData(array, name));
  if (object) ++object->refCount;
  return object;
}

// The last reference disposes of the object, whether it is the name's, a binding's or a lookup's: an object that was
// deleted while in use owns more than its record.
void __glNamesUnlockData(ContextRecord* ctx, void* data) {
  auto* object = static_cast<NamedObject*>(data);
  if (object->refCount == 1 && object->type->dispose)
    object->type->dispose(ctx, object);
  else
    --object->refCount;
}

int __glNamesIsName(ContextRecord*, NameArray* array, GLuint name) {
  return __glNamesLookupData(array, name) != nullptr;
}

// Without memory for any bucket, the remaining names are 0, which no object ever has.
void __glNamesGenNames(ContextRecord* ctx, NameArray* array, GLsizei count, GLuint* names) {
  if (count <= 0) return;
  std::uint32_t candidate = array->nameHint;
  std::uint32_t withoutMemory = 0;
  for (GLsizei i = 0; i < count;) {
    if (withoutMemory == directNameCount) {
      std::fill(names + i, names + count, 0);
      __glSetError(GL_OUT_OF_MEMORY);
      break;
    }
    const Reserved result = candidate ? __glNamesReserveName(ctx, array, candidate) : Reserved::taken;
    withoutMemory = result == Reserved::noMemory ? withoutMemory + 1 : 0;
    if (result == Reserved::yes) names[i++] = candidate;
    ++candidate;
  }
  array->nameHint = candidate;
}

// The name is free at once; the object lives until its last reference is released.
void __glNamesDeleteName(ContextRecord* ctx, NameArray* array, GLuint name) {
  const Slot slot = findSlot(array, name);
  if (!slot.state) return;
  NamedObject* object = *slot.object;
  const bool bound = *slot.state == NAME_BOUND;
  *slot.object = nullptr;
  *slot.state = NAME_FREE;
  if (!bound) return;
  if (slot.overflow) slot.overflow->name = 0;
  if (name) array->nameHint = std::min(array->nameHint, name);
  std::atomic_ref(object->deleted).store(true, std::memory_order_relaxed);  // bindings read it without a lock
  __glNamesUnlockData(ctx, object);
}

void __glNamesDeleteNames(ContextRecord* ctx, NameArray* array, GLsizei count, const GLuint* names) {
  for (GLsizei i = 0; i < count; ++i) __glNamesDeleteName(ctx, array, names[i]);
}

// Nothing calls it: glDeleteTextures and the like delete one name after the other.
void __glNamesDeleteRange(ContextRecord* ctx, NameArray* array, GLuint first, GLsizei count) {
  for (GLsizei i = 0; i < count; ++i) __glNamesDeleteName(ctx, array, first + i);
}

void __glNamesCheckArray(ContextRecord* ctx, NameArray* array) {
  if (array->typeRow->check) __glNamesForEachData(ctx, array, array->typeRow->check);
}

// Nothing calls it.
void __glNamesRecoverArray(ContextRecord* ctx, NameArray* array) {
  if (array->typeRow->recover) __glNamesForEachData(ctx, array, array->typeRow->recover);
}

}  // extern "C"
