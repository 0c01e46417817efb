// Takes out the moves that functions, variables and outputs leave behind: the chip has room for few instructions. Where
// flow begins, ends or leaves, nothing is known of what has happened and everything may be needed.
#include <algorithm>
#include <optional>

#include "client/shaders/glsl/linked_code.h"

namespace glsl {

namespace {

constexpr std::size_t maxRegisters = 0x10000;
constexpr std::uint32_t arithmetic = 0x00FF0000;  // source modifiers beyond selecting and negating

bool isFile(const LinkedOperand& o, bool constants) {
  if (o.isTemporary()) return false;
  return constants ? o.type == IL_REG_CONST : o.type != IL_REG_CONST && o.type != IL_REG_TEMP;
}
bool sameRegister(const LinkedOperand& a, const LinkedOperand& b) {
  return a.type == b.type && a.unit == b.unit && a.number == b.number && a.address == b.address &&
         a.literal == b.literal;
}
// The components that a source reads.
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

bool isFlow(const LinkedInstruction& i) { return !i.parts().destinations && i.opcode() != IL_KILL; }

class Shortener {
 public:
  explicit Shortener(StageCode& stage) : stage_(stage), moves_(stage.units.size()) {
    std::size_t next = 0;
    for (const Unit& unit : stage.units) {
      first_.push_back(next);
      next += static_cast<std::size_t>(unit.registers);
    }
    count_ = next;
    for (const LinkedInstruction& i : stage.code) {
      for (const LinkedOperand& source : i.read()) noteAddress(source);
      if (i.parts().destinations) noteAddress(i.destination);
    }
  }

  void run() {
    if (count_ > maxRegisters) return;
    readThroughCopies();
    dropUnread();
    writeOutputsDirectly();
  }

 private:
  void noteAddress(const LinkedOperand& o) {
    if (o.isTemporary() && o.address >= 0) moves_[static_cast<std::size_t>(o.unit)] = true;
  }
  std::size_t index(const LinkedOperand& o) const {
    return first_[static_cast<std::size_t>(o.unit)] + static_cast<std::size_t>(o.number);
  }
  // A register that only its own number reaches.
  bool isPlain(const LinkedOperand& o) const { return o.isTemporary() && !moves_[static_cast<std::size_t>(o.unit)]; }

  // ---- Copies ----

  struct Copy {
    LinkedOperand from;
    std::uint32_t version = 0;  // of `from`, when it was copied
    std::uint32_t block = 0;    // the part without flow in which that was
    std::uint32_t select = 0;
    bool negated = false, known = false;
  };

  void readThroughCopies() {
    std::vector<std::array<Copy, 4>> copies(count_);
    std::vector<std::uint32_t> versions(count_);
    for (LinkedInstruction& i : stage_.code) {
      block_ += isFlow(i);
      for (LinkedOperand& source : i.read())
        if (const auto better = original(source, copies, versions); better && fits(i, source, *better))
          source = *better;
      if (!i.parts().destinations || !i.destination.isTemporary()) continue;
      if (!isPlain(i.destination)) {
        const Unit& unit = stage_.units[static_cast<std::size_t>(i.destination.unit)];
        for (std::int32_t r = 0; r < unit.registers; ++r)
          ++versions[first_[static_cast<std::size_t>(i.destination.unit)] + static_cast<std::size_t>(r)];
        continue;
      }
      const std::size_t to = index(i.destination);
      ++versions[to];
      const LinkedOperand& from = i.sources[0];
      const bool copy = i.opcode() == IL_MOV && !(i.destination.modifier & ilSaturate) && from.address < 0 &&
                        !(from.modifier & arithmetic) && !(from.isTemporary() && (!isPlain(from) || index(from) == to));
      const std::uint32_t written = componentsWritten(i.destination.modifier);
      for (unsigned c = 0; c < 4; ++c)
        if (written >> c & 1)
          copies[to][c] = {from,
                           from.isTemporary() ? versions[index(from)] : 0,
                           block_,
                           ilSelectOf(from.modifier, c),
                           ilNegated(from.modifier, c),
                           copy};
    }
  }

