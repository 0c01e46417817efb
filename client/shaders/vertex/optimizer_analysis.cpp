// First half of the optimiser: data dependencies and dead code elimination.
#include <algorithm>
#include <cstring>

#include "client/shaders/vertex/optimizer_state.h"

namespace pvsopt {

std::uint32_t sourcesRead(std::uint32_t operation) {
  switch (operation) {
    case PVS_EXP_BASE_E:
      return 4;
    case PVS_POWER_FUNC_FF:
    case PVS_POWER_FUNC_FF_CLAMP01:
      return 5;
    default:
      return (1u << pvsSourceCount(operation)) - 1;
  }
}

namespace {

// Grows one of the record's two arrays. They keep their capacity between runs.
template <class T>
bool grow(Optimizer& o, T*& block, std::uint32_t& capacity, std::uint32_t used, std::uint32_t needed) {
  if (needed <= capacity) return true;
  const std::uint32_t larger = std::max(needed, 2 * capacity);
  auto* const grown = static_cast<T*>(o.allocate(larger * sizeof(T)));
  if (!grown) return false;
  if (block) {
    std::memcpy(grown, block, used * sizeof(T));
    o.release(block);
  }
  block = grown;
  capacity = larger;
  return true;
}

// ---- Input ---------------------------------------------------------------------------------------------------------

void append(Optimizer& o, const PvsInstruction& code) {
  Node& node = o.nodes[o.nodeCount++];
  node = {};
  node.code = code;
  node.math = (pvsOperationOf(code.word[0]) & 0xC0) == PVS_MATH;
}

// Converts the scalar half of a dual instruction to a separate instruction: operand a in A, operand b in B and C.
PvsInstruction scalarAlone(std::uint32_t word3) {
  const PvsScalar s = pvsScalar(word3);
  const std::uint32_t base =
      pvsSource(s.type, s.index) | (s.relative ? pvsAddressRelative : 0) | s.addressComponent << 29;
  const std::uint32_t a = pvsWithLanes(base, pvsReplicate(s.selectA), s.negateA ? 15 : 0);
  const std::uint32_t b = pvsWithLanes(base, pvsReplicate(s.selectB), s.negateB ? 15 : 0);
  // A separate PVS_MATH_MULTIPLY would multiply two lanes of A; PVS_MULTIPLY takes the sources as they are.
  const auto operation = static_cast<PvsOperation>(s.operation == PVS_MATH_MULTIPLY ? PVS_MULTIPLY : s.operation);
  return pvsOp3(operation, PVS_DST_ALT_TEMP, s.destination, 1u << s.component, a, b, b);
}

// Does the scalar half read the register that the vector half writes?
bool readsResult(std::uint32_t scalarWord, std::uint32_t word0) {
  const PvsScalar s = pvsScalar(scalarWord);
  const std::uint32_t type = pvsDestinationType(word0);
  if (type == PVS_DST_ADDRESS) return s.relative;
  const std::uint32_t asSource = type == PVS_DST_TEMP       ? PVS_SRC_TEMP
                                 : type == PVS_DST_INPUT    ? PVS_SRC_INPUT
                                 : type == PVS_DST_ALT_TEMP ? PVS_SRC_ALT_TEMP
                                                            : PVS_SRC_NONE;
  return s.type == asSource && (s.relative || s.index == pvsDestinationIndex(word0));
}
// Does a source of the vector half read the alternate temporary that the scalar half writes?
bool readsAlternate(std::uint32_t source, std::uint32_t scalarWord) {
  return pvsSourceType(source) == PVS_SRC_ALT_TEMP && pvsSourceIndex(source) == pvsScalar(scalarWord).destination;
}

// ---- Lanes ---------------------------------------------------------------------------------------------------------

std::uint32_t destinationType(const Node& n) { return pvsDestinationType(n.code.word[0]); }
bool isOutput(const Node& n) { return destinationType(n) == PVS_DST_OUTPUT || destinationType(n) == PVS_DST_OUTPUT_X; }

// Lanes in which a source is the constant zero.
std::uint32_t zeroLanes(std::uint32_t source) {
  std::uint32_t lanes = 0;
  for (unsigned i = 0; i < 4; ++i)
    if (pvsSelectOf(source, i) == PVS_0 || pvsSelectOf(source, i) > PVS_1) lanes |= 1u << i;
  return lanes;
}

// Lanes of a source that affect the components still written.
std::uint32_t lanesUsed(const Node& n, unsigned slot) {
  const auto& word = n.code.word;
  const std::uint32_t operation = pvsOperationOf(word[0]);
  if (!(sourcesRead(operation) >> slot & 1)) return 0;
  const std::uint32_t written = destinationType(n) == PVS_DST_OUTPUT_X ? 1 : n.mask;
  const std::uint32_t other = slot < 2 ? word[2 - slot] : 0;
  switch (operation) {
    case PVS_DOT_PRODUCT:
      return 15 & ~zeroLanes(other);
    case PVS_MULTIPLY:
      return written & ~zeroLanes(other);
    case PVS_DISTANCE_VECTOR:
      return written & (slot == 0 ? 6u : 10u);
    case PVS_MULTIPLY_CLAMP:
      return 9;
    case PVS_MATH_MULTIPLY:
      return slot == 0 ? 3 : 0;
    default:
      return n.math ? 8 : written;
  }
}

// Is this component of the result 1.0 for all operands?
bool isAlwaysOne(const Optimizer& o, const Node& n, unsigned component) {
  const std::uint32_t operation = pvsOperationOf(n.code.word[0]);
  if (operation == PVS_LIGHT_COEFF_DX) return component == 0 || component == 3;
  return operation == PVS_EXP_BASE2_DX && component == 3 && o.flags & (PVS_OPT_SIMPLIFY_EXP | PVS_OPT_FOLD_EXP_W);
}

void setSelect(std::uint32_t& source, unsigned lane, std::uint32_t select) {
  source = (source & ~(7u << (13 + 3 * lane))) | select << (13 + 3 * lane);
}

// ---- Passes ---------------------------------------------------------------------------------------------------------

class Analysis {
 public:
  explicit Analysis(Optimizer& o) : o_(o) {}

