#include <algorithm>
#include <bit>

#include "client/shaders/glsl/linked_code.h"

namespace glsl {

namespace {

constexpr std::size_t maxInstructions = 200'000;
constexpr std::size_t maxCallDepth = 250;

LinkedOperand linkedSource(const ILOperand& o) {
  LinkedOperand source = {static_cast<ILRegisterType>(o.type()), static_cast<std::int32_t>(o.number()),
                          o.sourceModifier()};
  if (source.type == IL_REG_TEMP && !componentsRead(source.modifier)) source.number = -1;
  if (o.isRelative()) source.address = static_cast<std::int32_t>(o.relative >> ilAddressComponentShift);
  return source;
}

LinkedInstruction linkedInstruction(const ILInstruction& i) {
  LinkedInstruction linked = {.token = i.token};
  const ILFormParts& parts = linked.parts();
  if (parts.destinations) {
    linked.destination = {static_cast<ILRegisterType>(i.dst.type()), static_cast<std::int32_t>(i.dst.number()),
                          i.dst.writeModifier()};
    if (i.dst.isRelative())
      linked.destination.address = static_cast<std::int32_t>(i.dst.relative >> ilAddressComponentShift);
  }
  for (unsigned s = 0; s < parts.sources; ++s) linked.sources[s] = linkedSource(i.src[s]);
  return linked;
}

template <class Use>
void forEachInstruction(const Tokens& tokens, const Use& use) {
  ILInstruction instruction;
  for (std::uint32_t at = 0; at < tokens.size();) {
    at = ilReadInstruction(tokens, at, instruction);
    use(instruction);
  }
}

class Patcher {
 public:
  Patcher(const LinkedStage& stage, StageCode& result) : stage_(stage), result_(result) {
    const auto kill = stage.globals.find(killRegisterName);
    if (kill != stage.globals.end()) result.killRegister = kill->second.GetRegId();
    result.unrolls = stage.unrolls;
  }

  bool run() {
    result_.firstConstant = stage_.uniformsEnd;
    for (std::size_t f = 0; f < stage_.functions.size(); ++f) patchConstants(f);
    collectRows();
    result_.append(stage_.outputDeclarations);
    for (std::size_t f = 0; f <= stage_.globalCount; ++f) patchCode(f);
    result_.append(stage_.closingCode);
    return !tooLong_;
  }

 private:
  void patchConstants(std::size_t f) {
    forEachInstruction(stage_.functions[f]->constantCode,
                       [&](const ILInstruction& i) { result_.constants.push_back({std::to_array(i.literal)}); });
  }

  void collectRows() {
    result_.temporaries = stage_.temporariesEnd;
    result_.rowOf.assign(static_cast<std::size_t>(result_.temporaries), -1);
    std::vector<Row>& rows = result_.rows;
    for (std::size_t f = 0; f < stage_.functions.size(); ++f)
      for (const Symbol* array : stage_.functions[f]->addressedArrays)
        rows.push_back({temporary(f, array->GetRegId()), array->GetRegisterUsed()});
    // Merges overlapping rows: an array can be accessed as a whole and as a part of a structure.
    std::ranges::sort(rows, {}, &Row::first);
    std::size_t kept = 0;
    for (const Row& row : rows) {
      Row* const last = kept ? &rows[kept - 1] : nullptr;
      if (last && row.first < last->first + last->count)
        last->count = std::max(last->count, row.first + row.count - last->first);
      else
        rows[kept++] = row;
    }
    rows.resize(kept);
    for (std::size_t r = 0; r < kept; ++r)
      std::fill_n(result_.rowOf.begin() + rows[r].first, rows[r].count, static_cast<std::int32_t>(r));
  }

  std::int32_t temporary(std::size_t f, std::int32_t number) const {
    if (number < globalTemporaries) return number;
    if (number >= ownTemporaries) return number + stage_.temporaryBases[f];
    return stage_.functions[f]->globalIds[static_cast<std::size_t>(number - globalTemporaries)];
  }

  void patchSource(std::size_t f, LinkedOperand& source) const {
    const ZOXFunction& function = *stage_.functions[f];
    const auto at = static_cast<std::size_t>(source.number);
    switch (source.type) {
      case IL_REG_CONST:
        if (at & UNIFORM_MASK) {
          source.number = function.uniformIds[at & ~UNIFORM_MASK];
          // Only scalars that share a register start at another component than x.
          if (const int component = function.uniformFields[at & ~UNIFORM_MASK])
            source.modifier = readingComponent(source.modifier, component);
        } else {
          source.number += stage_.constantBases[f];
          result_.selectConstants(source);
        }
        break;
      case IL_REG_GENERIC:
        source.number = function.varyingIds[at];
        break;
      default:
        patchRegister(f, source);
    }
  }

  void patchRegister(std::size_t f, LinkedOperand& operand) const {
    if (operand.isTemporary()) operand.number = temporary(f, operand.number);
    if (operand.type == IL_REG_INPUT)
      operand.number = stage_.functions[f]->attributeIds[static_cast<std::size_t>(operand.number)];
  }

