// The two accesses that all others are made of, apart from them: a host that reaches its registers in another way links
// its own.
#include "display/dolm/dolmio.h"

extern "C" {
std::uint32_t ulReadMmRegisterUlong(volatile std::uint32_t* aperture, std::uint32_t index) {
  return aperture ? aperture[index] : 0;
}
void vWriteMmRegisterUlong(volatile std::uint32_t* aperture, std::uint32_t index, std::uint32_t value) {
  if (aperture) aperture[index] = value;
}
}
