// Arrays, current attributes, matrices and the raster position.
#pragma once

struct VertexState {};
