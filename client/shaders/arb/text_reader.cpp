// Splits a text into parts: names, numbers and operators.
#include <algorithm>
#include <charconv>
#include <limits>

#include "client/shaders/arb/decimal.h"
#include "client/shaders/arb/text_grammar.h"

namespace {

constexpr std::size_t headerLength = 10, longestPart = 254;

bool isDigit(char c) { return c >= '0' && c <= '9'; }

// Removes comments and separates parts with blanks.
class Normaliser {
 public:
  explicit Normaliser(std::string_view text) : text_(text) {}

  // Makes the row of characters that the parser walks over in both directions. Behind the header,
  // the gap between two parts is either one blank or a row of line ends, not a mixture.
  // PPParserReturnPart relies on this, as it takes the first thing it gives back for the whole
  // gap.
  NormalText run(bool header) {
    out_.reserve(text_.size() * 2);
    std::size_t i = 0;
    if (header) {
      for (; i < std::min(headerLength, text_.size()); i++) put(text_[i], i);
      separated_ = false;
      if (i < text_.size() && !endsPart(i)) separate(i);
    }
    for (; i < text_.size(); i++) i = character(i);
    // Closes the last part if nothing has done so yet, so that each part has a separator behind
    // it.
    separate(text_.size());
    return std::move(out_);
  }

 private:
  void put(char c, std::size_t i) { out_.push_back({c, static_cast<std::uint32_t>(i)}); }
  void separate(std::size_t i) {
    if (!separated_) put(' ', i);
    separated_ = true;
  }
  // Is there a blank, a line end, a comment or the end of the text?
  bool endsPart(std::size_t i) const {
    return i >= text_.size() || std::string_view(" \t\n\r#").find(text_[i]) != std::string_view::npos;
  }
  void separateUnlessEnding(std::size_t i) {
    separated_ = false;
    if (!endsPart(i)) separate(i);
  }

  // Processes a character. Returns the index of the last one that was used.
  std::size_t character(std::size_t i) {
    const char c = text_[i];
    if (c == '\n' || c == '\r') {
      const bool pair = c == '\r' && i + 1 < text_.size() && text_[i + 1] == '\n';
      put('\n', i);
      separated_ = true;
      inComment_ = false;
      number_ = 0;
      // Steps over the \n of a \r\n pair, which would otherwise count as a second line.
      return i + pair;
    }
    if (inComment_) return i;
    switch (c) {
      case '#':
        // Puts nothing: the line end behind the comment, or the end of run(), closes the part
        // before it.
        inComment_ = true;
        return i;
      case ' ':
      case '\t':
        // Of several blanks only the last one counts, and only if a part follows on the same line.
        // Otherwise a blank would stand before the line end and the gap would be a mixture.
        if (!endsPart(i + 1)) separate(i);
        number_ = 0;
        return i;
      case '(':
      case ')':
      case ',':
      case ':':
      case ';':
      case '=':
      case '[':
      case ']':
      case '{':
      case '}':
        separate(i);
        put(c, i);
        separateUnlessEnding(i + 1);
        number_ = 0;
        return i;
      case '+':
      case '-':
        return sign(i);
      case '.':
        return point(i);
      default:
        break;
    }
    if (isDigit(c))
      number_ += separated_;
    else if (c != 'e' && c != 'E')
      number_ = 0;
    put(c, i);
    separated_ = false;
    return i;
  }

  // A sign belongs to the number that follows it, or to the exponent that it is in.
  std::size_t sign(std::size_t i) {
    if (!number_) separate(i);
    put(text_[i], i);
    separated_ = false;
    const std::size_t found = text_.find_first_not_of(" \t", i + 1);
    const char next = found == text_.npos ? '\n' : text_[found];
    number_ = isDigit(next) || next == '.';
    // Continues at the number itself and so drops the blanks between: "a - 5" gives a and -5. A
    // line end is not skipped.
    if (number_) return found - 1;
    separateUnlessEnding(i + 1);
    return i;
  }

  std::size_t point(std::size_t i) {
    // Tested first, because the point behind the 0 in 0..3 would otherwise be taken as a decimal
    // point.
    if (i + 1 < text_.size() && text_[i + 1] == '.') {
      separate(i);
      put('.', i), put('.', i + 1);
      separateUnlessEnding(i + 2);
      number_ = 0;
      return i + 1;
    }
    if (number_ != 1) separate(i);
    put('.', i);
    separated_ = false;
    const char next = i + 1 < text_.size() ? text_[i + 1] : ' ';
    // The test of number_ keeps 1.e5 whole but lets R1.e fall into R1, a point and e, since
    // number_ is 0 behind a name. The 3 cuts off a second point, yet as it is not 0 the sign in
    // 1.5e-3 stays attached.
    if (isDigit(next) || (number_ == 1 && (next == 'e' || next == 'E')))  // as in 1.5 and 1.e5
      number_ = 3;
    else
      separateUnlessEnding(i + 1);
    return i;
  }

