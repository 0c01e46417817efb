/*
 * Turns the symbols of a vertex shader into hardware register numbers and describes the result in
 * the variant. The constructor walks the source operands and places inputs first, then invariants,
 * then local constants, so those numbers are fixed before any code is emitted. Temporaries are
 * handed out while the caller steps through the instructions: beginInstruction before one is
 * translated, the release of dead temporaries after it, and finish once no more constants will be
 * taken. The shared state is a map from symbol to place and a table of the components in use in
 * each temporary. Running out of temporaries only clears a flag, which the caller must test at the
 * end.
 */
#include "client/shaders/vertex_programs/shader_registers.h"

#include <algorithm>

#include "client/shaders/vertex/compiled_program.h"

ShaderRegisters::ShaderRegisters(ContextRecord* ctx, const VertexShaderObject& object, ILVertexShaderVariant& variant,
                                 std::uint32_t temporaries)
    : ctx_(ctx), object_(object), variant_(variant), taken_(temporaries) {
  // The variant may hold results of an earlier translation; the steps below append and count, so
  // they must start from empty records.
  variant.inputs = {};
  variant.constants = {};
  variant.counts = {};
  // Inputs must come first: this step records an input for each entry of the place map, which may
  // hold nothing else yet.
  __TavikTCLVSAssignInputRegisters();
  __TavikTCLVSAllocateOperandConstants(GL_INVARIANT_EXT);
  __TavikTCLVSAllocateOperandConstants(GL_LOCAL_CONSTANT_EXT);
  // Shifts the constants placed so far. Numbers from takeConstant are not adjusted, so none may be
  // taken before this.
  settleConstants();
  indexesLocals_ = indexesLocals(object);
}

// Must follow the last takeConstant, because the size of the value array is the final number of
// constants. The program's count is capped at vsConstants, but the array is not.
void ShaderRegisters::finish() {
  variant_.values.assign(constants_, {});
  variant_.program.constantCount = std::min(constants_, vsConstants);
  variant_.constants.fromArbProgram = object_.fromProgram;
  variant_.counts.instructions = static_cast<std::int32_t>(object_.instructions.size());
}

// Visits a symbol once for each operand that reads it, so callbacks that allocate must check for
// an existing place. Operands without a symbol are skipped, and symbols that are only written are
// not seen at all.
template <class Do>
void ShaderRegisters::forEachRead(Do run) const {
  for (const VertexShaderInstruction& instruction : object_.instructions)
    for (const VertexShaderSource& source : instruction.source)
      if (source.symbol) run(source);
}

// Conventional attributes have fixed latches; all others get the remaining ones.
void ShaderRegisters::__TavikTCLVSAssignInputRegisters() {
  InputLatches latches;
  // A reference to the public counter, so advancing it also updates what the translator later
  // declares. It starts at 1 because input 0 is kept for the vertex, read or not.
  std::uint32_t& next = inputs;
  latches.own(0, 0, ARRAY_VERTEX);
  std::vector<const VertexShaderSymbol*> others;
  forEachRead([&](const VertexShaderSource& source) {
    const VertexShaderSymbol& symbol = *source.symbol;
    if (symbol.storage != GL_VARIANT_EXT || places_.contains(&symbol)) return;
    variant_.counts.variants++;
    const bool vertex = symbol.bound && symbol.code == VARIANT_VERTEX;
    places_[&symbol] = {IL_REG_INPUT, vertex ? 0 : next};
    if (vertex) return;
    // Symbols without a latch of their own wait until the loop has ended. Giving them one at once
    // could take a latch that a conventional attribute needs further on.
    if (!ownLatch(latches, symbol, next)) others.push_back(&symbol);
    // A matrix takes four inputs, one for each row. Reading a normal, a matrix variant and a
    // texture coordinate, in this order, gives inputs 1, 2 to 5 and 6, and leaves the counter at
    // 7.
    next += static_cast<std::uint32_t>(symbol.registers());
  });
  for (const VertexShaderSymbol* symbol : others) addOther(latches, *symbol, places_[symbol].number);
  variant_.inputs = latches.finish();
  variant_.program.inputCount = std::max(next, 2u);
  variant_.variables.clear();
  for (const auto& [symbol, place] : places_)
    for (int row = 0; row < symbol->registers(); ++row) {
      const std::uint32_t input = place.number + static_cast<std::uint32_t>(row);
      noteKind(*symbol, input);
      // A null value means that the attribute comes with the vertex. The others get an entry for
      // each row, with at most four components, starting four floats further on for each row.
      if (const float* value = valueOf(*symbol))
        variant_.variables.push_back({input, value + 4 * row, std::min(symbol->components(), 4)});
    }
  // Has to come after the loop: noteKind has no case for the vertex and would leave input 0 marked
  // as a generic attribute.
  variant_.program.inputKinds[0] = IL_INPUT_POSITION;
}

