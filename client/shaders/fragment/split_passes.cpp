// Cuts a long program into passes that the caller's judge accepts. Every pass but the last writes one value into a
// buffer, and later passes sample it at their own position.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <map>
#include <optional>
#include <utility>

#include "client/shaders/fragment/ilmp.h"
#include "client/shaders/fragment/ilmp_program.h"

namespace {

// The marks keep keys of different origin apart within one table: sampler 2 of the program is key
// 2, while buffer 2 is 0x80000002. Position and buffer keys may share a value because they go into
// different tables.
constexpr std::uint32_t positionKey = 0x80000000, bufferKey = 0x80000000, constantKey = 0x10000,
                        interpolatorKey = 0xF0000;
// Also the length of the array in list.buffers, so a split that gets through never has more
// buffers than entries there.
constexpr std::size_t passLimit = 64;

// For these opcodes the low byte of control() is taken as the sampler number.
bool isSample(const ILMPInstruction& i) { return i.opcode() == IL_TEX || i.opcode() == IL_TEXLOD; }

// What the numbers of a pass stand for, as keys in the order of the numbers.
struct ILMPProgramMap {
  // The order matters: counts, marks, limits and keys are all indexed by it.
  enum Table { Constants, Samplers, Interpolators };
  std::vector<std::uint32_t> keys[3];

  // The program's own keep their numbers.
  bool SetupFixedMapping(std::uint32_t constants, std::uint32_t samplers, std::uint32_t interpolators) {
    // Expects empty tables. Keys are added from 0 up without gaps, so the index of a key equals
    // the register number and the program's instructions can be copied into a pass unchanged.
    // Three constants give 0x10000, 0x10001 and 0x10002.
    const std::uint32_t counts[] = {constants, samplers, interpolators};
    constexpr std::uint32_t marks[] = {constantKey, 0, interpolatorKey};
    for (const Table table : {Constants, Samplers, Interpolators})
      for (std::uint32_t i = 0; i < counts[table]; ++i)
        if (!AddMapping(table, i | marks[table])) return false;
    return true;
  }
  // Adds without looking for duplicates, so callers pass a key once. The limits are those of
  // constants, samplers and interpolators in turn; a full table makes the whole pass fail.
  bool AddMapping(Table table, std::uint32_t key) {
    constexpr std::size_t limits[] = {32, 16, 16};
    if (keys[table].size() == limits[table]) return MPError(MP_RESOURCES);
    keys[table].push_back(key);
    return true;
  }
  // A key that was not added gives the table's size, a number that stands for nothing, so
  // AddMapping has to come first.
  std::uint32_t Remap(Table table, std::uint32_t key) const {
    return static_cast<std::uint32_t>(std::ranges::find(keys[table], key) - keys[table].begin());
  }
};

struct Pass {
  ILMPProgramMap map;
  std::vector<std::uint32_t> tokens;
};

// Results with several readers, each below the last instruction through which all of them are reached.
class Tree {
 public:
  explicit Tree(std::size_t size = 0) : below_(size) {}
  // False when it is there.
  bool AddNode(std::size_t parent, std::size_t child) {
    // A false result also ends the climb in BuildPDT: if the link is there, an earlier climb has
    // already made those above it.
    std::vector<std::size_t>& siblings = below_[parent];
    if (std::ranges::find(siblings, child) != siblings.end()) return false;
    siblings.push_back(child);
    return true;
  }
  const std::vector<std::size_t>& below(std::size_t node) const { return below_[node]; }
  // Leads to one other and no further.
  bool PruneCheck(std::size_t node) const { return node + 1 != below_.size() && below_[node].size() == 1; }

 private:
  std::vector<std::vector<std::size_t>> below_;
};

// The instructions as a graph of who reads whose result. Its root stands for all that the program shows.
class Splitter {
 public:
  // The judge is called with `user` for every trial cut, so it can run many times before a split
  // is found.
  Splitter(ILMPProgram program, MPValidateShaderFn validate, void** user)
      : program_(std::move(program)), validate_(validate), user_(user) {}