  int run() {
    if (const int error = findProducers()) return error;
    if (const int error = eliminateDeadCode()) return error;
    mergeValues();
    return connect() ? PVS_OPT_OK : PVS_OPT_MEMORY;
  }

 private:
  Node& node(std::uint32_t i) { return o_.nodes[i]; }
  std::uint16_t value(std::uint16_t i) const { return o_.valueOf(i); }

  // Register files in `last_`, numbered like the source types. The address register takes the number of the constants,
  // which are never written.
  static constexpr std::uint32_t addressFile = 2, files = 4;
  static std::uint32_t fileOfSource(std::uint32_t type) { return type == PVS_SRC_CONSTANT ? files : type; }
  static std::uint32_t fileOfDestination(std::uint32_t type) {
    switch (type) {
      case PVS_DST_TEMP:
        return PVS_SRC_TEMP;
      case PVS_DST_INPUT:
        return PVS_SRC_INPUT;
      case PVS_DST_ALT_TEMP:
        return PVS_SRC_ALT_TEMP;
      case PVS_DST_ADDRESS:
        return addressFile;
      default:
        return files;
    }
  }

  // Forward pass: finds the last writer of everything that is read.
  int findProducers() {
    std::ranges::fill(last_, none);
    bool writesInputs = false;
    for (std::uint32_t i = 0; i < o_.nodeCount; ++i) writesInputs |= destinationType(node(i)) == PVS_DST_INPUT;
    for (std::uint32_t i = 0; i < o_.nodeCount; ++i) {
      Node& n = node(i);
      const std::uint32_t word0 = n.code.word[0];
      if (word0 & (1u << 12 | 1u << 31)) return PVS_OPT_BOOKKEEPING;  // a relative destination
      std::ranges::fill(&n.producer[0][0], &n.producer[0][0] + 12, none);
      std::ranges::fill(n.addressProducer, none);
      for (unsigned slot = 0; slot < 3; ++slot) {
        if (!(sourcesRead(pvsOperationOf(word0)) >> slot & 1)) continue;
        const std::uint32_t source = n.code.word[1 + slot], type = pvsSourceType(source);
        if (source & pvsLoopRelative) return PVS_OPT_BOOKKEEPING;
        if (source & pvsAddressRelative) {
          // Any instruction may have written a register that is selected by an address.
          if (type != PVS_SRC_CONSTANT && (type != PVS_SRC_INPUT || writesInputs)) return PVS_OPT_BOOKKEEPING;
          n.addressProducer[slot] = last(addressFile, 0)[pvsAddressComponent(source)];
        } else if (fileOfSource(type) < files) {
          for (unsigned lane = 0; lane < 4; ++lane)
            if (const std::uint32_t select = pvsSelectOf(source, lane); select < 4)
              n.producer[slot][lane] = last(type, pvsSourceIndex(source))[select];
        }
      }
      if (const std::uint32_t file = fileOfDestination(pvsDestinationType(word0)); file < files)
        for (unsigned c = 0; c < 4; ++c)
          if (pvsWriteMask(word0) >> c & 1) last(file, pvsDestinationIndex(word0))[c] = static_cast<std::uint16_t>(i);
    }
    return PVS_OPT_OK;
  }

