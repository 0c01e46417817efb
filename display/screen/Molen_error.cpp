// Names of the server's portable error numbers, for the log.
#include <cstdlib>
#include <iterator>

#include "display/pieces.h"

extern "C" const char* GetErrorName(int code) {
  static constexpr const char* names[] = {
      "xf86_UNKNOWN", "xf86_EACCES", "xf86_EAGAIN",  "xf86_EBADF",  "xf86_EEXIST",       "xf86_EFAULT",  "xf86_EINTR",
      "xf86_EINVAL",  "xf86_EISDIR", "xf86_ELOOP",   "xf86_EMFILE", "xf86_ENAMETOOLONG", "xf86_ENFILE",  "xf86_ENOENT",
      "xf86_ENOMEM",  "xf86_ENOSPC", "xf86_ENOTDIR", "xf86_EPIPE",  "xf86_EROFS",        "xf86_ETXTBSY", "xf86_ENOTTY",
      nullptr,        "xf86_EBUSY",  "xf86_ENODEV",  "xf86_EIO"};
  constexpr long firstCode = 1000;
  if (!code) return "OK";
  const long place = std::labs(code) - firstCode;
  const char* name = place >= 0 && place < static_cast<long>(std::size(names)) ? names[place] : nullptr;
  return name ? name : "unknown";
}
