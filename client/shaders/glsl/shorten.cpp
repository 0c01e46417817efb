// Eliminates moves that are left over from calls, variables and outputs, because the chip has room for few
// instructions. Works on basic blocks: at control flow, nothing is known of earlier values, and all registers can be
// live.
#include <algorithm>
#include <optional>

#include "client/context/shaders/component_wise.h"
#include "client/shaders/glsl/linked_code.h"

namespace glsl {

namespace {

constexpr std::int32_t maxRegisters = 0x10000;
constexpr std::uint32_t arithmetic = 0x00FF0000;  // source modifiers other than swizzle and negation

std::size_t index(const LinkedOperand& o) { return static_cast<std::size_t>(o.number); }
bool isFile(const LinkedOperand& o, bool constants) {
  if (o.type == IL_REG_TEMP) return false;
  return constants == (o.type == IL_REG_CONST);
}
bool sameRegister(const LinkedOperand& a, const LinkedOperand& b) {
  return a.type == b.type && a.number == b.number && a.address == b.address;
}

class Shortener {
 public:
  explicit Shortener(StageCode& stage) : stage_(stage), count_(static_cast<std::size_t>(stage.temporaries)) {}

  void run() {
    mergeConsecutive();
    propagateCopies();
    eliminateDeadWrites();
    writeOutputsDirectly();
    mergeConsecutive();
  }

 private:
  // ---- Copies ----

  struct Copy {
    std::int32_t move = -1;     // index of the move; -1: not a copy
    std::uint32_t version = 0;  // of the register that it read
    std::uint32_t block = 0;    // basic block that contains it
  };

  void propagateCopies() {
    std::vector<std::array<Copy, 4>> copies(count_);
    std::vector<std::uint32_t> versions(count_);
    const std::vector<std::int32_t> reads = countReads();
    for (std::size_t at = 0; at < stage_.code.size(); ++at) {
      LinkedInstruction& i = stage_.code[at];
      block_ += i.isFlow();
      for (LinkedOperand& source : i.read())
        if (const auto better = original(source, copies, versions);
            better && (reads[index(source)] == 1 || fits(i, source, *better)))
          source = *better;
      const LinkedOperand& to = i.destination;
      if (!i.parts().destinations || !to.isTemporary()) continue;
      if (to.address >= 0) {
        const Row& row = stage_.rows[static_cast<std::size_t>(stage_.rowOf[index(to)])];
        for (std::int32_t r = 0; r < row.count; ++r) ++versions[static_cast<std::size_t>(row.first + r)];
        continue;
      }
      ++versions[index(to)];
      if (!stage_.isPlain(to)) continue;
      const LinkedOperand& from = i.sources[0];
      const bool isCopy = i.opcode() == IL_MOV && !(to.modifier & ilSaturate) && from.address < 0 &&
                          !(from.modifier & arithmetic) && !(from.isTemporary() && from.number == to.number);
      const std::uint32_t written = componentsWritten(to.modifier);
      for (unsigned c = 0; c < 4; ++c)
        if (written >> c & 1)
          copies[index(to)][c] = {isCopy ? static_cast<std::int32_t>(at) : -1,
                                  from.isTemporary() ? versions[index(from)] : 0, block_};
    }
  }

  std::optional<LinkedOperand> original(const LinkedOperand& source, const std::vector<std::array<Copy, 4>>& copies,
                                        const std::vector<std::uint32_t>& versions) const {
    if (!stage_.isPlain(source)) return std::nullopt;
    LinkedOperand found;
    // Negation is applied last, after the arithmetic modifiers.
    std::uint32_t modifier = source.modifier & arithmetic;
    const bool positive = modifier != 0;
    for (unsigned lane = 0; lane < 4; ++lane) {
      std::uint32_t select = ilSelectOf(source.modifier, lane);
      bool negated = ilNegated(source.modifier, lane);
      if (select <= IL_W) {
        const Copy& copy = copies[index(source)][select];
        const bool isCopy = copy.move >= 0 && copy.block == block_;
        LinkedOperand from = isCopy ? stage_.code[static_cast<std::size_t>(copy.move)].sources[0] : source;
        if (isCopy && ((positive && ilNegated(from.modifier, select)) ||
                       (from.isTemporary() && versions[index(from)] != copy.version)))
          from = source;
        if (from.number != source.number || from.type != source.type) {
          negated ^= ilNegated(from.modifier, select);
          select = ilSelectOf(from.modifier, select);
        }
        if (select <= IL_W) {
          if (found.number >= 0 && !sameRegister(found, from)) return std::nullopt;
          found = from;
        }
      }
      modifier |= (select | static_cast<std::uint32_t>(negated) << 3) << 4 * lane;
    }
    if (sameRegister(found, source) && modifier == source.modifier) return std::nullopt;
    found.modifier = modifier;
    return found;
  }

