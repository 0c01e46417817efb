#include "client/swrast/il_instructions.h"
void ilDeclareSampler(ILVirtualMachine*, std::uint32_t) {}
ILValue ilDerivative(ILVirtualMachine*, const ILStep&) { return {}; }
ILValue ilTexture(ILVirtualMachine*, const ILStep&) { return {0, 0, 0, 1}; }
