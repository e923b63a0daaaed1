#pragma once

#include <functional>
#include <set>
#include <span>
#include <vector>

#include "standins/senshost/InterruptController.h"

namespace senshost {

// The engine that runs programs against a bus by itself and puts what comes back into rings in memory.
class Sequencer : public machine::Cells {
 public:
  using Words = std::vector<std::uint32_t>;
  // Runs a program and appends a word for each result. `lines` tells which chip it is for, where that isn't in the
  // program. False when the bus fails.
  using Bus = std::function<bool(std::span<const std::uint32_t> program, std::uint32_t lines, Words& results)>;
  struct Wiring {
    std::uint64_t base;
    unsigned sequences;
    std::uint32_t runLine;  // interrupts
    std::uint32_t thresholdLine;
    std::uint32_t errorLine;
  };

  Sequencer(machine::Machine& machine, InterruptController& interrupts, const Wiring& wiring, Bus bus);

  void trigger(unsigned sequence);                     // a chip has data for this sequence
  void fail(unsigned sequence, std::uint64_t status);  // an error of the engine itself
  bool stuck = false;                                  // no run ends any more

  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  static std::uint64_t at(unsigned sequence, std::uint64_t offset);
  std::uint32_t get(unsigned sequence, std::uint64_t offset) { return Cells::read(at(sequence, offset), 4); }
  std::uint64_t getAddress(unsigned sequence, std::uint64_t offset) { return Cells::read(at(sequence, offset), 8); }
  void set(unsigned sequence, std::uint64_t offset, std::uint32_t value) {
    Cells::write(at(sequence, offset), 4, value);
  }
  std::uint32_t* memory(std::uint64_t address, std::uint64_t words) const;

  void control(std::uint32_t value);
  void configure(unsigned sequence, std::uint32_t value);
  void load(unsigned sequence);
  void schedule(unsigned sequence);
  void run(unsigned sequence);
  void finish(unsigned sequence);
  void store(unsigned sequence, const Words& results);

  bool isRunning();
  std::uint32_t sampleWords(unsigned sequence);
  std::uint32_t usedWords(unsigned sequence);
  bool hasReachedThreshold(unsigned sequence);
  void makeRoom(unsigned sequence);
  void update();

  machine::Machine& machine_;
  InterruptController& interrupts_;
  const Wiring wiring_;
  const Bus bus_;
  std::vector<machine::Clock::Key> timers_;  // of periodic sequences
  std::vector<std::uint64_t> ends_;          // of each sequence's last run, where the bus takes time
  std::uint64_t busFree_ = 0;                // the latest of them
  std::set<unsigned> finished_;              // runs that are still to be reported
};

}  // namespace senshost
