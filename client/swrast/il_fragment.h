// Shared by the fragment interpreter and the neighbour machines that it needs for derivatives.
#pragma once

#include "client/context/entry/buffer_record.h"
#include "client/swrast/il_operands.h"

// Number of texture coordinate sets that are interpolated.
unsigned ilTextureSets(const ContextRecord* context);
// The first draw buffer in use; null: none.
const ColorBufferRecord* ilFirstBuffer(const ContextRecord* context);
// Loads the program's inputs from the fragment, except for window x and y and the face. Colours are multiplied by
// `colorFactor`.
void ilLoadFragmentInputs(ContextRecord* context, ILVirtualMachine* machine, const FragmentRecord& fragment,
                          float colorFactor);

// Executes the instruction at `pc`.
void ilExecuteStep(ILVirtualMachine* machine);
