// Software lighting: values derived from the state, and the procedures that light a vertex.
#pragma once

#include "client/context/vertex/derived_lighting.h"

extern "C" {
SpecularLUT* __glFindSpecLUT(ContextRecord* ctx, float exponent, int* index);
SpecularLUT* __glCreateSpecLUT(ContextRecord* ctx, float exponent);  // adds a reference; null: out of memory

void __glValidateLightSources(ContextRecord* ctx);
void __glPickCalcColorProcs(ContextRecord* ctx);
void __glValidateMaterialFace(ContextRecord* ctx, const MaterialRecord* material, MaterialDerivedRecord* derived,
                              int changes);
void __glValidateMaterialLightProducts(ContextRecord* ctx, int frontChanges, int backChanges);

void __glCalcRGBColor(ContextRecord* ctx, int face, SoftwareVertex* vertex);
void __glFastCalcRGBColor(ContextRecord* ctx, int face, SoftwareVertex* vertex);
void __glObjectSpaceCalcRGBColor(ContextRecord* ctx, int face, SoftwareVertex* vertex);
void __glCalcRGBColorSeparateSpecular(ContextRecord* ctx, int face, SoftwareVertex* vertex);
void __glFastCalcRGBColorSeparateSpecular(ContextRecord* ctx, int face, SoftwareVertex* vertex);
void __glObjectSpaceCalcRGBColorSeparateSpecular(ContextRecord* ctx, int face, SoftwareVertex* vertex);
void __glCalcCIColor(ContextRecord* ctx, int face, SoftwareVertex* vertex);
void __glFastCalcCIColor(ContextRecord* ctx, int face, SoftwareVertex* vertex);
}
