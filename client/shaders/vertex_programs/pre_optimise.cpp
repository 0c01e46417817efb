// Optimises a vertex shader before it is compiled to native vertex-engine code: removes copies, moves of simple
// constants and dead writes. Shaders that index their locals are left unchanged.
#include <algorithm>

#include "client/context/chip/program_routines.h"
#include "client/shaders/vertex_programs/vertex_shader.h"

namespace {

constexpr std::uint32_t plainCopy = 0x3210, all = 15;

bool isCopy(const VertexShaderInstruction& i) {
  return (i.op == GL_OP_MOV_EXT || i.op == OP_WRITE_MASK || i.op == OP_SWIZZLE) && !i.source[0].relative;
}
bool isLocal(const VertexShaderSymbol* symbol) {
  return symbol && symbol->storage == GL_LOCAL_EXT && symbol->dataType != GL_MATRIX_EXT;
}
bool isScalar(const VertexShaderSymbol* symbol) { return symbol && symbol->dataType == GL_SCALAR_EXT; }
std::uint32_t wholeOf(const VertexShaderSymbol* symbol) { return isScalar(symbol) ? 1 : all; }
std::uint32_t written(const VertexShaderInstruction& i) { return isScalar(i.result.symbol) ? 1 : i.result.mask; }
bool sameTarget(const VertexShaderResult& a, const VertexShaderResult& b) {
  return a.symbol == b.symbol && a.output == b.output;
}

class PreOptimiser {
 public:
  explicit PreOptimiser(std::vector<VertexShaderInstruction>& code) : code_(code) {}

  void run() {
    removeDeadWrites();
    foldConstants();
    for (bool changed = true; changed;) {
      changed = writeInPlace();
      changed |= readInPlace();
    }
  }

 private:
  void remove(std::size_t i) { code_.erase(code_.begin() + static_cast<std::ptrdiff_t>(i)); }

  // Is a component of the symbol read, starting at instruction `from`, before it is overwritten?
  bool isRead(std::size_t from, const VertexShaderSymbol* symbol, std::uint32_t components) const {
    for (; from < code_.size() && components; ++from) {
      if (__glVertexShaderDetermineComponentUsage(code_[from], symbol) & components) return true;
      if (code_[from].result.symbol == symbol) components &= ~written(code_[from]);
    }
    return false;
  }

  // Removes writes to components that are overwritten before they are read.
  void removeDeadWrites() {
    for (std::size_t i = 0; i < code_.size(); ++i) {
      VertexShaderResult& result = code_[i].result;
      if (result.symbol && !isLocal(result.symbol)) continue;
      for (std::size_t j = i + 1; j < code_.size() && result.mask; ++j) {
        if (__glVertexShaderDetermineComponentUsage(code_[j], result.symbol)) break;
        if (sameTarget(code_[j].result, result)) result.mask &= isScalar(result.symbol) ? 0 : ~code_[j].result.mask;
      }
      if (!result.mask) remove(i--);
    }
  }

  // A move of the constant 0, 1 or -1 into components that a later write leaves out becomes a part of that write.
  void foldConstants() {
    for (std::size_t i = 0; i < code_.size(); ++i) {
      const VertexShaderInstruction& move = code_[i];
      const VertexShaderSymbol *constant = move.source[0].symbol, *target = move.result.symbol;
      if (move.op != GL_OP_MOV_EXT || !isLocal(target) || isScalar(target) || !constant ||
          constant->storage != GL_LOCAL_CONSTANT_EXT || isScalar(constant) || move.source[0].select != plainCopy ||
          move.source[0].relative)
        continue;
      std::size_t j = i + 1;
      while (j < code_.size() && code_[j].result.symbol != target &&
             !__glVertexShaderDetermineComponentUsage(code_[j], target))
        ++j;
      if (j == code_.size() || !isCopy(code_[j]) || __glVertexShaderDetermineComponentUsage(code_[j], target)) continue;
      if ((move.result.mask | code_[j].result.mask) != all) continue;
      VertexShaderInstruction& rest = code_[j];
      std::uint32_t select = rest.source[0].select;
      bool simple = true;
      for (unsigned c = 0; c < 4; ++c) {
        if (rest.result.mask >> c & 1) continue;
        const float value = constant->value[c];
        simple &= value == 0 || value == 1 || value == -1;
        select = (select & ~(15u << 4 * c)) | (value == 0 ? 4u : value == 1 ? 5u : 13u) << 4 * c;
      }
      if (!simple) continue;
      rest.source[0].select = select;
      rest.result.mask = all;
      remove(i--);
    }
  }

