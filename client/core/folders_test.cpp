// Include rules for the driver's folders: each may include itself and those before it in this list, so that no two
// folders include each other. What a folder offers to those before it is in context/, in a folder of the same name.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <string>

namespace {

constexpr std::string_view order[] = {
    "core",     // includes no other
    "context",  // the context's records, and declarations that the areas share
    "dispatch", "entry", "state", "texture", "shaders", "vertex", "swrast", "dlist", "chip", "pixel", "timmo",
};

std::string_view folderOf(std::string_view path) {  // client/FOLDER/...
  path.remove_prefix(std::min(path.size(), std::string_view("client/").size()));
  return path.substr(0, path.find('/'));
}

TEST(Folders, IncludeOnlyEarlierFolders) {
  int files = 0;
  for (const auto& entry : std::filesystem::recursive_directory_iterator("client")) {
    const std::string path = entry.path();
    const auto from = std::ranges::find(order, folderOf(path));
    if (from == std::end(order) || path.ends_with("_test.cpp") || path.ends_with("_bench.cpp")) continue;
    if (!path.ends_with(".cpp") && !path.ends_with(".h")) continue;
    ++files;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
      constexpr std::string_view start = "#include \"client/";
      if (!line.starts_with(start)) continue;
      const std::string_view folder = folderOf(std::string_view(line).substr(start.size() - 7));
      if (folder == "testing" && path.ends_with(".h")) continue;  // a header for tests only
      const auto to = std::ranges::find(order, folder);
      EXPECT_TRUE(to <= from && to != std::end(order)) << path << " includes a file of " << folder;
    }
  }
  EXPECT_GT(files, 500);
}

}  // namespace
