// Window properties, through which clients exchange data.
#include <algorithm>

#include "platform/xserver/atoms.h"
#include "platform/xserver/events.h"
#include "platform/xserver/requests.h"

namespace xserver {
namespace {

constexpr size_t largestProperty = 64u << 20;

}  // namespace

void notifyProperty(Window& window, uint32_t atom, uint8_t state) {
  xEvent event = makeEvent(PropertyNotify);
  event.u.property.window = window.id;
  event.u.property.atom = atom;
  event.u.property.time = now();
  event.u.property.state = state;
  deliver(window, event, PropertyChangeMask);
}

void onChangeProperty(const Request& request) {
  auto& wire = request.as<xChangePropertyReq>();
  check(wire.format == 8 || wire.format == 16 || wire.format == 32, BadValue, wire.format);
  check(wire.mode <= PropModeAppend, BadValue, wire.mode);
  uint64_t size = uint64_t(wire.nUnits) * wire.format / 8;
  auto data = request.after(sizeof(wire));
  check(data.size() == ((size + 3) & ~uint64_t(3)), BadLength);
  data = data.first(size);
  auto window = find<Window>(wire.window);
  checkAtom(wire.property);
  checkAtom(wire.type);
  auto found = window->properties.find(wire.property);
  if (found == window->properties.end() || wire.mode == PropModeReplace) {
    window->properties[wire.property] = {wire.type, wire.format, {data.begin(), data.end()}};
  } else {
    Property& property = found->second;
    check(property.type == wire.type && property.format == wire.format, BadMatch);
    check(property.data.size() + size <= largestProperty, BadAlloc);
    property.data.insert(wire.mode == PropModePrepend ? property.data.begin() : property.data.end(), data.begin(),
                         data.end());
  }
  notifyProperty(*window, wire.property, PropertyNewValue);
}

void onDeleteProperty(const Request& request) {
  auto& wire = request.as<xDeletePropertyReq>();
  auto window = find<Window>(wire.window);
  checkAtom(wire.property);
  if (window->properties.erase(wire.property)) notifyProperty(*window, wire.property, PropertyDelete);
}

void onGetProperty(const Request& request) {
  auto& wire = request.as<xGetPropertyReq>();
  auto window = find<Window>(wire.window);
  checkAtom(wire.property);
  if (wire.type != AnyPropertyType) checkAtom(wire.type);
  xGetPropertyReply answer{};
  auto found = window->properties.find(wire.property);
  if (found == window->properties.end()) return reply(request, answer);
  const Property& property = found->second;
  answer.propertyType = property.type;
  answer.format = property.format;
  size_t size = property.data.size();
  if (wire.type != AnyPropertyType && wire.type != property.type) {
    answer.bytesAfter = uint32_t(size);
    return reply(request, answer);
  }
  uint64_t start = uint64_t(wire.longOffset) * 4;
  check(start <= size, BadValue, wire.longOffset);
  size_t length = size_t(std::min<uint64_t>(size - start, uint64_t(wire.longLength) * 4));
  answer.bytesAfter = uint32_t(size - start - length);
  answer.nItems = uint32_t(length / (property.format / 8));
  reply(request, answer, std::span(property.data).subspan(start, length));
  if (wire.c_delete && !answer.bytesAfter) {
    window->properties.erase(found);
    notifyProperty(*window, wire.property, PropertyDelete);
  }
}

void onListProperties(const Request& request) {
  auto window = find<Window>(request.as<xResourceReq>().id);
  std::vector<uint32_t> atoms;
  for (const auto& [atom, property] : window->properties) atoms.push_back(atom);
  xListPropertiesReply answer{};
  answer.nProperties = uint16_t(atoms.size());
  reply(request, answer, bytesOf(atoms));
}

void onRotateProperties(const Request& request) {
  auto& wire = request.as<xRotatePropertiesReq>();
  auto atoms = request.rows<uint32_t>(sizeof(wire));
  check(atoms.size() == wire.nAtoms, BadLength);
  auto window = find<Window>(wire.window);
  std::vector<Property> values;
  for (size_t i = 0; i < atoms.size(); ++i) {
    checkAtom(atoms[i]);
    check(window->properties.contains(atoms[i]) && std::count(atoms.begin(), atoms.end(), atoms[i]) == 1, BadMatch);
    values.push_back(window->properties[atoms[i]]);
  }
  if (atoms.empty()) return;
  int count = int(atoms.size()), by = (wire.nPositions % count + count) % count;
  if (!by) return;
  for (int i = 0; i < count; ++i) {
    uint32_t target = atoms[size_t((i + by) % count)];
    window->properties[target] = values[size_t(i)];
    notifyProperty(*window, target, PropertyNewValue);
  }
}

}  // namespace xserver
