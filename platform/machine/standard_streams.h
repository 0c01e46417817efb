#pragma once
#include <fcntl.h>
#include <unistd.h>

// Opens the null device for each standard stream that is closed, so that no other file gets its descriptor.
inline void openStandardStreams() {
  int file;
  do file = open("/dev/null", O_RDWR);
  while (file >= 0 && file <= STDERR_FILENO);
  close(file);
}
