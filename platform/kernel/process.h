// The process on whose behalf this thread runs in the kernel, and the only ways to its memory.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/kernel/process_task.h"

struct KeFile;

namespace machine {

struct CallingProcess {
  int process = 0;
  bool administrator = false;
  KeFile* file = nullptr;  // the device file of the call, when there is one
  // Hands a task to the process and gives its result, negative on failure. Null in a process that is gone.
  long (*perform)(void* context, const ProcessTask& task) = nullptr;
  void* context = nullptr;
};

// Set by CallFrom for the length of a call into the kernel.
extern thread_local CallingProcess callingProcess;

class CallFrom {
 public:
  explicit CallFrom(const CallingProcess& process) : outer(callingProcess) { callingProcess = process; }
  ~CallFrom() { callingProcess = outer; }
  CallFrom(const CallFrom&) = delete;

 private:
  CallingProcess outer;
};

long performInProcess(const ProcessTask& task);

// `ended` whether or not its parent has asked for its result.
enum class ProcessState { runs, stopped, traced, ended };
ProcessState stateOfProcess(int process);

// Records of the caller. False: a bad address.
template <class Record>
bool fetch(Record& to, std::uintptr_t from);
template <class Record>
bool store(std::uintptr_t to, const Record& from);

}  // namespace machine

#include "kernel/os_layer.h"

template <class Record>
bool machine::fetch(Record& to, std::uintptr_t from) {
  return __ke_copy_from_user(&to, reinterpret_cast<const void*>(from), sizeof to) == 0;
}
template <class Record>
bool machine::store(std::uintptr_t to, const Record& from) {
  return __ke_copy_to_user(reinterpret_cast<void*>(to), &from, sizeof from) == 0;
}
