#include "client/shaders/glsl/source_text.h"

#include <algorithm>
#include <cctype>
#include <charconv>

#include "client/shaders/glsl/source_check.h"

namespace glsl {

namespace {

constexpr std::size_t harmless = 2000;  // characters; shorter sources without macros and structures need no check

constexpr std::string_view offeredExtensions[] = {"GL_ARB_texture_rectangle"};
// Ordinary names that later versions of the language reserve.
constexpr std::string_view ordinaryNames[] = {
    "active", "case", "common", "filter", "partition", "samplerCubeArray", "samplerCubeArrayShadow"};
// Suffix of names that are changed for the front end; originalNames removes it.
constexpr std::string_view renamedSuffix = "_zox110";

// The front end rejects names of 1024 characters, so longer names than this are replaced by `longName` and a number.
constexpr std::size_t longestName = 1000;
constexpr std::string_view longName = "zox_long";
thread_local std::vector<std::string> longNames;  // replaced names of the current source

// Converts all line ends (LF, CR or both) to LF, and vertical tabs and form feeds, which the front end does not accept,
// to spaces.
void normalizeSpaces(std::string& source) {
  if (source.find_first_of("\r\v\f") == std::string::npos) return;
  std::size_t length = 0;
  for (std::size_t at = 0; at < source.size(); ++at) {
    const char c = source[at], next = source[at + 1];  // after the last character: '\0'
    const bool endsLine = c == '\n' || c == '\r';
    if (endsLine && next != c && (next == '\n' || next == '\r')) ++at;
    source[length++] = endsLine ? '\n' : c == '\v' || c == '\f' ? ' ' : c;
  }
  source.resize(length);
}

bool isNameCharacter(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

std::vector<SourceToken> tokenize(std::string_view source, std::vector<std::string_view>& comments) {
  std::vector<SourceToken> tokens;
  int line = 1;
  bool startsLine = true;
  for (std::size_t at = 0; at < source.size();) {
    const char c = source[at];
    const std::string_view rest = source.substr(at);
    const std::size_t start = at;
    if (c == '\n') {
      tokens.push_back({{}, line++, false, false});
      startsLine = true;
      ++at;
    } else if (rest.starts_with("//")) {
      at = std::min(source.find('\n', at), source.size());
      comments.push_back(source.substr(start, at - start));
    } else if (rest.starts_with("/*")) {
      const std::size_t end = source.find("*/", at + 2);
      at = end == std::string_view::npos ? source.size() : end + 2;
      comments.push_back(source.substr(start, at - start));
      line += static_cast<int>(std::ranges::count(source.substr(start, at - start), '\n'));
    } else if (std::isspace(static_cast<unsigned char>(c))) {
      ++at;
    } else {
      const auto inWord = [&] { return at < source.size() && isNameCharacter(source[at]); };
      const bool isName = std::isalpha(static_cast<unsigned char>(c)) || c == '_';
      const bool isNumber = std::isdigit(static_cast<unsigned char>(c)) ||
                            (c == '.' && rest.size() > 1 && std::isdigit(static_cast<unsigned char>(rest[1])));
      ++at;
      while ((isName || isNumber) && (inWord() || (isNumber && at < source.size() && source[at] == '.'))) ++at;
      tokens.push_back({source.substr(start, at - start), line, isName, startsLine});
      startsLine = false;
    }
  }
  tokens.push_back({{}, line, false, false});
  return tokens;
}

// Joins lines that end with a backslash with the next line. The removed line ends are inserted after the joined line,
// so that later lines keep their numbers.
bool joinLines(std::string& source) {
  if (source.find("\\\n") == std::string::npos) return false;
  std::size_t length = 0, joined = 0;
  const auto endLines = [&] {
    for (; joined; --joined) source[length++] = ' ', source[length++] = '\n';
  };
  for (std::size_t at = 0; at < source.size(); ++at) {
    if (source[at] == '\\' && source[at + 1] == '\n') {  // after the last character: '\0'
      ++joined;
      ++at;
      continue;
    }
    if (source[at] == '\n') endLines();
    source[length++] = source[at];
  }
  endLines();
  return true;
}

// Replaces the text after "#if 0" by spaces. The front end tokenizes skipped text too, and reports notes in it that
// contain a single quotation mark or a number like 08.
bool clearDisabledText(std::span<const SourceToken> tokens, std::string& source) {
  const auto at = [&](std::size_t i) { return i < tokens.size() ? tokens[i].text : std::string_view(); };
  bool found = false;
  int depth = 0;  // of open conditions in disabled text, including its own
  for (std::size_t i = 0; i < tokens.size(); ++i) {
    const SourceToken& token = tokens[i];
    if (token.startsLine && token.text == "#") {
      const std::string_view directive = at(i + 1);
      if (directive.starts_with("if")) {
        if (!depth && directive == "if" && at(i + 2) == "0" && at(i + 3).empty()) {
          found = true;
          depth = 1;
          i += 3;
          continue;
        }
        depth += depth > 0;
      } else if (directive == "endif" || (depth == 1 && directive.starts_with("el"))) {
        depth = std::max(depth - 1, 0);
        if (!depth) continue;
      }
    }
    if (!depth || token.text.empty()) continue;
    const auto start = source.begin() + (token.text.data() - source.data());
    std::fill(start, start + std::ptrdiff_t(token.text.size()), ' ');
  }
  return found;
}

// Rewrites common forms that the front end rejects in this version: 1.0f, and tests whether __VERSION__ is defined.
// `writable` gives access to a part of the source; all offsets stay the same.
void allowCommonForms(std::span<const SourceToken> tokens, std::size_t i, const auto& writable) {
  const std::string_view text = tokens[i].text;
  const auto replace = [&](std::string_view part, std::string_view with) {
    const std::span<char> place = writable(part);
    std::ranges::fill(std::ranges::copy(with, place.begin()).out, place.end(), ' ');
  };
  const bool isHexadecimal = text.starts_with("0x") || text.starts_with("0X");
  if (!tokens[i].isName && !isHexadecimal && (text.ends_with('f') || text.ends_with('F')) &&
      text.find_first_of(".eE") != std::string_view::npos)
    return replace(text.substr(text.size() - 1), " ");
  if (text != "__VERSION__" || !i) return;
  const std::string_view before = tokens[i - 1].text, question = before == "(" && i > 1 ? tokens[i - 2].text : before;
  if (question != "defined" && question != "ifdef" && question != "ifndef") return;
  replace(text, question == "ifndef" ? "0" : "1");
  replace(question, question == "defined" ? "" : "if");
}

// Returns the suffix that keeps the front end from giving the token the meaning of a later version; usually empty.
std::string_view suffixFor(std::span<const SourceToken> tokens, std::size_t i, bool inDirective) {
  const SourceToken& token = tokens[i];
  const std::string_view text = token.text;
  const auto isOneOf = [=](const auto& names) { return std::ranges::find(names, text) != std::end(names); };
  if (!token.isName) return {};
  // The front end defines macros for extensions that this compiler does not offer, so their names are changed.
  if (inDirective && text.starts_with("GL_") && !isOneOf(offeredExtensions)) return renamedSuffix;
  // The front end would take a member of this name for the .length() method; before a parenthesis it is the function.
  if (text == "length" && !inDirective) {
    do ++i;
    while (i < tokens.size() && tokens[i].text.empty());
    return i < tokens.size() && tokens[i].text == "(" ? std::string_view() : renamedSuffix;
  }
  return isOneOf(ordinaryNames) ? renamedSuffix : std::string_view();
}

}  // namespace

SourceFault prepareSource(std::vector<std::string>& strings) {
  std::string all;
  std::vector<std::size_t> ends;
  for (std::string& string : strings) {
    normalizeSpaces(string);
    all += string;
    ends.push_back(all.size());
  }
  std::vector<std::string_view> comments;
  std::vector<SourceToken> tokens = tokenize(all, comments);
  const auto offsetOf = [&](std::string_view part) { return static_cast<std::size_t>(part.data() - all.data()); };
  for (const std::string_view comment : comments)
    std::ranges::replace(std::span(all).subspan(offsetOf(comment), comment.size()), '\\', ' ');
  if (joinLines(all)) tokens = tokenize(all, comments);
  if (clearDisabledText(tokens, all)) tokens = tokenize(all, comments);
  SourceFault fault = findStrayCondition(tokens);

  auto string = strings.begin();
  auto end = ends.begin();
  std::size_t copied = 0;
  for (std::string& s : strings) s.clear();
  const auto copyTo = [&](std::size_t at) {
    for (; string != strings.end() && *end < at; ++string, ++end) {
      string->append(all, copied, *end - copied);
      copied = *end;
    }
    if (string != strings.end()) string->append(all, copied, at - copied);
    copied = at;
  };
  longNames.clear();
  bool inDirective = false;
  for (std::size_t i = 0; i < tokens.size(); ++i) {
    const SourceToken& token = tokens[i];
    if (token.startsLine) inDirective = token.text == "#";
    allowCommonForms(tokens, i,
                     [&](std::string_view part) { return std::span(all).subspan(offsetOf(part), part.size()); });
    if (token.isName && token.text.size() > longestName) {
      copyTo(offsetOf(token.text));
      const auto known = std::ranges::find(longNames, token.text);
      string->append(longName).append(std::to_string(known - longNames.begin())).append(renamedSuffix);
      if (known == longNames.end()) longNames.emplace_back(token.text);
      copied += token.text.size();
      for (; *end < copied; ++end) ++string;
      continue;
    }
    const std::string_view ending = suffixFor(tokens, i, inDirective);
    if (ending.empty()) continue;
    copyTo(offsetOf(token.text) + token.text.size());
    string->append(ending);
  }
  copyTo(all.size());

  const bool canGrow = all.find("define") != std::string::npos || all.find("struct") != std::string::npos;
  if (!fault.line && (canGrow || all.size() > harmless)) fault = {findTooComplex(tokens), "'' : too complex "};
  return fault;
}

int lineOfName(const std::vector<std::string>& strings, std::string_view name) {
  std::string all;
  for (const std::string& string : strings) all += string;
  std::vector<std::string_view> comments;
  const std::vector<SourceToken> tokens = tokenize(all, comments);
  const auto found = std::ranges::find(tokens, name, &SourceToken::text);
  return found == tokens.end() ? 0 : found->line;
}

std::string originalNames(std::string text) {
  for (std::size_t at = text.find(renamedSuffix); at != std::string::npos; at = text.find(renamedSuffix, at)) {
    text.erase(at, renamedSuffix.size());
    const std::size_t start = text.rfind(longName, at);
    if (start == std::string::npos) continue;
    std::size_t number = 0;
    const char* const end = text.data() + at;
    const auto [read, error] = std::from_chars(text.data() + start + longName.size(), end, number);
    if (error == std::errc() && read == end && number < longNames.size())
      text.replace(start, at - start, longNames[number]);
  }
  return text;
}

}  // namespace glsl