  // Backward pass: eliminates code that no output depends on, component by component.
  int eliminateDeadCode() {
    std::uint32_t outputs[outputRegisters] = {};
    for (std::uint32_t i = o_.nodeCount; i-- > 0;) {
      Node& n = node(i);
      const std::uint32_t word0 = n.code.word[0], operation = pvsOperationOf(word0);
      if (isOutput(n)) {
        const std::uint32_t index = pvsDestinationIndex(word0);
        if (index >= outputRegisters) return PVS_OPT_OUTPUT_NUMBER;
        n.mask = static_cast<std::uint8_t>(pvsWriteMask(word0) & ~outputs[index]);
        outputs[index] |= n.mask;
        n.position |= index == 0 && n.mask;
      }
      n.live = n.mask && operation != PVS_NOP && operation != PVS_MATH;
      if (!n.live) continue;
      n.writesValue = destinationType(n) == PVS_DST_TEMP || destinationType(n) == PVS_DST_ALT_TEMP;

      if (o_.flags & PVS_OPT_SIMPLIFY_EXP && operation == PVS_EXP_BASE2_DX && n.mask == 2 && !isOutput(n)) {
        n.code.word[0] = (word0 & ~0xFFu) | PVS_FRACTION;
        setSelect(n.code.word[1], 1, pvsSelectOf(n.code.word[1], 3));
        n.code.word[1] = (n.code.word[1] & ~(1u << 26)) | (n.code.word[1] >> 28 & 1) << 26;
        n.producer[0][1] = n.producer[0][3];
        n.math = false;
      }
      for (unsigned slot = 0; slot < 3; ++slot) needSource(n, slot);
    }
    return PVS_OPT_OK;
  }

  void need(std::uint16_t producer, unsigned component, bool position) {
    Node& p = node(producer);
    p.mask |= static_cast<std::uint8_t>(1u << component);
    p.position |= position;
  }

