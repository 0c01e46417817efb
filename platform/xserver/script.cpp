#include "platform/xserver/script.h"

#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <sstream>

#include "platform/xserver/connection.h"
#include "platform/xserver/display.h"
#include "platform/xserver/keymap.h"
#include "platform/xserver/picture.h"
#include "platform/xserver/windows.h"

namespace xserver {
namespace {

struct Script {
  int fd = -1;
  std::string text;  // read and not yet run
  uint32_t until = 0;
  bool waiting = false, forWindow = false;
};

Window* topWindow() {
  Window* window = &pointerWindow();
  while (window->parent && window->parent->parent) window = window->parent;
  if (window->parent) return window;
  for (size_t i = window->children.size(); i-- > 0;)
    if (window->children[i]->place.viewable && !window->children[i]->inputOnly) return window->children[i];
  return nullptr;
}

std::string keys(const std::string& text, bool down, bool up) {
  std::vector<uint8_t> codes;
  // "+" and "Control_L++" mean the key itself.
  for (size_t at = 0; at < text.size();) {
    size_t plus = text.find('+', at + 1);
    std::string name = text.substr(at, plus == std::string::npos ? plus : plus - at);
    auto key = findKey(name);
    if (!key) return "there is no key " + name;
    if (key->shift) codes.push_back(findKey("Shift_L")->keycode);
    codes.push_back(key->keycode);
    at = plus == std::string::npos ? text.size() : plus + 1;
  }
  if (codes.empty()) return "which key?";
  if (down)
    for (uint8_t code : codes) pressKey(code, true);
  if (up)
    for (size_t i = codes.size(); i-- > 0;) pressKey(codes[i], false);
  return "";
}

std::string buttons(std::istream& words, bool down, bool up) {
  int button;
  if (!(words >> button) || button < 1 || button > buttonCount) return "which button?";
  if (down) pressButton(uint8_t(button), true);
  if (up) pressButton(uint8_t(button), false);
  return "";
}

std::string resize(int width, int height) {
  Window* window = topWindow();
  if (!window) return "there is no window";
  Changes changes{CWWidth | CWHeight};
  changes.width = std::clamp(width, 1, maximumExtent);
  changes.height = std::clamp(height, 1, maximumExtent);
  configure(*window, changes);
  return "";
}

std::string run(Script& script, const std::string& line) {
  std::istringstream words(line);
  std::string command, name;
  words >> command;
  int x, y;
  if (command.empty() || command[0] == '#') return "";
  if (command.starts_with("key")) {
    words >> name;
    if (command == "key") return keys(name, true, true);
    if (command == "keydown") return keys(name, true, false);
    if (command == "keyup") return keys(name, false, true);
  }
  if (command == "button") return buttons(words, true, true);
  if (command == "buttondown") return buttons(words, true, false);
  if (command == "buttonup") return buttons(words, false, true);
  if (command == "motion") return words >> x >> y ? (movePointer(x, y), "") : "where to?";
  if (command == "resize") return words >> x >> y ? resize(x, y) : "to which size?";
  if (command == "console") return leaveTerminal(), "";
  if (command == "desktop") return enterTerminal(), "";
  if (command == "picture" || command == "lastpicture") {
    std::getline(words >> std::ws, name);
    return command == "picture" ? savePicture(name) : saveLastPicture(name);
  }
  if (command == "wait") {
    words >> name;
    script.waiting = true;
    script.forWindow = name == "window";
    script.until = now() + uint32_t(atoi(name.c_str()));
    return "";
  }
  if (command == "quit") {
    server.running = false;
    return "";
  }
  return "there is no such command";
}

bool windowShown() {
  return std::any_of(server.screen.root->children.begin(), server.screen.root->children.end(),
                     [](const Window* window) { return window->place.viewable && !window->inputOnly; });
}

// Milliseconds until the next line may run; -1 when something else must happen first.
int due(const Script& script) {
  if (script.waiting && script.forWindow) return windowShown() ? 0 : -1;
  if (script.waiting) return std::max(0, int(script.until - now()));
  return script.text.find('\n') == std::string::npos ? -1 : 0;
}

void runLines(Script& script) {
  script.waiting = false;
  for (size_t end; !script.waiting && (end = script.text.find('\n')) != std::string::npos;) {
    std::string line = script.text.substr(0, end);
    script.text.erase(0, end + 1);
    std::string error = run(script, line);
    if (!error.empty()) fprintf(stderr, "mirvo-x: %s: %s\n", line.c_str(), error.c_str());
  }
}

}  // namespace

bool playScript(const std::string& path) {
  auto script = std::make_shared<Script>();
  struct stat file;
  bool pipe = path != "-" && !stat(path.c_str(), &file) && S_ISFIFO(file.st_mode);
  // A pipe that the server itself holds open for writing never ends when its writers come and go.
  script->fd = path == "-" ? 0 : open(path.c_str(), (pipe ? O_RDWR : O_RDONLY) | O_NONBLOCK | O_CLOEXEC);
  if (script->fd < 0) return false;
  auto readable = [script] {
    char buffer[4096];
    ssize_t got = read(script->fd, buffer, sizeof(buffer));
    if (got > 0) script->text.append(buffer, size_t(got));
    if (got > 0 || (got < 0 && (errno == EAGAIN || errno == EINTR))) return;
    if (!script->text.empty() && script->text.back() != '\n') script->text += '\n';
    close(script->fd);
    script->fd = -1;
  };
  addWatch(
      {[script] { return script->fd; }, readable, [script] { return due(*script); }, [script] { runLines(*script); }});
  return true;
}

}  // namespace xserver
