#include <algorithm>
#include <tuple>

#include "client/shaders/arb/text_grammar.h"

namespace {

constexpr std::size_t slots = 256;  // that the words can name

// Generic attributes share their inputs with conventional ones: the number of that input, or -1.
int sharedInput(std::uint32_t word) {
  const std::uint32_t index = ATTRIBUTE_INDEX.of(word);
  switch (ATTRIBUTE_KIND.of(word)) {
    case ATTRIBUTE_POSITION:
      return 0;
    case ATTRIBUTE_WEIGHT:
      return index ? -1 : 1;
    case ATTRIBUTE_NORMAL:
      return 2;
    case ATTRIBUTE_COLOR:
      return 3;
    case ATTRIBUTE_SECONDARY:
      return 4;
    case ATTRIBUTE_FOGCOORD:
      return 5;
    case ATTRIBUTE_TEXCOORD:
      return static_cast<int>(8 + index);
    case ATTRIBUTE_GENERIC:
      return static_cast<int>(index);
    default:
      return -1;
  }
}

bool aliases(std::uint32_t a, std::uint32_t b) {
  const bool generic = ATTRIBUTE_KIND.of(a) == ATTRIBUTE_GENERIC;
  if (generic == (ATTRIBUTE_KIND.of(b) == ATTRIBUTE_GENERIC)) return false;
  return sharedInput(a) >= 0 && sharedInput(a) == sharedInput(b);
}

}  // namespace

// ---- Parameters

std::int64_t PPParser::PPParserParseParamBinding(bool array) {
  const std::size_t first = stream_.parameters.size();
  if (array) {
    expect("{", PP_ERROR_DECLARATION);
    for (;;) {
      parameterElement(true);
      const TextPart part = must(false);
      if (part == "}") break;
      if (!(part == ",")) throw PP_ERROR_DECLARATION;
    }
  } else {
    parameterElement(false);
  }
  const std::size_t count = stream_.parameters.size() - first;
  if (count > 1) PPStreamAddParamBindingArray(stream_, first);
  return static_cast<std::int64_t>(count);
}

// The room is tested with each one: a list can be longer than its text.
void PPParser::testParameterRoom() const {
  const std::size_t slot = stream_.parameters.size();
  if (slot >= slots || static_cast<std::int64_t>(slot) >= limits_.parameters) throw PP_ERROR_PARAMETER_LIMIT;
}
void PPParser::bindParameter(ParameterKind kind, std::uint32_t fields) {
  testParameterRoom();
  PPStreamAddParamBinding(stream_, kind, fields);
}

std::pair<std::int64_t, std::int64_t> PPParser::PPParserParseRangeArray(bool array) {
  expect("[", PP_ERROR_ARRAY);
  const std::int64_t first = PPParserGetInteger(), last = array && take("..") ? PPParserGetInteger() : first;
  if (last < first) throw PP_ERROR_INDEX;
  return {first, last};
}

void PPParser::parameterElement(bool array) {
  const TextPart part = must();
  if (part == "{") return constant(true);
  if (part == "state") {
    expect(".", PP_ERROR_DECLARATION);
    return stateElement(array);
  }
  if (!(part == "program")) {
    parts_.PPParserReturnPart();
    return constant(false);
  }
  expect(".", PP_ERROR_DECLARATION);
  const bool env = takeWord("env");
  if (!env && !takeWord("local")) {
    must(false);
    throw PP_ERROR_DECLARATION;
  }
  const auto [first, last] = PPParserParseRangeArray(array);
  expect("]", PP_ERROR_ARRAY);
  for (std::int64_t i = first; i <= last; i++) {
    const std::uint32_t index = env ? below(i, limits_.envParameters, PP_ERROR_ENV_LIMIT)
                                    : below(i, limits_.localParameters, PP_ERROR_LOCAL_LIMIT);
    bindParameter(env ? PARAMETER_ENV : PARAMETER_LOCAL, PARAMETER_INDEX(index));
  }
}

void PPParser::PPParserGetScalars(std::array<float, 4>& values) {
  std::size_t count = 0;
  do {
    const std::optional<float> n = wholeNumber(must().text);
    if (!n) throw PP_ERROR_NUMBER;
    values[count++] = *n;
  } while (count < values.size() && take(","));
}

void PPParser::constant(bool vector) {
  std::array<float, 4> v = {0, 0, 0, 1};
  if (vector) {
    PPParserGetScalars(v);
    expect("}", PP_ERROR_DECLARATION);
  } else {
    const std::optional<float> n = wholeNumber(must().text);
    if (!n) throw PP_ERROR_DECLARATION;
    v.fill(*n);
  }
  testParameterRoom();
  PPStreamAddConstant(stream_, v);
}

// The place of the next word among these.
std::uint32_t PPParser::property(std::initializer_list<std::string_view> words) {
  const TextPart part = must();
  const auto* found = std::ranges::find(words, part.text);
  if (found == words.end()) throw PP_ERROR_DECLARATION;
  return static_cast<std::uint32_t>(found - words.begin());
}

