// If conversion: replaces conditional blocks by straight code that selects between results.
#include <algorithm>
#include <map>

#include "client/shaders/fragment/flow/ilmp_program.h"

namespace {

constexpr std::uint32_t everything = 15;

using Code = std::vector<ILMPInstruction>;

class IfEliminator {
 public:
  explicit IfEliminator(const ILMPProgram& program)
      : program_(program), nextTemporary_(program.FindTemporaryRegions()) {}

  bool run(ILMPProgram& out) {
    out.kind = program_.kind;
    findOutputs();
    if (!block(out.instructions) || program_.instructions[at_].opcode() != IL_END) return false;
    for (const auto& [output, shadow] : outputs_) {
      if (!shadow.written) continue;
      const ILOperand to =
          ilDestination(static_cast<ILRegisterType>(output >> 16), output & 0xFFFF, ilWriteMask(shadow.written));
      if (!out.AddNewInstruction(ilmpMake(IL_MOV, 0, to, {ilSource(IL_REG_TEMP, shadow.temporary)}))) return false;
    }
    return out.AddNewInstruction(program_.instructions[at_]);
  }

 private:
  struct Shadow {
    std::uint32_t temporary, written;
  };
  struct Rename {
    std::uint32_t from, to, mask;  // registers, and the components that the block has written so far
  };

  // Outputs cannot be read, so those that are written conditionally are computed in a temporary.
  void findOutputs() {
    unsigned depth = 0;
    for (const ILMPInstruction& i : program_.instructions) {
      depth += i.opcode() == IL_IFC;
      depth -= i.opcode() == IL_ENDIF;
      if (depth && i.writesRegister() && i.dst.type() != IL_REG_TEMP && !outputs_.contains(ilmpRegister(i.dst)))
        outputs_[ilmpRegister(i.dst)] = {nextTemporary_++, 0};
    }
  }
  void useShadows(ILMPInstruction& instruction) {
    if (instruction.isDeclaration()) return;
    const auto replace = [&](ILOperand& operand, std::uint32_t written) {
      const auto found = outputs_.find(ilmpRegister(operand));
      if (found == outputs_.end()) return;
      found->second.written |= written;
      ilmpSetRegister(operand, ilRegister(IL_REG_TEMP, found->second.temporary));
    };
    for (ILOperand& source : instruction.sources()) replace(source, 0);
    if (instruction.parts().destinations) replace(instruction.dst, instruction.dst.GetWriteMask());
  }

  // Converts the code up to the next ELSE, ENDIF or END, and leaves at_ there.
  bool block(Code& out) {
    for (;; ++at_) {
      if (at_ == program_.instructions.size()) return false;
      if (out.size() >= ilmpTokenLimit) return MPError(MP_TOO_LONG);
      ILMPInstruction instruction = program_.instructions[at_];
      switch (instruction.opcode()) {
        case IL_ELSE:
        case IL_ENDIF:
        case IL_END:
          return true;
        case IL_IFC:
          useShadows(instruction);
          if (!EliminateInnermostIFFromLinearProgram(instruction, out)) return false;
          break;
        default:
          useShadows(instruction);
          if (instruction.writesRegister()) written_[ilmpRegister(instruction.dst)] |= instruction.dst.GetWriteMask();
          out.push_back(instruction);
      }
    }
  }

  // A loop with a break can become IF, ELSE and a third block, which runs under the condition of the first one.
  bool EliminateInnermostIFFromLinearProgram(const ILMPInstruction& test, Code& out) {
    constexpr std::size_t deepest = 1024;  // each iteration of a loop with a break adds a level
    if (conditionUsed_.size() == deepest) return MPError(MP_IF_NESTING);
    const std::uint32_t condition = nextTemporary_++;
    const std::size_t start = out.size();
    conditionUsed_.push_back(false);
    std::uint32_t relation = ilmpRelation(test);
    do {
      ++at_;
      const std::map<std::uint32_t, std::uint32_t> before = written_;
      Code straight;
      if (!block(straight)) return false;
      ProcessConditionalBlock(straight, before, condition, relation, out);
      relation = ilmpOpposite(relation);
    } while (program_.instructions[at_].opcode() == IL_ELSE);
    if (program_.instructions[at_].opcode() != IL_ENDIF) return false;
    if (conditionUsed_.back())
      out.insert(out.begin() + static_cast<std::ptrdiff_t>(start),
                 ilmpMake(IL_SUB, 0, ilDestination(IL_REG_TEMP, condition), {test.src[0], test.src[1]}));
    conditionUsed_.pop_back();
    return true;
  }