  // Node n is instruction n, and the root comes after the last one. Outputs have to be moved
  // first, since that appends instructions. Links lead from a reader to an earlier writer, so
  // children have lower indices than their readers; the single sweeps in regionOf, BuildPDT and
  // NumberPasses depend on this.
  bool BuildDAG() {
    if (!moveOutputsToEnd()) return false;
    const std::vector<ILMPInstruction>& code = program_.instructions;
    root_ = code.size();
    nodes_.resize(root_ + 1);
    struct Writer {
      std::size_t index;
      std::uint32_t mask;
    };
    // For each temporary, its latest writer and the channels written so far by all of its writers
    // together.
    std::map<std::uint32_t, Writer> writers;
    for (std::size_t n = 0; n < root_; ++n) {
      const ILMPInstruction& i = code[n];
      if (i.isDeclaration() || i.opcode() == IL_END) continue;
      for (unsigned s = 0; s < i.sources().size(); ++s) {
        const ILOperand& source = i.src[s];
        if (!canRead(source)) return MPError(MP_SOURCE);
        if (source.type() != IL_REG_TEMP || !i.ActuallyRead(s)) continue;
        const auto writer = writers.find(source.number());
        if (writer == writers.end()) return MPError(MP_NOT_WRITTEN);
        Link(n, writer->second.index);
      }
      // Neither a discard nor a write to an output becomes a writer here, so no later instruction
      // can link to it and the root is its one reader.
      if (i.opcode() == IL_KILL || i.dst.type() != IL_REG_TEMP) {
        AddDAGOutput(n);
        continue;
      }
      const std::uint32_t mask = i.GetWriteMask();
      const auto [writer, isFirst] = writers.try_emplace(i.dst.number(), Writer{n, 0});
      // A partial write leaves older channels in the register, so the older writer has to stay
      // with the newer one. After a write of xyz (7), a write of x (1) leaves 7 & ~1 = 6, which
      // links the two. Readers then need to link to the latest writer alone. On the first write
      // the mask is 0 and nothing is linked.
      if (writer->second.mask & ~mask) Link(n, writer->second.index);
      writer->second = {n, writer->second.mask | mask};
    }
    if (nodes_[root_].children.empty()) return MPError(MP_NO_OUTPUT);
    return CountResources();
  }

  bool MarkPasses() {
    // SubDivide walks the tree that is built here.
    BuildPDT();
    SubDivide(root_);
    // Cutting one pass can change what another one holds.
    for (int attempt = 0; attempt < 11; ++attempt)
      if (AllShadersValid()) return true;
    // Reached when the rounds are used up, be it for a pass that cannot be made small enough or
    // for too many passes.
    return MPError(MP_PASS);
  }

  // In an order in which each pass follows those that it reads; the last one is the root's.
  std::vector<std::size_t> NumberPasses() const {
    std::vector<std::size_t> result;
    for (std::size_t n = 0; n <= root_; ++n)  // producers come first in the program
      if (n == root_ || nodes_[n].boundary) result.push_back(n);
    return result;
  }
  // Lists the inputs in program order. ConvertDAGToLinearProgram takes its buffers in the same
  // order, so the two have to stay in step.
  std::vector<std::size_t> inputsOf(std::size_t root) const {
    std::vector<std::size_t> inputs;
    const std::vector<bool> region = regionOf(root);
    for (std::size_t n = 0; n < root_; ++n)
      if (region[n] && n != root && nodes_[n].boundary) inputs.push_back(n);
    return inputs;
  }

