#include <algorithm>
#include <cstdio>

#include "client/shaders/arb/fragment_parse_state.h"

namespace {

constexpr std::string_view header = "!!ARBfp1.0";
constexpr const char* defaultedConstant =
    "warning: <paramConstVector> rule match where parser is supplying some default component(s)";

constexpr BindingType bindingRow(BindingType first, std::int32_t row) {
  return static_cast<BindingType>(first + static_cast<std::uint32_t>(row));
}

// One routine per grammar rule. On entry, the current token is the first one of the rule.
class FragmentParser {
 public:
  FragmentParser(FragmentLexer& lexer, FragmentParseState& state, ProgramTextReport& report)
      : lexer_(lexer), state_(state), report_(report) {}

  void parse() {
    const std::size_t wrong = static_cast<std::size_t>(
        std::mismatch(header.begin(), header.end(), lexer_.text.begin(), lexer_.text.end()).first - header.begin());
    if (wrong < header.size()) {
      lexer_.start = wrong;
      refuse("invalid header");
    }
    lexer_.cursor = header.size();
    next();
    while (take(TOKEN_OPTION)) {
      if (!is(TOKEN_OPTION_NAME)) refuse("invalid option name");
      state_.options.set(static_cast<std::size_t>(lexer_.value));
      next();
      expect(TOKEN_SEMICOLON);
    }
    while (!is(TOKEN_END)) {
      if (is(TOKEN_TEXT_END)) refuse("unexpected token");
      statement();
      expect(TOKEN_SEMICOLON);
    }
    next();
    if (!is(TOKEN_TEXT_END)) refuse("unexpected token");
  }

 private:
  [[noreturn]] static void refuse(const char* message) { throw ParseError{message}; }
  void next() { __glFPNextToken(lexer_); }
  bool is(std::uint32_t token) const { return lexer_.token == token; }
  bool isWord(FragmentKeyword word) const { return is(TOKEN_IDENTIFIER) && lexer_.value == word; }
  bool take(std::uint32_t token) {
    if (!is(token)) return false;
    next();
    return true;
  }
  bool takeWord(FragmentKeyword word) {
    if (!isWord(word)) return false;
    next();
    return true;
  }
  void expect(std::uint32_t token) {
    if (!take(token)) refuse("unexpected token");
  }

  // Reads an integer from 0 to limit - 1.
  std::int32_t number(int limit, const char* message) {
    if (!is(TOKEN_INTEGER) || lexer_.value >= limit) refuse(message);
    const std::int32_t n = lexer_.value;
    next();
    return n;
  }
  std::int32_t bracketed(int limit, const char* message) {
    expect(TOKEN_OPEN_BRACKET);
    const std::int32_t n = number(limit, message);
    expect(TOKEN_CLOSE_BRACKET);
    return n;
  }
  std::int32_t bracketedOrZero(int limit, const char* message) {
    return is(TOKEN_OPEN_BRACKET) ? bracketed(limit, message) : 0;
  }
  // 0: front, also if no face is given; 1: back.
  std::int32_t face() {
    const bool back = isWord(WORD_back);
    if (back || isWord(WORD_front)) {
      next();
      expect(TOKEN_DOT);
    }
    return back;
  }

  // ---- Statements

  void statement() {
    switch (lexer_.token) {
      case TOKEN_ALIAS:
        next();
        return alias();
      case TOKEN_DECLARATION:
        return declaration();
      case TOKEN_KIL:
      case TOKEN_TEXTURE:
        if (state_.texCount >= static_cast<std::uint32_t>(state_.program.texInstructions))
          refuse("too many texture instructions");
        instruction();
        state_.texCount++;
        return;
      case TOKEN_VECTOR_PAIR:
      case TOKEN_SCALAR_PAIR:
      case TOKEN_SCALAR:
      case TOKEN_SWZ:
      case TOKEN_TRINARY:
      case TOKEN_VECTOR:
        if (state_.aluCount >= static_cast<std::uint32_t>(state_.program.aluInstructions))
          refuse("too many ALU instructions");
        instruction();
        state_.aluCount++;
        return;
      default:
        refuse("invalid statement");
    }
  }

