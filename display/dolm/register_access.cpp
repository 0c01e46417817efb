// The two functions on which all register accesses are based. They are in a file of their own, so that a host with
// another kind of access can link its own.
#include "display/dolm/dolmio.h"

extern "C" {
std::uint32_t ulReadMmRegisterUlong(volatile std::uint32_t* aperture, std::uint32_t index) {
  return aperture ? aperture[index] : 0;
}
void vWriteMmRegisterUlong(volatile std::uint32_t* aperture, std::uint32_t index, std::uint32_t value) {
  if (aperture) aperture[index] = value;
}
}
