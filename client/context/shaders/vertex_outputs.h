// Which outputs that not every vertex program has one has. Fixed functions stand in for the others.
#pragma once

struct VertexOutputs {
  bool pointSize, secondaryColor, backColors;
  bool operator==(const VertexOutputs&) const = default;
};
