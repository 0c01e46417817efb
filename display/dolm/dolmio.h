// All hardware accesses. DolmRegisters takes byte offsets of registers, the C functions take dword indices.
#pragma once

#include "display/dolm/chip_registers.h"
#include "display/dolm/dolmcap.h"

constexpr std::uint32_t dolmMaxPolls = 2000000;  // polls of a status register until the chip counts as hung

class DolmRegisters {
 public:
  explicit DolmRegisters(DolmContext* context) : DolmRegisters(context, context->asic.registers) {}
  DolmRegisters(DolmContext* context, volatile std::uint32_t* registers) : context(context), registers(registers) {}
  std::uint32_t read(std::uint32_t offset) const;
  void write(std::uint32_t offset, std::uint32_t value) const;
  // Keeps the bits of `keep` and sets those of `set`.
  void change(std::uint32_t offset, std::uint32_t keep, std::uint32_t set) const {
    write(offset, (read(offset) & keep) | set);
  }
  void setBits(std::uint32_t offset, std::uint32_t bits) const { change(offset, ~0u, bits); }
  void clearBits(std::uint32_t offset, std::uint32_t bits) const { change(offset, ~bits, 0); }

  std::uint32_t pll(std::uint32_t reg) const;
  void setPll(std::uint32_t reg, std::uint32_t value) const;
  void changePll(std::uint32_t reg, std::uint32_t keep, std::uint32_t set) const {
    setPll(reg, (pll(reg) & keep) | set);
  }

  std::uint32_t agp(std::uint32_t offset) const;  // the bridge's register if the chip is behind one
  void setAgp(std::uint32_t offset, std::uint32_t value) const;
  void changeAgp(std::uint32_t offset, std::uint32_t keep, std::uint32_t set) const {
    setAgp(offset, (agp(offset) & keep) | set);
  }
  std::uint32_t express(std::uint32_t reg) const;
  void setExpress(std::uint32_t reg, std::uint32_t value) const;

  bool has(int capability) const { return DolmCapsEnabled(&context->asic, capability); }
  void wait(std::uint32_t microseconds) const;

 private:
  DolmContext* context;
  volatile std::uint32_t* registers;
};

// Registers of the memory controller, for MCRegisterRead and MCRegisterWrite.
enum MemoryControllerRegister : std::uint32_t { mcSync1 = 0x0C, mcSync2 = 0x0E };

// Mask of the address byte count in regI2CControl1.
inline std::uint32_t i2cAddressField(const DolmRegisters& io) { return io.has(CAP_LONG_I2C_ADDRESS) ? 0xF00 : 0x70; }

extern "C" {
std::uint32_t ulReadMmRegisterUlong(volatile std::uint32_t* aperture, std::uint32_t index);
void vWriteMmRegisterUlong(volatile std::uint32_t* aperture, std::uint32_t index, std::uint32_t value);
std::uint32_t DolmReadZOXRegister(DolmContext* context, std::uint32_t index);
void DolmWriteZOXRegister(DolmContext* context, std::uint32_t index, std::uint32_t value);
std::uint32_t DolmLumoPllReadUlong(DolmContext* context, std::uint32_t reg);
void DolmLumoPllWriteUlong(DolmContext* context, std::uint32_t reg, std::uint32_t value);
void Lumodolm_vPllMaskByte(DolmContext* context, std::uint32_t reg, std::uint32_t byte, std::uint32_t value,
                           std::uint32_t keep);
std::uint32_t MCRegisterRead(volatile std::uint32_t* aperture, std::uint32_t reg);
void MCRegisterWrite(volatile std::uint32_t* aperture, std::uint32_t reg, std::uint32_t value);
std::uint32_t ulRead_PciExpressMmReg(volatile std::uint32_t* aperture, std::uint32_t reg);
void vWrite_PciExpressMmReg(volatile std::uint32_t* aperture, std::uint32_t reg, std::uint32_t value);
std::uint32_t ulRead_BrindleMmReg(volatile std::uint32_t* aperture, std::uint32_t index);
void vWrite_BrindleMmReg(volatile std::uint32_t* aperture, std::uint32_t index, std::uint32_t value);
std::uint32_t ZOX_Read_AGP(DolmContext* context, std::uint32_t index);
void ZOX_Write_AGP(DolmContext* context, std::uint32_t index, std::uint32_t value);
std::uint32_t ZOX_Write_AGP_BusCntl(DolmContext* context, std::uint32_t index, std::uint32_t value);
std::uint32_t Sorvan_ReadFBData(DolmContext* context, std::uint32_t offset);
void Sorvan_WriteFBData(DolmContext* context, std::uint32_t offset, std::uint32_t value);
std::uint32_t DolmReadPLL(DolmContext* context, std::uint32_t reg);
void DolmWritePLL(DolmContext* context, std::uint32_t reg, std::uint32_t value);
std::uint32_t DolmAsicReadPll(DolmContext* context, std::uint32_t reg);
void DolmAsicWritePll(DolmContext* context, std::uint32_t reg, std::uint32_t value);
std::uint32_t DolmReadMC(DolmContext* context, std::uint32_t reg);
void DolmWriteMC(DolmContext* context, std::uint32_t reg, std::uint32_t value);
std::uint32_t DolmAsicReadMC(DolmContext* context, std::uint32_t reg);
void DolmAsicWriteMC(DolmContext* context, std::uint32_t reg, std::uint32_t value);
std::uint32_t DolmReadFBData(DolmContext* context, std::uint32_t offset);
void DolmWriteFBData(DolmContext* context, std::uint32_t offset, std::uint32_t value);
std::uint32_t ReadPCIConfig(DolmContext* context, std::uint32_t slot, std::uint32_t reg, std::uint32_t count,
                            void* buffer);
std::uint32_t WritePCIConfig(DolmContext* context, std::uint32_t slot, std::uint32_t reg, std::uint32_t count,
                             const void* data);
std::uint32_t DolmReadPCIConfigData(DolmContext* context, std::uint32_t reg, std::uint32_t count, void* buffer);
std::uint32_t DolmWritePCIConfigData(DolmContext* context, std::uint32_t reg, std::uint32_t count, const void* data);
std::uint32_t dolmReadRomImage(DolmContext* context, void* buffer, std::uint32_t offset, std::uint32_t size);
void DolmDelayMicroSeconds(DolmContext* context, std::uint32_t microseconds);
void* DolmAllocateMemory(DolmContext* context, std::uint32_t size);
void DolmReleaseMemory(DolmContext* context, void* memory);
std::uint32_t ulFindSystemDeviceInfo(DolmContext* context, std::uint32_t baseClass, std::uint32_t subClass,
                                     std::uint32_t interface, PciHeader* header);
std::uint32_t Dolm_Sorvan_WriteReadI2C(DolmContext* context, DolmI2CRequest* request);
std::uint32_t Dolm_Sorvan_WaitForIdle(DolmContext* context, volatile std::uint32_t* registers);
std::uint32_t Dolm_Sorvan_WaitForMCIdle(DolmContext* context, volatile std::uint32_t* registers);
}