  // `buffers` says where each input of the pass is.
  std::optional<Pass> ConvertDAGToLinearProgram(std::size_t root, const std::vector<std::size_t>& inputs,
                                                const std::vector<std::uint32_t>& buffers) const {
    // What cannot sample cannot read other passes.
    if (!isPixelProgram() && (root != root_ || !inputs.empty())) return {};
    // Starts from the program's full tables, even if the pass uses little of them: numbers stay as
    // they are, and what is needed for fetching is added behind.
    Pass pass = {.map = resources_, .tokens = {}};
    const std::vector<bool> region = regionOf(root);
    ILMPProgram out = {program_.kind, {}};
    // Declarations come first, then the position for fetching, then the code that uses it.
    WalkAddResources(region, root, out);
    if (!inputs.empty() && !addPosition(buffers, pass.map, out)) return {};

    // Counts the fetched results, so that the nth one in program order gets buffers[n].
    std::size_t fetched = 0;
    for (std::size_t n = 0; n < root_; ++n) {
      if (!region[n]) continue;
      if (n == root || !nodes_[n].boundary)
        out.instructions.push_back(program_.instructions[n]);
      else
        CheckPassBoundary(n, buffers[fetched++], pass.map, out);
    }
    // The root instruction may write only some channels of its register. Earlier writers of the
    // others are linked to it and thus part of the pass, so the register is complete here.
    if (root != root_)
      out.instructions.push_back(ilmpMake(IL_MOV, 0, ilDestination(IL_REG_COLOR_OUT, 0),
                                          {ilSource(IL_REG_TEMP, program_.instructions[root].dst.number())}));
    out.instructions.push_back(ilmpMake(IL_END));
    // A failure here counts as a pass that the judge refused.
    if (!out.OutputLinear(pass.tokens)) return {};
    return pass;
  }

 private:
  struct Node {
    // The instructions whose results this one needs, each listed once.
    std::vector<std::size_t> children;
    std::size_t dominator = 0;
    // Different instructions that read the result; the root is not counted.
    std::size_t readers = 0;
    bool boundary = false;  // computed in a pass of its own
    bool shows = false;     // writes an output or discards: belongs to the last pass
    bool settled = false;   // nothing more can be cut off below it
  };

  // Where a pass reads the results of others: at its own position, scaled to their buffers.
  bool addPosition(const std::vector<std::uint32_t>& buffers, ILMPProgramMap& map, ILMPProgram& out) const {
    // Takes one interpolator and one constant however many buffers there are, and one sampler for
    // each buffer. A program that already uses all 16 samplers therefore cannot fetch anything.
    if (!map.AddMapping(ILMPProgramMap::Interpolators, positionKey) ||
        !map.AddMapping(ILMPProgramMap::Constants, positionKey))
      return false;
    for (const std::uint32_t buffer : buffers) {
      if (!map.AddMapping(ILMPProgramMap::Samplers, buffer | bufferKey)) return false;
      ILMPInstruction declaration = ilmpMake(IL_DCLSAMPLER);
      // Samplers are below 16 here, so the shifted number stays in bits 16 to 19 and does not
      // touch the rest of the token.
      declaration.token = 0x08000019 | map.Remap(ILMPProgramMap::Samplers, buffer | bufferKey) << 16;
      out.instructions.push_back(declaration);
    }
    const std::uint32_t scale = map.Remap(ILMPProgramMap::Constants, positionKey);
    constexpr std::uint32_t xyz0 = ilSelect(IL_X, IL_Y, IL_Z, IL_0);
    // The temporary lies beyond those of the program and of the moved outputs, so it keeps the
    // position for every fetch in the pass.
    out.instructions.push_back(ilmpMake(IL_MUL, 0, ilDestination(IL_REG_TEMP, nextTemporary_),
                                        {ilSource(IL_REG_WINDOW_POS, 0, xyz0), ilSource(IL_REG_CONST, scale, xyz0)}));
    // Together the two instructions make y * scale + 1, so a negative scale turns the picture
    // over: at -1/256, row 64 becomes -0.25 and then 0.75.
    out.instructions.push_back(
        ilmpMake(IL_ADD, 0, ilDestination(IL_REG_TEMP, nextTemporary_, ilWriteMask(2)),
                 {ilSource(IL_REG_TEMP, nextTemporary_), ilSource(IL_REG_CONST, scale, ilReplicate(IL_1))}));
    return true;
  }
  // The result of another pass is fetched where it would have been computed.
  void CheckPassBoundary(std::size_t n, std::uint32_t buffer, const ILMPProgramMap& map, ILMPProgram& out) const {
    // Keeping the place and the register matters because the program may use the same temporary
    // for several values; a fetch further up or down could overwrite another one.
    ILMPInstruction sample = ilmpMake(IL_TEX, 0, ilDestination(IL_REG_TEMP, program_.instructions[n].dst.number()),
                                      {ilSource(IL_REG_TEMP, nextTemporary_)});
    sample.token |= map.Remap(ILMPProgramMap::Samplers, buffer | bufferKey) << 16;
    out.instructions.push_back(sample);
  }

