#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <vector>

#include "standins/camhw/isp/InterruptLines.h"
#include "standins/machine/Machine.h"

namespace camhw {

// A chip on an SPMI bus. Its registers keep their values unless it overrides them.
class SpmiSlave {
 public:
  virtual ~SpmiSlave() = default;
  virtual std::uint8_t readRegister(std::uint16_t number) { return registers[number]; }
  virtual void writeRegister(std::uint16_t number, std::uint8_t value) { registers[number] = value; }
  virtual bool isFifo(std::uint16_t /*number*/) const { return false; }  // All bytes of a request go to this register.

  std::vector<std::uint8_t> registers = std::vector<std::uint8_t>(0x1'0000);
};

// The bus block of an SPMI master, for master 0. It answers every request in order, and interrupts for those that ask
// for it. A request to a slave that is not there gives a fault instead of a response.
class SpmiMaster : public machine::Cells {
 public:
  static constexpr unsigned kLine = 25;

  SpmiMaster(machine::Machine& machine, std::uint64_t base, InterruptLines lines);

  void raise(unsigned vector);
  void hold(bool held);  // While it is held, no request runs.

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  std::map<unsigned, SpmiSlave*> slaves;
  std::vector<std::uint32_t> requestWords;  // all that were written

 private:
  using Request = std::vector<std::uint32_t>;  // the command word and its data words

  void requestEnd();
  void run(const Request& request);
  void update();

  machine::Clock& clock_;
  const InterruptLines lines_;
  Request incoming_;
  std::deque<Request> requests_;
  std::deque<std::uint32_t> responses_;
  std::deque<std::uint32_t> faults_;
  std::uint32_t enabled_[9] = {};
  std::uint32_t pending_[9] = {};
  std::optional<machine::Clock::Key> waitsForData_;
  bool running_ = false;
  bool held_ = false;
};

}  // namespace camhw