  // An instruction can read one constant and one input directly. A second one needs a temporary, which several
  // instructions can share.
  static bool fits(const LinkedInstruction& i, const LinkedOperand& replaced, const LinkedOperand& by) {
    for (const bool constants : {false, true})
      if (isFile(by, constants))
        for (const LinkedOperand& other : i.read())
          if (&other != &replaced && isFile(other, constants) && !sameRegister(other, by)) return false;
    return true;
  }

  // ---- Dead code ----

  void eliminateDeadWrites() {
    // Live components of a register. Only valid in `block`: elsewhere a register is live if it is read anywhere.
    struct Need {
      std::uint32_t components = 0, block = 0;
    };
    std::vector<Need> needs(count_);
    const std::vector<std::int32_t> reads = countReads();
    std::uint32_t block = 0, addresses = 0;
    const auto needed = [&](std::size_t r) -> std::uint32_t& {
      if (needs[r].block != block) needs[r] = {reads[r] ? 15u : 0u, block};
      return needs[r].components;
    };
    std::vector<bool> dropped(stage_.code.size());
    for (std::size_t at = stage_.code.size(); at-- > 0;) {
      const LinkedInstruction& i = stage_.code[at];
      block += i.isFlow();
      const std::uint32_t written = i.parts().destinations ? componentsWritten(i.destination.modifier) : 0;
      const bool isAddress = i.opcode() == IL_MOVA;
      if (isAddress || (i.parts().destinations && stage_.isPlain(i.destination))) {
        std::uint32_t& components = isAddress ? addresses : needed(index(i.destination));
        dropped[at] = !(components & written);
        if (dropped[at]) continue;
        components &= ~written;
      }
      const auto address = [&](const LinkedOperand& o) {
        if (o.address >= 0) addresses |= 1u << o.address;
      };
      for (const LinkedOperand& source : i.read()) {
        if (stage_.isPlain(source)) needed(index(source)) |= componentsRead(source.modifier);
        address(source);
      }
      if (i.parts().destinations) address(i.destination);
    }
    std::size_t kept = 0;
    for (std::size_t at = 0; at < stage_.code.size(); ++at)
      if (!dropped[at]) stage_.code[kept++] = stage_.code[at];
    stage_.code.resize(kept);
  }

  std::vector<std::int32_t> countReads() const {
    std::vector<std::int32_t> reads(count_);
    for (const LinkedInstruction& i : stage_.code)
      for (const LinkedOperand& source : i.read())
        if (source.isTemporary()) ++reads[index(source)];
    return reads;
  }

  // ---- Outputs ----

  // A register that is only moved to an output is replaced by the output.
  void writeOutputsDirectly() {
    const std::vector<std::int32_t> reads = countReads();
    std::vector<const LinkedInstruction*> outputs(count_);
    const std::vector<LinkedInstruction> code = std::move(stage_.code);
    stage_.code.clear();
    stage_.code.reserve(code.size());
    for (const LinkedInstruction& i : code)
      if (isOutputMove(i)) outputs[index(i.sources[0])] = &i;
    for (const LinkedInstruction& i : code) {
      const auto outputOf = [&](const LinkedOperand& o) {
        return stage_.isPlain(o) && reads[index(o)] == 1 ? outputs[index(o)] : nullptr;
      };
      if (isOutputMove(i) && outputOf(i.sources[0])) continue;
      LinkedInstruction& kept = stage_.code.emplace_back(i);
      const LinkedInstruction* const output = i.parts().destinations ? outputOf(i.destination) : nullptr;
      if (!output) continue;
      kept.destination = output->destination;
      kept.destination.modifier = i.destination.modifier & (output->destination.modifier | ~0xFFu);
      if (!(kept.destination.modifier & 0xFF)) stage_.code.pop_back();
    }
  }

  static bool isPlainMove(const LinkedInstruction& i) {
    return i.opcode() == IL_MOV && i.destination.address < 0 && !(i.destination.modifier & ilSaturate) &&
           !(i.sources[0].modifier & arithmetic);
  }
  // Is it a move without swizzle and negation?
  static bool isIdentityMove(const LinkedInstruction& i) {
    const std::uint32_t modifier = i.sources[0].modifier, written = componentsWritten(i.destination.modifier);
    for (unsigned c = 0; c < 4; ++c)
      if (written >> c & 1 && (ilSelectOf(modifier, c) != c || ilNegated(modifier, c))) return false;
    return isPlainMove(i);
  }
  bool isOutputMove(const LinkedInstruction& i) const {
    return !i.destination.isTemporary() && stage_.isPlain(i.sources[0]) && isIdentityMove(i);
  }

  // ---- Consecutive instructions ----

