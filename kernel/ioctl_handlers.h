// Table of all ioctls: slot (the low byte of the command), handler, whether the file must be authenticated, whether
// only administrators may call it. Handlers that are not in the kernel objects belong to the rest of the module.
#pragma once

#include "kernel/os_layer.h"

// clang-format off
#define TARNEX_IOCTLS(ROW) \
  ROW(0x00, tarnex_version, 0, 0) \
  ROW(0x01, drm_getunique, 0, 0) \
  ROW(0x02, drm_getmagic, 0, 0) \
  ROW(0x03, drm_irq_busid, 0, 1) \
  ROW(0x10, drm_setunique, 1, 1) \
  ROW(0x11, drm_authmagic, 1, 1) \
  ROW(0x15, drm_addmap, 1, 1) \
  ROW(0x1B, drm_rmmap, 1, 1) \
  ROW(0x20, tarnex_addctx, 1, 1) \
  ROW(0x21, tarnex_rmctx, 1, 1) \
  ROW(0x22, tarnex_modctx, 1, 1) \
  ROW(0x23, tarnex_getctx, 1, 0) \
  ROW(0x24, tarnex_switch_context, 1, 1) \
  ROW(0x25, tarnex_noop, 1, 1) \
  ROW(0x26, tarnex_resctx, 1, 0) \
  ROW(0x27, drm_adddraw, 1, 1) \
  ROW(0x28, drm_rmdraw, 1, 1) \
  ROW(0x2A, tarnex_lock, 1, 0) \
  ROW(0x2B, tarnex_unlock, 1, 0) \
  ROW(0x30, drm_agp_acquire, 1, 1) \
  ROW(0x31, drm_agp_release, 1, 1) \
  ROW(0x32, drm_agp_enable, 1, 1) \
  ROW(0x33, drm_agp_info, 1, 1) \
  ROW(0x34, drm_agp_alloc, 1, 1) \
  ROW(0x35, drm_agp_free, 1, 1) \
  ROW(0x36, drm_agp_bind, 1, 1) \
  ROW(0x37, drm_agp_unbind, 1, 1) \
  ROW(0x40, tarnex_alloc_bufs, 1, 0) \
  ROW(0x41, tarnex_free_bufs, 1, 0) \
  ROW(0x45, tarnex_agp_lock_pages, 1, 0) \
  ROW(0x46, tarnex_alloc_mutex, 1, 0) \
  ROW(0x47, tarnex_free_mutex, 1, 0) \
  ROW(0x48, tarnex_register_texture, 1, 0) \
  ROW(0x49, tarnex_unregister_texture, 1, 0) \
  ROW(0x4A, tarnex_enable_auth, 1, 1) \
  ROW(0x4B, tarnex_lock_memory, 1, 0) \
  ROW(0x4C, tarnex_unlock_memory, 1, 0) \
  ROW(0x4D, tarnex_flush_cache, 1, 0) \
  ROW(0x4E, tarnex_module_parm, 1, 1) \
  ROW(0x4F, drm_rmmap, 1, 1) \
  ROW(0x50, tarnex_kernel_info, 1, 0) \
  ROW(0x51, tarnex_verify_area, 1, 0) \
  ROW(0x52, tarnex_agpsup_getcaps, 1, 1) \
  ROW(0x53, tarnex_cp_init, 1, 1) \
  ROW(0x54, tarnex_query_hw_caps, 1, 0) \
  ROW(0x55, tarnex_modify_ldt, 1, 1) \
  ROW(0x56, tarnex_bufmeminfo, 1, 0) \
  ROW(0x57, tarnex_get_lockid, 1, 0) \
  ROW(0x58, tarnex_set_cap_ipc_lock, 1, 0) \
  ROW(0x59, tarnex_restore_cap, 1, 0) \
  ROW(0x5A, tarnex_set_block_mode, 0, 1) \
  ROW(0x5B, tarnex_umm_init, 1, 1) \
  ROW(0x5C, tarnex_wait_for_vertical_retrace, 1, 0) \
  ROW(0x5D, tarnex_install_irq, 1, 1) \
  ROW(0x5E, tarnex_vs_stereo_swap, 1, 0) \
  ROW(0x5F, tarnex_vs_validate, 1, 0) \
  ROW(0x60, tarnex_modify_buf, 1, 0) \
  ROW(0x61, tarnex_sync_dacs, 1, 1) \
  ROW(0x62, tarnex_enable_stereo, 1, 0) \
  ROW(0x63, tarnex_agp_acquire, 1, 1) \
  ROW(0x64, tarnex_cp_resume, 1, 0) \
  ROW(0x65, drm_checkmagic, 1, 1) \
  ROW(0x66, tarnex_init_pcie, 1, 1) \
  ROW(0x67, tarnex_free_pcie, 1, 1)
// clang-format on

constexpr std::uint32_t TARNEX_IOCTL_COUNT = 104;

// `argument`: user address of the record. Returns 0 or a negative error.
using IoctlHandler = int(KeInode* inode, KeFile* file, std::uint32_t command, Word argument);

extern "C" {
// IoctlHandler is a function type, so each row becomes a function declaration and not a variable.
// A definition with other parameters then conflicts with it at compile time, as functions with C
// linkage cannot be overloaded. Only the handler's name matters here; the slot and the two
// permission flags are for other expansions of the table.
#define TARNEX_DECLARE_HANDLER(slot, handler, auth, root) IoctlHandler handler;
// A new row is enough to declare its handler, but somebody must also define it: either the kernel
// objects or the rest of the module, for which the fake system used by the tests needs an OUTSIDE
// line. drm_rmmap is declared twice, for slots 0x1B and 0x4F, which the language permits because
// both declarations are the same. The last slot, 0x67, is 103, one below TARNEX_IOCTL_COUNT, so a
// row after it needs a larger count.
TARNEX_IOCTLS(TARNEX_DECLARE_HANDLER)
#undef TARNEX_DECLARE_HANDLER
}
