#include "client/state/second_validation.h"

#include <cstring>
#include <optional>
#include <string>

#include "client/context/context.h"
#include "client/state/stages.h"

namespace {

// What follows from the state and nothing else.
struct Derived {
  RegisterShadow registers;
  std::uint32_t vertexFormat;
  std::uint32_t processorTransforms, processorDraws;

  explicit Derived(const ContextRecord* ctx)
      : registers(ctx->chipContext.shadow),
        vertexFormat(ctx->chipContext.vertexFormat),
        processorTransforms(ctx->path.softwareTransform),
        processorDraws(ctx->path.softwareRaster) {}
};

struct Difference {
  std::string what;
  std::uint32_t before, after;
};

std::optional<Difference> difference(const Derived& before, const Derived& after) {
  if (before.processorTransforms != after.processorTransforms)
    return Difference{"who transforms", before.processorTransforms, after.processorTransforms};
  if (before.processorDraws != after.processorDraws)
    return Difference{"who draws", before.processorDraws, after.processorDraws};
  if (before.processorDraws) return {};
  for (std::uint32_t address = RegisterShadow::first; address < RegisterShadow::end; address += 4) {
    // The store of pixel programs places each where there is room.
    if (before.registers[address] == after.registers[address] || address == REG_PROGRAM_BASE) continue;
    char name[16];
    std::snprintf(name, sizeof name, "register %04X", address);
    return Difference{name, before.registers[address], after.registers[address]};
  }
  if (before.vertexFormat != after.vertexFormat)
    return Difference{"the vertex format", before.vertexFormat, after.vertexFormat};
  return {};
}

void preparePrimitive(ContextRecord* ctx, GLenum mode) {
  const bool emulated = ctx->chipContext.stippleKind || ctx->attribs.enables.flags[ENABLE_POINT_SPRITE];
  if (emulated && !ctx->path.softwareRaster && ctx->chip.stippleValidatePrim) ctx->chip.stippleValidatePrim(ctx, mode);
}

// And what follows from the kind of primitive.
void validate(ContextRecord* ctx, GLenum mode) {
  ctx->dirty.validateNeeded = 0;
  ctx->procs.validate(ctx);
  preparePrimitive(ctx, mode);
}

// The groups of state that make the same difference alone.
std::string groupsBehind(ContextRecord* ctx, GLenum mode, const Derived& before, const Difference& found) {
  std::string names;
  const auto look = [&](const char* name, auto mark) {
    std::memcpy(ctx->chipContext.shadow.image, before.registers.image, sizeof before.registers.image);
    mark();
    markChanged(ctx);
    validate(ctx, mode);
    const auto now = difference(before, Derived(ctx));
    if (now && now->what == found.what && now->after == found.after) names += std::string(" ") + name;
  };
#define GROUP(number, mask, bit, name) look(#name, [ctx] { queueGroup(ctx, DIRTY_##name); });
  STATE_GROUPS(GROUP)
#undef GROUP
  return names.empty() ? " none alone" : names;
}

}  // namespace

void validateAgain(ContextRecord* ctx, GLenum mode) {
  static std::uint32_t draws = 0;
  static const bool all = getenv("CHECK_ALL");
  if ((!all && (++draws * 0x9E3779B9u) >> 29) || ctx->misc.sharing || ctx->dirty.validateNeeded) return;
  preparePrimitive(ctx, mode);
  const Derived before(ctx);
  __glMarkAllStateDirty(ctx);
  validate(ctx, mode);
  const Derived after(ctx);
  const auto found = difference(before, after);
  if (!found) return;
  const std::string groups = groupsBehind(ctx, mode, before, *found);
  if (getenv("CHECK_ON")) {
    for (std::uint32_t address = RegisterShadow::first; address < RegisterShadow::end; address += 4)
      if (before.registers[address] != after.registers[address]) fprintf(stderr, " %04X:%08X>%08X", address, before.registers[address], after.registers[address]);
    fprintf(stderr, "second validation: %s was %08X, now %08X; groups:%s; route %d em %d transf %d vstage %d fstage %d stipple %d kind %d enables %llx\n", found->what.c_str(), found->before, found->after, groups.c_str(),
            (int)ctx->chipContext.path.route, (int)ctx->chipContext.path.emulationMode, before.processorTransforms, (int)vertexStage(ctx), (int)fragmentStage(ctx), ctx->chipContext.stippleUnit, ctx->chipContext.stippleKind, (unsigned long long)ctx->attribs.enables.flags.bits);
    return;
  }
  failSelfCheck("a second validation changes %s from %08X to %08X. Groups of state that do so:%s", found->what.c_str(),
                found->before, found->after, groups.c_str());
}
