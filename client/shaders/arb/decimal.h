// Parses numbers in program texts. The C library's functions depend on the application's locale, which can have a
// decimal comma.
#pragma once

#include <algorithm>
#include <charconv>
#include <limits>
#include <string_view>

// `text`: digits with at most one point and one exponent. Too large numbers give infinity, too small ones 0.
inline double decimalValue(std::string_view text) {
  double value = 0;
  if (std::from_chars(text.data(), text.data() + text.size(), value).ec != std::errc::result_out_of_range) return value;
  // Out of range: the decimal place of the first digit that is not 0 tells whether the number is too large or too
  // small.
  const std::size_t e = text.find_first_of("eE");
  double place = 0;
  if (e != text.npos) {
    const bool negative = e + 1 < text.size() && text[e + 1] == '-';
    for (const char c : text.substr(e + 1))
      if (c >= '0' && c <= '9') place = place * 10 + (c - '0');
    if (negative) place = -place;
  }
  const std::string_view digits = text.substr(0, e);
  const std::size_t first = digits.find_first_not_of("0."), point = std::min(digits.find('.'), digits.size());
  place += static_cast<double>(point) - static_cast<double>(first);
  return place > 0 ? std::numeric_limits<double>::infinity() : 0;
}