  std::string_view text_;
  NormalText out_;
  bool separated_ = true, inComment_ = false;
  int number_ = 0;  // 1: in a number; 3: after its decimal point; 0: not in a number
};

// Replaces the alias that was read last by its parts, which are read next.
void replacePart(PPParser& parser, std::size_t length, std::string_view parts) {
  // Afterwards the first character of the name is on top of ahead, with the rest of it and its
  // separator below.
  PPParserReturnPart(parser);
  const std::uint32_t offset = parser.ahead.back().offset;
  parser.ahead.resize(parser.ahead.size() - length);
  // The replacement needs at least this one character, its closing blank. If p stands for "a b ",
  // then a, b and the old separator of p are read next.
  parts.remove_suffix(1);  // the blank after the name remains
  // Goes backwards because ahead is a stack. The new characters all get the offset of the name, as
  // they have no place of their own in the text.
  for (std::size_t i = parts.size(); i--;) parser.ahead.push_back({parts[i], offset});
}

bool takeSign(std::string_view& text) {
  const bool minus = text.starts_with('-');
  if (minus || text.starts_with('+')) text.remove_prefix(1);
  return minus;
}
bool takeHex(std::string_view& text) {
  const bool hex = text.size() > 2 && text[0] == '0' && (text[1] == 'x' || text[1] == 'X');
  if (hex) text.remove_prefix(2);
  return hex;
}

std::int64_t arrayIndex(PPParser& parser) {
  // There is no upper limit here; a caller can apply one with below().
  const std::int64_t n = PPParserGetInteger(parser);
  if (n < 0) throw PP_ERROR_INDEX;
  return n;
}

}  // namespace

NormalText PPParserPreprocessString(std::string_view text, bool header) { return Normaliser(text).run(header); }

// A row of line ends comes out as one blank, but each of them raises the line: three give c = ' '
// and line + 3. At the end of the text c is left as it was.
bool PPParserGetCharacter(PPParser& parser, char& c) {
  if (parser.ahead.empty()) return false;
  const auto step = [&parser] {
    parser.behind.push_back(parser.ahead.back());
    parser.ahead.pop_back();
  };
  c = parser.ahead.back().value;
  step();
  if (c != '\n') return true;
  c = ' ';
  parser.line++;
  for (; !parser.ahead.empty() && parser.ahead.back().value == '\n'; parser.line++) step();
  return true;
}

// Undoes one PPParserGetCharacter. It also moves a whole row of line ends at once, so that the
// line returns to its earlier value.
bool PPParserReturnCharacter(PPParser& parser, char& c) {
  if (parser.behind.empty()) return false;
  const auto step = [&parser] {
    parser.ahead.push_back(parser.behind.back());
    parser.behind.pop_back();
  };
  c = parser.behind.back().value;
  step();
  if (c != '\n') return true;
  c = ' ';
  parser.line--;
  for (; !parser.behind.empty() && parser.behind.back().value == '\n'; parser.line--) step();
  return true;
}

bool PPParserGetPart(PPParser& parser, std::string& part, bool expand) {
  part.clear();
  for (char c; PPParserGetCharacter(parser, c);) {
    if (c != ' ') {
      // Stops growing at 255 characters. The last of them only shows that the part is too long,
      // while the rest is read and dropped.
      if (part.size() <= longestPart) part += c;
    } else if (!part.empty()) {
      break;
    }
  }
  // Nothing is left to read after a part that is too long, so the next read fails as well.
  if (part.size() > longestPart) parser.ahead.clear();
  if (part.empty() || part.size() > longestPart) return false;
  if (!expand) return true;
  const PPParserMacro* macro = PPParserScopeFindMacro(currentScope(parser), part);
  // A macro with parameters is not replaced here; the caller gets its name.
  if (!macro || !macro->parameters.empty()) return true;
  replacePart(parser, part.size(), macro->replacement);
  // Reads the first part of the replacement without expanding, so that part is not looked up in
  // its turn.
  return PPParserGetPart(parser, part, false);
}

void PPParserReturnPart(PPParser& parser) {
  char c;
  if (!PPParserReturnCharacter(parser, c)) return;  // the blank after the part
  while (PPParserReturnCharacter(parser, c)) {
    if (c != ' ') continue;
    // This separator belongs to the part before, so it is read again. If there is none, the loop
    // has gone back to the start of the text, which is right for the first part.
    PPParserGetCharacter(parser, c);
    return;
  }
}

