// Cards, the screens on them, and the modules that drive them.
#include <cstring>

#include "platform/driver_host/driver_host.h"

namespace {

DriverHost::Entity& entityAt(int index) { return DriverHost::now().entities.at(static_cast<std::size_t>(index)); }

// Entities keep pointers into `cards`, so a list that has been filled is not built again.
// xf86MatchPciInstances does not scan and sees only cards that were found before it.
void scanBus() {
  constexpr std::uint32_t displayClass = 3;
  auto& cards = DriverHost::now().cards;
  if (!cards.empty()) return;
  for (XPciTag tag = pciFirst(); tag != xNoPciTag; tag = pciNext(tag)) {
    // The top byte of the register at offset 8 is the base class: 0x03000000 >> 24 = 3, a display.
    if (pciReadLong(tag, 8) >> 24 != displayClass) continue;
    // A tag holds the bus from bit 16 on, the device in bits 11 to 15 and the function in bits 8
    // to 10. So 0x10800 is bus 1, device 1, function 0.
    XPciDevice card = {.bus = static_cast<int>(tag >> 16),
                       .device = static_cast<int>(tag >> 11 & 31),
                       .function = static_cast<int>(tag >> 8 & 7),
                       .tag = tag,
                       .vendor = pciReadWord(tag, 0),
                       .chip = pciReadWord(tag, 2),
                       .subsystemVendor = pciReadWord(tag, 0x2C),
                       .subsystemDevice = pciReadWord(tag, 0x2E),
                       .biosBase = pciReadLong(tag, 0x30)};
    // The six base address registers follow each other from 0x10 to 0x24, four bytes apart.
    for (int i = 0; i < 6; i++) card.memoryBase[i] = pciReadLong(tag, 0x10 + 4 * i);
    cards.push_back(card);
  }
}

// Copies the values to memory from the driver's allocator, for callers that receive a plain C
// array. The additional element stays zero and ends a list of pointers. T must be a type that can
// live in raw zeroed memory.
template <class T>
T* listOf(const std::vector<T>& values) {
  auto* list = static_cast<T*>(xf86NeverFail((values.size() + 1) * sizeof(T)));
  std::copy(values.begin(), values.end(), list);
  return list;
}

}  // namespace