// Tries to give the symbol the latch that belongs to its GL meaning. False makes the caller put
// the symbol in the list for the remaining latches.
bool ShaderRegisters::ownLatch(InputLatches& latches, const VertexShaderSymbol& symbol, std::uint32_t input) const {
  if (!symbol.bound) return false;
  switch (symbol.code) {
    case VARIANT_NORMAL:
      return latches.own(input, 1, ARRAY_NORMAL);
    case VARIANT_TEXCOORD:
      return latches.own(input, 10 + static_cast<int>(symbol.index), ARRAY_TEX_COORD + static_cast<int>(symbol.index));
    case VARIANT_COLOR:
      return latches.own(input, 2, ARRAY_COLOR);
    case VARIANT_SECONDARY:
      return latches.own(input, 3, ARRAY_SECONDARY_COLOR);
    case VARIANT_FOGCOORD:
      return latches.own(input, 18, ARRAY_FOG_COORD);
    case VARIANT_WEIGHTS:
      return latches.own(input, 19, ARRAY_WEIGHT);
    default:
      break;
  }
  // Latches that glMaterial writes: ambient, diffuse, specular and emission of the front, then of the back.
  constexpr int materialLatches[] = {3, 4, 5, 0, 7, 8, 9, 6};
  // Codes below VARIANT_MATERIAL wrap to large unsigned numbers and fail the range test. The zero
  // in the table does the same for the front emission, which therefore goes to the remaining
  // latches.
  const std::uint32_t part = symbol.code - VARIANT_MATERIAL;
  return part < 8 && materialLatches[part] && latches.material(input, materialLatches[part], valueOf(symbol));
}

// Finds the floats behind an input: the symbol's own storage if it is unbound, or the current
// material in the context. Other bound symbols give null.
const float* ShaderRegisters::valueOf(const VertexShaderSymbol& symbol) const {
  if (!symbol.bound) return symbol.value;
  if (symbol.code < VARIANT_MATERIAL || symbol.code > VARIANT_SHININESS + 1) return nullptr;
  const LightingAttribs& lighting = ctx_->attribs.lighting;
  if (symbol.code >= VARIANT_SHININESS)
    return symbol.code == VARIANT_SHININESS ? &lighting.front.shininess : &lighting.back.shininess;
  constexpr decltype(&MaterialRecord::ambient) parts[] = {&MaterialRecord::ambient, &MaterialRecord::diffuse,
                                                          &MaterialRecord::specular, &MaterialRecord::emission};
  // Parts 0 to 3 belong to the front face and later ones to the back. Part 6, for example, is 6 %
  // 4 = 2, the specular colour of the back.
  const std::uint32_t part = symbol.code - VARIANT_MATERIAL;
  const MaterialRecord& face = part < 4 ? lighting.front : lighting.back;
  return face.*parts[part % 4];
}

