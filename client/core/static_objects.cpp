// A program may call exit() while its other threads go on drawing, so nothing static of ours is ever taken down: in place
// of the C library's list of what to destroy, the library that this file is linked into notes nothing.
extern "C" __attribute__((visibility("hidden"))) int __cxa_atexit(void (*)(void*), void*, void*) { return 0; }
