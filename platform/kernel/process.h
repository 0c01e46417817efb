// The process whose call this thread executes in the kernel, and access to its memory.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/kernel/process_task.h"

struct KeFile;

namespace machine {

struct CallingProcess {
  int process = 0;
  int thread = 0;  // that calls. It runs, while the process's first one may have ended: that has no memory any more.
  bool administrator = false;
  KeFile* file = nullptr;  // the device file of the call; null: none
  // Makes the process perform a task and returns the result; negative: an error. Null: the process has ended.
  long (*perform)(void* context, const ProcessTask& task) = nullptr;
  void* context = nullptr;
};

// Set by CallFrom for the duration of a call into the kernel.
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

// `ended`: also while its parent has not collected the exit status.
enum class ProcessState { runs, stopped, traced, ended };
ProcessState stateOfProcess(int process);

// Copy a record from and to the calling process. False: bad address.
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
