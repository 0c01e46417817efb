// The sixteen forms of glWindowPos: all come down to two.
#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"

namespace {

template <class Value>
void position2(Value x, Value y) {
  const float v[2] = {float(x), float(y)};
  if (ContextRecord* ctx = contextOutsideBegin()) __glWindowPos2(ctx, v);
}

template <class Value>
void position3(Value x, Value y, Value z) {
  const float v[3] = {float(x), float(y), float(z)};
  if (ContextRecord* ctx = contextOutsideBegin()) __glWindowPos3(ctx, v);
}

}  // namespace

extern "C" {

#define WINDOW_POSITIONS(letter, Value)                                                  \
  void __glim_WindowPos2##letter##ARB(Value x, Value y) { position2(x, y); }             \
  void __glim_WindowPos3##letter##ARB(Value x, Value y, Value z) { position3(x, y, z); } \
  void __glim_WindowPos2##letter##vARB(const Value* v) { position2(v[0], v[1]); }        \
  void __glim_WindowPos3##letter##vARB(const Value* v) { position3(v[0], v[1], v[2]); }
WINDOW_POSITIONS(d, GLdouble)
WINDOW_POSITIONS(f, GLfloat)
WINDOW_POSITIONS(i, GLint)
WINDOW_POSITIONS(s, GLshort)
#undef WINDOW_POSITIONS

}  // extern "C"
