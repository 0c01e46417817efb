// GL entry points of the hardware path while vertices are buffered until glEnd. Mesh: vertices are sent as streams.
#pragma once

#include "client/chip/immediate/entries.h"

extern "C" {
void __glim_TavikTCLVcacheBegin(GLenum mode);
void __glim_TavikTCLVcacheEnd();
void __glim_TavikTCLVcacheMeshBegin(GLenum mode);
void __glim_TavikTCLVcacheMeshEnd();
void __glim_TavikTCLVcacheEdgeFlag(GLboolean flag);
void __glim_TavikTCLVcacheEdgeFlagv(const GLboolean* flag);
#define FORM(form) std::remove_pointer_t<decltype(DispatchTable::Vertex##form)> __glim_TavikTCLVcacheVertex##form;
VERTEX_FORMS(FORM)
#undef FORM
#define FORM(form) std::remove_pointer_t<decltype(DispatchTable::Material##form)> __glim_TavikTCLVcacheMaterial##form;
FORM(f)
FORM(fv)
FORM(i)
FORM(iv)
#undef FORM
}
