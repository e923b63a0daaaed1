#pragma once

#include <cstdint>
#include <span>

#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/drivers/FE/StatsRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

// The set-up of a statistics unit for one camera: its registers, and the tables behind ports. Two cameras share a unit.
// Each writes its settings into its own image at any time, and a register bank gets those of the camera that measures
// with it. What the hardware fills is not in the image.
class FEStatsImage : public ffwAllocated {
 public:
  explicit FEStatsImage(std::uint32_t unit) : unit_(unit) {}

  // Registers by their offsets in the unit.
  std::uint32_t Register(std::uint32_t offset) const { return words_[offset / 4]; }
  void RegisterStore(std::uint32_t offset, std::uint32_t value) {
    const std::uint32_t index = offset / 4;
    if (words_[index] == value) return;
    words_[index] = value;
    for (Pending& bank : pending_) bank.registers.bits[index / 64] |= std::uint64_t{1} << index % 64;
  }

  void FieldStore(std::uint32_t offset, RegisterField field, std::uint32_t value) {
    RegisterStore(offset, field.With(Register(offset), value));
  }
  // The offset of a register, by its address in either bank.
  std::uint32_t OffsetOf(std::uint64_t address) const {
    return (address - IspBankAddress(0) - StatsRegisters::kUnit[unit_]) % kIspBankStride;
  }

  // Entries of the table behind a port, from `start` on; what exceeds the table is left out. Components count from 1,
  // and 0 writes all of them and reads the first.
  void TableWrite(std::uint32_t port, std::uint32_t component, std::uint32_t start,
                  std::span<const std::uint32_t> data);
  void TableRead(std::uint32_t port, std::uint32_t component, std::uint32_t start, std::span<std::uint32_t> data) const;

  // Brings a bank up to date: with what has changed since the last time, or with everything if somebody else has
  // written to the unit there.
  void Show(std::uint32_t bank);
  // For whoever writes to a unit without an image: the next one that is shown there is written whole.
  static void Forget(std::uint32_t unit, std::uint32_t bank);

 private:
  static constexpr std::uint32_t kWords = StatsRegisters::kSetUpBytes / 4;
  static constexpr std::uint32_t kComponents = 7, kEntries = 257;  // of all tables together
  static constexpr std::uint32_t kSections = 2;                    // the engine's names for the unit's parts

  // One bit for each register.
  struct Registers {
    std::uint64_t bits[(kWords + 63) / 64] = {};
  };
  // What a bank still lacks, and the versions of its sections when it was last written whole.
  struct Pending {
    Registers registers;
    std::uint32_t components = 0;
    std::uint32_t versions[kSections] = {};
  };
  static const Registers kSetUp;

  bool IsShown(std::uint32_t bank) const;  // never without the engine, which keeps the versions
  void TablesShow(std::uint64_t unit, std::uint32_t pending) const;

  const std::uint32_t unit_;
  std::uint32_t words_[kWords] = {};
  std::uint32_t tables_[kComponents][kEntries] = {};
  Pending pending_[kIspBanks];
};
