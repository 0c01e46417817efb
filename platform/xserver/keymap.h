// The keyboard mapping: keys, their keysyms, and modifiers.
#pragma once
#include <array>
#include <optional>
#include <string_view>
#include <vector>

#include "platform/xserver/input.h"

namespace xserver {

inline constexpr int modifierCount = 8;  // Shift, Lock, Control, Mod1 to Mod5

struct Keymap {
  int width = 2;                                              // keysyms per key
  std::vector<uint32_t> keysyms;                              // `width` per keycode, starting at minimumKeycode
  std::array<std::vector<uint8_t>, modifierCount> modifiers;  // keycodes

  uint32_t keysym(uint8_t keycode, int column = 0) const {
    return keysyms[size_t(keycode - minimumKeycode) * width + column];
  }
  uint16_t modifier(uint8_t keycode) const;  // mask of its modifier; 0: none
};
extern Keymap keymap;

struct KeyStroke {
  uint8_t keycode;
  bool shift;
};
// Finds the key of a character ("a", "A", "%") or of a name ("Return", "F1").
std::optional<KeyStroke> findKey(std::string_view name);

}  // namespace xserver
