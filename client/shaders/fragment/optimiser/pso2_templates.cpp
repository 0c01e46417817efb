// Applies the second optimiser's templates in rounds. Each instruction takes part in one change per round at most,
// because the lists of readers are only updated between rounds.
#include "client/shaders/fragment/optimiser/pso2_templates.h"

#include <algorithm>
#include <vector>

namespace {

constexpr std::uint32_t touchedMark = 16;

// Collects all possible rewrites at an instruction. False: the list is full.
bool PSO2FindTemplateMatches(PSO2Context* context, PSO2Instruction* instruction) {
  const auto attempt = [&](auto find) {
    if (context->templateCount == context->templateCapacity) return false;
    PSO2TemplateMatch& match = context->templateList[context->templateCount];
    static_cast<PSO2Binding&>(match) = {.bound = {instruction}, .constant = {}, .changed = 1};
    match.readersOf = nullptr;
    context->templateCount += find(match);
    return true;
  };
  if (isPso2Alu(*instruction))
    for (const PSO2Matcher matcher :
         {PSO2MatchShiftSwap, PSO2MatchNegatedScale, PSO2MatchConstantShift, PSO2MatchConsumerShift})
      if (!attempt([&](PSO2TemplateMatch& match) { return matcher(context, instruction, match); })) return false;
  for (const PSO2TemplateTable& table : pso2Templates)
    if (table.anchor.operations >> (instruction->opcode & 31) & 1 &&
        !attempt([&](PSO2TemplateMatch& match) { return PSO2MatchTemplateTable(context, table, match); }))
      return false;
  return true;
}

// Does `test` accept all instructions that the match's rewrite changes? Stops at the first one that it does not.
template <class Test>
bool allTouched(const PSO2TemplateMatch& match, Test test) {
  for (unsigned v = 0; v < std::size(match.bound); ++v)
    if (match.changed >> v & 1 && !test(*match.bound[v])) return false;
  return !match.readersOf || pso2AllReaders(*match.readersOf, test);
}

// If several matches change the same instruction, only the one with the highest score stays, or the first of equals.
void PSO2GroupOverlappingMatches(PSO2Context* context) {
  std::vector<PSO2TemplateMatch*> byScore(static_cast<std::size_t>(context->templateCount));
  for (std::size_t i = 0; i < byScore.size(); ++i) byScore[i] = context->templateList + i;
  std::ranges::stable_sort(byScore, std::ranges::greater(), &PSO2TemplateMatch::score);
  PSO2ClearWalkedMarkers(context, touchedMark);
  for (PSO2TemplateMatch* match : byScore) {
    match->excluded = !allTouched(*match, [](const PSO2Instruction& i) { return !(i.marks & touchedMark); });
    if (match->excluded) continue;
    allTouched(*match, [](PSO2Instruction& i) {
      i.marks |= touchedMark;
      return true;
    });
  }
}

void PSO2ApplyTemplateMatch(PSO2Context* context, const PSO2TemplateMatch& match) {
  match.rewrite(context, match);
  ++context->templateChanges;
}

}  // namespace

int PSO2TemplateTransformOptimiser(PSO2Context* context) {
  constexpr int rounds = 50;
  for (int round = 0; round < rounds; ++round) {
    if (!PSO2CreateSuccessorList(context)) return 0;
    context->templateCount = context->templateChanges = 0;
    PSO2DAGWalkPost(context, PSO2FindTemplateMatches, 0);
    PSO2GroupOverlappingMatches(context);
    for (std::int32_t i = 0; i < context->templateCount; ++i)
      if (!context->templateList[i].excluded) PSO2ApplyTemplateMatch(context, context->templateList[i]);
    if (!context->templateChanges) break;
  }
  return 1;
}
