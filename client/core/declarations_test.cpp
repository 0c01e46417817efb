// A routine that another file defines is declared in a header, which both files include. Names of extern "C" routines
// do not contain their parameters: the linker would accept an outdated declaration.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <regex>
#include <set>
#include <string>

namespace {

struct Routines {
  std::set<std::string> declared, defined;
};

// Those at the start of a line. Declarations with attributes are left out: routines of libraries without a header.
Routines routinesOf(const std::filesystem::path& path) {
  const std::regex definition(R"(^[^=(]*[ *&](\w+)\(.*\{$)");
  const std::regex declaration(
      R"(^(?!constexpr|static_assert|template|typedef)[^=(\[]*[ *&](\w+)\((?:[^()]|\([^()]*\))*\);$)");
  const std::regex ofSameType(R"(^(?:extern "C" )?decltype\(\w+\) (\w+);$)");
  Routines routines;
  std::ifstream file(path);
  std::string statement;
  for (std::string line; std::getline(file, line);) {
    line.resize(std::min(line.size(), line.find("  //")));
    if (statement.empty() && (line.empty() || !std::isalpha(static_cast<unsigned char>(line[0])))) continue;
    statement += line;
    if (const std::size_t body = statement.find('{'); body != std::string::npos)
      statement.resize(body + 1);
    else if (!line.ends_with(';'))
      continue;
    std::smatch match;
    if (std::regex_match(statement, match, definition)) routines.defined.insert(match[1]);
    if (std::regex_match(statement, match, declaration) || std::regex_match(statement, match, ofSameType))
      routines.declared.insert(match[1]);
    statement.clear();
  }
  return routines;
}

TEST(Declarations, OfRoutinesInOtherFilesAreInHeaders) {
  std::size_t definitions = 0;
  for (const char* const folder : {"client", "display", "kernel", "platform"})
    for (const std::filesystem::path& path : std::filesystem::recursive_directory_iterator(folder)) {
      const std::string name = path.filename();
      if (!name.ends_with(".cpp") || name.ends_with("_test.cpp") || name.ends_with("_bench.cpp")) continue;
      const Routines routines = routinesOf(path);
      definitions += routines.defined.size();
      for (const std::string& routine : routines.declared)
        EXPECT_TRUE(routines.defined.contains(routine)) << path << " declares " << routine;
    }
  EXPECT_GT(definitions, 5000);
}

}  // namespace
