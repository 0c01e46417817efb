#include "client/entry/submission/fake_device.h"

#include <dlfcn.h>

#include <cerrno>
#include <cstdarg>

// Replaces the C library's ioctl in the whole test program, including the driver.
extern "C" int ioctl(int fd, unsigned long number, ...) {
  va_list arguments;
  va_start(arguments, number);
  void* record = va_arg(arguments, void*);
  va_end(arguments);
  FakeDevice* device = FakeDevice::current;
  if (!device || fd != device->fd) {
    static auto real = reinterpret_cast<int (*)(int, unsigned long, ...)>(dlsym(RTLD_NEXT, "ioctl"));
    return real(fd, number, record);
  }
  device->calls++;
  const int error = device->answer(static_cast<std::uint32_t>(number), record);
  errno = -error;
  return error ? -1 : 0;
}