  void needSource(Node& n, unsigned slot) {
    std::uint32_t& source = n.code.word[1 + slot];
    const std::uint32_t used = lanesUsed(n, slot), type = pvsSourceType(source);
    for (unsigned lane = 0; lane < 4; ++lane) {
      const std::uint32_t select = pvsSelectOf(source, lane);
      const bool isRead = used >> lane & 1 && select < 4;
      std::uint16_t& producer = n.producer[slot][lane];
      if (!isRead) {
        // Its register may be reused: a stale value must not get into a sum, not even times zero.
        if (select < 4) setSelect(source, lane, PVS_0);
        producer = none;
        continue;
      }
      if (producer == none && (type == PVS_SRC_TEMP || type == PVS_SRC_ALT_TEMP)) {
        setSelect(source, lane, PVS_0);  // never written: its initial value
      } else if (producer != none && isAlwaysOne(o_, node(producer), select)) {
        setSelect(source, lane, PVS_1);
        producer = none;
      } else {
        n.lanes[slot] |= static_cast<std::uint8_t>(1u << lane);
        if (producer != none) need(producer, select, n.position);
      }
    }
    if (n.lanes[slot] && n.addressProducer[slot] != none)
      need(n.addressProducer[slot], pvsAddressComponent(source), n.position);
    if (!n.lanes[slot]) n.addressProducer[slot] = none;
  }

  void join(std::uint16_t a, std::uint16_t b) {
    a = value(a), b = value(b);
    node(std::max(a, b)).value = std::min(a, b);
  }

  void mergeValues() {
    for (std::uint32_t i = 0; i < o_.nodeCount; ++i) node(i).value = static_cast<std::uint16_t>(i);
    for (std::uint32_t i = 0; i < o_.nodeCount; ++i) {
      const Node& n = node(i);
      if (!n.live) continue;
      std::uint16_t first[3] = {none, none, none};
      for (unsigned slot = 0; slot < 3; ++slot)
        for (const std::uint16_t producer : n.producer[slot]) {
          if (producer == none || !node(producer).writesValue) continue;
          if (first[slot] != none) join(first[slot], producer);
          first[slot] = producer;
        }
      // Values that a scalar operation or a multiply-clamp reads from one register must stay in one: scalar operations
      // are paired only then, and only multiply-adds have a form that reads three temporaries.
      if (!n.math && pvsOperationOf(n.code.word[0]) != PVS_MULTIPLY_CLAMP) continue;
      for (unsigned slot = 1; slot < 3; ++slot)
        for (unsigned before = 0; before < slot; ++before)
          if (first[slot] != none && first[before] != none &&
              ((n.code.word[1 + slot] ^ n.code.word[1 + before]) & 0x1FFF) == 0)
            join(first[slot], first[before]);
    }
    for (std::uint32_t i = 0; i < o_.nodeCount; ++i) {
      const Node& n = node(i);
      if (!n.live) continue;
      if (n.writesValue) {
        Node& v = node(value(static_cast<std::uint16_t>(i)));
        v.valueMask |= n.mask;
        ++v.writersLeft;
      }
      for (unsigned slot = 0; slot < 3; ++slot)
        if (const std::uint16_t v = valueRead(n, slot); v != none) ++node(v).readsLeft;
    }
  }

  std::uint16_t valueRead(const Node& n, unsigned slot) const {
    for (const std::uint16_t producer : n.producer[slot])
      if (producer != none && o_.nodes[producer].writesValue) return value(producer);
    return none;
  }

  bool edge(std::uint16_t from, std::uint16_t to) {
    if (from == to) return true;
    if (!grow(o_, o_.edges, o_.edgeCapacity, o_.edgeCount, o_.edgeCount + 1)) return false;
    o_.edges[o_.edgeCount] = {node(from).firstEdge, to};
    node(from).firstEdge = o_.edgeCount++;
    ++node(to).waiting;
    return true;
  }

  // Next writer of each component. Inputs and the address register have no values, so theirs are in `last_`.
  std::uint16_t* nextWriters(const Node& n, std::uint32_t i) {
    if (n.writesValue) return node(value(static_cast<std::uint16_t>(i))).nextWriter;
    const std::uint32_t file = fileOfDestination(destinationType(n));
    return file < files ? last(file, pvsDestinationIndex(n.code.word[0])) : nullptr;
  }