  // A value that is only copied is written directly to the destination of the copy.
  bool writeInPlace() {
    bool changed = false;
    for (std::size_t i = code_.size(); i-- > 1;) {
      const VertexShaderInstruction copy = code_[i];
      const VertexShaderSymbol* from = copy.source[0].symbol;
      const bool insert = copy.op == OP_INSERT && isScalar(from);
      const bool plain =
          isCopy(copy) && copy.source[0].select == plainCopy && !isScalar(from) && !isScalar(copy.result.symbol);
      if (!isLocal(from) || from == copy.result.symbol || (!plain && !insert)) continue;
      if (copy.result.symbol && !isLocal(copy.result.symbol)) continue;
      if (isRead(i + 1, from, wholeOf(from))) continue;
      const std::size_t start = startOf(copy, i);
      if (start == i) continue;
      for (std::size_t j = start; j < i; ++j) {
        if (code_[j].result.symbol != from) continue;
        const std::uint32_t mask = insert ? copy.result.mask : code_[j].result.mask & copy.result.mask;
        code_[j].result = {copy.result.output, copy.result.symbol, mask};
      }
      remove(i);
      std::erase_if(code_, [](const VertexShaderInstruction& each) { return !each.result.mask; });
      i = std::min(i, code_.size());
      changed = true;
    }
    return changed;
  }

  // The first instruction that contributes to the copied value. `at`: the value cannot be written elsewhere.
  std::size_t startOf(const VertexShaderInstruction& copy, std::size_t at) const {
    const VertexShaderSymbol* from = copy.source[0].symbol;
    std::uint32_t missing = isScalar(from) ? 1 : copy.result.mask;
    for (std::size_t j = at; j-- > 0;) {
      const VertexShaderInstruction& i = code_[j];
      if (sameTarget(i.result, copy.result)) return at;
      if (i.result.symbol == from) {
        // These cannot write to another destination.
        if (i.op == OP_INSERT || i.op == GL_OP_INDEX_EXT || (isScalar(from) && i.op == OP_WRITE_MASK)) return at;
        missing &= ~written(i);
        if (!missing) return j;
      }
      if (__glVertexShaderDetermineComponentUsage(i, from) ||
          __glVertexShaderDetermineComponentUsage(i, copy.result.symbol))
        return at;
    }
    return at;
  }

  // Instructions that read a copy read the original instead.
  bool readInPlace() {
    bool changed = false;
    for (std::size_t i = 0; i < code_.size(); ++i) {
      const VertexShaderInstruction copy = code_[i];
      const VertexShaderSymbol *from = copy.source[0].symbol, *to = copy.result.symbol;
      const bool extract = copy.op == OP_EXTRACT && from && from->dataType == GL_VECTOR_EXT && isScalar(to);
      if ((!isCopy(copy) && !extract) || !from || from == to || !isLocal(to) || copy.source[0].relative) continue;
      if (written(copy) != wholeOf(to) || from->dataType == GL_MATRIX_EXT) continue;
      std::size_t end = i + 1;
      while (end < code_.size() && code_[end].result.symbol != to && code_[end].result.symbol != from) ++end;
      const bool overwritten = end < code_.size();
      if (overwritten && isRead(end + 1, to, wholeOf(to) & ~(code_[end].result.symbol == to ? written(code_[end]) : 0)))
        continue;
      std::uint32_t inner = copy.source[0].select;
      if (extract) inner >>= 4 * copy.component;
      if (isScalar(to)) inner = (inner & 15) * 0x1111;
      for (std::size_t j = i + 1; j < code_.size() && j <= end; ++j)
        for (VertexShaderSource& source : code_[j].source) {
          if (source.symbol != to) continue;
          source.select = ComposeSwizzle(source.select, inner);
          source.symbol = copy.source[0].symbol;
        }
      remove(i--);
      changed = true;
    }
    return changed;
  }

  std::vector<VertexShaderInstruction>& code_;
};

}  // namespace

void __ZOXTCLVSPreOptimizeProgram(ContextRecord*, VertexShaderObject* object) {
  if (!indexesLocals(*object)) PreOptimiser(object->instructions).run();
}
