#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "camfirm/IspEngine/IspDmaMap.h"
#include "camfirm/IspEngine/IspRegMap.h"
#include "camfirm/IspEngine/IspTableMap.h"
#include "standins/machine/Machine.h"

namespace camhw {

// One register bank of the ISP: registers that keep their values, and the tables behind their windows. The models of
// the processing blocks read their settings here, and leave their results here.
class TableMemory : public machine::Device {
 public:
  TableMemory(machine::Machine& machine, unsigned bank);

  std::uint32_t& word(std::uint32_t offset) { return words_[offset / 4]; }
  std::uint32_t& word(_eISPHWTq11DMAId dma, std::uint32_t offset) { return word(DmaBlockOffset(dma) + offset); }
  // What happens to two banks when the processing blocks are reset: they lose their registers. What a bank holds
  // afterwards is undefined. Here it is what the other one held, so that a job which isn't written anew reads and
  // writes the memory of a wrong one.
  static void lose(TableMemory& bank, TableMemory& other);

  std::span<std::uint32_t> table(unsigned table, unsigned component = 0);  // components count from 0

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  static constexpr std::uint8_t kPlainRegister = 0xFF;

  unsigned nextIndex(unsigned table);

  std::vector<std::uint32_t> words_;
  std::vector<std::uint8_t> portOf_;  // for each register, the table whose data port it is
  std::array<std::vector<std::uint32_t>, kIspTables> tables_;
};

}  // namespace camhw
