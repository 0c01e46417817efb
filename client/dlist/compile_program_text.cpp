// Records the texts of ARB programs. They are parsed when the list runs.
#include "client/dispatch/gl_routines.h"
#include "client/dlist/compile.h"

extern "C" void __gllc_ProgramStringARB(GLenum target, GLenum format, GLsizei length, const void* text) {
  using Record = ListCommand<&DispatchTable::ProgramStringARB>;
  if (length <= 0) return;
  if (format != GL_PROGRAM_FORMAT_ASCII_ARB || (target != GL_VERTEX_PROGRAM_ARB && target != GL_FRAGMENT_PROGRAM_ARB))
    return __gllc_Error(GL_INVALID_ENUM);
  constexpr std::uint32_t start = Record::layout.offsets[Record::layout.count - 1];
  const std::uint32_t size = static_cast<std::uint32_t>(length), padded = (size + 3) & ~3u;
  if (padded > 0x7FFFFFFF - 2 * start) return __gllc_Error(GL_INVALID_VALUE);
  compileRecord<LIST_ProgramStringARB, &DispatchTable::ProgramStringARB>(start + padded, [&](std::uint8_t* payload) {
    Record::store(payload, target, format, length);
    std::memcpy(payload + start, text, size);
    std::memset(payload + start + size, 0, padded - size);
  });
}