// An optional word with its dot.
std::uint32_t PPParser::face(WordField field) {
  const bool back = takeWord("back");
  if (back || takeWord("front")) expect(".", PP_ERROR_DECLARATION);
  return field(back);
}

void PPParser::stateElement(bool array) {
  const auto dot = [this] { expect(".", PP_ERROR_DECLARATION); };
  const std::string item(must().text);
  if (item == "light" || item == "lightprod") {
    const std::uint32_t light = PARAMETER_INDEX(below(PPParserParseArray(), limits_.lights, PP_ERROR_LIGHT_LIMIT));
    dot();
    if (item == "lightprod") {
      const std::uint32_t back = face(PRODUCT_BACK);
      return bindParameter(PARAMETER_LIGHT_PRODUCT,
                           light | back | PRODUCT_PROPERTY(property({"ambient", "diffuse", "specular"})));
    }
    const std::uint32_t what = property({"ambient", "diffuse", "specular", "position", "spot", "attenuation", "half"});
    if (what == 4) {
      dot();
      property({"direction"});
    }
    return bindParameter(PARAMETER_LIGHT, light | LIGHT_PROPERTY(what));
  }
  if (fragment_ && item == "texenv") {
    // The word has five bits for the unit.
    const std::uint32_t unit = below(PPParserParseDefaultArray(), limits_.textureUnits, PP_ERROR_TEXTURE_LIMIT);
    dot();
    property({"color"});
    return bindParameter(PARAMETER_TEXENV_COLOR, TEXTURE_UNIT(unit));
  }
  if (fragment_ && item == "depth") {
    dot();
    property({"range"});
    return bindParameter(PARAMETER_DEPTH_RANGE, 0);
  }
  if (!fragment_ && item == "texgen") {
    const std::uint32_t unit = below(PPParserParseDefaultArray(), limits_.textureCoords, PP_ERROR_TEXTURE_LIMIT);
    dot();
    const ParameterKind kind = property({"eye", "object"}) ? PARAMETER_OBJECT_PLANE : PARAMETER_EYE_PLANE;
    dot();
    const TextPart coordinate = must();
    const std::size_t place =
        coordinate.text.size() == 1 ? std::string_view("strq").find(coordinate.text[0]) : std::string_view::npos;
    if (place == std::string_view::npos) throw PP_ERROR_COORDINATE;
    return bindParameter(kind, TEXGEN_UNIT(unit) | TEXGEN_COORDINATE(static_cast<std::uint32_t>(place)));
  }
  if (!fragment_ && item == "clip") {
    const std::uint32_t plane = below(PPParserParseArray(), limits_.clipPlanes, PP_ERROR_CLIP_PLANE_LIMIT);
    dot();
    property({"plane"});
    return bindParameter(PARAMETER_CLIP_PLANE, PARAMETER_INDEX(plane));
  }
  const bool known = item == "material" || item == "lightmodel" || item == "fog" || item == "matrix" ||
                     (!fragment_ && item == "point");
  if (!known) throw PP_ERROR_DECLARATION;
  dot();
  if (item == "matrix") return matrixRows(array);
  if (item == "fog")
    return bindParameter(property({"color", "params"}) ? PARAMETER_FOG_PARAMS : PARAMETER_FOG_COLOR, 0);
  if (item == "point")
    return bindParameter(property({"size", "attenuation"}) ? PARAMETER_POINT_ATTENUATION : PARAMETER_POINT_SIZE, 0);
  if (item == "lightmodel" && takeWord("ambient")) return bindParameter(PARAMETER_MODEL_AMBIENT, 0);
  const std::uint32_t back = face(BOUND_BACK);
  std::uint32_t what = 5;
  if (item == "lightmodel")
    property({"scenecolor"});
  else
    what = property({"ambient", "diffuse", "specular", "emission", "shininess"});
  bindParameter(PARAMETER_MATERIAL, back | MATERIAL_PROPERTY(what));
}

void PPParser::matrixRows(bool array) {
  const std::uint32_t name = property({"mvp", "projection", "color", "modelview", "texture", "program"});
  std::uint32_t fields = MATRIX_NAME(name);
  if (name == 3)
    fields |= PARAMETER_INDEX(below(PPParserParseDefaultArray(), limits_.vertexUnits, PP_ERROR_VERTEX_UNIT_LIMIT));
  if (name == 4)
    fields |= PARAMETER_INDEX(below(PPParserParseDefaultArray(), limits_.textureCoords, PP_ERROR_TEXTURE_LIMIT));
  if (name == 5) fields |= PARAMETER_INDEX(below(PPParserParseArray(), limits_.programMatrices, PP_ERROR_MATRIX_LIMIT));
  bool rows = take(".");
  if (rows) {
    const std::uint32_t modifier = takeWord("transpose") ? 1 : takeWord("inverse") ? 2 : takeWord("invtrans") ? 3 : 0;
    fields |= MATRIX_MODIFIER(modifier);
    if (modifier) rows = take(".");
  }
  std::int64_t first = 0, last = 3;
  if (rows) {
    property({"row"});
    std::tie(first, last) = PPParserParseRangeArray(array);
    if (last > 3) throw PP_ERROR_DECLARATION;
    expect("]", PP_ERROR_ARRAY);
  } else if (!array) {
    must(false);  // where the row is missing
    throw PP_ERROR_DECLARATION;
  }
  for (std::int64_t row = first; row <= last; row++)
    bindParameter(PARAMETER_MATRIX_ROW, fields | MATRIX_ROW(static_cast<std::uint32_t>(row)));
}

