#pragma once

#include <string>

struct DriverNotes {
  std::string log;      // a line for each call
  const void* refused;  // binding this context fails
};

// Exported by the driver.
extern "C" DriverNotes* driverNotes();
