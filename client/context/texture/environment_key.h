// A texture unit's environment in 64 bits. The generated fragment programs of the fixed functions are looked up by
// these keys: what changes such a program must show here. Three fields belong to others: whether the unit has a
// complete texture, its base format, and the kind of its target are written by __glGenericPickTextureUnitEnables.
#pragma once

#include <cstring>

#include "client/context/texture/texture_attribs.h"

// Lowest bit and width.
struct KeyField {
  int shift, width;
};

constexpr KeyField KEY_COMPLETE{0, 1};
constexpr KeyField KEY_MODE{1, 3};
constexpr KeyField KEY_BASE_FORMAT{4, 3};
constexpr KeyField KEY_COMBINE_RGB{7, 4};
constexpr KeyField KEY_RGB_SCALE{11, 2};
constexpr KeyField KEY_COMBINE_ALPHA{13, 4};
constexpr KeyField KEY_ALPHA_SCALE{17, 2};
constexpr KeyField KEY_COMPARE{19, 1};
constexpr KeyField KEY_COMPARE_FAILS{20, 1};  // with another value than 0
constexpr KeyField KEY_COMPARE_FUNC{21, 3};
constexpr KeyField KEY_SOURCE_RGB[3] = {{24, 4}, {28, 4}, {36, 4}};
constexpr KeyField KEY_BUMP_TARGET{33, 3};
constexpr KeyField KEY_SOURCE_ALPHA[3] = {{40, 4}, {44, 4}, {48, 4}};
constexpr KeyField KEY_OPERAND_RGB[3] = {{52, 2}, {54, 2}, {56, 2}};
constexpr KeyField KEY_OPERAND_ALPHA[3] = {{58, 1}, {59, 1}, {60, 1}};
constexpr KeyField KEY_TARGET_KIND{61, 3};

inline void setKey(TextureUnitState& unit, KeyField field, std::uint32_t code) {
  std::uint64_t key;
  std::memcpy(&key, unit.key, sizeof key);
  const std::uint64_t mask = ((std::uint64_t{1} << field.width) - 1) << field.shift;
  key = (key & ~mask) | (std::uint64_t{code} << field.shift & mask);
  std::memcpy(unit.key, &key, sizeof key);
}

inline void setCompareKey(TextureUnitState& unit, const TexParameters& parameters) {
  setKey(unit, KEY_COMPARE, parameters.compareMode != GL_NONE);
  setKey(unit, KEY_COMPARE_FAILS, parameters.compareFailValue != 0);
  setKey(unit, KEY_COMPARE_FUNC, parameters.compareFunc - GL_NEVER);
}

// All fields but those of others, from the unit's environment; nothing is compared.
void resetEnvironmentKey(TextureUnitState& unit);

// Does a combiner of the fixed functions take the secondary colour? Then vertices must carry it.
void updateSecondarySource(ContextRecord* ctx);