  std::optional<LinkedOperand> original(const LinkedOperand& source, const std::vector<std::array<Copy, 4>>& copies,
                                        const std::vector<std::uint32_t>& versions) const {
    if (!isPlain(source)) return std::nullopt;
    std::optional<LinkedOperand> found;
    // Signs change last, after the arithmetic.
    std::uint32_t modifier = source.modifier & arithmetic;
    const bool positive = modifier != 0;
    for (unsigned lane = 0; lane < 4; ++lane) {
      std::uint32_t select = ilSelectOf(source.modifier, lane);
      bool negated = ilNegated(source.modifier, lane);
      if (select <= IL_W) {
        const Copy& copy = copies[index(source)][select];
        if (!copy.known || copy.block != block_ || (positive && copy.negated) ||
            (copy.from.isTemporary() && versions[index(copy.from)] != copy.version))
          return std::nullopt;
        if (found && !sameRegister(*found, copy.from)) return std::nullopt;
        found = copy.from;
        select = copy.select;
        negated ^= copy.negated;
      }
      modifier |= (select | static_cast<std::uint32_t>(negated) << 3) << 4 * lane;
    }
    if (found) found->modifier = modifier;
    return found;
  }

  // An instruction reads one constant and one input without a detour.
  static bool fits(const LinkedInstruction& i, const LinkedOperand& replaced, const LinkedOperand& by) {
    for (const bool constants : {false, true})
      if (isFile(by, constants))
        for (const LinkedOperand& other : i.read())
          if (&other != &replaced && isFile(other, constants) && !sameRegister(other, by)) return false;
    return true;
  }

  // ---- What nobody reads ----

  void dropUnread() {
    // What a register's components are needed for later, as far as the block that was looked at last tells.
    struct Need {
      std::uint32_t components = 0, block = 0;
    };
    std::vector<Need> needs(count_);
    const std::vector<std::int32_t> reads = countReads();
    std::uint32_t block = 0;
    const auto needed = [&](std::size_t r) -> std::uint32_t& {
      if (needs[r].block != block) needs[r] = {reads[r] ? 15u : 0u, block};
      return needs[r].components;
    };
    std::vector<bool> dropped(stage_.code.size());
    for (std::size_t at = stage_.code.size(); at-- > 0;) {
      const LinkedInstruction& i = stage_.code[at];
      block += isFlow(i);
      if (i.parts().destinations && isPlain(i.destination)) {
        std::uint32_t& components = needed(index(i.destination));
        const std::uint32_t written = componentsWritten(i.destination.modifier);
        dropped[at] = !(components & written);
        if (dropped[at]) continue;
        components &= ~written;
      }
      const auto address = [&](const LinkedOperand& o) {
        if (o.address >= 0) needed(first_[static_cast<std::size_t>(o.address)]) |= 1;
      };
      for (const LinkedOperand& source : i.read()) {
        if (source.isTemporary()) needed(index(source)) |= componentsRead(source.modifier);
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
    const auto address = [&](const LinkedOperand& o) {
      if (o.address >= 0) ++reads[first_[static_cast<std::size_t>(o.address)]];
    };
    for (const LinkedInstruction& i : stage_.code) {
      for (const LinkedOperand& source : i.read()) {
        if (source.isTemporary()) ++reads[index(source)];
        address(source);
      }
      if (i.parts().destinations) address(i.destination);
    }
    return reads;
  }

  // ---- Outputs ----

  // A register that is only moved into an output can be that output.
  void writeOutputsDirectly() {
    const std::vector<std::int32_t> reads = countReads();
    std::vector<const LinkedInstruction*> outputs(count_);
    const std::vector<LinkedInstruction> code = std::move(stage_.code);
    stage_.code.clear();
    for (const LinkedInstruction& i : code)
      if (isOutputMove(i)) outputs[index(i.sources[0])] = &i;
    for (const LinkedInstruction& i : code) {
      const auto outputOf = [&](const LinkedOperand& o) {
        return isPlain(o) && reads[index(o)] == 1 ? outputs[index(o)] : nullptr;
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

  bool isOutputMove(const LinkedInstruction& i) const {
    return i.opcode() == IL_MOV && !i.destination.isTemporary() && isPlain(i.sources[0]) &&
           i.sources[0].modifier == ilIdentitySelect;
  }

  StageCode& stage_;
  std::vector<bool> moves_;  // by unit: an address reaches its registers
  std::vector<std::size_t> first_;
  std::size_t count_ = 0;
  std::uint32_t block_ = 0;
};

}  // namespace

void shorten(StageCode& stage) { Shortener(stage).run(); }

}  // namespace glsl
