// Stand in for pbuffers: none can be made.
#include "client/entry/pbuffer.h"
#include "client/pending/pending.h"

extern "C" {
PENDING unsigned long tnxX11CreatePbuffer(void*, const GlxVisualConfig*, const int*) { return 0; }
PENDING void tnxX11DestroyPbuffer(void*, unsigned long) {}
PENDING int tnxX11BindTexImage(void*, unsigned long, int) { return 0; }
PENDING int tnxX11ReleaseTexImage(void*, unsigned long, int) { return 0; }
PENDING void tnxX11PbufferAttrib(void*, unsigned long, const int*) {}
PENDING void tnxX11QueryPbuffer(void*, unsigned long, int, unsigned int*) {}
PENDING unsigned long tnxX11GetReadDrawable(void*) { return 0; }
}
