#pragma once

#include <cstdint>
#include <functional>

#include "standins/machine/Bus.h"
#include "standins/machine/Clock.h"
#include "standins/machine/Memory.h"

namespace machine {

// Whatever executes the firmware: fibres of this process, or an emulator.
class Processor {
 public:
  virtual ~Processor() = default;
  // Runs the firmware until the machine calls pause() from within one of the processor's calls.
  virtual void resume() = 0;
  virtual void pause() = 0;
  // Power comes back after it was off, with the memory kept: the firmware starts again when the processor runs on.
  virtual void restart() = 0;
};

// Everything outside the processor: time, registers, memory and the interrupt line. The processor calls in, and only
// then does anything happen, so a run with the same input gives the same output in both builds.
class Machine {
 public:
  Machine() { current_ = this; }
  explicit Machine(int memoryFile) : memory(memoryFile) { current_ = this; }
  ~Machine() { current_ = nullptr; }
  static Machine& current() { return *current_; }  // for native firmware, which has no other way out

  Clock clock;
  Bus bus;
  Memory memory;
  std::uint64_t reads = 0, writes = 0;  // the processor's accesses to registers

  // The processor's side. Each call takes a little time, so that polling loops end.
  std::uint64_t read(std::uint64_t address, unsigned bytes);
  void write(std::uint64_t address, unsigned bytes, std::uint64_t value);
  void waitForInterrupt();  // time passes until the interrupt line is raised
  bool interruptLine() const { return interruptLine_; }

  // The outside's side.
  void setInterruptLine(bool raised) { interruptLine_ = raised; }
  void attach(Processor& processor) { processor_ = &processor; }
  // Lets the firmware run until the condition holds or that many ticks have passed; tells whether it holds.
  bool run(std::uint64_t ticks, const std::function<bool()>& until = nullptr);

 private:
  static constexpr std::uint64_t kAccessTicks = Clock::kTicksPerMicrosecond / 4;

  void pass();
  bool finished() const { return clock.now() >= deadline_ || (until_ && until_()); }

  static Machine* current_;
  Processor* processor_ = nullptr;
  bool interruptLine_ = false;
  std::uint64_t deadline_ = Clock::kNever;
  std::function<bool()> until_;
};

}  // namespace machine