  // Highest numbers of what the program reads.
  bool CountResources() {
    // Numbers that are skipped count too: a program that reads only constant 5 takes up six of the
    // 32.
    std::uint32_t constants = 0, samplers = 0, interpolators = 0;
    for (const ILMPInstruction& i : program_.instructions) {
      for (const ILOperand& source : i.sources()) {
        if (source.type() == IL_REG_CONST) constants = std::max(constants, source.number() + 1);
        if (source.type() == IL_REG_GENERIC) interpolators = std::max(interpolators, source.number() + 1);
      }
      if (isSample(i)) samplers = std::max(samplers, (i.control() & 0xFF) + 1);
    }
    return resources_.SetupFixedMapping(constants, samplers, interpolators);
  }

  bool isPixelProgram() const { return ilProgramKind(program_.kind) == 1; }

  bool canRead(const ILOperand& source) const {
    const std::uint32_t type = source.type();
    if (type == IL_REG_CONST || type == IL_REG_TEMP) return true;
    return isPixelProgram() ? type == IL_REG_GENERIC || type == IL_REG_WINDOW_POS : type == IL_REG_INPUT;
  }

  // Outputs are written by moves at the end, so that every value can be made in another pass.
  bool moveOutputsToEnd() {
    std::vector<ILMPInstruction>& code = program_.instructions;
    // From here on the first temporary that is free. Each output takes one, and the one left over
    // afterwards holds the position in addPosition.
    nextTemporary_ = program_.FindTemporaryRegions();
    struct Output {
      std::uint32_t temporary, mask;
    };
    std::map<std::uint32_t, Output> outputs;
    for (ILMPInstruction& i : code) {
      if (!i.writesRegister()) continue;
      const std::uint32_t type = i.dst.type();
      if (type == IL_REG_TEMP) continue;
      if (isPixelProgram() ? type != IL_REG_COLOR_OUT && type != IL_REG_DEPTH_OUT
                           : type != IL_REG_POSITION && type != IL_REG_GENERIC)
        return MPError(MP_DESTINATION);
      // All writes to one output share a temporary, so partial writes add up there. The counter
      // moves on only when the output is new.
      const auto [output, isNew] = outputs.try_emplace(ilmpRegister(i.dst), Output{nextTemporary_, 0});
      nextTemporary_ += isNew;
      output->second.mask |= i.GetWriteMask();
      ilmpSetRegister(i.dst, ilRegister(IL_REG_TEMP, output->second.temporary));
    }
    // Takes off the end marker, which has to be the last instruction, so that the moves can go
    // before it.
    code.pop_back();
    for (const auto& [reg, output] : outputs) {
      const std::uint32_t mask = ilWriteMask(output.mask);
      // Only what was written: the others have no value to read.
      std::uint32_t select = 0, any = static_cast<std::uint32_t>(__builtin_ctz(output.mask));
      // Channels that were not written repeat the lowest one that was. For y and w the mask is 10,
      // `any` is 1 and the select becomes 0x3111. The mask must not be 0, for which __builtin_ctz
      // has no defined result.
      for (unsigned c = 0; c < 4; ++c) select |= (output.mask >> c & 1 ? c : any) << 4 * c;
      // The key holds the register's type above bit 16 and its number below.
      code.push_back(ilmpMake(IL_MOV, 0, ilDestination(static_cast<ILRegisterType>(reg >> 16), reg & 0xFFFF, mask),
                              {ilSource(IL_REG_TEMP, output.temporary, select)}));
    }
    code.push_back(ilmpMake(IL_END));
    return true;
  }

  void Link(std::size_t reader, std::size_t producer) {
    std::vector<std::size_t>& children = nodes_[reader].children;
    // An instruction that reads the same result twice counts as one reader; otherwise BuildPDT
    // would take the result for a shared one.
    if (std::ranges::find(children, producer) != children.end()) return;
    children.push_back(producer);
    ++nodes_[producer].readers;
  }
  void AddDAGOutput(std::size_t n) {
    nodes_[n].shows = true;
    nodes_[root_].children.push_back(n);
  }

