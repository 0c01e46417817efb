/*
 * Cuts a program's text into parts once, when a TextParts is made, and then hands them out one at
 * a time. Normaliser copies the text with separators between the parts and notes where each
 * character came from; the constructor slices that copy into views and stacks them in ahead_.
 * Reading moves a part from ahead_ to behind_, giving it back moves it the other way, and a
 * replacement puts new words on top of ahead_. The views point into storage_, so its strings must
 * not change while parts refer to them. The two functions at the end turn a part into a value.
 */
#include "client/shaders/arb/text_parts.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include "client/shaders/arb/decimal.h"

namespace {

constexpr std::size_t headerLength = 10;

// Both grow together in put(), so offsets[i] belongs to text[i]; a separator that was put in has
// an offset too.
struct NormalText {
  std::string text;
  std::vector<std::uint32_t> offsets;  // of each character in what it was made from
};

bool isDigit(char c) { return c >= '0' && c <= '9'; }

// Finds where parts begin and end: one blank or line end between parts, signs apart from names, comments gone.
class Normaliser {
 public:
  explicit Normaliser(std::string_view text) : text_(text) {}

  NormalText run(bool header) {
    out_.text.reserve(text_.size() * 2);
    out_.offsets.reserve(text_.size() * 2);
    std::size_t i = 0;
    // The header is copied as it is, because the rules below would cut it: in !!ARBvp1.0 the 1
    // stands in a name, so .0 would become a part of its own.
    if (header) {
      for (; i < std::min(headerLength, text_.size()); i++) put(text_[i], i);
      separated_ = false;
      if (i < text_.size() && !endsPart(i)) separate(i);
    }
    for (; i < text_.size(); i++) i = character(i);
    separate(text_.size());
    return std::move(out_);
  }

 private:
  void put(char c, std::size_t i) {
    out_.text += c;
    out_.offsets.push_back(static_cast<std::uint32_t>(i));
  }
  void separate(std::size_t i) {
    if (!separated_) put(' ', i);
    separated_ = true;
  }
  // The end of the text does too.
  bool endsPart(std::size_t i) const {
    return i >= text_.size() || std::string_view(" \t\n\r#").find(text_[i]) != std::string_view::npos;
  }
  void separateUnlessEnding(std::size_t i) {
    // Something has just been put, so the flag is cleared first. A blank, a line end or a comment
    // that comes next adds the separator itself.
    separated_ = false;
    if (!endsPart(i)) separate(i);
  }

