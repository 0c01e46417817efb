/*
 * Translates a kept fragment program again under the context's present state and hands old and new
 * results to checkSameWords() in pairs. Tokens and options are compared first. Then a temporary
 * record is filled from the new tokens, some scan results of the kept record and the context's
 * texture state, and its layouts are translated and compared part by part. Nothing is returned,
 * and the kept record and shader are only read.
 */
#include "client/shaders/fragment/fragment_check.h"

#include <memory>
#include <string>

#include "client/context/context.h"
#include "client/core/self_check.h"

namespace {

struct Comparison {
  std::string whose;

  void words(const char* what, const std::uint32_t* kept, const std::uint32_t* now, std::size_t count) const {
    // An array that is null on either side is left out of the comparison.
    if (kept && now) checkSameWords((whose + what).c_str(), {kept, count}, {now, count});
  }
  void word(const char* what, std::uint32_t kept, std::uint32_t now) const { words(what, &kept, &now, 1); }

  // Compares only the translator's output: input routing also depends on the vertex format, and addresses in the
  // program store on the other programs there.
  void layout(const CompiledLayout& kept, const CompiledLayout& now) const {
    word("pairs", kept.aluCount, now.aluCount);
    word("samples", kept.texCount, now.texCount);
    word("temporaries", kept.tavik.size, now.tavik.size);
    word("configuration", kept.tavik.configuration, now.tavik.configuration);
    words("levels", kept.tavik.level, now.tavik.level, std::size(now.tavik.level));
    words("texture words", kept.tavik.texture, now.tavik.texture, now.texCount);
    words("colour words", kept.tavik.rgb, now.tavik.rgb, now.aluCount);
    words("colour addresses", kept.tavik.rgbAddress, now.tavik.rgbAddress, now.aluCount);
    words("alpha words", kept.tavik.alpha, now.tavik.alpha, now.aluCount);
    words("alpha addresses", kept.tavik.alphaAddress, now.tavik.alphaAddress, now.aluCount);
    word("range", kept.quisk.range, now.quisk.range);
    if (kept.quisk.code && now.quisk.code)
      words("instruction words", kept.quisk.code->word, now.quisk.code->word,
            now.aluCount * std::size(now.quisk.code->word));
  }
};

}  // namespace

void checkTranslation(ContextRecord* ctx, const char* whose, const ProgramPrivateData& record,
                      const CompiledPixelShader& shader, const ILTokenStream& tokens, std::uint32_t options) {
  if (record.stream.failed || tokens.failed) return;
  const Comparison compare = {std::string(whose) + ", "};
  checkSameWords((compare.whose + "tokens").c_str(), record.stream.program(), tokens.program());
  compare.word("options", record.options, options);

  const auto now = std::make_unique<ProgramPrivateData>();
  now->stream = tokens;
  now->options = options;
  // Taken from the kept record and not worked out anew, so both translations start from the same
  // values here.
  now->scan.reservedSlots = record.scan.reservedSlots;
  now->scan.vertexSets = record.scan.vertexSets;
  now->scan.fogInput = record.scan.fogInput;
  now->scan.ignoreBoundTextures = record.scan.ignoreBoundTextures;
  now->copies = replicateMaskOf(ctx);
  copyTextureState(ctx, *now);
  const auto layout = [&](FragmentLayout which) {
    translateLayout(ctx, *now, now->shader, shader.quiskFormat, which == LAYOUT_STIPPLED);
    compare.layout(shader.layout[which], now->shader.layout[which]);
  };
  layout(LAYOUT_PLAIN);
  // The stippled layout is translated only if the kept shader has instructions for it and
  // isStippledFor() agrees for this context.
  if (shader.layout[LAYOUT_STIPPLED].aluCount && isStippledFor(ctx, shader)) layout(LAYOUT_STIPPLED);
  // Called by hand, so a return added between the translation and this line would skip it.
  releaseMicrocode(now->shader);
}
