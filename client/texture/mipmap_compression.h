// The levels of a mipmap need the same format, but blocks do not fit images of every size. So a mipmap in a compressed
// format is only compressed if all its levels can be. Programs specify them in any order, and a texture can still have
// levels of a previous mipmap.
#pragma once

#include "client/core/forward.h"

struct ImageCall;

// Before an image of the current face is specified, with this size after pixel transfer. `compressible`: blocks fit it.
// Converts the other levels of its mipmap if necessary. False: the image must be uncompressed, in the call's new
// format.
bool adaptCompression(ContextRecord* ctx, TextureObject* texture, ImageCall& call, const ImageCall& size,
                      bool compressible);

// Call it after an image of the current face has been specified in compressed form. Such an image can have any size,
// and stays compressed, as the program may replace single blocks. Compresses the other levels of its mipmap too,
// whatever their sizes.
void adaptToCompressedImage(ContextRecord* ctx, TextureObject* texture, int index);

// Decompresses the mipmap of the current face's base level if blocks do not fit one of its levels.
void adaptGeneratedMipmap(ContextRecord* ctx, TextureObject* texture);