  // Returns the last character that it took.
  std::size_t character(std::size_t i) {
    const char c = text_[i];
    if (c == '\n' || c == '\r') {
      const bool pair = c == '\r' && i + 1 < text_.size() && text_[i + 1] == '\n';
      put('\n', i);
      separated_ = true;
      inComment_ = false;
      number_ = 0;
      return i + pair;
    }
    if (inComment_) return i;
    switch (c) {
      case '#':
        separate(i);
        inComment_ = true;
        return i;
      case ' ':
      case '\t':
        separate(i);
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
    // A digit starts a number only at the start of a part. In R1 it leaves number_ at 0, so a
    // point behind it is cut off. An e changes nothing, which keeps the sign in 1e-5 attached.
    if (isDigit(c))
      number_ += separated_;
    else if (c != 'e' && c != 'E')
      number_ = 0;
    put(c, i);
    separated_ = false;
    return i;
  }

  // It belongs to a number behind it, and to the exponent of one before it.
  std::size_t sign(std::size_t i) {
    if (!number_) separate(i);
    put(text_[i], i);
    separated_ = false;
    const std::size_t found = text_.find_first_not_of(" \t", i + 1);
    const char next = found == text_.npos ? '\n' : text_[found];
    number_ = isDigit(next) || next == '.';
    if (number_) return found - 1;
    separate(i + 1);
    return i;
  }

  std::size_t point(std::size_t i) {
    if (i + 1 < text_.size() && text_[i + 1] == '.') {
      separate(i);
      put('.', i), put('.', i + 1);
      separateUnlessEnding(i + 2);
      number_ = 0;
      return i + 1;
    }
    // Only the first point of a number stays with its digits: 1.5.2 becomes 1.5 and .2, as number_
    // is 3 by then.
    if (number_ != 1) separate(i);
    put('.', i);
    separated_ = false;
    if (i + 1 < text_.size() && isDigit(text_[i + 1]))
      number_ = 3;
    else
      separateUnlessEnding(i + 1);
    return i;
  }

  std::string_view text_;
  NormalText out_;
  bool separated_ = true, inComment_ = false;
  int number_ = 0;  // 1 in the digits of a number, 3 behind its point
};

NormalText PPParserPreprocessString(std::string_view text, bool header) { return Normaliser(text).run(header); }

}  // namespace

TextParts::TextParts(std::string_view text, bool header) : size_(static_cast<std::uint32_t>(text.size())) {
  NormalText normal = PPParserPreprocessString(text, header);
  // A deque leaves its elements in place when it grows at the end, so the views into this string
  // survive the strings that replaceLast adds.
  const std::string& all = storage_.emplace_back(std::move(normal.text));
  std::uint32_t line = 0;
  for (std::size_t begin = 0; begin < all.size();) {
    const std::size_t end = std::min(all.find_first_of(" \n", begin), all.size());
    if (end > begin) ahead_.push_back({std::string_view(all).substr(begin, end - begin), normal.offsets[begin], line});
    // Raised after the part is stored, so the part keeps the line it stands on. Neighbouring
    // separators give no part, but their line ends still count.
    line += end < all.size() && all[end] == '\n';
    begin = end + 1;
  }
  std::ranges::reverse(ahead_);
}

// The pointer refers to an element of behind_, so use it before the next read, return or
// replacement.
const TextPart* TextParts::read() {
  if (ahead_.empty()) return nullptr;
  behind_.push_back(ahead_.back());
  ahead_.pop_back();
  if (behind_.back().text.size() <= longest) return &behind_.back();
  // Keeps 255 characters, one more than allowed, so that the part fails the length test again if
  // it is given back and read once more.
  behind_.back().text = behind_.back().text.substr(0, longest + 1);
  ahead_.clear();
  return nullptr;
}

// Can be repeated to go back several parts. Offset and line travel with the part, so there is no
// count to wind back.
void TextParts::PPParserReturnPart() {
  if (behind_.empty()) return;
  ahead_.push_back(behind_.back());
  behind_.pop_back();
}

// A part must have been read before, as back() needs one. Only a blank divides words; a line end
// would stay inside a part. If words is empty, the name just disappears.
void TextParts::replaceLast(const std::string& words) {
  const TextPart name = behind_.back();
  behind_.pop_back();
  const std::string& all = storage_.emplace_back(words);
  const std::size_t first = ahead_.size();
  for (std::size_t begin = 0; begin < all.size();) {
    const std::size_t end = std::min(all.find(' ', begin), all.size());
    if (end > begin) ahead_.push_back({std::string_view(all).substr(begin, end - begin), name.offset, name.line});
    begin = end + 1;
  }
  // Turns round the new words alone. With z waiting and the words "a b", ahead_ goes from z a b to
  // z b a, and a is read next.
  std::reverse(ahead_.begin() + static_cast<std::ptrdiff_t>(first), ahead_.end());
}

namespace {

bool takeSign(std::string_view& text) {
  const bool minus = text.starts_with('-');
  if (minus || text.starts_with('+')) text.remove_prefix(1);
  return minus;
}
bool takeHex(std::string_view& text) {
  // A bare 0x keeps its prefix and is refused later, because reading stops at the x.
  const bool hex = text.size() > 2 && text[0] == '0' && (text[1] == 'x' || text[1] == 'X');
  if (hex) text.remove_prefix(2);
  return hex;
}

}  // namespace

std::optional<std::int64_t> wholeInteger(std::string_view text) {
  const bool minus = takeSign(text);
  // takeHex shortens text before its first character is tested, so 0x10 is read as 10 in base 16.
  // 08 gives nothing, since octal reading stops at the 8.
  const int base = takeHex(text) ? 16 : text.starts_with('0') ? 8 : 10;
  std::uint32_t value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base);
  // Empty text needs its own test: nothing is read, yet the end matches.
  if (text.empty() || end != text.data() + text.size()) return {};
  // The only error left here is a value that does not fit: 4294967296 becomes 4294967295, and 64
  // bits hold its negative too.
  const std::int64_t magnitude = error == std::errc{} ? value : std::numeric_limits<std::uint32_t>::max();
  return minus ? -magnitude : magnitude;
}

std::optional<float> wholeNumber(std::string_view text) {
  const bool minus = takeSign(text);
  const bool hex = takeHex(text);
  // from_chars takes a minus itself for floating point, so --5 and 0x-1 would pass without this
  // test.
  if (text.empty() || text[0] == '-') return {};
  double value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value,
                                            hex ? std::chars_format::hex : std::chars_format::general);
  if (error == std::errc::invalid_argument || end != text.data() + text.size()) return {};
  if (!hex) {
    // from_chars leaves value at 0 for 1e999 as well as for 1e-999, so the digits go to
    // decimalValue instead.
    if (error == std::errc::result_out_of_range) value = decimalValue(text);
  } else if (error == std::errc::result_out_of_range) {
    value = std::numeric_limits<double>::infinity();
  }
  return static_cast<float>(minus ? -value : value);
}
