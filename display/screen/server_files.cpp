// Reads the server's log, and updates the configuration file that the log names.
#include <unistd.h>

#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>

#include "display/pieces.h"

int gXServerMajor = 0, gXServerMinor = 0, gXServerPatch = 0;

namespace {

using File = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;
File openFile(const char* path, const char* how) { return {std::fopen(path, how), std::fclose}; }

// The server's standard input is its log. False: it cannot be read.
bool readLog(std::string& text) {
  constexpr std::size_t head = 1023;
  char path[32];
  std::snprintf(path, sizeof path, "/proc/%i/fd/0", static_cast<int>(getpid()));
  const File log = openFile(path, "rb");
  if (!log || std::fseek(log.get(), 0, SEEK_END) || std::fseek(log.get(), 0, SEEK_SET)) return false;
  text.resize(head);
  text.resize(std::fread(text.data(), 1, head, log.get()));
  return true;
}

int readNumber(const char*& at) {
  int value = 0;
  for (; std::isdigit(static_cast<unsigned char>(*at)); at++)
    if (value < 100'000'000) value = value * 10 + (*at - '0');
  return value;
}

}  // namespace

extern "C" {

// 0: the supported server version; 1: another one; negative: unknown.
int checkXF86Version() {
  constexpr char mark[] = "XFree86 Version";
  std::string log;
  if (!readLog(log)) return -2;
  const std::size_t found = log.find(mark);
  if (found == std::string::npos) return -3;
  const char* at = log.c_str() + found + sizeof mark - 1;
  while (*at == ' ' || *at == '\t') at++;
  bool whole = true;
  const auto dot = [&] { *at == '.' ? void(at++) : void(whole = false); };
  gXServerMajor = readNumber(at);
  dot();
  gXServerMinor = readNumber(at);
  dot();
  gXServerPatch = readNumber(at);
  if (!whole) return -4;
  return !(gXServerMajor == 4 && gXServerMinor == 3);
}

int getXF86ConfigFileName(char* path) {
  constexpr std::size_t longest = 255;
  std::string log;
  if (!readLog(log)) return -1;
  const std::size_t mark = log.find("Using config file:");
  if (mark == std::string::npos) return -1;
  const std::size_t open = log.find('"', mark);
  const std::size_t close = open == std::string::npos ? open : log.find('"', open + 1);
  if (close == std::string::npos || close - open - 1 > longest) return -1;
  std::memcpy(path, &log[open + 1], close - open - 1);
  path[close - open - 1] = 0;
  return 0;
}

// Replaces the first line that contains `key`. All other bytes are preserved. The file is only truncated after
// everything has been written.
int UpdateFile(const char* path, const char* key, const char* line) {
  const File file = openFile(path, "r+b");
  if (!file || std::fseek(file.get(), 0, SEEK_END)) return -1;
  const long size = std::ftell(file.get());
  if (size < 0) return -1;
  std::rewind(file.get());
  std::string text;
  try {
    text.resize(static_cast<std::size_t>(size));
  } catch (const std::bad_alloc&) {
    return -2;
  }
  if (std::fread(text.data(), 1, text.size(), file.get()) != text.size()) return -1;

  bool replaced = false;
  for (std::size_t start = 0, end; start < text.size() && !replaced; start = end) {
    end = text.find('\n', start);
    end = end == std::string::npos ? text.size() : end + 1;
    if (std::string_view(text).substr(start, end - start).find(key) == std::string::npos) continue;
    text.replace(start, end - start, line);
    replaced = true;
  }
  std::rewind(file.get());
  if (std::fwrite(text.data(), 1, text.size(), file.get()) != text.size() || std::fflush(file.get()) ||
      ftruncate(fileno(file.get()), static_cast<off_t>(text.size())))
    return -3;
  return replaced ? 0 : -4;
}
}
