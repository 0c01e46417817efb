// Runs a program on a machine of its own.
#include <fcntl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <sstream>
#include <stdexcept>

#include "platform/machine/machine.h"

using namespace machine;

namespace {

constexpr char usage[] =
    "./run [OPTIONS] [PROGRAM [ARGUMENTS]]\n"
    "Runs an OpenGL program on the drivers; without one, the example that comes with them.\n"
    "  --picture FILE  saves what the screen shows when the program ends, as a PNG\n"
    "  --script FILE   plays keys, pointer and window sizes from a file or pipe\n"
    "  --size WxH      the screen's size, 1024x768 when left out\n"
    "  --card ID       the graphics card: 0x4E44 (AGP, when left out), 0x5B60 (PCI Express) or 0x5A41 (integrated)\n"
    "  --driver-option NAME=VALUE  an option of the display driver, such as Stereo=on; any number of them\n"
    "  --capabilities N  its option Capabilities; with 0x80000000 frames are recorded and drawn again\n"
    "  --options TEXT  parameters of the kernel module, such as debug=1\n";

volatile sig_atomic_t program = 0, stopped = 0;

int fail(const std::string& reason) {
  std::fprintf(stderr, "./run: %s\n", reason.c_str());
  return 1;
}

// The file that a command name stands for, as the system finds it.
std::string findProgram(const std::string& name) {
  if (name.find('/') != std::string::npos) return name;
  std::istringstream folders(std::getenv("PATH") ? std::getenv("PATH") : "");
  for (std::string folder; std::getline(folders, folder, ':');)
    if (const std::string path = folder + "/" + name; access(path.c_str(), X_OK) == 0) return path;
  return name;
}

// A program that brings another GL library along would run on that, and nobody would notice. Empty when all is well.
std::string foreignLibrary(const Machine& machine, const std::string& file) {
  int output[2];
  if (pipe2(output, O_CLOEXEC)) return "";
  // The system's loader lists the libraries without running the program; what it cannot read has none.
  const pid_t lister = machine.start(
      {"/bin/sh", "-c", "exec /lib64/ld-linux-x86-64.so.2 --list \"$0\" 2>/dev/null", file}, false, output[1]);
  close(output[1]);
  std::FILE* list = fdopen(output[0], "r");
  const std::string ours = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  std::string foreign;
  for (char line[4096]; std::fgets(line, sizeof line, list);) {
    std::istringstream words(line);
    std::string name, arrow, path;
    words >> name >> arrow >> path;
    const bool isGl = name == "libGL.so.1" || name == "libGLX.so.0" || name == "libOpenGL.so.0";
    std::error_code missing;
    if (isGl && std::filesystem::canonical(path, missing).parent_path() != ours)
      foreign = name + (path.starts_with('/') ? " from " + path : ", which is not there");
  }
  std::fclose(list);
  waitForExit(lister);
  return foreign;
}

// Whoever stops us means the program. What comes from the terminal it has got already.
void passOn(int signal, siginfo_t* information, void*) {
  stopped = signal;
  if (program > 0 && information->si_code != SI_KERNEL) kill(program, signal);
}

}  // namespace

int main(int count, char** arguments) {
  MachineSettings settings;
  std::string picture;
  int at = 1;
  for (; at < count && arguments[at][0] == '-'; at += 2) {
    const std::string option = arguments[at];
    if (option == "--help" || at + 1 == count) {
      std::fputs(usage, option == "--help" ? stdout : stderr);
      return option == "--help" ? 0 : 2;
    }
    const std::string value = arguments[at + 1];
    if (option == "--picture")
      picture = value;
    else if (option == "--script")
      settings.scripts.push_back(value);
    else if (option == "--size")
      settings.screenSize = value;
    else if (option == "--card")
      settings.card = value;
    else if (option == "--capabilities")
      settings.capabilities = value;
    else if (option == "--driver-option")
      settings.driverOptions.push_back(value);
    else if (option == "--options")
      settings.moduleOptions = value;
    else
      return std::fputs(usage, stderr), 2;
  }
  std::vector<std::string> command(arguments + at, arguments + count);
  if (command.empty()) {
    const std::filesystem::path programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    command = {programs / "examples/triangle"};
    if (picture.empty()) picture = programs / "example.png";
    std::printf("Running the example; %s will show its last picture.\n", picture.c_str());
    std::fflush(stdout);
  }

  // The program's end is ours too, and everything is put away then.
  struct sigaction action = {};
  action.sa_sigaction = passOn;
  action.sa_flags = SA_RESTART | SA_SIGINFO;
  for (const int signal : {SIGINT, SIGTERM, SIGHUP, SIGQUIT}) sigaction(signal, &action, nullptr);

  try {
    Machine machine(settings);
    const std::string foreign = foreignLibrary(machine, findProgram(command[0]));
    if (!foreign.empty())
      return fail(command[0] + " uses " + foreign + ", not the GL library of these drivers.\n" +
                  "It may have been linked with a fixed path (-rpath): link it without.");
    if (stopped) return 128 + stopped;
    program = machine.start(command);
    if (program < 0) return fail(std::string("no process for the program: ") + strerror(errno));
    const int result = waitForExit(program);
    program = 0;

    // What the chip refused has not been drawn.
    std::istringstream log(machine.deviceLog());
    int refused = 0;
    for (std::string line; std::getline(log, line);)
      if (line.starts_with("chip: ") && ++refused <= 10) std::fprintf(stderr, "%s\n", line.c_str());
    if (refused > 10) std::fprintf(stderr, "chip: ... and %d more\n", refused - 10);

    if (!picture.empty() && !machine.savePicture(picture)) return fail("the picture could not be saved as " + picture);
    return result;
  } catch (const std::runtime_error& error) {
    return fail(error.what());
  }
}
