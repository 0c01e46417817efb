// glArrayElement and its kin hand elements to the functions that a program would call itself.
#include "client/vertex/array_calls.h"

#include "client/dispatch/entry_points.h"

using namespace array_calls;

#define FOUR_TYPES(name, suffix) \
  glim##name##sv##suffix, glim##name##iv##suffix, glim##name##fv##suffix, glim##name##dv##suffix
#define EIGHT_TYPES(name, suffix)                                                                     \
  FOUR_TYPES(name, suffix), glim##name##bv##suffix, glim##name##ubv##suffix, glim##name##usv##suffix, \
      glim##name##uiv##suffix

extern "C" {

constinit const ArrayCallTable __vaVertexCallTable =
    callTable<Sized<2, FOUR_TYPES(Vertex2, )>, Sized<3, FOUR_TYPES(Vertex3, )>, Sized<4, FOUR_TYPES(Vertex4, )>>();
constinit const ArrayCallTable __vaVertexStreamCallTable =
    callTable<Sized<2, FOUR_TYPES(VertexStream2, ZOX)>, Sized<3, FOUR_TYPES(VertexStream3, ZOX)>,
              Sized<4, FOUR_TYPES(VertexStream4, ZOX)>>();
constinit const ArrayCallTable __vaNormalCallTable =
    callTable<Sized<3, FOUR_TYPES(NormalStream3, ZOX), glimNormalStream3bvZOX>>();
constinit const ArrayCallTable __vaTexCoordCallTable =
    callTable<Sized<1, FOUR_TYPES(MultiTexCoord1, ARB)>, Sized<2, FOUR_TYPES(MultiTexCoord2, ARB)>,
              Sized<3, FOUR_TYPES(MultiTexCoord3, ARB)>, Sized<4, FOUR_TYPES(MultiTexCoord4, ARB)>>();
constinit const ArrayCallTable __vaPrimaryCallTable =
    callTable<Sized<3, EIGHT_TYPES(Color3, )>, Sized<4, EIGHT_TYPES(Color4, )>>();
constinit const ArrayCallTable __vaSecondaryCallTable = callTable<Sized<3, EIGHT_TYPES(SecondaryColor3, EXT)>>();
constinit const ArrayCallTable __vaFogCoordCallTable = callTable<Sized<1, glimFogCoordfvEXT, glimFogCoorddvEXT>>();
constinit const ArrayCallTable __vaWeightCallTable = callTable<Sized<1, EIGHT_TYPES(Weight, ARB)>>();

void callEdgeFlag(GLuint, const void* element) { glimEdgeFlagv(static_cast<const GLboolean*>(element)); }

}  // extern "C"