  // Backward pass: dependency edges and depths.
  bool connect() {
    o_.edgeCount = 0;
    for (std::uint32_t i = 0; i < o_.nodeCount; ++i) {
      node(i).firstEdge = noEdge;
      std::ranges::fill(node(i).nextWriter, none);
    }
    std::ranges::fill(last_, none);
    for (std::uint32_t i = o_.nodeCount; i-- > 0;) {
      const auto self = static_cast<std::uint16_t>(i);
      Node& n = node(i);
      if (!n.live) continue;
      for (unsigned slot = 0; slot < 3; ++slot) {
        const std::uint32_t source = n.code.word[1 + slot];
        for (unsigned lane = 0; lane < 4; ++lane) {
          if (!(n.lanes[slot] >> lane & 1)) continue;
          const std::uint32_t select = pvsSelectOf(source, lane);
          const std::uint16_t producer = n.producer[slot][lane];
          if (producer != none && !feeds(producer, self)) return false;
          const std::uint16_t* next = nullptr;
          if (producer != none && node(producer).writesValue)
            next = node(value(producer)).nextWriter;
          else if (pvsSourceType(source) == PVS_SRC_INPUT && !(source & pvsAddressRelative))
            next = last(PVS_SRC_INPUT, pvsSourceIndex(source));
          if (next && next[select] != none && !edge(self, next[select])) return false;
        }
        if (!(source & pvsAddressRelative) || !n.lanes[slot]) continue;
        if (n.addressProducer[slot] != none && !feeds(n.addressProducer[slot], self)) return false;
        const std::uint16_t next = last(addressFile, 0)[pvsAddressComponent(source)];
        if (next != none && !edge(self, next)) return false;
      }
      if (std::uint16_t* const next = nextWriters(n, i))
        for (unsigned c = 0; c < 4; ++c) {
          if (!(n.mask >> c & 1)) continue;
          if (next[c] != none && !edge(self, next[c])) return false;
          next[c] = self;
        }
    }
    return true;
  }

  bool feeds(std::uint16_t producer, std::uint16_t consumer) {
    node(producer).depth =
        std::max<std::uint16_t>(node(producer).depth, static_cast<std::uint16_t>(node(consumer).depth + 1));
    return edge(producer, consumer);
  }

  std::uint16_t* last(std::uint32_t file, std::uint32_t index) { return &last_[(file * 256 + index) * 4]; }

  Optimizer& o_;
  std::uint16_t last_[files * 256 * 4];
};

}  // namespace

int takeInput(Optimizer& o) {
  std::uint32_t needed = o.inputCount;
  for (std::uint32_t i = 0; i < o.inputCount; ++i) needed += (o.input[i].word[0] & pvsDual) != 0;
  if (needed > maxNodes) return PVS_OPT_TOO_LONG;
  o.nodeCount = 0;
  if (!grow(o, o.nodes, o.nodeCapacity, 0, needed)) return PVS_OPT_MEMORY;
  for (std::uint32_t i = 0; i < o.inputCount; ++i) {
    PvsInstruction code = o.input[i];
    if (!(o.flags & PVS_OPT_DUAL_ENCODING) || !(code.word[0] & pvsDual)) {
      append(o, code);
      continue;
    }
    const std::uint32_t scalar = code.word[3];
    code.word[0] &= ~pvsDual;
    code.word[3] = code.word[2];
    // Both halves read before either writes: the one that overwrites a source of the other comes second.
    const bool scalarFirst = readsResult(scalar, code.word[0]);
    if (scalarFirst && (readsAlternate(code.word[1], scalar) || readsAlternate(code.word[2], scalar)))
      return PVS_OPT_BOOKKEEPING;
    if (scalarFirst) append(o, scalarAlone(scalar));
    append(o, code);
    if (!scalarFirst) append(o, scalarAlone(scalar));
  }
  return PVS_OPT_OK;
}

int analyse(Optimizer& o) { return Analysis(o).run(); }

}  // namespace pvsopt
