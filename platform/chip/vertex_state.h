#pragma once

namespace chip {

struct VertexState {};

}  // namespace chip