  void alias() {
    if (!is(TOKEN_IDENTIFIER)) refuse("invalid variable name");
    const std::string_view name = lexer_.word();
    if (state_.names.contains(name)) refuse("redeclared variable name");
    next();
    expect(TOKEN_EQUALS);
    if (!is(TOKEN_IDENTIFIER)) refuse("invalid variable name");
    const auto target = state_.names.find(lexer_.word());
    if (target == state_.names.end()) refuse("undefined variable binding in alias");
    state_.names.emplace(name, target->second);
    next();
  }

  ParseSymbol& declare() {
    if (!is(TOKEN_IDENTIFIER)) refuse("internal error");
    switch (lexer_.value) {
      case WORD_fragment:
      case WORD_program:
      case WORD_result:
      case WORD_state:
      case WORD_texture:
        refuse("reserved variable name");
      default:
        break;
    }
    if (state_.names.contains(lexer_.word())) refuse("redeclared variable name");
    ParseSymbol& symbol = state_.variables.emplace_back();
    state_.names.emplace(lexer_.word(), &symbol);
    next();
    return symbol;
  }

  void declaration() {
    const std::int32_t kind = lexer_.value;
    next();
    if (kind == DECLARE_TEMP) {
      do declare().binding = {.file = FILE_TEMPORARY, .type = 0};
      while (take(TOKEN_COMMA));
      return;
    }
    ParseSymbol& symbol = declare();
    if (kind == DECLARE_PARAM && is(TOKEN_OPEN_BRACKET)) return parameterArray(symbol);
    expect(TOKEN_EQUALS);
    if (kind == DECLARE_ATTRIB) symbol.binding = attribute();
    if (kind == DECLARE_OUTPUT) symbol.binding = result();
    if (kind == DECLARE_PARAM) symbol.binding = parameter(true);
  }

  void parameterArray(ParseSymbol& symbol) {
    next();
    std::uint32_t size = 0;
    if (is(TOKEN_INTEGER)) {
      if (lexer_.value < 1 || lexer_.value > state_.program.parameters) refuse("invalid parameter array size");
      size = static_cast<std::uint32_t>(lexer_.value);
      next();
    }
    expect(TOKEN_CLOSE_BRACKET);
    expect(TOKEN_EQUALS);
    expect(TOKEN_OPEN_BRACE);
    symbol.binding.file = FILE_PARAMETER;
    array_ = &symbol.elements;
    arrayRoom_ = size ? size : static_cast<std::uint32_t>(state_.program.parameters) + 1;
    do parameter(true);
    while (take(TOKEN_COMMA));
    array_ = nullptr;
    expect(TOKEN_CLOSE_BRACE);
    symbol.arraySize = static_cast<std::uint32_t>(symbol.elements.size());
    if (size && size != symbol.arraySize) refuse("array size and binding count mismatch");
  }

  // ---- Bindings

  ProgramBinding attribute() {
    if (!takeWord(WORD_fragment)) refuse("invalid fragment attribute binding");
    expect(TOKEN_DOT);
    ProgramBinding binding{.file = FILE_ATTRIBUTE};
    if (takeWord(WORD_color)) {
      binding.type = BIND_COLOR;
      if (!is(TOKEN_DOT)) return binding;
      const FragmentLexer dot = lexer_;
      next();
      if (!is(TOKEN_IDENTIFIER)) refuse("invalid color type");
      binding.index = isWord(WORD_secondary);
      if (!takeWord(WORD_primary) && !takeWord(WORD_secondary)) lexer_ = dot;  // a swizzle
    } else if (takeWord(WORD_fogcoord)) {
      binding.type = BIND_FOGCOORD;
    } else if (takeWord(WORD_position)) {
      binding.type = BIND_POSITION;
    } else if (takeWord(WORD_texcoord)) {
      binding.type = BIND_TEXCOORD;
      binding.index = bracketedOrZero(state_.limits.textureCoords, "invalid texture coordinate");
    } else {
      refuse("invalid fragment attribute binding item");
    }
    return binding;
  }

  ProgramBinding result() {
    if (!takeWord(WORD_result)) refuse("invalid result binding");
    expect(TOKEN_DOT);
    ProgramBinding binding{.file = FILE_OUTPUT, .type = BIND_RESULT};
    if (takeWord(WORD_depth)) {
      binding.slot = 1;
      return binding;
    }
    if (!takeWord(WORD_color)) refuse("invalid result binding");
    if (state_.options[OPTION_DRAW_BUFFERS])
      binding.index = bracketedOrZero(state_.limits.drawBuffers, "invalid output color");
    return binding;
  }