  // Everything that the pass of `root` holds, results that it fetches from others included.
  std::vector<bool> regionOf(std::size_t root) const {
    // One sweep downwards is enough because children have lower indices. A boundary is marked but
    // not followed, since its own pass computes what lies below it.
    std::vector<bool> region(root_ + 1);
    region[root] = true;
    for (std::size_t n = root + 1; n-- > 0;)
      if (region[n] && (n == root || !nodes_[n].boundary))
        for (const std::size_t child : nodes_[n].children) region[child] = true;
    return region;
  }

  void WalkAddResources(const std::vector<bool>& region, std::size_t root, ILMPProgram& out) const {
    const bool fetches = !inputsOf(root).empty();
    // Looks only at instructions that the pass computes itself. What a fetched result needed is
    // declared in the other pass.
    const auto isUsed = [&](const ILMPInstruction& declaration) {
      if (declaration.opcode() == IL_DCLINPUT) return true;
      for (std::size_t n = 0; n < root_; ++n) {
        if (!region[n] || (n != root && nodes_[n].boundary)) continue;
        const ILMPInstruction& i = program_.instructions[n];
        if (declaration.opcode() == IL_DCLSAMPLER) {
          if (isSample(i) && (i.control() & 0xFF) == (declaration.control() & 0xFF)) return true;
          continue;
        }
        for (const ILOperand& source : i.sources())
          if (ilmpRegister(source) == ilmpRegister(declaration.dst)) return true;
      }
      return false;
    };
    for (const ILMPInstruction& i : program_.instructions) {
      // A pass that fetches gets its own declaration of the position below, so the program's is
      // left out to avoid declaring the register twice.
      const bool ofPosition = i.opcode() == IL_DCL && i.dst.type() == IL_REG_WINDOW_POS;
      if (i.isDeclaration() && !(ofPosition && fetches) && isUsed(i)) out.instructions.push_back(i);
    }
    if (!fetches) return;
    ILMPInstruction position = ilmpMake(IL_DCL, 0, ilDestination(IL_REG_WINDOW_POS, 0));
    position.token = 0x03FF0016;
    out.instructions.push_back(position);
  }

  // The last instruction through which both are reached from the root.
  std::size_t FindDominator(std::size_t a, std::size_t b) const {
    while (a != b) (a < b ? a : b) = nodes_[std::min(a, b)].dominator;
    // A dominator has a higher index than its node, so moving up whichever is lower makes the two
    // meet, at the root at the latest.
    return a;
  }
  void BuildPDT() {
    tree_ = Tree(nodes_.size());
    nodes_[root_].dominator = root_;
    std::vector<bool> reached(root_ + 1);
    reached[root_] = true;
    // Going downwards, all readers of a node have been seen before its own turn, so its dominator
    // is final by then. Say 7 reads 4 and 6, and both read 2: 6 first makes itself the dominator
    // of 2, then 4 is compared with 6 and both lead to 7.
    for (std::size_t n = root_ + 1; n-- > 0;) {
      if (!reached[n]) continue;
      for (const std::size_t child : nodes_[n].children) {
        nodes_[child].dominator = FindDominator(n, reached[child] ? nodes_[child].dominator : n);
        reached[child] = true;
      }
    }
    for (std::size_t n = 0; n < root_; ++n)
      if (reached[n] && nodes_[n].readers > 1)
        for (std::size_t at = n; at != root_ && tree_.AddNode(nodes_[at].dominator, at);) at = nodes_[at].dominator;
  }

  bool IsSubregionValid(std::size_t root) const {
    const std::vector<std::size_t> inputs = inputsOf(root);
    std::vector<std::uint32_t> buffers(inputs.size());
    // Any distinct numbers will do for a trial; OutputFromDAG assigns the real buffers later.
    for (std::size_t i = 0; i < buffers.size(); ++i) buffers[i] = static_cast<std::uint32_t>(i);
    std::optional<Pass> pass = ConvertDAGToLinearProgram(root, inputs, buffers);
    // The judge accepts by returning zero.
    return pass && !validate_(user_, pass->tokens.data(), static_cast<unsigned>(pass->tokens.size()));
  }

