// Kernel functions return 0 or a negative error number.
#pragma once

#include "kernel/os_layer.h"

namespace machine {

inline int fail(KeError error) { return -__ke_error_code(error); }

}  // namespace machine
