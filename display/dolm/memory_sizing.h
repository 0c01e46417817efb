// Detection of the board's memory: its size, its channels, and the tests for both.
#pragma once

#include "display/dolm/init_tables.h"

struct MemorySize {
  std::uint32_t units, bytes, configuration;  // configuration: a channel's byte in the memory control register
};

// Memory sizes that the board can have, largest first.
class MemorySizes {
 public:
  MemorySizes() = default;
  MemorySizes(DolmContext* context, const LegacyHeader& header);
  bool mayProbe() const { return table && probes; }

  // The first size that `fits` accepts, in bytes; 0: none.
  template <class Fits>
  std::uint32_t find(DolmContext* context, Fits fits) const {
    for (std::uint32_t at = table; table && at - table < biosLongestTable; at += 2) {
      const MemorySize entry = read(context, at);
      if (!entry.units) break;
      if (fits(entry)) return entry.bytes;
    }
    return 0;
  }

 private:
  MemorySize read(DolmContext* context, std::uint32_t at) const;

  std::uint32_t table = 0, unit = 1;  // MiB
  bool probes = false;
};

struct MemoryTables {
  MemorySizes sizes;
  SgramTable sgram;
  bool hasSgram;
};

extern "C" {
std::uint32_t Lumodolm_boolMemPresentDetect(volatile std::uint32_t* registers, std::uint32_t pattern);
std::uint32_t Sulodolm_boolMemPresentDetect(DolmContext* context, volatile std::uint32_t* registers,
                                            std::uint32_t pattern);
std::uint32_t Sorvandolm_boolMemMappingTest(volatile std::uint32_t* registers, std::uint32_t size,
                                            std::uint32_t pattern);
// `shift`: bit position of the channel's configuration byte.
std::uint32_t Lumodolm_ulMemMappingDetect(DolmContext* context, volatile std::uint32_t* registers, std::uint32_t shift,
                                          std::uint32_t pattern, const MemoryTables* tables);

void Lumodolm_vSelectDQS(DolmContext* context, std::uint32_t value, std::uint32_t clockBits, std::uint32_t channel);
void Lumodolm_vSdrSelectDQS(DolmContext* context, std::uint32_t value, std::uint32_t clockBits, std::uint32_t channel);
void Paldodolm_vNextDQSSelect(DolmContext* context, volatile std::uint32_t* registers, std::uint32_t channel);
void Sulodolm_vNextDQSSelect(DolmContext* context, volatile std::uint32_t* registers);

std::uint32_t Lumodolm_boolQueryVgaEnabledMemorySize(DolmContext* context, volatile std::uint32_t* registers,
                                                     const MemorySizes* sizes, std::uint32_t channels[4]);
std::uint32_t Tavikdolm_boolQueryVgaEnabledMemorySize(DolmContext* context, volatile std::uint32_t* registers,
                                                      const MemorySizes* sizes, std::uint32_t channels[4]);

std::uint32_t Paldodolm_ulNoBiosMemoryConfigAndSize(DolmContext* context, volatile std::uint32_t* registers,
                                                    const LegacyHeader& header);
std::uint32_t Molendolm_ulNoBiosMemoryConfigAndSize(DolmContext* context, volatile std::uint32_t* registers,
                                                    const LegacyHeader& header);
std::uint32_t Tavikdolm_ulNoBiosMemoryConfigAndSize(DolmContext* context, volatile std::uint32_t* registers,
                                                    const LegacyHeader& header);
std::uint32_t Sulodolm_ulNoBiosMemoryConfigAndSize(DolmContext* context, volatile std::uint32_t* registers,
                                                   const LegacyHeader& header);
std::uint32_t Bexadolm_ulNoBiosMemoryConfigAndSize(DolmContext* context, volatile std::uint32_t* registers);

void InsertMCAddressRange(DolmContext* context, const DolmRange* request);
// The frame buffer's start in the chip's address space; all ones: no space.
std::uint32_t RemapFBAddressRange(DolmContext* context, std::uint32_t size, const std::uint32_t frameBuffer[2]);
std::uint32_t ReadAsicConfigMemsize(DolmContext* context, volatile std::uint32_t* registers);
std::uint32_t SorvandolmVidMemSizeUpdate(DolmContext* context, std::uint32_t size);
std::uint32_t Sorvan_dolm_PostVidMemSizeDetection(DolmContext* context, volatile std::uint32_t* registers,
                                                  std::uint32_t size);
}