  // In the list of an array, appends all elements that the binding stands for. Elsewhere the returned binding is used.
  ProgramBinding parameter(bool signAllowed) {
    testArrayRoom();
    if (takeWord(WORD_program)) return programParameter();
    if (takeWord(WORD_state)) {
      expect(TOKEN_DOT);
      return stateItem();
    }
    const bool sign = is(TOKEN_PLUS) || is(TOKEN_MINUS);
    if (sign && !signAllowed) refuse("consecutive sign operators");
    if (sign || is(TOKEN_INTEGER) || is(TOKEN_REAL) || is(TOKEN_OPEN_BRACE)) return constant();
    refuse("invalid parameter binding");
  }

  void testArrayRoom() const {
    if (array_ && array_->size() >= arrayRoom_) refuse("too many array initializers");
  }
  ProgramBinding bind(BindingType type, std::int32_t index = 0, std::int32_t index2 = 0) {
    const ProgramBinding binding{.file = FILE_PARAMETER, .type = type, .index = index, .index2 = index2};
    testArrayRoom();
    if (array_) array_->push_back(binding);
    return binding;
  }

  ProgramBinding programParameter() {
    expect(TOKEN_DOT);
    const bool env = isWord(WORD_env);
    if (!env && !isWord(WORD_local)) refuse("invalid program parameter type");
    next();
    const char* message =
        env ? "invalid program environment parameter number" : "invalid program local parameter number";
    const int limit = env ? state_.program.envParameters : state_.program.localParameters;
    expect(TOKEN_OPEN_BRACKET);
    const std::int32_t first = number(limit, message);
    std::int32_t last = first;
    if (array_ && take(TOKEN_RANGE)) {
      if (is(TOKEN_INTEGER) && lexer_.value < first) refuse("invalid program parameter range");
      last = number(limit, message);
    }
    expect(TOKEN_CLOSE_BRACKET);
    ProgramBinding binding;
    for (std::int32_t i = first; i <= last; i++) binding = bind(env ? BIND_ENV : BIND_LOCAL, i);
    return binding;
  }

  // Reads one of `words`, which have consecutive binding types from `first` on.
  ProgramBinding property(BindingType first, std::initializer_list<FragmentKeyword> words, const char* message,
                          std::int32_t index = 0, std::int32_t index2 = 0) {
    std::uint32_t type = first;
    for (const FragmentKeyword word : words) {
      if (takeWord(word)) return bind(static_cast<BindingType>(type), index, index2);
      type++;
    }
    refuse(message);
  }

  ProgramBinding stateItem() {
    const std::int32_t item = is(TOKEN_IDENTIFIER) ? lexer_.value : 0;
    if (item == WORD_OTHER) refuse("invalid state binding");
    const auto colours = {WORD_ambient, WORD_diffuse, WORD_specular};
    switch (item) {
      case WORD_depth:
        dotAfterWord();
        return property(BIND_DEPTH_RANGE, {WORD_range}, "invalid depth property");
      case WORD_fog:
        dotAfterWord();
        return property(BIND_FOG_COLOR, {WORD_color, WORD_params}, "invalid fog property");
      case WORD_light: {
        const std::int32_t light = lightNumber();
        if (takeWord(WORD_spot)) {
          expect(TOKEN_DOT);
          return property(BIND_LIGHT_SPOT_DIRECTION, {WORD_direction}, "invalid spot light property", light);
        }
        if (takeWord(WORD_half)) return bind(BIND_LIGHT_HALF, light);
        return property(BIND_LIGHT_AMBIENT,
                        {WORD_ambient, WORD_diffuse, WORD_specular, WORD_position, WORD_attenuation},
                        "invalid light property", light);
      }
      case WORD_lightmodel: {
        dotAfterWord();
        if (takeWord(WORD_ambient)) return bind(BIND_LIGHTMODEL_AMBIENT);
        const std::int32_t side = face();
        return property(BIND_LIGHTMODEL_SCENECOLOR, {WORD_scenecolor}, "invalid light model property", side);
      }
      case WORD_lightprod: {
        const std::int32_t light = lightNumber();
        const std::int32_t side = face();
        return property(BIND_LIGHTPROD_AMBIENT, colours, "invalid light product property", light, side);
      }
      case WORD_material: {
        dotAfterWord();
        const std::int32_t side = face();
        return property(BIND_MATERIAL_AMBIENT,
                        {WORD_ambient, WORD_diffuse, WORD_specular, WORD_emission, WORD_shininess},
                        "invalid material property", side);
      }
      case WORD_texenv: {
        next();
        const std::int32_t unit = bracketedOrZero(state_.limits.textureUnits, "invalid legacy texture unit");
        expect(TOKEN_DOT);
        return property(BIND_TEXENV_COLOR, {WORD_color}, "invalid texenv property", unit);
      }
      case WORD_matrix:
        dotAfterWord();
        return matrix();
      default:
        refuse("invalid state binding");
    }
  }
  void dotAfterWord() {
    next();
    expect(TOKEN_DOT);
  }
  std::int32_t lightNumber() {
    next();
    const std::int32_t light = bracketed(state_.limits.lights, "invalid light number");
    expect(TOKEN_DOT);
    return light;
  }

