// Optimises a vertex shader before it is compiled: removes dead code, fuses a product with the sum that uses it, and
// fuses multiplications by the modelview and the projection matrix.
#include <algorithm>

#include "client/shaders/vertex_programs/vertex_shader.h"

namespace {

constexpr std::uint32_t all = 15, plainCopy = 0x3210;

std::uint32_t wholeOf(const VertexShaderSymbol* symbol) { return symbol->dataType == GL_SCALAR_EXT ? 1 : all; }

// Swizzle positions of a source that affect the result.
std::uint32_t placesRead(const VertexShaderInstruction& i, std::size_t source) {
  const std::uint32_t mask = i.result.mask;
  switch (i.op) {
    case GL_OP_DOT3_EXT:
      return 7;
    case GL_OP_CROSS_PRODUCT_EXT:
      return (mask & 1 ? 6u : 0u) | (mask & 2 ? 5u : 0u) | (mask & 4 ? 3u : 0u);
    case OP_EXTRACT:
      return 1u << i.component;
    case OP_LIT:
      return 11;
    case OP_DST:
      return source ? 10 : 6;
    case OP_EXP:
    case OP_LOG:
    case OP_ARL:
      return 1;
    case GL_OP_DOT4_EXT:
    case GL_OP_MULTIPLY_MATRIX_EXT:
    case GL_OP_INDEX_EXT:
    case GL_OP_EXP_BASE_2_EXT:
    case GL_OP_LOG_BASE_2_EXT:
    case GL_OP_POWER_EXT:
    case GL_OP_RECIP_EXT:
    case GL_OP_RECIP_SQRT_EXT:
      return all;
    default:
      return mask;
  }
}

bool reads(const VertexShaderInstruction& i, const VertexShaderSymbol* symbol) {
  return std::ranges::find(i.source, symbol, &VertexShaderSource::symbol) != std::end(i.source);
}
bool isRelative(const VertexShaderInstruction& i) {
  return std::ranges::any_of(i.source, &VertexShaderSource::relative);
}

class GenericOptimiser {
 public:
  GenericOptimiser(ContextRecord* ctx, VertexShaderObject& object)
      : ctx_(ctx), object_(object), code_(object.instructions) {}

  void run() {
    for (std::size_t i = code_.size(); i-- > 0;)
      if (!isLive(i)) remove(i);
    for (std::size_t i = 0; i < code_.size(); ++i) joinSum(i);
    for (std::size_t i = 0; i < code_.size(); ++i) joinMatrices(i);
  }

 private:
  void remove(std::size_t i) { code_.erase(code_.begin() + static_cast<std::ptrdiff_t>(i)); }

  bool isLive(std::size_t i) const {
    const VertexShaderResult& result = code_[i].result;
    const std::span<const VertexShaderInstruction> later = std::span(code_).subspan(i + 1);
    std::uint32_t left = result.mask;
    if (!result.symbol) {
      for (const VertexShaderInstruction& next : later)
        if (!next.result.symbol && next.result.output == result.output) left &= ~next.result.mask;
      return left;
    }
    if (result.symbol->storage == VS_STORAGE_ADDRESS) return std::ranges::any_of(later, isRelative);
    left &= wholeOf(result.symbol);
    for (const VertexShaderInstruction& next : later) {
      if (!left) return false;
      if (__glVertexShaderDetermineComponentUsage(next, result.symbol) & left) return true;
      // A matrix is written row by row.
      if (next.result.symbol == result.symbol && result.symbol->dataType != GL_MATRIX_EXT) left &= ~next.result.mask;
    }
    return false;
  }

  bool isWrittenBetween(std::size_t first, std::size_t last, const VertexShaderSource& source) const {
    return std::any_of(
        code_.begin() + static_cast<std::ptrdiff_t>(first) + 1, code_.begin() + static_cast<std::ptrdiff_t>(last),
        [&](const VertexShaderInstruction& i) {
          const VertexShaderSymbol* written = i.result.symbol;
          return written && (written == source.symbol || (source.relative && written->storage == VS_STORAGE_ADDRESS));
        });
  }

