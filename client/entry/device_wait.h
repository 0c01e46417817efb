// Waiting for the chip. A wait ends when the chip gets there, or with the process when the device is reported gone;
// never on time alone, since a long submission may take as long as it likes.
#pragma once

// Whether a call to the kernel that gave this (negative) error may succeed when it is made again.
bool isWorthRepeating(int error);

class DeviceWait {
 public:
  explicit DeviceWait(int fd) : fd(fd) {}
  ~DeviceWait();
  DeviceWait(const DeviceWait&) = delete;
  DeviceWait& operator=(const DeviceWait&) = delete;
  void round();

 private:
  int fd;
  unsigned rounds = 0;
  long start = 0, slept = 0;  // nanoseconds
};