  ProgramBinding matrix() {
    BindingType base = BIND_MODELVIEW_ROW;
    std::int32_t n = 0;
    if (takeWord(WORD_modelview)) {
      n = bracketedOrZero(std::max(state_.limits.vertexUnits, 1), "invalid modelview matrix number");
    } else if (takeWord(WORD_projection)) {
      base = BIND_PROJECTION_ROW;
    } else if (takeWord(WORD_mvp)) {
      base = BIND_MVP_ROW;
    } else if (takeWord(WORD_texture)) {
      base = BIND_TEXTURE_ROW;
      n = bracketedOrZero(state_.limits.textureCoords, "invalid texture coordinate");
    } else if (takeWord(WORD_program)) {
      base = BIND_PROGRAM_ROW;
      n = bracketed(state_.limits.programMatrices, "invalid program matrix number");
    } else if (takeWord(WORD_palette)) {
      expect(TOKEN_OPEN_BRACKET);
      refuse("invalid palette matrix number");
    } else {
      refuse("invalid matrix property");
    }

    std::int32_t modifier = MATRIX_PLAIN;
    bool row = take(TOKEN_DOT);
    if (row) {
      if (!is(TOKEN_IDENTIFIER)) refuse("invalid matrix modifier");
      modifier = isWord(WORD_inverse)     ? MATRIX_INVERSE
                 : isWord(WORD_transpose) ? MATRIX_TRANSPOSE
                 : isWord(WORD_invtrans)  ? MATRIX_INVTRANS
                                          : MATRIX_PLAIN;
      if (modifier) {
        next();
        row = take(TOKEN_DOT);
      }
    }
    std::int32_t first = 0, last = 3;
    if (row) {
      if (!takeWord(WORD_row)) refuse("invalid matrix row selector");
      expect(TOKEN_OPEN_BRACKET);
      first = last = number(4, "invalid matrix row number");
      if (array_ && take(TOKEN_RANGE)) {
        last = number(4, "invalid matrix row number");
        if (last < first) refuse("invalid matrix row range");
      }
      expect(TOKEN_CLOSE_BRACKET);
    } else if (!array_) {
      refuse("missing matrix row selector");
    }
    ProgramBinding binding;
    for (std::int32_t i = first; i <= last; i++) binding = bind(bindingRow(base, i), n, modifier);
    return binding;
  }

  float component() {
    const bool minus = is(TOKEN_MINUS);
    if (minus || is(TOKEN_PLUS)) next();
    if (!is(TOKEN_INTEGER) && !is(TOKEN_REAL)) refuse("invalid constant");
    const auto magnitude = static_cast<float>(lexer_.number);
    next();
    return minus ? -magnitude : magnitude;
  }

  ProgramBinding constant() {
    std::array<float, 4> v = {0, 0, 0, 1};
    if (take(TOKEN_OPEN_BRACE)) {
      std::size_t count = 0;
      do v[count++] = component();
      while (count < 4 && take(TOKEN_COMMA));
      if (count < 4 && report_.line < 0) report_ = {.line = lexer_.line, .message = defaultedConstant};
      expect(TOKEN_CLOSE_BRACE);
    } else {
      v.fill(component());
    }
    auto& constants = state_.constants;
    const auto found = std::ranges::find(constants, v);
    const auto at = static_cast<std::int32_t>(found - constants.begin());
    if (found == constants.end()) {
      if (constants.size() >= static_cast<std::size_t>(state_.program.parameters)) refuse("too many constants");
      constants.push_back(v);
    }
    return bind(BIND_CONSTANT, at);
  }