// ---- Attributes and outputs

void PPParser::PPParserParseAttributeBinding() {
  if (!(must() == (fragment_ ? "fragment" : "vertex"))) throw PP_ERROR_DECLARATION;
  expect(".", PP_ERROR_DECLARATION);
  const std::string item(must().text);
  std::uint32_t kind = 0, fields = 0;
  const auto numbered = [&](AttributeKind of, std::int64_t n, std::int64_t limit, PPErrorCode otherwise) {
    kind = of;
    fields = ATTRIBUTE_INDEX(below(n, limit, otherwise));
  };
  if (item == "position") {
    kind = ATTRIBUTE_POSITION;
  } else if (item == "fogcoord") {
    kind = ATTRIBUTE_FOGCOORD;
  } else if (item == "color") {
    kind = ATTRIBUTE_COLOR;
    if (take(".")) {
      if (takeWord("secondary"))
        kind = ATTRIBUTE_SECONDARY;
      else if (!takeWord("primary"))
        parts_.PPParserReturnPart();  // a swizzle
    }
  } else if (item == "texcoord") {
    numbered(ATTRIBUTE_TEXCOORD, PPParserParseDefaultArray(), limits_.textureCoords, PP_ERROR_TEXTURE_LIMIT);
  } else if (fragment_) {
    throw PP_ERROR_DECLARATION;
  } else if (item == "normal") {
    kind = ATTRIBUTE_NORMAL;
  } else if (item == "weight") {
    numbered(ATTRIBUTE_WEIGHT, PPParserParseDefaultArray(), limits_.vertexUnits, PP_ERROR_VERTEX_UNIT_LIMIT);
  } else if (item == "attrib") {
    numbered(ATTRIBUTE_GENERIC, PPParserParseArray(), limits_.vertexAttributes, PP_ERROR_GENERIC_LIMIT);
  } else if (item == "material") {
    kind = ATTRIBUTE_OF_MATERIAL;
    expect(".", PP_ERROR_DECLARATION);
    fields = face(BOUND_BACK);
    fields |= ATTRIBUTE_MATERIAL(property({"ambient", "diffuse", "specular", "emission", "shininess"}));
  } else {
    throw PP_ERROR_DECLARATION;
  }
  const std::uint32_t word = ATTRIBUTE_KIND(kind) | fields;
  if (std::ranges::any_of(stream_.attributes, [word](std::uint32_t other) { return aliases(word, other); }))
    throw PP_ERROR_ATTRIBUTE_PAIR;
  if (stream_.attributes.size() >= slots) throw PP_ERROR_ATTRIBUTE_LIMIT;
  PPStreamAddAttribBinding(stream_, kind, fields);
}

void PPParser::PPParserParseOutputBinding() {
  if (!(must() == "result")) throw PP_ERROR_DECLARATION;
  expect(".", PP_ERROR_DECLARATION);
  const std::string item(must().text);
  std::uint32_t kind = 0, fields = 0;
  if (fragment_) {
    if (item != "color" && item != "depth") throw PP_ERROR_DECLARATION;
    kind = item == "color" ? OUTPUT_COLOR : OUTPUT_DEPTH;
  } else if (item == "position") {
    kind = OUTPUT_POSITION;
  } else if (item == "fogcoord") {
    kind = OUTPUT_FOGCOORD;
  } else if (item == "pointsize") {
    kind = OUTPUT_POINT_SIZE;
  } else if (item == "texcoord") {
    kind = OUTPUT_OF_TEXCOORD;
    fields = OUTPUT_TEXCOORD(below(PPParserParseDefaultArray(), limits_.textureCoords, PP_ERROR_TEXTURE_LIMIT));
  } else if (item == "color") {
    kind = OUTPUT_COLOR;
    bool more = take(".");
    if (more) {
      const bool back = takeWord("back");
      fields = BOUND_BACK(back);
      if (back || takeWord("front")) more = take(".");
    }
    if (more) {
      if (takeWord("secondary"))
        kind = OUTPUT_SECONDARY;
      else if (!takeWord("primary"))
        parts_.PPParserReturnPart();  // a write mask
    }
  } else {
    throw PP_ERROR_DECLARATION;
  }
  if (stream_.outputs.size() >= slots) throw PP_ERROR_OUTPUT_LIMIT;
  PPStreamAddOutputBinding(stream_, kind, fields);
}