  void mergeConsecutive() {
    std::vector<std::int32_t> reads = countReads();  // remaining reads
    // With control flow, remaining reads cannot be counted, because a loop repeats earlier ones.
    const bool isStraight = std::ranges::none_of(stage_.code, &LinkedInstruction::isFlow);
    std::size_t kept = 0;
    for (const LinkedInstruction& i : stage_.code) {
      LinkedInstruction* const last = kept ? &stage_.code[kept - 1] : nullptr;
      const bool isLastRead = stage_.isPlain(i.sources[0]) && reads[index(i.sources[0])] == 1;
      if (isStraight)
        for (const LinkedOperand& source : i.read())
          if (source.isTemporary()) --reads[index(source)];
      if (last && ((isLastRead && forwardDestination(*last, i)) || mergeMoves(*last, i))) continue;
      stage_.code[kept++] = i;
    }
    stage_.code.resize(kept);
  }

  // Lets `last` write to the destination of `move`, if it computes the value that `move` copies.
  bool forwardDestination(LinkedInstruction& last, const LinkedInstruction& move) const {
    if (!stage_.isPlain(move.destination) || !isPlainMove(move) || !last.parts().destinations ||
        !sameRegister(last.destination, move.sources[0]))
      return false;
    if (!isIdentityMove(move)) {
      if (!swizzleResult(last, move)) return false;
    } else if (componentsWritten(move.destination.modifier) & ~componentsWritten(last.destination.modifier)) {
      return false;
    }
    last.destination.number = move.destination.number;
    last.destination.modifier = move.destination.modifier | (last.destination.modifier & ~0xFFu);
    return true;
  }

  // For a move with a swizzle: lets `last` compute the components in their new places, if it computes each separately.
  static bool swizzleResult(LinkedInstruction& last, const LinkedInstruction& move) {
    if (!__TavikFSIsComponentWise(last.opcode())) return false;
    const std::uint32_t written = componentsWritten(move.destination.modifier), modifier = move.sources[0].modifier,
                        made = componentsWritten(last.destination.modifier);
    for (unsigned c = 0; c < 4; ++c)
      if (written >> c & 1 && (ilNegated(modifier, c) || ilSelectOf(modifier, c) > IL_W ||
                               ilWriteControl(last.destination.modifier, ilSelectOf(modifier, c)) != IL_WRITE ||
                               !(made >> ilSelectOf(modifier, c) & 1)))
        return false;
    for (LinkedOperand& source : last.read()) {
      const std::uint32_t before = source.modifier;
      for (unsigned c = 0; c < 4; ++c)
        if (written >> c & 1)
          source.modifier = (source.modifier & ~(15u << 4 * c)) | (before >> 4 * ilSelectOf(modifier, c) & 15u)
                                                                      << 4 * c;
    }
    return true;
  }

  // Merges two moves to different components of a register, if they read the same register; 0.0 and 1.0 fit any.
  static bool mergeMoves(LinkedInstruction& last, const LinkedInstruction& move) {
    LinkedOperand& from = last.sources[0];
    const LinkedOperand& other = move.sources[0];
    if (!isPlainMove(last) || !isPlainMove(move) || !sameRegister(last.destination, move.destination) ||
        last.destination.modifier & move.destination.modifier || sameRegister(other, last.destination) ||
        (from.number >= 0 && other.number >= 0 && !sameRegister(from, other)))
      return false;
    std::uint32_t modifier = from.modifier;
    for (unsigned c = 0; c < 4; ++c)
      if (ilWriteControl(move.destination.modifier, c))
        modifier = (modifier & ~(15u << 4 * c)) | (other.modifier & 15u << 4 * c);
    if (from.number < 0) from = other;
    from.modifier = modifier;
    last.destination.modifier |= move.destination.modifier;
    return true;
  }

  StageCode& stage_;
  const std::size_t count_;
  std::uint32_t block_ = 0;
};

}  // namespace

std::uint32_t componentsRead(std::uint32_t modifier) {
  std::uint32_t read = 0;
  for (unsigned lane = 0; lane < 4; ++lane)
    if (const std::uint32_t select = ilSelectOf(modifier, lane); select <= IL_W) read |= 1u << select;
  return read;
}

std::uint32_t componentsWritten(std::uint32_t modifier) {
  std::uint32_t written = 0;
  for (unsigned c = 0; c < 4; ++c) written |= (ilWriteControl(modifier, c) != IL_KEEP) << c;
  return written;
}

std::uint32_t readingComponent(std::uint32_t modifier, std::int32_t component) {
  for (unsigned lane = 0; lane < 4; ++lane)
    if (ilSelectOf(modifier, lane) <= IL_W)
      modifier = (modifier & ~(7u << 4 * lane)) | static_cast<std::uint32_t>(component) << 4 * lane;
  return modifier;
}

void shorten(StageCode& stage) {
  if (stage.temporaries <= maxRegisters) Shortener(stage).run();
}

}  // namespace glsl
