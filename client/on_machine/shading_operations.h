// Operators and built-in functions of GLSL, computed as the language defines them.
#pragma once

#include <numbers>

#include "client/on_machine/shading_values.h"

namespace shading {

// Letters of a signature, the result first: f floats, i integers, b booleans, m a matrix, v a vector for it, all with
// the same number of rows; s, j, c a single float, integer or boolean; t three floats, q four.
struct Operation {
  // The first letter of a signature is the result and the others are the arguments in order. So
  // "ffs" with "($0 * $1)" gives floats from floats times one single float, and a new entry needs
  // as many argument letters as its work reads.
  const char *form, *signature;
  // Gets one list of components for each argument and returns those of the result. Integers and
  // booleans travel as doubles too, with 1 for true and 0 for false.
  Work work;
  Accuracy accuracy = {};
  // Some GLSL functions, such as lessThan, any and not, take only vectors, so their entries ask
  // for at least 2 rows here.
  int minRows = 1;
  // The character at a position belongs to the argument at that position, and a space leaves an
  // argument free. Division has " +", which speaks only of the divisor, and pow has "+", which
  // speaks only of the base.
  const char* domain = "";  // of each argument: + above zero, 1 from -1 to 1
};

// Applies a function to each component. Scalar arguments are combined with all components of the others.
template <class Function>
Work each(Function function) {
  // The function is captured by value, so the returned work stays usable after this call has
  // ended.
  return [function](const Arguments& from) {
    // The longest argument decides the number of components of the result. With a vector of three
    // and a scalar, rows becomes 3.
    std::size_t rows = 1;
    for (const auto& argument : from) rows = std::max(rows, argument.size());
    std::vector<double> result(rows);
    for (std::size_t i = 0; i < rows; ++i) {
      // An argument of size 1 gives its only component for every row. Others are indexed directly,
      // so each must have exactly as many components as the longest one, or the read leaves its
      // end.
      const auto at = [&](std::size_t number) { return from[number][from[number].size() == 1 ? 0 : i]; };
      // The number of parameters is tested at compile time, so a function with one parameter never
      // reads from[1]. Comparisons return bool, which becomes 1.0 or 0.0 in the result.
      if constexpr (std::is_invocable_v<Function, double>)
        result[i] = function(at(0));
      else if constexpr (std::is_invocable_v<Function, double, double>)
        result[i] = function(at(0), at(1));
      else
        result[i] = function(at(0), at(1), at(2));
    }
    return result;
  };
}

// The length comes from the first argument, so the second must be at least as long. Scalars work
// as vectors of one component.
inline double dot(const std::vector<double>& a, const std::vector<double>& b) {
  double sum = 0;
  for (std::size_t i = 0; i < a.size(); ++i) sum += a[i] * b[i];
  return sum;
}
// Computes a * factor + b * other for each component. Callers get a difference with factors 1 and
// -1, and a plain scaling by passing the same vector twice with 0 as the second factor.
inline std::vector<double> sum(const std::vector<double>& a, double factor, const std::vector<double>& b,
                               double other) {
  std::vector<double> result;
  for (std::size_t i = 0; i < a.size(); ++i) result.push_back(a[i] * factor + b[i] * other);
  return result;
}
// Product of matrices that are stored by columns. A vector is a matrix with one column or row.
inline std::vector<double> product(const std::vector<double>& a, const std::vector<double>& b, std::size_t rows,
                                   std::size_t inner) {
  // The size of b divided by inner is its number of columns. A 2x2 matrix times a vector has 2 * 2
  // / 2 = 2 results, and a vector times that matrix, with rows 1, has 1 * 4 / 2 = 2. The elements
  // start at zero, which the sums below need.
  std::vector<double> result(rows * b.size() / inner);
  // Results are stored by columns too: i % rows is the row and i / rows the column. For two 2x2
  // matrices, i = 3 is row 1 of column 1, so it sums a[1] * b[2] and a[3] * b[3].
  for (std::size_t i = 0; i < result.size(); ++i)
    for (std::size_t k = 0; k < inner; ++k) result[i] += a[k * rows + i % rows] * b[i / rows * inner + k];
  return result;
}
inline std::size_t order(const std::vector<double>& matrix) {
  // Works from the number of components alone, so it must only get square matrices of 4, 9 or 16
  // components. Any size other than 4 or 9 counts as order 4.
  return matrix.size() == 4 ? 2 : matrix.size() == 9 ? 3 : 4;
}

inline const std::vector<Operation>& operations() {
  // Marks results that GLSL leaves undefined, or that lie so close to a jump or pole that small
  // rounding differences would change them much. Being static, it can be used in the lambdas below
  // without a capture, even where a vector constructor takes it by reference.
  static constexpr double undefined = NAN;
  const auto plus = each([](double a, double b) { return a + b; });
  const auto minus = each([](double a, double b) { return a - b; });
  const auto times = each([](double a, double b) { return a * b; });
  // A divisor near zero would magnify its own rounding error, so magnitudes below 0.01 give no
  // defined result, whatever the sign.
  const auto over = each([](double a, double b) { return std::abs(b) < 0.01 ? undefined : a / b; });
  // The operands are whole numbers held in doubles, so the quotient has to be cut towards zero to
  // match integer division: -7 / 2 is -3.5 and becomes -3.
  const auto wholeOver = each([](double a, double b) { return b == 0 ? undefined : std::trunc(a / b); });
  const auto less = each([](double a, double b) { return a < b; });
  // Also serves step, whose first argument is the edge: step(0.5, 0.5) is 1 because the edge
  // itself counts as reached.
  const auto lessEqual = each([](double a, double b) { return a <= b; });
  const auto greater = each([](double a, double b) { return a > b; });
  const auto greaterEqual = each([](double a, double b) { return a >= b; });
  const auto equal = each([](double a, double b) { return a == b; });
  const auto notEqual = each([](double a, double b) { return a != b; });
  // Compares whole arguments and returns one boolean, as == does on vectors and matrices in GLSL.
  // For (1, 2) and (1, 3) it gives a single 0, where equal below gives 1 and 0.
  const Work same = [](const Arguments& from) { return std::vector<double>{double(from[0] == from[1])}; };
  // On single booleans this is also the exclusive or, so ^^ uses it.
  const Work different = [](const Arguments& from) { return std::vector<double>{double(from[0] != from[1])}; };
  // As booleans are 0 or 1, the minimum is also && and the maximum is ||.
  const auto minimum = each([](double a, double b) { return std::min(a, b); });
  const auto maximum = each([](double a, double b) { return std::max(a, b); });
  // GLSL defines clamp only if the lower limit is not above the upper one.
  const auto limited =
      each([](double a, double b, double c) { return b > c ? undefined : std::min(std::max(a, b), c); });
  const auto mixed = each([](double a, double b, double c) { return a * (1 - c) + b * c; });
  // Rounds the quotient down, as GLSL's mod does, unlike std::fmod, which cuts towards zero:
  // mod(-1, 3) is -1 - 3 * -1 = 2, not -1.
  const auto rest = each([](double a, double b) { return std::abs(b) < 0.01 ? undefined : a - b * std::floor(a / b); });
  const auto smooth = each([](double a, double b, double x) {
    // Covers edges in the wrong order, which GLSL leaves undefined, and edges so close that the
    // division below would magnify errors.
    if (b - a < 0.01) return undefined;
    // Outside the edges t stays at 0 or 1, so the curve is flat there. With edges 0 and 1, x =
    // 0.25 gives 0.0625 * 2.5 = 0.15625.
    const double t = std::clamp((x - a) / (b - a), 0.0, 1.0);
    return t * t * (3 - 2 * t);
  });
  constexpr Accuracy exact = {.exact = true}, compared = {.exact = true, .same = true}, wave = {.result = 2e-3};
  constexpr double pi = std::numbers::pi;
  // Built once, on the first call, and kept until the program ends, so references to its entries
  // stay valid. Overloads are separate entries with the same form: the signature tells them apart,
  // and each scalar variant relies on the repetition of scalars in each().
  static const std::vector<Operation> all = {
      {"($0 + $1)", "fff", plus, exact},
      {"($0 + $1)", "ffs", plus, exact},
      {"($0 + $1)", "fsf", plus, exact},
      {"($0 - $1)", "fff", minus, exact},
      {"($0 - $1)", "fsf", minus, exact},
      {"($0 - $1)", "ffs", minus, exact},
      {"($0 * $1)", "fff", times, exact},
      {"($0 * $1)", "ffs", times, exact},
      {"($0 * $1)", "fsf", times, exact},
      {"($0 / $1)", "fff", over, {}, 1, " +"},
      {"($0 / $1)", "ffs", over, {}, 1, " +"},
      {"($0 / $1)", "fsf", over, {}, 1, " +"},
      {"(-$0)", "ff", each([](double a) { return -a; }), exact},
      {"($0 + $1)", "iii", plus, exact},
      {"($0 - $1)", "iij", minus, exact},
      {"($0 * $1)", "iii", times, exact},
      {"($0 / $1)", "iii", wholeOver, exact},
      {"($0 / $1)", "iij", wholeOver, exact},
      {"(-$0)", "ii", each([](double a) { return -a; }), exact},
      {"($0 + $1)", "mmm", plus, exact},
      {"($0 - $1)", "mms", minus, exact},
      {"($0 * $1)", "mms", times, exact},
      {"($0 * $1)", "msm", times, exact},
      {"($0 / $1)", "mmm", over, {}, 1, " +"},
      {"($0 * $1)", "mmm", [](const Arguments& a) { return product(a[0], a[1], order(a[0]), order(a[0])); }},
      {"($0 * $1)", "vmv", [](const Arguments& a) { return product(a[0], a[1], a[1].size(), a[1].size()); }, {}, 2},
      {"($0 * $1)", "vvm", [](const Arguments& a) { return product(a[0], a[1], 1, a[0].size()); }, {}, 2},
      {"matrixCompMult($0, $1)", "mmm", times, exact},
      {"($0 < $1)", "css", less, exact},
      {"($0 > $1)", "css", greater, exact},
      {"($0 <= $1)", "css", lessEqual, exact},
      {"($0 >= $1)", "css", greaterEqual, exact},
      {"($0 < $1)", "cjj", less, exact},
      {"($0 > $1)", "cjj", greater, exact},
      {"($0 <= $1)", "cjj", lessEqual, exact},
      {"($0 >= $1)", "cjj", greaterEqual, exact},
      {"($0 == $1)", "cff", same, compared},
      {"($0 != $1)", "cff", different, compared},
      {"($0 == $1)", "cii", same, compared},
      {"($0 != $1)", "cii", different, compared},
      {"($0 == $1)", "cbb", same, compared},
      {"($0 != $1)", "cbb", different, compared},
      {"($0 == $1)", "cmm", same, compared},
      {"($0 != $1)", "cmm", different, compared},
      {"($0 && $1)", "ccc", minimum, exact},
      {"($0 || $1)", "ccc", maximum, exact},
      {"($0 ^^ $1)", "ccc", different, compared},
      {"(!$0)", "cc", each([](double a) { return a == 0; }), exact},
      {"lessThan($0, $1)", "bff", less, exact, 2},
      {"lessThanEqual($0, $1)", "bff", lessEqual, exact, 2},
      {"greaterThan($0, $1)", "bff", greater, exact, 2},
      {"greaterThanEqual($0, $1)", "bii", greaterEqual, exact, 2},
      {"equal($0, $1)", "bii", equal, compared, 2},
      {"notEqual($0, $1)", "bff", notEqual, compared, 2},
      {"equal($0, $1)", "bbb", equal, compared, 2},
      {"not($0)", "bb", each([](double a) { return a == 0; }), exact, 2},
      {"any($0)", "cb", [](const Arguments& a) { return std::vector{*std::ranges::max_element(a[0])}; }, exact, 2},
      {"all($0)", "cb", [](const Arguments& a) { return std::vector{*std::ranges::min_element(a[0])}; }, exact, 2},
      {"radians($0)", "ff", each([](double a) { return a * pi / 180; })},
      {"degrees($0)", "ff", each([](double a) { return a * 180 / pi; })},
      {"sin($0)", "ff", each([](double a) { return std::sin(a); }), wave},
      {"cos($0)", "ff", each([](double a) { return std::cos(a); }), wave},
      {"tan($0)",
       "ff",
       each([](double a) { return std::abs(std::cos(a)) < 0.1 ? undefined : std::tan(a); }),
       {.result = 2e-2},
       1,
       "1"},
      {"asin($0)", "ff", each([](double a) { return std::asin(a); }), wave, 1, "1"},
      {"acos($0)", "ff", each([](double a) { return std::acos(a); }), wave, 1, "1"},
      {"atan($0)", "ff", each([](double a) { return std::atan(a); }), wave},
      {"atan($0, $1)", "fff",
       each([](double a, double b) { return std::hypot(a, b) < 0.05 ? undefined : std::atan2(a, b); }), wave, 1, "+"},
      {"pow($0, $1)",
       "fff",
       each([](double a, double b) { return a <= 0.001 ? undefined : std::pow(a, b); }),
       {},
       1,
       "+"},
      {"exp($0)", "ff", each([](double a) { return std::exp(a); }), {}, 1, "1"},
      {"exp2($0)", "ff", each([](double a) { return std::exp2(a); }), {}, 1, "1"},
      {"log($0)", "ff", each([](double a) { return a < 0.001 ? undefined : std::log(a); }), {.result = 1e-4}, 1, "+"},
      {"log2($0)", "ff", each([](double a) { return a < 0.001 ? undefined : std::log2(a); }), {.result = 1e-4}, 1, "+"},
      {"sqrt($0)", "ff", each([](double a) { return a < 0.001 ? undefined : std::sqrt(a); }), {}, 1, "+"},
      {"inversesqrt($0)", "ff", each([](double a) { return a < 0.001 ? undefined : 1 / std::sqrt(a); }), {}, 1, "+"},
      {"abs($0)", "ff", each([](double a) { return std::abs(a); }), exact},
      {"sign($0)", "ff", each([](double a) { return double(a > 0) - double(a < 0); }), exact},
      {"floor($0)", "ff", each([](double a) { return std::floor(a); }), exact},
      {"ceil($0)", "ff", each([](double a) { return std::ceil(a); }), exact},
      {"fract($0)", "ff", each([](double a) { return a - std::floor(a); }), {.exact = true, .wraps = true}},
      {"mod($0, $1)", "fff", rest, {.wraps = true}, 1, " +"},
      {"mod($0, $1)", "ffs", rest, {.wraps = true}, 1, " +"},
      {"min($0, $1)", "fff", minimum, exact},
      {"min($0, $1)", "ffs", minimum, exact},
      {"max($0, $1)", "fff", maximum, exact},
      {"max($0, $1)", "ffs", maximum, exact},
      {"clamp($0, $1, $2)", "ffff", limited, exact},
      {"clamp($0, $1, $2)", "ffss", limited, exact},
      {"mix($0, $1, $2)", "ffff", mixed},
      {"mix($0, $1, $2)", "fffs", mixed},
      {"step($0, $1)", "fff", lessEqual, exact},
      {"step($0, $1)", "fsf", lessEqual, exact},
      {"smoothstep($0, $1, $2)", "ffff", smooth},
      {"smoothstep($0, $1, $2)", "fssf", smooth},
      {"length($0)", "sf", [](const Arguments& a) { return std::vector{std::sqrt(dot(a[0], a[0]))}; }},
      {"distance($0, $1)", "sff",
       [](const Arguments& a) {
         // The difference, whose length is the distance: (1, 2) and (4, 6) give (-3, -4) and so 5.
         const auto way = sum(a[0], 1, a[1], -1);
         return std::vector{std::sqrt(dot(way, way))};
       }},
      {"dot($0, $1)", "sff", [](const Arguments& a) { return std::vector{dot(a[0], a[1])}; }},
      {"cross($0, $1)", "ttt",
       [](const Arguments& a) {
         // The formula reads exactly three components of both, which is why the signature uses t
         // instead of f.
         const auto &x = a[0], &y = a[1];
         return std::vector{x[1] * y[2] - y[1] * x[2], x[2] * y[0] - y[2] * x[0], x[0] * y[1] - y[0] * x[1]};
       }},
      {"normalize($0)",
       "ff",
       [](const Arguments& a) {
         const double length = std::sqrt(dot(a[0], a[0]));
         // For a vector that is too short the factor is NaN, which makes all components undefined.
         // The last two arguments add only zeros. (3, 4) has length 5 and gives (0.6, 0.8).
         return sum(a[0], length < 0.05 ? undefined : 1 / length, a[0], 0);
       },
       {},
       1,
       "+"},
      {"faceforward($0, $1, $2)", "ffff",
       [](const Arguments& a) { return sum(a[0], dot(a[2], a[1]) < 0 ? 1 : -1, a[0], 0); }},
      {"reflect($0, $1)", "fff", [](const Arguments& a) { return sum(a[0], 1, a[1], -2 * dot(a[1], a[0])); }},
      {"refract($0, $1, $2)", "fffs",
       [](const Arguments& a) {
         // The arguments are the incoming vector, the normal and the ratio of the refractive
         // indices. A negative k means total reflection: a cosine of -0.6 with eta 1.5 gives 1 -
         // 2.25 * 0.64 = -0.44.
         const double cosine = dot(a[1], a[0]), eta = a[2][0], k = 1 - eta * eta * (1 - cosine * cosine);
         // At k = 0 the result jumps between the zero vector and a refracted one, so rounding
         // could choose the other side. With a large negative cosine, eta * cosine and the root
         // nearly cancel, which loses precision.
         if (std::abs(k) < 0.01 || std::abs(cosine) > 8) return std::vector(a[0].size(), undefined);
         // GLSL asks for the zero vector on total reflection. With eta 1 and cosine -1, k is 1 and
         // the factor of the normal is 0, so the incoming vector passes unchanged.
         return k < 0 ? std::vector(a[0].size(), 0.0) : sum(a[0], eta, a[1], -(eta * cosine + std::sqrt(k)));
       }},
  };
  return all;
}

// Common expressions of shaders that use their operands again: all operands are variables here.
inline const std::vector<Operation>& idioms() {
  // Subtracts twice the part along the normal: (1, -1) with the normal (0, 1) has the dot product
  // -1, so 2 * (0, 1) is added, which gives (1, 1).
  const auto reflected = [](const Arguments& a) { return sum(a[0], 1, a[1], -2 * dot(a[1], a[0])); };
  // Takes one value and has fixed limits, unlike the function of the same name in operations().
  const auto limited = [](double a) { return std::clamp(a, 0.0, 1.0); };
  // Counts the components of the first vector that are below those of the second, which answers
  // both idioms with not(lessThan()). For (1, 5) and (2, 3) the count is 1: less than the size 2,
  // so any is true, but not 0, so all is false.
  const auto areLess = [](const Arguments& a) {
    int count = 0;
    for (std::size_t i = 0; i < a[0].size(); ++i) count += a[0][i] < a[1][i];
    return count;
  };
  constexpr Accuracy exact = {.exact = true};
  // Unlike those in operations(), these forms have no parentheses around them. That works while
  // the operands are plain names, but the text of an idiom needs its own parentheses inside a
  // larger expression. Constants such as 2.0 stand both in the form and in the function, so they
  // must be changed together.
  static const std::vector<Operation> all = {
      {"dot($0, $1)", "sff", [](const Arguments& a) { return std::vector{dot(a[0], a[1])}; }, exact, 2},
      {"2.0 * $2 * $1 - $0", "fffs", each([](double a, double b, double c) { return 2 * c * b - a; }), exact, 2},
      {"$0 + $1", "sss", each([](double a, double b) { return a + b; }), exact},
      {"$0.abg + $0.abg", "tq",  // unpacks a normal map
       [](const Arguments& a) {
         // The swizzle abg picks components 3, 2 and 1 in that order, and adding it to itself
         // doubles them: (0.1, 0.2, 0.3, 0.4) becomes (0.8, 0.6, 0.4).
         return std::vector{2 * a[0][3], 2 * a[0][2], 2 * a[0][1]};
       },
       exact},
      {"2.0 * $0", "ff", each([](double a) { return 2 * a; }), exact},
      {"$0 + $1", "fff", each([](double a, double b) { return a + b; }), exact},
      {"2.0 * $0 - 1.0", "ff", each([](double a) { return 2 * a - 1; }), exact},
      {"lessThan($0, $1)", "bff", each([](double a, double b) { return a < b; }), exact, 2},
      {"any(not(lessThan($0, $1)))", "cff",
       [=](const Arguments& a) { return std::vector{double(areLess(a) < int(a[0].size()))}; }, exact, 2},
      {"$0 + $0", "ff", each([](double a) { return 2 * a; }), exact},
      {"1.0 - $0", "ff", each([](double a) { return 1 - a; }), exact},
      {"$0 * $1", "fff", each([](double a, double b) { return a * b; }), exact},
      {"$0 * $1 + $2", "ffsf", each([](double a, double b, double c) { return a * b + c; }), exact},
      {"$0 - $1", "fff", each([](double a, double b) { return a - b; }), exact},
      {"not($0)", "bb", each([](double a) { return a == 0; }), exact, 2},
      {"any($0)", "cb", [](const Arguments& a) { return std::vector{*std::ranges::max_element(a[0])}; }, exact, 2},
      {"all($0)", "cb", [](const Arguments& a) { return std::vector{*std::ranges::min_element(a[0])}; }, exact, 2},
      {"all(not(lessThan($0, $1)))", "cff", [=](const Arguments& a) { return std::vector{double(areLess(a) == 0)}; },
       exact, 2},
      {"$0 ? $1 : $2", "fcff", each([](double a, double b, double c) { return a != 0 ? b : c; }), exact},
      {"!$0", "cc", each([](double a) { return a == 0; }), exact},
      {"reflect($0, $1)", "fff", reflected, {}, 2},
      {"clamp(dot($0, $1), 0.0, 1.0)", "sff", [=](const Arguments& a) { return std::vector{limited(dot(a[0], a[1]))}; },
       exact, 2},
      {"clamp($0 + $1, 0.0, 1.0)", "fff", each([=](double a, double b) { return limited(a + b); }), exact},
      {"0.5 * $0 + 0.5", "ff", each([](double a) { return a / 2 + 0.5; }), exact},
      {"mix($0, $1, $2)", "fffs", each([](double a, double b, double c) { return a * (1 - c) + b * c; })},
      {"$0 * (1.0 - $1) + $1", "fff", each([](double a, double b) { return a * (1 - b) + b; })},
      {"max($0, 0.0)", "ff", each([](double a) { return std::max(a, 0.0); }), exact},
      {"abs($0)", "ff", each([](double a) { return std::abs(a); }), exact},
  };
  return all;
}

}  // namespace shading