  // Depth first: a part that is good in itself need not be looked into.
  void SubDivide(std::size_t n) {
    // A node with just one other below it is only passed through: judging it is left to the nodes
    // around it.
    const bool isPassage = tree_.PruneCheck(n);
    if (!isPassage && IsSubregionValid(n)) return;
    // Parts further down are cut first, which may already make this one small enough.
    for (const std::size_t below : tree_.below(n)) SubDivide(below);
    if (!isPassage) ApplyGreedyMerge(n);
  }

  void ApplyGreedyMerge(std::size_t n) {
    // Marked before anything else, so that a result with several readers is worked on once per
    // round.
    if (std::exchange(nodes_[n].settled, true) || IsSubregionValid(n)) return;
    std::vector<std::size_t> children;
    for (const std::size_t child : nodes_[n].children) {
      // The last pass's own moves cannot be cut off, but what they move can.
      if (!nodes_[child].shows)
        children.push_back(child);
      else
        for (const std::size_t moved : nodes_[child].children)
          if (std::ranges::find(children, moved) == children.end()) children.push_back(moved);
    }
    for (const std::size_t child : children)
      if (!nodes_[child].boundary) ApplyGreedyMerge(child);
    // Cuts made further down may have been enough.
    if (IsSubregionValid(n)) return;
    // Working on one child may have cut off another that it reads. Such cuts stay, and the trials
    // below must not undo them.
    std::erase_if(children, [&](std::size_t child) { return nodes_[child].boundary; });
    // Bit i decides on child i, and a trial also takes back the cuts of the one before. Children
    // from the 32nd on have no bit and are cut in every trial.
    const auto cut = [&](std::uint32_t which) {
      for (std::size_t i = 0; i < children.size(); ++i) nodes_[children[i]].boundary = i >= 32 || which >> i & 1;
    };
    // As few cuts as will do, up to where trying them all would take too long.
    if (children.size() <= 3) {
      // For three children the order is 1, 2, 4 and then 3, 5, 6. Cutting all of them is left to
      // the end of the function, which is also where a single child ends up.
      for (unsigned cuts = 1; cuts < children.size(); ++cuts)
        for (std::uint32_t which = 1; which < 1u << children.size(); ++which) {
          if (static_cast<unsigned>(__builtin_popcount(which)) != cuts) continue;
          cut(which);
          if (IsSubregionValid(n)) return;
        }
    } else {
      // Each trial keeps one child in the pass and cuts the rest, so five children take five
      // trials instead of the 30 that all partial choices would.
      for (std::size_t kept = 0; kept < std::min<std::size_t>(children.size(), 32); ++kept) {
        cut(~(1u << kept));
        if (IsSubregionValid(n)) return;
      }
    }
    // Not judged here; AllShadersValid does that.
    cut(~0u);
  }

  bool AllShadersValid() {
    const std::vector<std::size_t> all = NumberPasses();
    if (all.size() > passLimit) return false;
    for (const std::size_t n : all)
      if (!IsSubregionValid(n)) {
        // Without this, ApplyGreedyMerge would return at once for nodes that an earlier round has
        // dealt with.
        for (Node& node : nodes_) node.settled = false;
        ApplyGreedyMerge(n);
        // The list of passes is out of date after new cuts, so the next round starts over.
        return false;
      }
    return true;
  }

