#pragma once

#include <string>

struct DriverNotes {
  std::string log;  // a line for each call
  bool refuseBinding;
};

// Exported by the driver.
extern "C" DriverNotes* driverNotes();