  void joinSum(std::size_t i) {
    const VertexShaderInstruction product = code_[i];
    const VertexShaderSymbol* symbol = product.result.symbol;
    if (product.op != GL_OP_MUL_EXT || !symbol || product.result.mask != all) return;
    // The sum must be both the first and the last instruction that uses the product.
    std::size_t at = i + 1;
    while (at < code_.size() && !reads(code_[at], symbol) && code_[at].result.symbol != symbol) ++at;
    if (at == code_.size() || code_[at].op != GL_OP_ADD_EXT) return;
    VertexShaderInstruction& sum = code_[at];
    const std::size_t place = sum.source[1].symbol == symbol;
    if (!reads(sum, symbol) || sum.source[!place].symbol == symbol) return;
    if (std::any_of(code_.begin() + static_cast<std::ptrdiff_t>(at) + 1, code_.end(),
                    [symbol](const VertexShaderInstruction& next) { return reads(next, symbol); }))
      return;
    const std::uint32_t select = sum.source[place].select;
    for (const VertexShaderSource& factor : std::span(product.source).first(2)) {
      if (isWrittenBetween(i, at, factor)) return;
      const bool scalar = factor.symbol && factor.symbol->dataType == GL_SCALAR_EXT;
      if (scalar && select != plainCopy) return;
    }
    const VertexShaderSource other = sum.source[!place];
    sum.op = GL_OP_MADD_EXT;
    sum.source[0] = product.source[0];
    sum.source[1] = product.source[1];
    sum.source[2] = other;
    // Only one of the two factors takes the sign.
    sum.source[0].select = ComposeSwizzle(select, product.source[0].select);
    sum.source[1].select = ComposeSwizzle(select & 0x7777, product.source[1].select);
    remove(i);
  }

  static bool multipliesBy(const VertexShaderInstruction& i, GLenum matrix) {
    const VertexShaderSymbol* symbol = i.source[0].symbol;
    return i.op == GL_OP_MULTIPLY_MATRIX_EXT && symbol && symbol->bound && symbol->code == matrix;
  }

  void joinMatrices(std::size_t i) {
    const VertexShaderInstruction first = code_[i];
    const VertexShaderSymbol* symbol = first.result.symbol;
    if (!symbol || first.result.mask != all || !multipliesBy(first, GL_MODELVIEW_MATRIX)) return;
    std::size_t second = i + 1;
    while (second < code_.size() && !reads(code_[second], symbol) && code_[second].result.symbol != symbol) ++second;
    if (second == code_.size() || !multipliesBy(code_[second], GL_PROJECTION_MATRIX)) return;
    if (code_[second].source[1].symbol != symbol || code_[second].source[1].select != plainCopy) return;
    if (std::any_of(code_.begin() + static_cast<std::ptrdiff_t>(second) + 1, code_.end(),
                    [symbol](const VertexShaderInstruction& next) { return reads(next, symbol); }))
      return;
    if (isWrittenBetween(i, second, first.source[1])) return;
    VertexShaderSymbol* both = __glBindParameterSymbol(ctx_, GL_MVP_MATRIX_EXT, 0, GL_MATRIX_EXT, GL_INVARIANT_EXT);
    if (!both) return;
    __glVertexShaderAddGlobalSymbol(object_, *both);
    code_[second].source[0].symbol = both;
    code_[second].source[1] = first.source[1];
    remove(i);
  }

  ContextRecord* ctx_;
  VertexShaderObject& object_;
  std::vector<VertexShaderInstruction>& code_;
};

}  // namespace

std::uint32_t ComposeSwizzle(std::uint32_t select, std::uint32_t inner) {
  std::uint32_t result = 0;
  for (unsigned shift = 0; shift < 16; shift += 4) {
    const std::uint32_t nibble = select >> shift & 15;
    result |= ((nibble & 7) < 4 ? (inner >> 4 * (nibble & 3) & 15) ^ (nibble & 8) : nibble) << shift;
  }
  return result;
}

bool indexesLocals(const VertexShaderObject& object) {
  return std::ranges::any_of(object.instructions, [](const VertexShaderInstruction& i) {
    return i.op == GL_OP_INDEX_EXT && i.source[1].symbol && i.source[1].symbol->storage == GL_LOCAL_EXT;
  });
}

std::uint32_t __glVertexShaderDetermineComponentUsage(const VertexShaderInstruction& instruction,
                                                      const VertexShaderSymbol* symbol) {
  std::uint32_t components = 0;
  for (std::size_t k = 0; k < std::size(instruction.source); ++k) {
    const VertexShaderSource& source = instruction.source[k];
    if (!symbol || source.symbol != symbol) continue;
    if (symbol->dataType != GL_VECTOR_EXT) return wholeOf(symbol);
    const std::uint32_t places = placesRead(instruction, k);
    for (unsigned place = 0; place < 4; ++place) {
      const std::uint32_t nibble = source.select >> 4 * place & 7;
      if (places >> place & 1 && nibble < 4) components |= 1u << nibble;
    }
  }
  return components;
}

void __glVertexShaderGenericOptimizeProgram(ContextRecord* ctx, VertexShaderObject& object) {
  if (!indexesLocals(object)) GenericOptimiser(ctx, object).run();
}
