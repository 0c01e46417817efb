// The computer under the server and its display driver: what is on the bus. The rest of hardware.cpp is what the driver
// calls by the names of its interface.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/mainboard/display_output.h"

namespace xserver {

// The file for what the display driver tells; standard error when there is none.
void openLog(const char* path);

void* mapBus(std::uint32_t address, std::size_t size);  // null: nothing lies there
// What displays show depends on, of the first controller.
DisplayTables readDisplayTables();
// Registers are mapped, and the chip has not finished what it was given.
bool chipIsBusy();

}  // namespace xserver
