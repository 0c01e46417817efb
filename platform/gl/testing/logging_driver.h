#pragma once

#include <future>
#include <string>

struct DriverNotes {
  std::string log;      // a line for each call
  const void* refused;  // binding this context fails
  // Status of a child that was forked while the driver was being loaded. 0: it was loaded there.
  std::future<int> forkedChild;
};

// Exported by the driver.
extern "C" DriverNotes* driverNotes();
