// For tests: a separate X server, and a client that can send any data.
#pragma once
#include <signal.h>
#include <spawn.h>
#include <string.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

// X's macros break the test library's header if they come first.
// clang-format off
#include <gtest/gtest.h>
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xproto.h>
#include <X11/Xutil.h>
#include <X11/keysym.h>
// clang-format on

// Runs mirvo-x, from the test program's folder, while the object lives.
class TestServer {
 public:
  explicit TestServer(std::vector<std::string> arguments = {"--no-device", "--size", "200x100"},
                      std::vector<std::string> settings = {}) {
    int out[2], commands[2];
    if (pipe(out) || pipe(commands)) abort();
    std::string program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "mirvo-x";
    arguments.insert(arguments.begin(), program);
    arguments.insert(arguments.end(), {"--script", "-"});
    std::vector<char*> words, environment;
    for (std::string& argument : arguments) words.push_back(argument.data());
    words.push_back(nullptr);
    for (std::string& setting : settings) environment.push_back(setting.data());
    for (char** entry = environ; *entry; ++entry) environment.push_back(*entry);
    environment.push_back(nullptr);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, commands[0], 0);
    posix_spawn_file_actions_adddup2(&actions, out[1], 1);
    for (int fd : {out[0], out[1], commands[0], commands[1]}) posix_spawn_file_actions_addclose(&actions, fd);
    if (posix_spawn(&pid, program.c_str(), &actions, nullptr, words.data(), environment.data())) pid = -1;
    posix_spawn_file_actions_destroy(&actions);
    close(out[1]);
    close(commands[0]);
    script = commands[1];
    char letter;
    while (read(out[0], &letter, 1) == 1 && letter != '\n') display += letter;
    close(out[0]);
  }
  ~TestServer() {
    close(script);
    if (pid <= 0) return;
    kill(pid, SIGTERM);
    int status;
    waitpid(pid, &status, 0);
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 0) << "the server ended with " << status;
  }
  void play(const std::string& commands) const { (void)!write(script, commands.data(), commands.size()); }

  std::string display;  // ":7"
  pid_t pid = -1;

 private:
  int script = -1;
};

// Speaks the X protocol without a library, so that it can also send invalid requests.
class WireClient {
 public:
  explicit WireClient(const std::string& display) {
    fd = socket(AF_UNIX, SOCK_STREAM, 0);
    sockaddr_un address{AF_UNIX, {}};
    std::string path = "/tmp/.X11-unix/X" + display.substr(1);
    path.copy(address.sun_path, sizeof(address.sun_path) - 1);
    if (connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof(address))) return;
    const uint8_t hello[12] = {'l', 0, 11, 0};
    (void)!::write(fd, hello, sizeof(hello));
    std::vector<uint8_t> head = take(8);
    if (head[0] != 1) return;
    std::vector<uint8_t> setup = take(size_t(head[6] | head[7] << 8) * 4);
    memcpy(&idBase, &setup[4], 4);
  }
  ~WireClient() { close(fd); }

  // Sends a request: a dword with opcode, data byte and length, then the body. `length`: a wrong length, in dwords; -1:
  // the right one.
  void send(uint8_t major, uint8_t minor, std::vector<uint32_t> body, int length = -1) {
    uint32_t words = length >= 0 ? uint32_t(length) : uint32_t(body.size() + 1);
    body.insert(body.begin(), major | minor << 8 | words << 16);
    (void)!::write(fd, body.data(), body.size() * 4);
    ++sent;
  }
  // The next reply, error or event, with all its data. Empty: the server has closed the connection.
  std::vector<uint8_t> receive() {
    std::vector<uint8_t> message = take(32);
    if (message.empty() || message[0] != 1) return message;
    uint32_t length;
    memcpy(&length, &message[4], 4);
    std::vector<uint8_t> more = take(size_t(length) * 4);
    message.insert(message.end(), more.begin(), more.end());
    return message;
  }
  template <class Reply>
  Reply receiveAs() {
    Reply reply{};
    std::vector<uint8_t> message = receive();
    memcpy(&reply, message.data(), std::min(message.size(), sizeof(reply)));
    return reply;
  }
  // The last error of the requests so far; 0: none, 255: the server has closed the connection.
  uint8_t error() {
    send(X_GetInputFocus, 0, {});  // always has a reply
    uint8_t code = 0;
    for (;;) {
      std::vector<uint8_t> message = receive();
      if (message.empty()) return 255;
      if (message[0] == 1 && uint16_t(message[2] | message[3] << 8) == sent) return code;
      if (message[0] == 0) code = message[1];
    }
  }

  int fd;
  uint32_t idBase = 0;

 private:
  uint16_t sent = 0;
  std::vector<uint8_t> take(size_t size) {
    std::vector<uint8_t> data(size);
    for (size_t have = 0; have < size;) {
      ssize_t got = read(fd, &data[have], size - have);
      if (got <= 0) return {};
      have += size_t(got);
    }
    return data;
  }
};