  // ---- Instructions

  ParseSymbol* anonymous(const ProgramBinding& binding) {
    return &state_.anonymous.emplace_back(ParseSymbol{.binding = binding});
  }
  ParseSymbol* variable() {
    const auto found = state_.names.find(lexer_.word());
    if (found == state_.names.end()) refuse("undefined variable");
    return found->second;
  }

  // Component of a letter, 0 to 3; -1: none. `colours`: the letter is one of rgba.
  static int component(char letter, bool& colours) {
    constexpr std::string_view letters = "xyzwrgba";
    const std::size_t place = letters.find(letter);
    if (place == letters.npos) return -1;
    colours = place >= 4;
    return static_cast<int>(place % 4);
  }

  void destination(ParseInstruction& instruction) {
    if (!is(TOKEN_IDENTIFIER)) refuse("invalid destination register");
    if (isWord(WORD_result)) {
      instruction.destination = anonymous(result());
    } else {
      instruction.destination = variable();
      const std::uint32_t file = instruction.destination->binding.file;
      if (file != FILE_TEMPORARY && file != FILE_OUTPUT) refuse("invalid destination register type");
      next();
    }
    instruction.writeMask = 15;
    if (!take(TOKEN_DOT)) return;
    const std::string_view word = lexer_.word();
    if (!is(TOKEN_IDENTIFIER) || word.size() > 4) refuse("invalid writemask");
    instruction.writeMask = 0;
    bool first = false;
    for (const char& letter : word) {
      bool colours = false;
      const int c = component(letter, colours);
      if (c < 0) refuse("invalid component");
      if (&letter == word.data()) first = colours;
      if (colours != first) refuse("invalid writemask components");
      if (instruction.writeMask >> c) refuse("invalid writemask order");
      instruction.writeMask |= 1u << c;
    }
    next();
  }

  void sourceRegister(ParseOperand& operand) {
    switch (is(TOKEN_IDENTIFIER) ? lexer_.value : -1) {
      case WORD_fragment:
        operand.symbol = anonymous(attribute());
        return;
      case WORD_program:
      case WORD_state:
        operand.symbol = anonymous(parameter(false));
        return;
      case -1:
        if (!is(TOKEN_INTEGER) && !is(TOKEN_REAL) && !is(TOKEN_OPEN_BRACE) && !is(TOKEN_PLUS) && !is(TOKEN_MINUS))
          refuse("invalid source register");
        operand.symbol = anonymous(parameter(false));
        return;
      default:
        break;
    }
    operand.symbol = variable();
    if (operand.symbol->binding.file == FILE_OUTPUT) refuse("invalid source register type");
    next();
    if (!operand.symbol->arraySize) return;
    expect(TOKEN_OPEN_BRACKET);
    if (!is(TOKEN_INTEGER)) refuse("invalid array addressing");
    operand.arrayIndex =
        static_cast<std::uint32_t>(number(static_cast<int>(operand.symbol->arraySize), "invalid array index"));
    expect(TOKEN_CLOSE_BRACKET);
  }

  void signedRegister(ParseOperand& operand) {
    operand.negate = is(TOKEN_MINUS);
    if (operand.negate || is(TOKEN_PLUS)) next();
    sourceRegister(operand);
  }

  void vectorSource(ParseOperand& operand) {
    signedRegister(operand);
    if (!take(TOKEN_DOT)) return;
    const std::string_view word = lexer_.word();
    if (!is(TOKEN_IDENTIFIER) || (word.size() != 1 && word.size() != 4)) refuse("invalid swizzle suffix");
    bool first = false;
    for (std::size_t i = 0; i < 4; i++) {
      bool colours = false;
      const int c = component(word[i % word.size()], colours);
      if (c < 0) refuse("invalid component");
      if (i == 0) first = colours;
      if (colours != first) refuse("invalid swizzle suffix");
      operand.swizzle[i] = static_cast<std::uint32_t>(c);
    }
    next();
  }

