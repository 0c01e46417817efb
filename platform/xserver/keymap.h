// The keyboard: which keys there are, what they mean, and which of them are modifiers.
#pragma once
#include <array>
#include <optional>
#include <string_view>
#include <vector>

#include "platform/xserver/input.h"

namespace xserver {

inline constexpr int modifierCount = 8;  // Shift, Lock, Control, Mod1 to Mod5

struct Keymap {
  int width = 2;                                              // meanings a key
  std::vector<uint32_t> keysyms;                              // `width` for each keycode from minimumKeycode on
  std::array<std::vector<uint8_t>, modifierCount> modifiers;  // keycodes

  uint32_t keysym(uint8_t keycode, int column = 0) const {
    return keysyms[size_t(keycode - minimumKeycode) * width + column];
  }
  uint16_t modifier(uint8_t keycode) const;  // its bit, or 0
};
extern Keymap keymap;

struct KeyStroke {
  uint8_t keycode;
  bool shift;
};
// The key that gives a character ("a", "A", "%") or has a name ("Return", "F1").
std::optional<KeyStroke> findKey(std::string_view name);

}  // namespace xserver
