// Stands in for the record of the graphics card: all zero, as it is before a screen is opened.
#include "client/entry/device.h"

static DeviceRecord none;
extern "C" __attribute__((weak)) DeviceRecord* const __glDevice = &none;
