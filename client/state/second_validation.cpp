#include "client/state/second_validation.h"

#include <cstring>
#include <optional>
#include <string>

#include "client/context/context.h"

namespace {

// What follows from the state and nothing else.
struct Derived {
  RegisterShadow registers;
  FfxProgramKey vertexKey;
  std::uint32_t fragmentKey, vertexFormat;
  std::uint32_t processorTransforms, processorDraws;

  explicit Derived(const ContextRecord* ctx)
      : registers(ctx->chipContext.shadow),
        vertexKey(ctx->vertexPrograms.ffxKey),
        fragmentKey(ctx->misc.fixedFragmentKey),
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
  for (std::uint32_t address = RegisterShadow::first; address < RegisterShadow::end; address += 4) {
    if (before.registers[address] == after.registers[address]) continue;
    char name[16];
    std::snprintf(name, sizeof name, "register %04X", address);
    return Difference{name, before.registers[address], after.registers[address]};
  }
  if (before.vertexFormat != after.vertexFormat)
    return Difference{"the vertex format", before.vertexFormat, after.vertexFormat};
  if (before.fragmentKey != after.fragmentKey)
    return Difference{"the fragment key", before.fragmentKey, after.fragmentKey};
  for (std::size_t i = 0; i < sizeof before.vertexKey / 4; i++) {
    std::uint32_t a, b;
    std::memcpy(&a, reinterpret_cast<const char*>(&before.vertexKey) + 4 * i, 4);
    std::memcpy(&b, reinterpret_cast<const char*>(&after.vertexKey) + 4 * i, 4);
    if (a != b) return Difference{"the vertex key's word " + std::to_string(i), a, b};
  }
  return {};
}

void validate(ContextRecord* ctx) {
  ctx->dirty.validateNeeded = 0;
  ctx->procs.validate(ctx);
}

// The groups of state that make the same difference alone.
std::string groupsBehind(ContextRecord* ctx, const Derived& before, const Difference& found) {
  std::string names;
  const auto look = [&](const char* name, auto mark) {
    std::memcpy(ctx->chipContext.shadow.image, before.registers.image, sizeof before.registers.image);
    mark();
    markChanged(ctx);
    validate(ctx);
    const auto now = difference(before, Derived(ctx));
    if (now && now->what == found.what && now->after == found.after) names += std::string(" ") + name;
  };
#define GROUP(number, mask, bit, name) look(#name, [ctx] { queueGroup(ctx, DIRTY_##name); });
  STATE_GROUPS(GROUP)
#undef GROUP
  return names.empty() ? " none alone" : names;
}

}  // namespace

void validateAgain(ContextRecord* ctx) {
  static std::uint32_t draws = 0;
  if ((++draws * 0x9E3779B9u) >> 29 || ctx->misc.sharing || ctx->dirty.validateNeeded) return;
  const Derived before(ctx);
  __glMarkAllStateDirty(ctx);
  validate(ctx);
  const auto found = difference(before, Derived(ctx));
  if (!found) return;
  const std::string groups = groupsBehind(ctx, before, *found);
  if (getenv("CHECK_ON")) {
    fprintf(stderr, "second validation: %s was %08X, now %08X; groups:%s; route %d em %d\n", found->what.c_str(), found->before, found->after, groups.c_str(),
            (int)ctx->chipContext.path.route, (int)ctx->chipContext.path.emulationMode);
    return;
  }
  failSelfCheck("a second validation changes %s from %08X to %08X. Groups of state that do so:%s", found->what.c_str(),
                found->before, found->after, groups.c_str());
}