  std::uint32_t sampler(const ZOXFunction& function, std::uint32_t id) const {
    if (id & SAMPLER_ARG_MASK) return static_cast<std::uint32_t>(function.boundSamplers[id & ~SAMPLER_ARG_MASK]);
    return static_cast<std::uint32_t>(function.samplerIds[id]);
  }

  void emitCall(ZOXFunction& caller, std::uint32_t site) {
    const std::size_t f = static_cast<std::size_t>(caller.calls[site].index) + stage_.globalCount;
    ZOXFunction& callee = *stage_.functions[f];
    while (callee.boundSamplers.size() < static_cast<std::size_t>(callee.samplerParameterCount))
      callee.boundSamplers.push_back(
          static_cast<int>(sampler(caller, caller.samplerArguments[caller.samplerArgumentCursor++])));
    if (++depth_ > maxCallDepth) tooLong_ = true;
    patchCode(f);
    --depth_;
    callee.samplerArgumentCursor = 0;
    callee.boundSamplers.clear();
  }

  void patchCode(std::size_t f) {
    ZOXFunction& function = *stage_.functions[f];
    ILInstruction read;
    for (std::uint32_t at = 0; at < function.code.size();) {
      if (result_.code.size() >= maxInstructions) tooLong_ = true;
      if (tooLong_) return;
      at = ilReadInstruction(function.code, at, read);
      const std::uint32_t opcode = read.opcode();
      if (opcode == IL_CALL) emitCall(function, read.label);
      if (opcode == IL_CALL || opcode == IL_FUNC || opcode == IL_RET) continue;
      LinkedInstruction linked = linkedInstruction(read);
      if (linked.parts().destinations) patchRegister(f, linked.destination);
      for (LinkedOperand& source : linked.read()) patchSource(f, source);
      if (opcode == IL_TEX || opcode == IL_TEXLOD)
        linked.token = (linked.token & 0xFF00FFFF) | (sampler(function, ilUnitOf(linked.token)) & 0xFF) << 16;
      if (mergeTest(linked)) continue;
      linked.testsBoolean = opcode == IL_IFC && linked.sources[1].modifier == ilReplicate(IL_0);
      result_.code.push_back(linked);
    }
  }

  // Merges a comparison with the block that tests its result. Nothing else reads the result.
  bool mergeTest(const LinkedInstruction& block) {
    if (block.token != ilOpcodeToken(IL_IFC, IL_GT) || block.sources[1].modifier != ilReplicate(IL_0) ||
        block.sources[0].modifier != ilReplicate(IL_X) || result_.code.empty())
      return false;
    LinkedInstruction& last = result_.code.back();
    if (last.opcode() != IL_SET || last.destination.type != block.sources[0].type ||
        last.destination.number != block.sources[0].number)
      return false;
    last.token = ilOpcodeToken(IL_IFC, ilControlOf(last.token));
    last.destination = {};
    return true;
  }

  const LinkedStage& stage_;
  StageCode& result_;
  std::size_t depth_ = 0;
  bool tooLong_ = false;
};

}  // namespace

std::int32_t StageCode::newRow(std::int32_t count) {
  const std::int32_t first = temporaries;
  rowOf.insert(rowOf.end(), static_cast<std::size_t>(count), static_cast<std::int32_t>(rows.size()));
  rows.push_back({first, count});
  temporaries += count;
  return first;
}

void StageCode::append(const Tokens& tokens) {
  forEachInstruction(tokens, [&](const ILInstruction& i) { code.push_back(linkedInstruction(i)); });
}

void StageCode::selectConstants(LinkedOperand& literal) const {
  const Words& values = constants[static_cast<std::size_t>(literal.number - firstConstant)].values;
  for (unsigned lane = 0; lane < 4; ++lane) {
    const std::uint32_t select = ilSelectOf(literal.modifier, lane);
    if (select > IL_W) continue;
    const std::uint32_t value = values[select];
    if (value != 0 && value != std::bit_cast<std::uint32_t>(1.0f)) continue;
    literal.modifier = (literal.modifier & ~(7u << 4 * lane)) | (value ? IL_1 : IL_0) << 4 * lane;
  }
  if (!componentsRead(literal.modifier)) literal = {.modifier = literal.modifier};
}

void StageCode::findRows() {
  std::vector<bool> addressed(rows.size());
  const auto look = [&](const LinkedOperand& o) {
    if (o.isTemporary() && o.address >= 0)
      addressed[static_cast<std::size_t>(rowOf[static_cast<std::size_t>(o.number)])] = true;
  };
  for (const LinkedInstruction& i : code) {
    if (i.parts().destinations) look(i.destination);
    for (const LinkedOperand& source : i.read()) look(source);
  }
  std::vector<Row> kept;
  for (std::size_t r = 0; r < rows.size(); ++r) {
    std::fill_n(rowOf.begin() + rows[r].first, rows[r].count,
                addressed[r] ? static_cast<std::int32_t>(kept.size()) : -1);
    if (addressed[r]) kept.push_back(rows[r]);
  }
  rows = std::move(kept);
}

bool StageCode::hasLoops() const {
  return std::ranges::any_of(code, [](const LinkedInstruction& i) { return i.opcode() == IL_LOOP; });
}

bool patchCode(const LinkedStage& stage, StageCode& result) { return Patcher(stage, result).run(); }

}  // namespace glsl