  // Renames registers that the block overwrites. After the block, the original registers get the new values if the
  // condition holds.
  void ProcessConditionalBlock(const Code& block, const std::map<std::uint32_t, std::uint32_t>& before,
                               std::uint32_t condition, std::uint32_t relation, Code& out) {
    std::vector<Rename> renames;
    const auto renameOf = [&](const ILOperand& o) {
      return std::ranges::find(renames, ilmpRegister(o), &Rename::from);
    };
    const ILOperand holds = ilSource(IL_REG_TEMP, condition, ilReplicate(IL_X));
    for (ILMPInstruction instruction : block) {
      for (unsigned i = 0; i < instruction.sources().size(); ++i) {
        ILOperand& source = instruction.src[i];
        const auto rename = renameOf(source);
        const std::uint32_t read = instruction.componentsRead(i);
        if (rename == renames.end() || !(read & rename->mask)) continue;
        if (read & ~rename->mask) {
          out.push_back(GenerateResolveInstruction(rename->to, rename->from, everything & ~rename->mask));
          rename->mask = everything;
        }
        ilmpSetRegister(source, rename->to);
      }
      if (instruction.opcode() == IL_KILL) {
        const std::uint32_t reg = nextTemporary_++;
        out.push_back(ilmpMake(IL_SELECT, relation, ilDestination(IL_REG_TEMP, reg),
                               {holds, instruction.src[0], ilSource(IL_REG_TEMP, condition, ilReplicate(IL_1))}));
        instruction.src[0] = ilSource(IL_REG_TEMP, reg);
        conditionUsed_.back() = true;
      } else if (instruction.writesRegister()) {
        const std::uint32_t reg = ilmpRegister(instruction.dst), mask = instruction.dst.GetWriteMask();
        auto rename = renameOf(instruction.dst);
        const auto earlier = before.find(reg);
        if (rename == renames.end() && earlier != before.end() && earlier->second & mask)
          rename = renames.insert(rename, {reg, ilRegister(IL_REG_TEMP, nextTemporary_++), 0});
        if (rename != renames.end()) {
          rename->mask |= mask;
          ilmpSetRegister(instruction.dst, rename->to);
        }
      }
      out.push_back(instruction);
    }
    for (const Rename& rename : renames) {
      if (!rename.mask) continue;
      ILOperand to = {rename.from}, from = {rename.to};
      if (rename.mask != everything) to = {rename.from | ilHasModifier, ilWriteMask(rename.mask)};
      out.push_back(ilmpMake(IL_SELECT, relation, to, {holds, from, {rename.from}}));
      conditionUsed_.back() = true;
    }
  }

  static ILMPInstruction GenerateResolveInstruction(std::uint32_t to, std::uint32_t from, std::uint32_t mask) {
    return ilmpMake(IL_MOV, 0, {to | ilHasModifier, ilWriteMask(mask)}, {{from}});
  }

  const ILMPProgram& program_;
  std::size_t at_ = 0;
  std::uint32_t nextTemporary_ = 0;
  std::map<std::uint32_t, std::uint32_t> written_;  // components of each register that have a value
  std::map<std::uint32_t, Shadow> outputs_;
  std::vector<bool> conditionUsed_;  // one per open conditional block: its condition register is read
};

}  // namespace

bool ILMPProgram::EliminateIF(ILMPProgram& out) const { return IfEliminator(*this).run(out); }