  ILMPProgram program_;
  MPValidateShaderFn validate_;
  void** user_;
  // One for each instruction and the root as the last.
  std::vector<Node> nodes_;
  std::size_t root_ = 0;
  Tree tree_;
  ILMPProgramMap resources_;
  std::uint32_t nextTemporary_ = 0;
};

// The copy belongs to the list and is released by MPFreePassInstructions. With nothing to copy,
// `to` keeps the null that calloc gave it, and that is no failure.
template <class T>
bool copyOut(const std::vector<T>& from, T*& to, std::int32_t& count) {
  count = static_cast<std::int32_t>(from.size());
  if (from.empty()) return true;
  to = static_cast<T*>(std::malloc(from.size() * sizeof(T)));
  if (to) std::memcpy(to, from.data(), from.size() * sizeof(T));
  return to;
}

// On failure the list stays partly filled, and the caller has to free it.
bool OutputFromDAG(const Splitter& splitter, MPPassList& list) {
  const std::vector<std::size_t> passes = splitter.NumberPasses();
  list.passes = static_cast<MPPassInfo*>(std::calloc(passes.size(), sizeof(MPPassInfo)));
  list.buffers = static_cast<std::int32_t*>(std::calloc(passLimit, sizeof(std::int32_t)));
  if (!list.passes || !list.buffers) return false;
  std::vector<std::vector<std::size_t>> inputs;
  for (const std::size_t root : passes) inputs.push_back(splitter.inputsOf(root));

  // Marks a buffer as empty; no instruction has this index.
  constexpr std::size_t free = SIZE_MAX;
  std::vector<std::size_t> occupants;  // the pass whose result each buffer holds
  for (std::size_t p = 0; p < passes.size(); ++p) {
    // Counted before it is filled, so that a failure halfway still gets its arrays freed.
    MPPassInfo& info = list.passes[list.passCount++];
    // Stays -1 for the last pass, which writes no buffer.
    info.outputBuffer = -1;
    std::vector<std::uint32_t> buffers;
    for (const std::size_t input : inputs[p])
      buffers.push_back(static_cast<std::uint32_t>(std::ranges::find(occupants, input) - occupants.begin()));
    if (p + 1 < passes.size()) {
      // Not a buffer that this pass still reads.
      auto place = std::ranges::find(occupants, free);
      if (place == occupants.end()) place = occupants.insert(place, free);
      *place = passes[p];
      info.outputBuffer = static_cast<std::int32_t>(place - occupants.begin());
    }
    // Converted once more, as the trials used provisional buffer numbers.
    const std::optional<Pass> pass = splitter.ConvertDAGToLinearProgram(passes[p], inputs[p], buffers);
    if (!pass || !copyOut(pass->map.keys[ILMPProgramMap::Constants], info.constants, info.constantCount) ||
        !copyOut(pass->map.keys[ILMPProgramMap::Samplers], info.samplers, info.samplerCount) ||
        !copyOut(pass->map.keys[ILMPProgramMap::Interpolators], info.interpolators, info.interpolatorCount) ||
        !copyOut(pass->tokens, info.tokens, info.tokenCount))
      return false;
    // Released only after the pass has chosen its own buffer, so it cannot write to one that it
    // reads. In a chain of four passes the first writes buffer 0, the second 1 and the third 0
    // again, so two are enough.
    for (std::size_t& occupant : occupants) {
      const auto reads = [&](const std::vector<std::size_t>& later) {
        return std::ranges::find(later, occupant) != later.end();
      };
      if (std::none_of(inputs.begin() + static_cast<std::ptrdiff_t>(p) + 1, inputs.end(), reads)) occupant = free;
    }
  }
  // Entries are reused but not removed, so the size is the highest number of buffers needed at
  // once.
  list.bufferCount = static_cast<std::int32_t>(occupants.size());
  return true;
}

}  // namespace

// Returns null on failure; otherwise the caller owns the list and gives it back through
// MPFreePassInstructions. A program that the judge accepts whole comes back as a single pass.
MPPassList* MPMultipassILStream(const std::uint32_t* tokens, MPValidateShaderFn validate, void** user) {
  if (!validate) return nullptr;
  ILMPProgram program;
  if (!ilmpStraightProgram(tokens, program)) return nullptr;
  Splitter splitter(std::move(program), validate, user);
  if (!splitter.BuildDAG() || !splitter.MarkPasses()) return nullptr;
  auto* list = static_cast<MPPassList*>(std::calloc(1, sizeof(MPPassList)));
  if (list && !OutputFromDAG(splitter, *list)) {
    MPFreePassInstructions(list);
    return nullptr;
  }
  return list;
}

// Also takes a list that OutputFromDAG left unfinished: what was not reached is still null or zero
// from calloc, and free ignores null.
void MPFreePassInstructions(MPPassList* list) {
  if (!list) return;
  for (std::int32_t i = 0; i < list->passCount; ++i) {
    const MPPassInfo& pass = list->passes[i];
    for (std::uint32_t* array : {pass.constants, pass.samplers, pass.interpolators, pass.tokens}) std::free(array);
  }
  std::free(list->passes);
  std::free(list->buffers);
  std::free(list);
}