void ShaderRegisters::addOther(InputLatches& latches, const VertexShaderSymbol& symbol, std::uint32_t input) const {
  // Must return before the loop, which does arithmetic on the pointer from valueOf; generic
  // attributes are identified by their index instead.
  if (symbol.bound && symbol.code == VARIANT_ATTRIBUTE) {
    latches.generic(input, static_cast<int>(symbol.index));
    return;
  }
  const int components = std::min(symbol.components(), 4);
  for (int row = 0; row < symbol.registers(); ++row)
    latches.variant(input + static_cast<std::uint32_t>(row), symbol.bound ? 0 : symbol.id, valueOf(symbol) + 4 * row,
                    components);
}

// Sets the source of an input register, for the interpreter.
void ShaderRegisters::noteKind(const VertexShaderSymbol& symbol, std::uint32_t input) const {
  // The table of kinds has a fixed size, and inputs past its end are not recorded.
  if (input >= std::size(variant_.program.inputKinds)) return;
  std::uint32_t& kind = variant_.program.inputKinds[input];
  // The shader's own variants are stored as the generic attribute with the register's number.
  kind = IL_INPUT_GENERIC + input;
  if (!symbol.bound) return;
  switch (symbol.code) {
    case VARIANT_NORMAL:
      kind = IL_INPUT_NORMAL;
      return;
    case VARIANT_TEXCOORD:
      kind = IL_INPUT_TEXCOORD + symbol.index;
      return;
    case VARIANT_COLOR:
      kind = IL_INPUT_COLOR;
      return;
    case VARIANT_SECONDARY:
      kind = IL_INPUT_SECONDARY;
      return;
    case VARIANT_FOGCOORD:
      kind = IL_INPUT_FOG;
      return;
    case VARIANT_WEIGHTS:
      kind = IL_INPUT_WEIGHTS;
      return;
    case VARIANT_ATTRIBUTE:
      kind = IL_INPUT_GENERIC + symbol.index;
      return;
    default:
      return;
  }
}

// The place is the next free slot, and a matrix moves the counter on by four so that its rows stay
// together.
void ShaderRegisters::__TavikTCLVSAllocateConstant(const VertexShaderSymbol& symbol) {
  places_[&symbol] = {IL_REG_CONST, constants_};
  constants_ += static_cast<std::uint32_t>(symbol.registers());
  (symbol.storage == GL_INVARIANT_EXT ? variant_.counts.invariants : variant_.counts.localConstants)++;
}

// Symbols that were created together get consecutive slots.
void ShaderRegisters::__TavikTCLVSAllocateOperandConstants(GLenum storage) {
  // The first read of a block's member places the whole block, including members that no operand
  // names, since a relative address can reach them. Later reads find the symbol already placed and
  // do nothing.
  forEachRead([&](const VertexShaderSource& source) {
    if (source.symbol->storage != storage || places_.contains(source.symbol)) return;
    for (const VertexShaderSymbol& symbol : *source.symbol->block) __TavikTCLVSAllocateConstant(symbol);
  });
}

// A relative address may have an offset below the first constant: all constants are then moved up.
void ShaderRegisters::settleConstants() {
  // Starting at 0 means that there is no shift unless some address is negative. A block at slot 2
  // read with offset -5 gives -3, so constants move up by 3: the block is then at 5, and 5 - 5
  // reaches slot 0.
  std::int32_t lowest = 0;
  forEachRead([&](const VertexShaderSource& source) {
    if (source.relative && places_.contains(source.symbol))
      lowest = std::min(lowest, static_cast<std::int32_t>(places_[source.symbol].number) + source.offset);
  });
  const auto shift = static_cast<std::uint32_t>(-lowest);
  constants_ += shift;
  for (auto& [symbol, place] : places_) {
    if (place.file != IL_REG_CONST) continue;
    place.number += shift;
    // Constants that follow GL state carry no value pointer; state and index say where the value
    // comes from.
    const bool follows = symbol->bound || symbol->binding;
    ShaderConstant constant = {.value = follows ? nullptr : symbol->value,
                               .state = symbol->binding ? symbol->binding : symbol->code,
                               .index = symbol->index,
                               .components = static_cast<std::uint32_t>(symbol->components()),
                               .slot = {}};
    // All four numbers are filled in even if the symbol has one register; the last three then do
    // not belong to it.
    for (std::uint32_t row = 0; row < 4; ++row) constant.slot[row] = place.number + row;
    variant_.constants.changingConstants.push_back(constant);
  }
}

