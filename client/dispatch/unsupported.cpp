// Functions of extensions that have a slot in the dispatch table, but are not supported by this driver: they set an
// error. Those that GL now has under another name call that function.
#include "client/context/context.h"
#include "client/context/current_context.h"
#include "client/context/state/errors.h"
#include "client/dispatch/gl_routines.h"

template <class Result>
static Result refuse() {
  __glSetError(GL_INVALID_OPERATION);
  return Result();
}

#define FORWARD_AreTexturesResidentEXT AreTexturesResident
#define FORWARD_GenTexturesEXT GenTextures
#define FORWARD_IsTextureEXT IsTexture
#define FORWARD_GetHistogramEXT GetHistogram
#define FORWARD_GetHistogramParameterfvEXT GetHistogramParameterfv
#define FORWARD_GetHistogramParameterivEXT GetHistogramParameteriv
#define FORWARD_GetMinmaxEXT GetMinmax
#define FORWARD_GetMinmaxParameterfvEXT GetMinmaxParameterfv
#define FORWARD_GetMinmaxParameterivEXT GetMinmaxParameteriv
#define FORWARD_GetConvolutionFilterEXT GetConvolutionFilter
#define FORWARD_GetConvolutionParameterfvEXT GetConvolutionParameterfv
#define FORWARD_GetConvolutionParameterivEXT GetConvolutionParameteriv
#define FORWARD_GetSeparableFilterEXT GetSeparableFilter
#define FORWARD_GetColorTableSGI GetColorTable
#define FORWARD_GetColorTableParameterfvSGI GetColorTableParameterfv
#define FORWARD_GetColorTableParameterivSGI GetColorTableParameteriv

#define BODY_GEN(result, name, parameters, arguments)
#define BODY_VC(result, name, parameters, arguments)
#define BODY_REFUSE(result, name, parameters, arguments) \
  result __glim_##name parameters { return refuse<result>(); }
#define BODY_FORWARD(result, name, parameters, arguments) \
  result __glim_##name parameters { return currentContext()->dispatch.currentDispatch->FORWARD_##name arguments; }

extern "C" {
#define GL_ENTRY(slot, name, result, parameters, arguments, imm, ...) BODY_##imm(result, name, parameters, arguments)
#include "client/core/gl_entries.def"
#undef GL_ENTRY
}
