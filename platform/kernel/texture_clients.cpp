#include "platform/kernel/texture_clients.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "kernel/ioctl_handlers.h"
#include "platform/kernel/error_numbers.h"
#include "platform/kernel/ids.h"
#include "platform/kernel/process.h"

using namespace machine;

namespace {

std::mutex lock;
std::map<std::uint32_t, KeFile*> liveClients;
std::vector<std::uint32_t> deadClients;  // not reported yet

}  // namespace

bool machine::isDeathUnreported(std::uint32_t id) {
  std::lock_guard guard(lock);
  return std::find(deadClients.begin(), deadClients.end(), id) != deadClients.end();
}

void machine::releaseTextureClients(KeFile* file) {
  std::lock_guard guard(lock);
  FileState& state = stateOf(file);
  if (state.deadClient) deadClients.push_back(state.deadClient);  // it died before it deleted those textures
  state.deadClient = 0;
  for (auto client = liveClients.begin(); client != liveClients.end();) {
    const auto next = std::next(client);
    if (client->second == file) {
      deadClients.push_back(client->first);
      liveClients.erase(client);
    }
    client = next;
  }
}

extern "C" {

int tarnex_register_texture(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  FileState& state = stateOf(file);
  TextureRegistration record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  if (!ownsMutex(state.device, &state, record.id)) return fail(keInvalidArgument);
  std::lock_guard guard(lock);
  liveClients[record.id] = file;
  record.answer = deadClients.empty() ? 0 : static_cast<std::int32_t>(deadClients.front());
  if (!store(argument, record)) return fail(keBadAddress);
  if (state.deadClient) freeId(state.deadClient);
  state.deadClient = static_cast<std::uint32_t>(record.answer);
  if (!deadClients.empty()) deadClients.erase(deadClients.begin());
  return 0;
}

int tarnex_unregister_texture(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  std::uint32_t id;
  if (!fetch(id, argument)) return fail(keBadAddress);
  std::lock_guard guard(lock);
  const auto client = liveClients.find(id);
  if (client == liveClients.end() || client->second != file) return fail(keInvalidArgument);
  liveClients.erase(client);
  return 0;
}

void tarnex_unregister_all_textures(KernelDevice*) {
  std::lock_guard guard(lock);
  for (const std::uint32_t id : deadClients) freeId(id);
  deadClients.clear();
  liveClients.clear();
}
}