std::string nextPart(PPParser& parser, bool expand) {
  std::string part;
  // A part that is too long gives the same error as the end of the text.
  if (!PPParserGetPart(parser, part, expand)) throw PP_ERROR_TEXT_END;
  return part;
}

static bool takePart(PPParser& parser, std::string_view text, bool expand) {
  std::string part;
  if (!PPParserGetPart(parser, part, expand)) return false;
  if (part == text) return true;
  // If an alias was expanded, its replacement stays in the text; only the part just read is given
  // back.
  PPParserReturnPart(parser);
  return false;
}
bool take(PPParser& parser, std::string_view text) { return takePart(parser, text, false); }
bool takeWord(PPParser& parser, std::string_view text) { return takePart(parser, text, true); }

void expect(PPParser& parser, std::string_view text, PPErrorCode otherwise) {
  // A wrong part is not given back. If there is no part at all, PP_ERROR_TEXT_END is thrown
  // instead of the caller's error.
  if (nextPart(parser, false) != text) throw otherwise;
}

std::optional<std::int64_t> wholeInteger(std::string_view text) {
  const bool minus = takeSign(text);
  const int base = takeHex(text) ? 16 : text.starts_with('0') ? 8 : 10;
  std::uint32_t value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base);
  // Reading stops at the first character that does not fit, so 12a gives nothing rather than 12.
  if (text.empty() || end != text.data() + text.size()) return {};
  const std::int64_t magnitude = error == std::errc{} ? value : std::numeric_limits<std::uint32_t>::max();
  return minus ? -magnitude : magnitude;
}

std::optional<float> wholeNumber(std::string_view text) {
  const bool minus = takeSign(text);
  const bool hex = takeHex(text);
  if (text.empty() || text[0] == '-') return {};
  double value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value,
                                            hex ? std::chars_format::hex : std::chars_format::general);
  if (error == std::errc::invalid_argument || end != text.data() + text.size()) return {};
  if (!hex) {
    if (error == std::errc::result_out_of_range) value = decimalValue(text);
  } else if (error == std::errc::result_out_of_range) {
    value = std::numeric_limits<double>::infinity();
  }
  // The sign is applied last, so -0 becomes a negative zero.
  return static_cast<float>(minus ? -value : value);
}

std::int64_t PPParserGetInteger(PPParser& parser) {
  const std::optional<std::int64_t> n = wholeInteger(nextPart(parser));
  if (!n) throw PP_ERROR_NUMBER;
  return *n;
}

// Needs room for at least one value, as the first is read without a test. With four places, "1, 2
// }" sets two, leaves the others as they were and leaves the brace unread. Once the places are
// full, a further comma is not taken.
void PPParserGetScalars(PPParser& parser, std::span<float> values) {
  std::size_t count = 0;
  do {
    const std::optional<float> n = wholeNumber(nextPart(parser));
    if (!n) throw PP_ERROR_NUMBER;
    values[count++] = *n;
  } while (count < values.size() && take(parser, ","));
}

std::int64_t PPParserParseArray(PPParser& parser) {
  expect(parser, "[", PP_ERROR_ARRAY);
  const std::int64_t n = arrayIndex(parser);
  expect(parser, "]", PP_ERROR_ARRAY);
  return n;
}

std::int64_t PPParserParseDefaultArray(PPParser& parser) {
  if (!take(parser, "[")) return 0;
  // Gives back the bracket that was only looked at, because PPParserParseArray expects to read it
  // itself.
  PPParserReturnPart(parser);
  return PPParserParseArray(parser);
}

std::pair<std::int64_t, std::int64_t> PPParserParseRangeArray(PPParser& parser, bool array) {
  expect(parser, "[", PP_ERROR_ARRAY);
  // Both ends are included: [2..5] gives 2 and 5, and [3] gives 3 twice. Without array the two
  // points are not taken, so [2..5] fails at the closing bracket.
  const std::int64_t first = arrayIndex(parser), last = array && take(parser, "..") ? arrayIndex(parser) : first;
  if (last < first) throw PP_ERROR_INDEX;
  expect(parser, "]", PP_ERROR_ARRAY);
  return {first, last};
}

// n must not be negative, since only the upper end is tested before the cast. With a limit of 96,
// 95 passes and 96 throws.
std::uint32_t below(std::int64_t n, std::int64_t limit, PPErrorCode otherwise) {
  if (n >= limit) throw otherwise;
  return static_cast<std::uint32_t>(n);
}
