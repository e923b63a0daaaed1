#pragma once

#include <cstdint>
#include <deque>
#include <span>

#include "camfirm/IspEngine/driver/PIODMARegisters.h"
#include "standins/camhw/isp/InterruptLines.h"
#include "standins/camhw/isp/TableMemory.h"

namespace camhw {

// A PIO-DMA engine. It executes its commands in order, each after a few microseconds, and reads their packets only
// then. A packet or data outside the host's memory is skipped.
class RegisterDma : public machine::Cells {
 public:
  RegisterDma(machine::Machine& machine, unsigned engine, std::span<TableMemory, kIspBanks> banks,
              InterruptLines lines);

  unsigned slots = 32;  // for commands; tests lower it

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  struct Command {
    std::uint32_t word;
    std::uint32_t first;
    std::uint32_t second;
  };

  std::span<std::uint32_t> memory(std::uint64_t address, std::uint32_t words) const;
  void schedule();
  void execute(const Command& command);
  void walk(std::span<std::uint32_t> packets, bool readback);
  void transfer(std::span<std::uint32_t> data, unsigned bank, std::uint64_t offset, bool increment, bool readback);
  void updateLine();

  machine::Machine& machine_;
  std::span<TableMemory, kIspBanks> banks_;
  InterruptLines lines_;
  unsigned line_;
  std::deque<Command> commands_;
  std::uint32_t completed_ = 0;
  std::uint32_t interruptStatus_ = 0;
};

}  // namespace camhw
