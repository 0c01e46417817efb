#include "platform/xserver/keymap.h"

#define XK_MISCELLANY
#define XK_LATIN1
#include <X11/keysymdef.h>

#include <algorithm>

#include "platform/xserver/requests.h"

namespace xserver {
namespace {

// A row of character keys, with consecutive keycodes.
struct CharacterRow {
  uint8_t first;
  const char *plain, *shifted;
};
constexpr CharacterRow characterRows[] = {
    {10, "1234567890-=", "!@#$%^&*()_+"},
    {24, "qwertyuiop[]", "QWERTYUIOP{}"},
    {38, "asdfghjkl;'`", "ASDFGHJKL:\"~"},
    {51, "\\zxcvbnm,./", "|ZXCVBNM<>?"},
    {65, " ", " "},
};

struct NamedKey {
  uint8_t keycode;
  const char* name;
  uint32_t keysym;
};
#define KEY(keycode, name) \
  { keycode, #name, XK_##name }
constexpr NamedKey namedKeys[] = {
    KEY(9, Escape),      KEY(22, BackSpace),   KEY(23, Tab),         KEY(36, Return),       KEY(37, Control_L),
    KEY(50, Shift_L),    KEY(62, Shift_R),     KEY(63, KP_Multiply), KEY(64, Alt_L),        KEY(65, space),
    KEY(66, Caps_Lock),  KEY(67, F1),          KEY(68, F2),          KEY(69, F3),           KEY(70, F4),
    KEY(71, F5),         KEY(72, F6),          KEY(73, F7),          KEY(74, F8),           KEY(75, F9),
    KEY(76, F10),        KEY(77, Num_Lock),    KEY(78, Scroll_Lock), KEY(79, KP_Home),      KEY(80, KP_Up),
    KEY(81, KP_Page_Up), KEY(82, KP_Subtract), KEY(83, KP_Left),     KEY(84, KP_Begin),     KEY(85, KP_Right),
    KEY(86, KP_Add),     KEY(87, KP_End),      KEY(88, KP_Down),     KEY(89, KP_Page_Down), KEY(90, KP_Insert),
    KEY(91, KP_Delete),  KEY(95, F11),         KEY(96, F12),         KEY(104, KP_Enter),    KEY(105, Control_R),
    KEY(106, KP_Divide), KEY(107, Print),      KEY(108, Alt_R),      KEY(110, Home),        KEY(111, Up),
    KEY(112, Page_Up),   KEY(113, Left),       KEY(114, Right),      KEY(115, End),         KEY(116, Down),
    KEY(117, Page_Down), KEY(118, Insert),     KEY(119, Delete),     KEY(127, Pause),       KEY(133, Super_L),
    KEY(134, Super_R),   KEY(135, Menu),
};
#undef KEY
constexpr uint32_t keypadNumbers[] = {XK_KP_7, XK_KP_8, XK_KP_9, 0,       XK_KP_4, XK_KP_5,      XK_KP_6,
                                      0,       XK_KP_1, XK_KP_2, XK_KP_3, XK_KP_0, XK_KP_Decimal};

Keymap makeKeymap() {
  Keymap map;
  map.keysyms.resize(size_t(maximumKeycode - minimumKeycode + 1) * map.width);
  auto at = [&](uint8_t keycode) { return &map.keysyms[size_t(keycode - minimumKeycode) * map.width]; };
  for (const NamedKey& key : namedKeys) at(key.keycode)[0] = key.keysym;
  for (const CharacterRow& row : characterRows)
    for (uint8_t i = 0; row.plain[i]; ++i) {
      at(row.first + i)[0] = uint8_t(row.plain[i]);
      if (row.shifted[i] != row.plain[i]) at(row.first + i)[1] = uint8_t(row.shifted[i]);
    }
  for (uint8_t i = 0; i < std::size(keypadNumbers); ++i)
    if (keypadNumbers[i]) at(79 + i)[1] = keypadNumbers[i];
  map.modifiers = {{{50, 62}, {66}, {37, 105}, {64, 108}, {77}, {}, {133, 134}, {}}};
  return map;
}

void notifyMapping(uint8_t kind, uint8_t first = 0, uint8_t count = 0) {
  xEvent event{};
  event.u.u.type = MappingNotify;
  event.u.mappingNotify.request = kind;
  event.u.mappingNotify.firstKeyCode = first;
  event.u.mappingNotify.count = count;
  for (auto& client : server.clients)
    if (client && client->setUp) sendEvent(*client, event);
}

}  // namespace

Keymap keymap = makeKeymap();

uint16_t Keymap::modifier(uint8_t keycode) const {
  for (int i = 0; i < modifierCount; ++i)
    if (std::find(modifiers[i].begin(), modifiers[i].end(), keycode) != modifiers[i].end()) return uint16_t(1 << i);
  return 0;
}

std::optional<KeyStroke> findKey(std::string_view name) {
  if (name.size() == 1)
    for (const CharacterRow& row : characterRows)
      for (uint8_t i = 0; row.plain[i]; ++i) {
        if (name[0] == row.plain[i]) return KeyStroke{uint8_t(row.first + i), false};
        if (name[0] == row.shifted[i]) return KeyStroke{uint8_t(row.first + i), true};
      }
  for (const NamedKey& key : namedKeys)
    if (name == key.name) return KeyStroke{key.keycode, false};
  return std::nullopt;
}

void onGetKeyboardMapping(const Request& request) {
  auto& wire = request.as<xGetKeyboardMappingReq>();
  check(wire.firstKeyCode >= minimumKeycode && wire.firstKeyCode + wire.count <= maximumKeycode + 1, BadValue,
        wire.firstKeyCode);
  auto first = keymap.keysyms.begin() + (wire.firstKeyCode - minimumKeycode) * keymap.width;
  std::vector<uint32_t> rows(first, first + wire.count * keymap.width);
  xGetKeyboardMappingReply answer{};
  answer.keySymsPerKeyCode = uint8_t(keymap.width);
  reply(request, answer, bytesOf(rows));
}

void onChangeKeyboardMapping(const Request& request) {
  auto& wire = request.as<xChangeKeyboardMappingReq>();
  auto rows = request.rows<uint32_t>(sizeof(wire));
  int width = wire.keySymsPerKeyCode;
  check(rows.size() == size_t(wire.keyCodes) * width, BadLength);
  check(wire.firstKeyCode >= minimumKeycode && wire.firstKeyCode + wire.keyCodes <= maximumKeycode + 1 && width,
        BadValue, wire.firstKeyCode);
  if (width > keymap.width) {
    std::vector<uint32_t> wider(keymap.keysyms.size() / keymap.width * width);
    for (size_t i = 0; i < keymap.keysyms.size(); ++i)
      wider[i / keymap.width * width + i % keymap.width] = keymap.keysyms[i];
    keymap.keysyms = std::move(wider);
    keymap.width = width;
  }
  for (int key = 0; key < wire.keyCodes; ++key)
    for (int i = 0; i < keymap.width; ++i)
      keymap.keysyms[size_t(wire.firstKeyCode - minimumKeycode + key) * keymap.width + i] =
          i < width ? rows[size_t(key) * width + i] : 0;
  notifyMapping(MappingKeyboard, wire.firstKeyCode, wire.keyCodes);
}

void onGetModifierMapping(const Request& request) {
  size_t maximum = 0;
  for (const auto& keys : keymap.modifiers) maximum = std::max(maximum, keys.size());
  std::vector<uint8_t> rows(maximum * modifierCount);
  for (int i = 0; i < modifierCount; ++i)
    std::copy(keymap.modifiers[i].begin(), keymap.modifiers[i].end(), rows.begin() + long(i * maximum));
  xGetModifierMappingReply answer{};
  answer.numKeyPerModifier = uint8_t(maximum);
  reply(request, answer, rows);
}

void onSetModifierMapping(const Request& request) {
  auto& wire = request.as<xSetModifierMappingReq>();
  auto rows = request.after(sizeof(wire));
  size_t width = wire.numKeyPerModifier;
  check(rows.size() == width * modifierCount, BadLength);
  std::array<std::vector<uint8_t>, modifierCount> modifiers;
  for (size_t i = 0; i < rows.size(); ++i) {
    if (!rows[i]) continue;
    check(rows[i] >= minimumKeycode, BadValue, rows[i]);
    modifiers[i / width].push_back(rows[i]);
  }
  keymap.modifiers = std::move(modifiers);
  xSetModifierMappingReply answer{};
  answer.success = MappingSuccess;
  reply(request, answer);
  notifyMapping(MappingModifier);
}

}  // namespace xserver
