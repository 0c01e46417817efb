// Saves the current values of variants while the elements of their arrays are passed to GL one by one, and restores
// them afterwards.
#pragma once

#include <array>
#include <utility>
#include <vector>

struct ContextRecord;
struct VertexShaderSymbol;

class KeepVariants {
 public:
  explicit KeepVariants(ContextRecord* ctx);
  ~KeepVariants();
  KeepVariants(const KeepVariants&) = delete;
  KeepVariants& operator=(const KeepVariants&) = delete;

 private:
  ContextRecord* ctx_;
  std::vector<std::pair<VertexShaderSymbol*, std::array<float, 16>>> saved_;
};
