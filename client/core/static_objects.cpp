// A program may call exit() while its other threads still draw, so the driver's static objects must never be destroyed.
// This replaces the C library's registration of destructors, in the library that this file is linked into.
extern "C" __attribute__((visibility("hidden"))) int __cxa_atexit(void (*)(void*), void*, void*) { return 0; }
