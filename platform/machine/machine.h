// A whole machine: the device process, the X server and the programs that run on it. Several can run at once: each has
// a folder, a display and names for shared memory of its own. All of it goes with the object, or with the process.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <string>
#include <vector>

namespace machine {

struct MachineSettings {
  std::string card = "0x4E44";  // PCI device id: an AGP board; 0x5B60 is a PCI Express board, 0x5A41 integrated
  std::string moduleOptions;
  std::vector<std::string> driverOptions;  // of the display driver, as NAME or NAME=VALUE
  bool xserver = true;
  std::string screenSize = "1024x768";
  std::vector<std::string> scripts;  // for the X server: keys, pointer, window sizes
  bool keepLastPicture = false;      // the screen as it was before the last window went, for savePicture
};

class Machine {
 public:
  // Throws std::runtime_error, which says in a line what is wrong with a setting.
  explicit Machine(const MachineSettings& settings = {});
  ~Machine();
  Machine(const Machine&) = delete;

  // What a program on the machine finds in its environment, over what this process has.
  std::vector<std::string> environment(bool administrator = false) const;

  // Starts a program on the machine; the caller waits for it. `output` takes the place of its standard output.
  pid_t start(const std::vector<std::string>& command, bool administrator = false, int output = -1) const;
  int run(const std::vector<std::string>& command, bool administrator = false) const;  // its exit code

  // The screen as a PNG file; with keepLastPicture and when all windows are gone, as it was before the last one went.
  bool savePicture(const std::string& file);

  // What the kernel and the chip had to say.
  std::string deviceLog() const;

  const std::string& folder() const { return place; }
  const std::string& display() const { return displayName; }
  pid_t device() const { return devicePid; }

 private:
  void startDevice(const MachineSettings& settings);
  void startXServer(const MachineSettings& settings);
  [[noreturn]] void explainFailure(const std::string& xserverSaid) const;
  void tellXServer(const std::string& command) const;
  void end();

  std::string place, programs, displayName;
  pid_t devicePid = -1, xserverPid = -1;
  int xserverCommands = -1;
};

// Waits for a process: its exit code, or 128 and the signal that ended it.
int waitForExit(pid_t process);

}  // namespace machine
