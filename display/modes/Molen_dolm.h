// The display driver's interface to the ASIC initialisation library.
#pragma once

#include "display/pieces.h"

extern "C" {
// Returns 1 if the chip is initialised. Otherwise the log names the step that failed.
int MolenLinuxDolmInitDolm(XScreen* screen);

// Callbacks for the library.
std::uint32_t CbDolmReadPciCfg(std::uint32_t bus, std::uint32_t slot, std::uint32_t reg, void* buffer,
                               std::uint32_t count, std::uint32_t* done);
std::uint32_t CbDolmWritePciCfg(std::uint32_t bus, std::uint32_t slot, std::uint32_t reg, const void* data,
                                std::uint32_t count, std::uint32_t* done);
std::uint32_t CbDolmGetPciBusData(void* host, void* buffer, std::uint32_t reg, std::uint32_t count,
                                  std::uint32_t* done);
std::uint32_t CbDolmSetPciBusData(void* host, const void* data, std::uint32_t reg, std::uint32_t count,
                                  std::uint32_t* done);
std::uint32_t CbDolmReadRomImage(DolmContext* context, void* buffer, std::uint32_t offset, std::uint32_t size);
std::uint32_t CbDolmDelayInMicroseconds(void* host, std::uint32_t microseconds);
std::uint32_t CbDolmGetRegistrykey(DolmContext* context, const char* name, std::uint32_t defaultValue,
                                   std::uint32_t* value);
std::uint32_t CbDolmSetRegistrykey(DolmContext* context, const char* name, std::uint32_t value);
std::uint32_t CbDolmGetRegistryDWORDArray(DolmContext* context, const char* name, std::uint32_t* words,
                                          std::uint32_t bytes);
std::uint32_t CbDolmSyncExecution(void* host, std::uint32_t one, std::uint32_t (*routine)(DolmContext*),
                                  DolmContext* argument);
std::uint32_t CbDolmAllocateMemory(DolmContext* context, std::uint32_t size, void** memory, std::uint32_t kind);
std::uint32_t CbDolmReleaseMemory(DolmContext* context, void* memory);
std::uint32_t CbDolmMapIoSpace(void* host, std::uint64_t base, std::uint32_t size, void** mapping);
std::uint32_t CbDolmUnmapIoSpace(void* host, void* mapping, std::uint32_t size);
// Not in the table of callbacks.
std::uint32_t CbDolmZOXDebugPost(void* host, std::uint32_t code);
std::uint32_t GetASICMarketingName(void* host, char* name);
}
