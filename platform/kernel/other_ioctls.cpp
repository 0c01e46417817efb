// Ioctls that do little or nothing in this machine.
#include <chrono>
#include <thread>

#include "kernel/ioctl_handlers.h"
#include "platform/kernel/error_numbers.h"
#include "platform/kernel/file.h"
#include "platform/kernel/module_options.h"
#include "platform/kernel/process.h"

using namespace machine;

extern "C" {

std::uint32_t tarnex_SuperFlags = 0;
void* tarnex_proc_list = nullptr;

int tarnex_module_parm(KeInode*, KeFile*, std::uint32_t, Word argument) {
  ModuleParameterRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  record.text[sizeof record.text - 1] = 0;
  drm_parse_options(record.text);
  return 0;
}

// The chip raises no interrupts.
int drm_irq_busid(KeInode*, KeFile*, std::uint32_t, Word) { return fail(keInvalidArgument); }
int tarnex_install_irq(KeInode*, KeFile*, std::uint32_t, Word) { return 0; }
void _lumox_close_irq(KernelDevice*) {}

int tarnex_wait_for_vertical_retrace(KeInode*, KeFile*, std::uint32_t, Word) {
  using namespace std::chrono;
  constexpr microseconds frame{16667};
  const auto now = duration_cast<microseconds>(steady_clock::now().time_since_epoch());
  std::this_thread::sleep_for(frame - now % frame);
  return 0;
}

int tarnex_sync_dacs(KeInode*, KeFile*, std::uint32_t, Word) { return 0; }

int tarnex_vs_stereo_swap(KeInode*, KeFile*, std::uint32_t, Word) { return fail(keInvalidArgument); }
int tarnex_vs_validate(KeInode*, KeFile*, std::uint32_t, Word) { return fail(keInvalidArgument); }
}
