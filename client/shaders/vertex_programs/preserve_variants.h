// Saves the current values of variants while the elements of their arrays are passed to GL one by one, and restores
// them afterwards.
#pragma once

#include <array>
#include <utility>
#include <vector>

struct ContextRecord;
struct VertexShaderSymbol;

class PreserveVariants {
 public:
  explicit PreserveVariants(ContextRecord* ctx);
  ~PreserveVariants();
  PreserveVariants(const PreserveVariants&) = delete;
  PreserveVariants& operator=(const PreserveVariants&) = delete;

 private:
  ContextRecord* ctx_;
  std::vector<std::pair<VertexShaderSymbol*, std::array<float, 16>>> saved_;
};