extern "C" {

const int xf86SharedVgaResources[] = {0};

void xf86PrintChipsets(const char* driver, const char* message, const XChipset* chipsets) {
  std::string list;
  for (; chipsets->name; chipsets++) list += std::string(list.empty() ? "" : ", ") + chipsets->name;
  xf86DrvMsg(-1, X_INFO, "%s: %s: %s\n", driver, message, list.c_str());
}

void xf86AddDriver(XDriver* driver, void* module, int) {
  driver->module = module;
  DriverHost::now().drivers.push_back(driver);
}
// Only whether the result is null has a meaning: the address is that of a dummy, the same one for
// every module that is not listed as missing.
void* xf86LoadSubModule(XScreen*, const char* name) {
  static char loaded;
  return DriverHost::now().setup.missingModules.contains(name) ? nullptr : &loaded;
}
void xf86ReferenceSymbols(const char* const*) {}
void xf86RequestSymbols(const char* const*) {}
int xf86HasSymbol(const char*) { return 1; }

int xf86HasPciVideo() {
  scanBus();
  return !DriverHost::now().cards.empty();
}
// The list holds pointers to the host's own sections, not copies, so these must stay where they
// are. Without a match the list is null and the result 0.
int xf86DeviceSections(const char* driver, XDevice*** sections) {
  std::vector<XDevice*> found;
  for (XDevice& section : DriverHost::now().sections)
    if (!std::strcmp(section.driver, driver)) found.push_back(&section);
  *sections = found.empty() ? nullptr : listOf(found);
  return static_cast<int>(found.size());
}

// All sections are screens of the first supported card.
int xf86MatchPciInstances(const char*, int vendor, const XChipset*, const XPciChipset* pciChipsets, XDevice** sections,
                          int count, int** entities) {
  DriverHost& host = DriverHost::now();
  std::vector<int> found;
  const auto supports = [&](const XPciDevice& card) {
    // The table ends at the first row whose pciId is not positive.
    for (const XPciChipset* row = pciChipsets; row->pciId > 0; row++)
      if (card.vendor == vendor && card.chip == row->pciId) return true;
    return false;
  };
  for (XPciDevice& card : host.cards) {
    if (!supports(card)) continue;
    host.entities.push_back({.pci = &card});
    // All sections join one entity, whose index is therefore repeated: two sections on entity 0
    // return {0, 0}. A driver can recognise by this that its screens share a card.
    for (int i = 0; i < count; i++) {
      host.entities.back().devices.push_back(sections[i]);
      found.push_back(static_cast<int>(host.entities.size()) - 1);
    }
    break;
  }
  *entities = found.empty() ? nullptr : listOf(found);
  return static_cast<int>(found.size());
}

XScreen* xf86ConfigPciEntity(int entity, const XPciChipset*) {
  DriverHost& host = DriverHost::now();
  // Each screen has an allocation of its own, so the pointer returned below stays valid when the
  // list grows.
  host.screens.push_back(std::make_unique<HostScreen>());
  XScreen& screen = host.screens.back()->screen;
  // The index must equal the position in the list, as screens are looked up by it.
  screen.index = static_cast<int>(host.screens.size()) - 1;
  screen.entity = entity;
  screen.entityCount = 1;
  screen.xDpi = screen.yDpi = 75;
  return &screen;
}
XScreen* xf86ScreenAt(int index) { return &DriverHost::now().screen(index); }

// Allocates a new record on each call. Where several sections share the entity, only the first one
// is reported.
XEntity* xf86GetEntityInfo(int entity) {
  const DriverHost::Entity& found = entityAt(entity);
  auto* info = static_cast<XEntity*>(xf86NeverFail(sizeof(XEntity)));
  *info = {entity, found.pci ? X_BUS_PCI : X_BUS_ISA, found.pci, found.devices.at(0)};
  return info;
}
int xf86RegisterResources(int) { return 0; }
void xf86SetEntitySharable(int entity) { entityAt(entity).sharable = true; }
// Reports the mark set by xf86SetEntitySharable, not whether several screens really use the
// entity.
int xf86IsEntityShared(int entity) { return entityAt(entity).sharable; }
void xf86SetEntityInstance(XScreen* screen, int, int instance) { screen->entityInstance = instance; }
int xf86IsPrimaryDone(int entity) { return entityAt(entity).primaryDone; }
void xf86SetPrimaryDone(int entity, int done) { entityAt(entity).primaryDone = done; }
// Hands out indices, counted across all entities; the slots themselves appear when an entity first
// uses them.
int xf86AllocateEntityPrivate() { return DriverHost::now().entityPrivates++; }
// Grows the entity's list up to `index`, with null in the new slots, so reading a slot that was
// not set gives null. A later call with a higher index may move the list, so the pointer should
// not be kept.
void** xf86EntityPrivateSlot(int entity, int index) {
  std::vector<void*>& privates = entityAt(entity).privates;
  if (privates.size() <= static_cast<std::size_t>(index)) privates.resize(static_cast<std::size_t>(index) + 1);
  return &privates[static_cast<std::size_t>(index)];
}
void* xf86GetEntityPrivate(int entity, int index) { return *xf86EntityPrivateSlot(entity, index); }

const char* xf86TokenName(const XChipset* chipsets, int token) {
  for (; chipsets->name; chipsets++)
    if (chipsets->token == token) return chipsets->name;
  return nullptr;
}
// The name must match exactly, including case; an unknown one gives -1, whereas xf86TokenName
// returns null for an unknown token.
int xf86NameToken(const XChipset* chipsets, const char* name) {
  for (; chipsets->name; chipsets++)
    if (!std::strcmp(chipsets->name, name)) return chipsets->token;
  return -1;
}
int xf86RunInt10(int) { return 0; }
}
