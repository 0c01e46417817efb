#include "platform/xserver/atoms.h"

#include <X11/Xatom.h>

#include <deque>

#include "platform/xserver/requests.h"

namespace xserver {
namespace {

struct Atoms {
  std::deque<std::string> names;  // names[0] is atom 1; a deque, because `numbers` has views of the strings
  std::unordered_map<std::string_view, uint32_t> numbers;

  uint32_t add(std::string_view name) {
    names.emplace_back(name);
    return numbers[names.back()] = uint32_t(names.size());
  }
  Atoms() {
    static const char* const predefined[] = {"PRIMARY",
                                             "SECONDARY",
                                             "ARC",
                                             "ATOM",
                                             "BITMAP",
                                             "CARDINAL",
                                             "COLORMAP",
                                             "CURSOR",
                                             "CUT_BUFFER0",
                                             "CUT_BUFFER1",
                                             "CUT_BUFFER2",
                                             "CUT_BUFFER3",
                                             "CUT_BUFFER4",
                                             "CUT_BUFFER5",
                                             "CUT_BUFFER6",
                                             "CUT_BUFFER7",
                                             "DRAWABLE",
                                             "FONT",
                                             "INTEGER",
                                             "PIXMAP",
                                             "POINT",
                                             "RECTANGLE",
                                             "RESOURCE_MANAGER",
                                             "RGB_COLOR_MAP",
                                             "RGB_BEST_MAP",
                                             "RGB_BLUE_MAP",
                                             "RGB_DEFAULT_MAP",
                                             "RGB_GRAY_MAP",
                                             "RGB_GREEN_MAP",
                                             "RGB_RED_MAP",
                                             "STRING",
                                             "VISUALID",
                                             "WINDOW",
                                             "WM_COMMAND",
                                             "WM_HINTS",
                                             "WM_CLIENT_MACHINE",
                                             "WM_ICON_NAME",
                                             "WM_ICON_SIZE",
                                             "WM_NAME",
                                             "WM_NORMAL_HINTS",
                                             "WM_SIZE_HINTS",
                                             "WM_ZOOM_HINTS",
                                             "MIN_SPACE",
                                             "NORM_SPACE",
                                             "MAX_SPACE",
                                             "END_SPACE",
                                             "SUPERSCRIPT_X",
                                             "SUPERSCRIPT_Y",
                                             "SUBSCRIPT_X",
                                             "SUBSCRIPT_Y",
                                             "UNDERLINE_POSITION",
                                             "UNDERLINE_THICKNESS",
                                             "STRIKEOUT_ASCENT",
                                             "STRIKEOUT_DESCENT",
                                             "ITALIC_ANGLE",
                                             "X_HEIGHT",
                                             "QUAD_WIDTH",
                                             "WEIGHT",
                                             "POINT_SIZE",
                                             "RESOLUTION",
                                             "COPYRIGHT",
                                             "NOTICE",
                                             "FONT_NAME",
                                             "FAMILY_NAME",
                                             "FULL_NAME",
                                             "CAP_HEIGHT",
                                             "WM_CLASS",
                                             "WM_TRANSIENT_FOR"};
    static_assert(std::size(predefined) == XA_LAST_PREDEFINED);
    for (const char* name : predefined) add(name);
  }
} atoms;

}  // namespace

uint32_t internAtom(std::string_view name, bool onlyIfExists) {
  auto found = atoms.numbers.find(name);
  if (found != atoms.numbers.end()) return found->second;
  return onlyIfExists ? 0 : atoms.add(name);
}

const std::string& atomName(uint32_t atom) {
  check(atom && atom <= atoms.names.size(), BadAtom, atom);
  return atoms.names[atom - 1];
}

void onInternAtom(const Request& request) {
  auto& wire = request.as<xInternAtomReq>();
  auto text = request.after(sizeof(wire), wire.nbytes);
  check(wire.onlyIfExists <= 1, BadValue, wire.onlyIfExists);
  xInternAtomReply answer{};
  answer.atom = internAtom({reinterpret_cast<const char*>(text.data()), wire.nbytes}, wire.onlyIfExists);
  reply(request, answer);
}

void onGetAtomName(const Request& request) {
  const std::string& name = atomName(request.as<xResourceReq>().id);
  xGetAtomNameReply answer{};
  answer.nameLength = uint16_t(name.size());
  reply(request, answer, bytesOf(name));
}

}  // namespace xserver
