#pragma once

#include <sys/types.h>

#include <chrono>
#include <cstdlib>
#include <string>

namespace machine {

// The emulator's process: a bare 64-bit Arm core whose memory is a file of ours. It dies with this object and with this
// process, however that ends. The environment's EMULATOR_PLUGIN names a plug-in for it, with its arguments.
class Emulator {
 public:
  Emulator(int memoryFile, const std::string& monitor);
  ~Emulator();
  Emulator(const Emulator&) = delete;
  Emulator& operator=(const Emulator&) = delete;

  void wake();
  enum class Sleep { kWoken, kTooLong, kDied };
  // The environment's EMULATOR_GDB_PORT, or null. With it the emulator waits for a debugger before the first
  // instruction.
  static const char* debuggerPort() { return std::getenv("EMULATOR_GDB_PORT"); }

  Sleep sleep(std::chrono::milliseconds limit);

  std::string registers();  // of the core, as a text; stops it

 private:
  pid_t process_;
  int input_;    // a byte written here wakes the emulator
  int output_;   // a byte arriving here wakes this process
  int console_;  // the emulator's command line
  int held_;     // the other end of `input_`, or a byte for a dead emulator would end this process too
};

}  // namespace machine
