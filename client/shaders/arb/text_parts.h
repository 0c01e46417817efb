// The text of an ARB vertex program as a row of parts: names, numbers and signs. Aliases are put in their names' place
// while it is read.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct TextPart {
  std::string_view text;
  std::uint32_t offset;  // in the application's text; what comes from an alias has that of its name
  std::uint32_t line;    // from 0

  bool operator==(std::string_view other) const { return text == other; }
};

class TextParts {
 public:
  static constexpr std::size_t longest = 254;

  TextParts() = default;
  // `header`: the first ten characters are a part whatever they are.
  TextParts(std::string_view text, bool header);

  const TextPart* read();  // null at the end; a part that is too long counts as the end
  void PPParserReturnPart();
  void replaceLast(const std::string& words);  // what stands in `words` is read next
  const TextPart* last() const { return behind_.empty() ? nullptr : &behind_.back(); }
  std::uint32_t nextOffset() const { return ahead_.empty() ? size_ : ahead_.back().offset; }

 private:
  std::deque<std::string> storage_;
  std::vector<TextPart> behind_, ahead_;  // the next one is the last of `ahead_`
  std::uint32_t size_ = 0;
};

// Both read the whole part or nothing, whatever the locale.
std::optional<std::int64_t> wholeInteger(std::string_view text);  // 010 is 8, 0x10 is 16
std::optional<float> wholeNumber(std::string_view text);
