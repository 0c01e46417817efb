#include "kernel/card.h"
#include "kernel/messages.h"

int _lumox_CheckAGPCommand(KernelDevice* device) {
  KE_ENTER();
  AgpCapsRecord& caps = device->agpCaps;
  if (__ke_read_agp_caps_registers(device->pciDevice, &caps)) {
    KE_ERROR("query for AGP device capabilities failed\n");
    return 0;
  }
  KE_DEBUG("agp_capptr  0x%08lx\n", static_cast<unsigned long>(caps.agp_capptr));
  KE_DEBUG("agp_status  0x%08lx\n", static_cast<unsigned long>(caps.agp_status));
  KE_DEBUG("agp_command 0x%08lx\n", static_cast<unsigned long>(caps.agp_command));
  constexpr std::uint32_t agpEnabled = 0x100;
  if (!(caps.agp_command & agpEnabled)) KE_DEBUG("AGP protocoll not yet enabled - aborting check!\n");
  return 1;
}
