// Records commands with a count and that many values.
#include "client/context/dlist/compile.h"
#include "client/dispatch/gl_routines.h"

namespace {

template <std::uint32_t opcode, auto slot, class T>
void compileCounted(GLint count, const T* values) {
  constexpr std::uint32_t front = ListCommand<slot>::layout.bytes, longest = 0xFFFC;
  if (count < 0 || count > static_cast<GLint>((longest - front) / sizeof(T))) return __gllc_Error(GL_INVALID_VALUE);
  const std::size_t bytes = static_cast<std::size_t>(count) * sizeof(T);
  compileRecord<opcode, slot>(front + static_cast<std::uint32_t>(bytes + 3) / 4 * 4, [=](std::uint8_t* payload) {
    std::memcpy(payload, &count, sizeof count);
    if (values && bytes) std::memcpy(payload + front, values, bytes);
  });
}

}  // namespace

#define COUNTED(name, type)                                           \
  void __gllc_##name(GLint count, const type* values) {               \
    compileCounted<LIST_##name, &DispatchTable::name>(count, values); \
  }

extern "C" {
COUNTED(WeightbvARB, GLbyte)
COUNTED(WeightsvARB, GLshort)
COUNTED(WeightivARB, GLint)
COUNTED(WeightfvARB, GLfloat)
COUNTED(WeightdvARB, GLdouble)
COUNTED(WeightubvARB, GLubyte)
COUNTED(WeightusvARB, GLushort)
COUNTED(WeightuivARB, GLuint)
COUNTED(MatrixIndexubvARB, GLubyte)
COUNTED(MatrixIndexusvARB, GLushort)
COUNTED(MatrixIndexuivARB, GLuint)
}