  void scalarSource(ParseOperand& operand) {
    signedRegister(operand);
    expect(TOKEN_DOT);
    bool colours = false;
    const int c = is(TOKEN_IDENTIFIER) && lexer_.word().size() == 1 ? component(lexer_.word()[0], colours) : -1;
    if (c < 0) refuse("invalid component");
    std::ranges::fill(operand.swizzle, static_cast<std::uint32_t>(c));
    next();
  }

  void extendedSwizzle(ParseOperand& operand) {
    int set = -1;
    for (std::uint32_t i = 0; i < 4; i++) {
      if (i) expect(TOKEN_COMMA);
      const bool minus = is(TOKEN_MINUS);
      if (minus || is(TOKEN_PLUS)) next();
      std::uint32_t& selector = operand.swizzle[i];
      if (is(TOKEN_INTEGER) && lexer_.value <= 1) {
        selector = !lexer_.value ? 4 : minus ? 10 : 5;
      } else {
        if (!is(TOKEN_IDENTIFIER)) refuse("invalid extended swizzle selector");
        bool colours = false;
        const int c = lexer_.word().size() == 1 ? component(lexer_.word()[0], colours) : -1;
        if (c < 0) refuse("invalid component");
        if (set >= 0 && set != colours) refuse("invalid extended swizzle selector");
        set = colours;
        selector = static_cast<std::uint32_t>(c) + (minus ? 6 : 0);
      }
      next();
    }
  }

  void textureOperand(ParseInstruction& instruction) {
    if (!takeWord(WORD_texture)) refuse("invalid texture image unit");
    instruction.unit = static_cast<std::uint32_t>(
        bracketedOrZero(state_.limits.textureImageUnits, "invalid texture image unit number"));
    expect(TOKEN_COMMA);
    if (!is(TOKEN_TARGET) || (lexer_.value >= std::int32_t{FP_TARGET_SHADOW1D} && !state_.options[OPTION_SHADOW]))
      refuse("invalid texture target");
    instruction.target = static_cast<std::uint32_t>(lexer_.value);
    next();
  }

  void instruction() {
    ParseInstruction instruction;
    instruction.opcode = static_cast<std::uint32_t>(lexer_.value);
    const std::uint32_t kind = lexer_.token;
    next();
    if (kind != TOKEN_KIL) {
      destination(instruction);
      expect(TOKEN_COMMA);
    }
    if (kind == TOKEN_SWZ) {
      sourceRegister(instruction.source[0]);
      expect(TOKEN_COMMA);
      extendedSwizzle(instruction.source[0]);
    } else {
      const bool scalar = kind == TOKEN_SCALAR || kind == TOKEN_SCALAR_PAIR;
      const bool pair = kind == TOKEN_VECTOR_PAIR || kind == TOKEN_SCALAR_PAIR;
      const std::size_t count = kind == TOKEN_TRINARY ? 3 : pair ? 2 : 1;
      for (std::size_t i = 0; i < count; i++) {
        if (i) expect(TOKEN_COMMA);
        scalar ? scalarSource(instruction.source[i]) : vectorSource(instruction.source[i]);
      }
      if (kind == TOKEN_TEXTURE) {
        expect(TOKEN_COMMA);
        textureOperand(instruction);
      }
    }
    state_.instructions.push_back(instruction);
  }

  FragmentLexer& lexer_;
  FragmentParseState& state_;
  ProgramTextReport& report_;
  std::vector<ProgramBinding>* array_ = nullptr;  // the array whose list is being parsed; null: none
  std::size_t arrayRoom_ = 0;
};

}  // namespace

void ProgramTextReport::format(char* out, std::size_t size) const {
  if (line >= 0 && line <= 9999)
    std::snprintf(out, size, "line %d: %s", line, message);
  else
    std::snprintf(out, size, "%s", message);
}

ProgramTextReport __glParseFragmentProgram(std::string_view text, const ArbProgramLimits& program, const Limits& limits,
                                           ParsedFragmentProgram& parsed) {
  parsed = {};
  ProgramTextReport report;
  FragmentLexer lexer{.text = text};
  try {
    FragmentParseState state{.program = program, .limits = limits};
    FragmentParser(lexer, state, report).parse();
    __glFPFinishProgram(state, parsed);
    parsed.valid = true;
  } catch (const ParseError& refused) {
    parsed = {};
    report = {static_cast<std::int32_t>(lexer.start), lexer.line, refused.message};
  }
  return report;
}
