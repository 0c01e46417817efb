// Extensions of the loaded driver, and a client for them.
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <stdexcept>

#include "platform/driver_host/driver_host.h"

std::vector<std::uint8_t> DriverHost::request(const std::string& extension, int minor, std::vector<std::uint32_t> words,
                                              bool local) {
  words.insert(words.begin(), static_cast<std::uint32_t>(minor) << 8 | static_cast<std::uint32_t>(words.size() + 1)
                                                                           << 16);
  XClient client = {.request = reinterpret_cast<const std::uint8_t*>(words.data()),
                    .requestBytes = static_cast<std::uint32_t>(4 * words.size()),
                    .sequence = 1,
                    .isLocal = local,
                    .status = X_SUCCESS,
                    .errorValue = 0};
  reply.clear();
  requestStatus = extensions.at(extension).dispatch(&client);
  return reply;
}

extern "C" {

void LoadExtension(XExtensionModule* module) { module->initialise(); }
int AddExtension(const char* name, int events, int errors, XDispatch* dispatch, XDispatch* swapped, void (*)()) {
  DriverHost::now().extensions[name] = {dispatch, swapped, events, errors};
  return 1;
}
void WriteToClient(XClient* client, std::uint32_t bytes, const void* data) {
  if (const HostClients* clients = DriverHost::now().clients) return clients->answer(client, bytes, data);
  auto& reply = DriverHost::now().reply;
  const auto* first = static_cast<const std::uint8_t*>(data);
  reply.insert(reply.end(), first, first + bytes);
}
void FatalError(const char* format, ...) {
  char text[256];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  throw std::runtime_error(text);
}
int xf86ScreenCount() { return static_cast<int>(DriverHost::now().screens.size()); }

XWindow* xf86LookupWindow(XClient*, std::uint32_t id) {
  if (const HostClients* clients = DriverHost::now().clients) return clients->findWindow(id);
  const auto found = DriverHost::now().windows.find(id);
  return found == DriverHost::now().windows.end() ? nullptr : found->second;
}
int DRIGetDrawableInfo(XServerScreen*, XWindow* window, XDriDrawable* info) {
  if (const HostClients* clients = DriverHost::now().clients) return clients->describe(window, info);
  *info = {.index = 3,
           .stamp = 77,
           .x = window->x,
           .y = window->y,
           .width = 0,
           .height = 0,
           .clipCount = window->clipList.count,
           .clips = window->clipList.boxes};
  return 1;
}
int GlxGetVisuals(int, XGlxVisuals* visuals) {
  DriverHost& host = DriverHost::now();
  host.visualIds.clear();
  const int count = static_cast<int>(host.visualConfigs.size());
  for (int i = 0; i < count; i++) host.visualIds.push_back(host.firstVisualId + static_cast<std::uint32_t>(i));
  *visuals = {count, count, host.visualIds.data(), host.visualPrivates};
  return 1;
}
}
