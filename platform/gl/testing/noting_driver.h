#pragma once

#include <string>

struct DriverNotes {
  std::string log;  // a line for each call
  const void* refused;  // a context that cannot be bound
};

// Exported by the driver.
extern "C" DriverNotes* driverNotes();