// First fit over the table of components in use. Single components are packed into a register that
// already holds one to three scalars; anything else needs a run of entirely free registers.
std::uint32_t ShaderRegisters::take(int registers, std::uint32_t components, std::uint32_t& component) {
  const auto note = [this](std::uint32_t end) { temporariesUsed = std::max(temporariesUsed, end); };
  component = 0;
  const auto count = static_cast<std::uint32_t>(taken_.size()), wanted = static_cast<std::uint32_t>(registers);
  // The old count is the index of the new component: with two scalars in a register, the third
  // gets component 2 and the count becomes 3. A count of 4 means full, or held by something other
  // than scalars.
  if (components == 1)
    for (std::uint32_t i = 0; i < count; ++i)
      if (taken_[i] && taken_[i] < 4) return component = taken_[i]++, i;
  for (std::uint32_t i = 0; i + wanted <= count; ++i) {
    if (std::any_of(&taken_[i], &taken_[i] + wanted, [](std::uint32_t used) { return used; })) continue;
    std::fill_n(&taken_[i], wanted, components);
    note(i + wanted);
    return i;
  }
  // The caller goes on with register 0, so the result is only usable if ok is still true at the
  // end.
  ok = false;
  return 0;
}

// Clears whole registers, with all scalars in them, so a shared register may be released only when
// none of its scalars is needed.
void ShaderRegisters::release(std::uint32_t first, int registers) { std::fill_n(&taken_[first], registers, 0u); }

// Claims all four components, which keeps scalars of the shader out of the register. The caller
// must release it, or it stays taken to the end.
std::uint32_t ShaderRegisters::AllocateInternalTemp() {
  std::uint32_t component;
  return take(1, 4, component);
}

void ShaderRegisters::__TavikTCLVSAllocateLocal(const VertexShaderSymbol& symbol) {
  if (symbol.storage != GL_LOCAL_EXT || places_.contains(&symbol)) return;
  // If locals are indexed, the registers of a block must be adjacent, so one member brings in all
  // of them.
  if (indexesLocals_) return placeBlock(*symbol.block);
  ShaderPlace place = {IL_REG_TEMP, 0};
  place.number = take(symbol.registers(), symbol.dataType == GL_SCALAR_EXT ? 1 : 4, place.component);
  places_[&symbol] = place;
  liveLocals_++;
}

// Allocates all symbols of a block together, for relative addressing.
void ShaderRegisters::placeBlock(const SymbolBlock& block) {
  // Claims four components even for scalars: indexing steps by whole registers, so scalars must
  // not be packed here. Three matrices take twelve registers, and the second starts four after the
  // first.
  std::uint32_t component;
  const int each = block[0].registers();
  std::uint32_t next = take(each * static_cast<int>(block.size()), 4, component);
  for (const VertexShaderSymbol& symbol : block) {
    places_[&symbol] = {IL_REG_TEMP, next};
    next += static_cast<std::uint32_t>(each);
    liveLocals_++;
  }
}

// Is the value overwritten completely before it is read again?
bool ShaderRegisters::isDead(const VertexShaderSymbol& symbol, std::size_t after) const {
  const std::uint32_t whole = symbol.dataType == GL_VECTOR_EXT ? 15 : 1;
  std::uint32_t written = 0;
  for (std::size_t i = after + 1; i < object_.instructions.size(); ++i) {
    const VertexShaderInstruction& next = object_.instructions[i];
    // Sources are checked before the result, because an instruction that reads and writes the
    // symbol still needs the old value.
    for (const VertexShaderSource& source : next.source)
      if (source.symbol == &symbol) return false;
    if (next.result.symbol != &symbol) continue;
    if (symbol.dataType == GL_MATRIX_EXT) return false;  // written row by row
    // Partial writes add up: writing xy (3) and later zw (12) gives 15, so the old vector is dead
    // if nothing reads it in between.
    written |= next.result.mask;
    if ((written & whole) == whole) return true;
  }
  return true;
}

