// A request to an extension of the X server, and its reply. The display is locked while the object lives.
#pragma once

#include <X11/Xlib.h>

#include <cstddef>
#include <cstdint>
#include <vector>

// Request, event and error numbers of an X extension on one display.
struct ServerExtension {
  bool present;
  int major;
  int firstEvent;
  int firstError;
};
ServerExtension findExtension(Display*, const char* name);

// Calls `routine` when the program closes the display, while requests are still possible.
void callBeforeClosing(Display* display, int (*routine)(Display*, XExtCodes*));

class ServerCall {
 public:
  // `request` begins with a WireRequest, which is filled in here.
  template <class Request>
  ServerCall(Display* display, const ServerExtension& extension, uint8_t minor, const Request& request)
      : ServerCall(display, extension, minor, &request, sizeof(Request)) {}
  ~ServerCall();
  ServerCall(const ServerCall&) = delete;
  ServerCall& operator=(const ServerCall&) = delete;

  // Waits for the reply. False: the server refused the request or lacks the extension.
  template <class Reply>
  bool receive(Reply* reply) {
    static_assert(sizeof(Reply) == 32);
    return receive(static_cast<void*>(reply));
  }

  // Reads the next part of the data after the reply. False: the server sent less.
  bool read(void* to, size_t bytes);
  bool readString(std::vector<char>* to, size_t bytes);

 private:
  ServerCall(Display*, const ServerExtension&, uint8_t minor, const void* request, size_t size);
  bool receive(void* reply);

  Display* display_;
  bool sent_;
  size_t left_ = 0;  // unread bytes of the reply
};
