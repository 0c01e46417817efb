// Scopes: declared names and macros.
#include <algorithm>

#include "client/shaders/arb/text_grammar.h"

namespace {

constexpr struct {
  const char* name;
  std::initializer_list<const char*> parameters;
  const char* body;
} builtInMacros[] = {
    {"MVMULT",
     {"dst", "mat", "vec"},
     "DP4 dst.x, mat[0], vec;\nDP4 dst.y, mat[1], vec;\nDP4 dst.z, mat[2], vec;\nDP4 dst.w, mat[3], vec;"},
    {"TMVMULT",
     {"dst", "mat", "vec", "tmp"},
     "MUL tmp, mat[0], vec.x;\nMAD tmp, mat[1], vec.y, tmp;\nMAD tmp, mat[2], vec.z, tmp;\n"
     "MAD dst, mat[3], vec.w, tmp;\n"},
};

std::string normalised(std::string_view text) {
  std::string out;
  for (const TextCharacter& c : PPParserPreprocessString(text, false)) out += c.value;
  return out;
}

void addBuiltIns(PPParserScope& scope) {
  for (const auto& builtIn : builtInMacros) {
    PPHeld<PPParserMacro> macro(PPParserMacroCreate(), PPParserMacroFree);
    PPParserMacroSetSearchString(*macro, builtIn.name);
    PPParserMacroSetReplaceString(*macro, normalised(builtIn.body));
    PPParserMacroSetParamStringsCount(*macro, builtIn.parameters.size());
    for (std::size_t i = 0; i < builtIn.parameters.size(); i++)
      PPParserMacroSetParamString(*macro, i, builtIn.parameters.begin()[i]);
    if (PPParserScopeAddMacro(scope, macro.get())) macro.release();
  }
}

}  // namespace

PPParserScope* PPParserScopeCreate(PPParser& parser) {
  PPHeld<PPParserScope> scope(new PPParserScope{}, PPParserScopeFree);
  PPParserScopeAttachStream(*scope, parser.stream);
  addBuiltIns(*scope);
  return scope.release();
}

PPParserScope* PPParserScopeCreateFromScope(const PPParserScope& from) {
  PPHeld<PPParserScope> scope(new PPParserScope{}, PPParserScopeFree);
  for (const auto& [name, identifier] : from.identifiers) {
    PPHeld<PPParserIdentifier> copy(PPParserIdentifierCreateFromIdentifier(*identifier), PPParserIdentifierFree);
    if (PPParserScopeAddIdentifier(*scope, copy.get())) copy.release();
  }
  for (const auto& [name, macro] : from.macros) {
    PPHeld<PPParserMacro> copy(PPParserMacroCreateFromMacro(*macro), PPParserMacroFree);
    if (PPParserScopeAddMacro(*scope, copy.get())) copy.release();
  }
  scope->addressRegisters = from.addressRegisters;
  scope->temporaries = from.temporaries;
  scope->stream = from.stream;
  return scope.release();
}

void PPParserScopeFree(PPParserScope* scope) {
  while (!scope->identifiers.empty()) PPParserScopeRemoveIdentifier(*scope, scope->identifiers.begin()->second);
  while (!scope->macros.empty()) PPParserScopeRemoveMacro(*scope, scope->macros.begin()->second);
  delete scope;
}

void PPParserScopeAttachStream(PPParserScope& scope, PPStream* stream) { scope.stream = stream; }

void PPParserAddScope(PPParser& parser, PPParserScope* scope) {
  PPParserScopeAttachStream(*scope, parser.stream);
  parser.scopes.push_back(scope);
}
void PPParserRemoveScope(PPParser& parser, PPParserScope* scope) {
  std::erase(parser.scopes, scope);
  PPParserScopeFree(scope);
}

bool PPParserScopeAddIdentifier(PPParserScope& scope, PPParserIdentifier* identifier) {
  return scope.identifiers.emplace(identifier->name, identifier).second;
}
bool PPParserScopeAddMacro(PPParserScope& scope, PPParserMacro* macro) {
  return scope.macros.emplace(macro->name, macro).second;
}
void PPParserScopeRemoveIdentifier(PPParserScope& scope, PPParserIdentifier* identifier) {
  scope.identifiers.erase(identifier->name);
  PPParserIdentifierFree(identifier);
}
void PPParserScopeRemoveMacro(PPParserScope& scope, PPParserMacro* macro) {
  scope.macros.erase(macro->name);
  PPParserMacroFree(macro);
}
PPParserIdentifier* PPParserScopeFindIdentifier(const PPParserScope& scope, std::string_view name) {
  const auto found = scope.identifiers.find(name);
  return found == scope.identifiers.end() ? nullptr : found->second;
}
PPParserMacro* PPParserScopeFindMacro(const PPParserScope& scope, std::string_view name) {
  const auto found = scope.macros.find(name);
  return found == scope.macros.end() ? nullptr : found->second;
}

PPParserIdentifier* PPParserIdentifierCreate() { return new PPParserIdentifier; }
PPParserIdentifier* PPParserIdentifierCreateFromIdentifier(const PPParserIdentifier& identifier) {
  return new PPParserIdentifier(identifier);
}
void PPParserIdentifierSetName(PPParserIdentifier& identifier, std::string_view name) { identifier.name = name; }
void PPParserIdentifierFree(PPParserIdentifier* identifier) { delete identifier; }

PPParserMacro* PPParserMacroCreate() { return new PPParserMacro; }
PPParserMacro* PPParserMacroCreateFromMacro(const PPParserMacro& macro) { return new PPParserMacro(macro); }
void PPParserMacroSetSearchString(PPParserMacro& macro, std::string_view name) { macro.name = name; }
void PPParserMacroSetReplaceString(PPParserMacro& macro, std::string_view text) { macro.replacement = text; }
void PPParserMacroSetParamStringsCount(PPParserMacro& macro, std::size_t count) { macro.parameters.resize(count); }
void PPParserMacroSetParamString(PPParserMacro& macro, std::size_t number, std::string_view name) {
  macro.parameters[number] = name;
}
void PPParserMacroFree(PPParserMacro* macro) { delete macro; }

std::string PPParserMacroGetReplaceString(const PPParserMacro& macro, const std::vector<std::string>& arguments) {
  std::string text;
  const std::string& from = macro.replacement;
  for (std::size_t begin = 0; begin < from.size();) {
    const std::size_t end = std::min(from.find_first_of(" \n", begin), from.size() - 1);
    const std::string_view word = std::string_view(from).substr(begin, end - begin);
    const auto parameter = std::ranges::find(macro.parameters, word);
    text += parameter == macro.parameters.end()
                ? word
                : std::string_view(arguments[static_cast<std::size_t>(parameter - macro.parameters.begin())]);
    text += from[end];
    begin = end + 1;
  }
  return text;
}
