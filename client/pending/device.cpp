<<<<<<< HEAD
// Stands in for the record of the graphics card: one that can do nothing.
#include "client/entry/device.h"

static DeviceRecord nothing;
extern "C" __attribute__((weak)) DeviceRecord* const __glDevice = &nothing;
=======
// Stands in for the record of the graphics card: all zero, as it is before a screen is opened.
#include "client/entry/device.h"

static DeviceRecord none;
extern "C" __attribute__((weak)) DeviceRecord* const __glDevice = &none;
>>>>>>> main
