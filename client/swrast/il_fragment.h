// Between the fragment run and its neighbour machines.
#pragma once

#include "client/context/entry/buffer_record.h"
#include "client/swrast/il_operands.h"

// Texture coordinate sets that the context interpolates.
unsigned ilTextureSets(const ContextRecord* context);
// The first draw buffer that exists; null when nothing is drawn to.
const ColorBufferRecord* ilFirstBuffer(const ContextRecord* context);
// Loads what the program reads of the fragment, all but its window x and y. `colorFactor` goes into the colours.
void ilLoadFragmentInputs(ContextRecord* context, ILVirtualMachine* machine, const FragmentRecord& fragment,
                          float colorFactor);

// One instruction, wherever the machine stands.
void ilExecuteStep(ILVirtualMachine* machine);
