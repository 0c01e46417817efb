// Which of the optional outputs a vertex program writes. Fixed functions supply the others.
#pragma once

struct VertexOutputs {
  bool pointSize, secondaryColor, backColors;
  bool operator==(const VertexOutputs&) const = default;
};