void ShaderRegisters::beginInstruction(std::size_t number) {
  const VertexShaderInstruction& instruction = object_.instructions[number];
  // Results and sources are placed before anything is released, so a new result cannot get
  // components that this instruction still reads.
  if (instruction.result.symbol) __TavikTCLVSAllocateLocal(*instruction.result.symbol);
  for (const VertexShaderSource& source : instruction.source)
    if (source.symbol) __TavikTCLVSAllocateLocal(*source.symbol);
  variant_.counts.locals = std::max(variant_.counts.locals, liveLocals_);
}

void ShaderRegisters::__TavikTCLVSReleaseDeadTemporaries(std::size_t instruction) {
  // Indexed reads can touch members that no operand names, which isDead cannot see, so indexed
  // locals keep their registers to the end.
  if (indexesLocals_) return;
  std::erase_if(places_, [&](const auto& entry) {
    const auto& [symbol, place] = entry;
    if (place.file != IL_REG_TEMP || symbol->dataType == GL_SCALAR_EXT || !isDead(*symbol, instruction)) return false;
    release(place.number, symbol->registers());
    liveLocals_--;
    return true;
  });
  // Scalars share a register, which is released when all of them are dead.
  for (std::uint32_t number = 0; number < taken_.size(); ++number) {
    const auto here = [&](const auto& entry) {
      return entry.second.file == IL_REG_TEMP && entry.first->dataType == GL_SCALAR_EXT &&
             entry.second.number == number;
    };
    // The first test matters: without it, registers that hold vectors or internal temporaries
    // would pass the second one, having no scalars to check, and would be freed while in use.
    if (std::ranges::none_of(places_, here) ||
        !std::ranges::all_of(places_, [&](const auto& e) { return !here(e) || isDead(*e.first, instruction); }))
      continue;
    liveLocals_ -= static_cast<std::int32_t>(std::erase_if(places_, here));
    release(number, 1);
  }
}

// Each nibble describes one component, x lowest: values 0 to 3 pick a component, 4 and 5 stand for
// the constants 0 and 1, and bit 3 negates.
std::uint32_t ShaderRegisters::select(const VertexShaderSource& source) const {
  const VertexShaderSymbol* symbol = source.symbol;
  const ShaderPlace* place = symbol ? find(symbol) : nullptr;
  if (!place) return source.select;
  const bool fog = symbol->bound && symbol->code == VARIANT_FOGCOORD,
             normal = symbol->bound && symbol->code == VARIANT_NORMAL;
  std::uint32_t result = 0;
  for (unsigned shift = 0; shift < 16; shift += 4) {
    const std::uint32_t nibble = source.select >> shift & 15, component = nibble & 3;
    std::uint32_t replaced = component;
    // Fog has only x in its register, so y and z read as 0 and w as 1.
    if (fog)
      replaced = component == 0 ? 0 : component == 3 ? 5 : 4;
    else if (symbol->dataType == GL_SCALAR_EXT)
      replaced = place->component;
    else if (normal && component == 3)
      replaced = object_.fromProgram ? 5 : 4;  // w of the normal: 1 for ARB programs, 0 for shaders
    // Constants pass unchanged and the sign bit is kept. For a scalar stored in component 2,
    // 0x0000 becomes 0x2222 and the negated 0x8888 becomes 0xAAAA.
    result |= ((nibble & 7) < 4 ? replaced | (nibble & 8) : nibble) << shift;
  }
  return result;
}
