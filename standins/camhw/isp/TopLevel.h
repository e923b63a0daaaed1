#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <functional>

#include "camfirm/drivers/FE/TopLevelRegisters.h"
#include "standins/camhw/isp/InterruptLines.h"
#include "standins/machine/Machine.h"

namespace camhw {

// The ISP's top-level block: go words, status and enable registers, and the lines 32 to 83.
//
// A model of a source asks to be told of its go word with onGo, and later calls finish. Without one, a sensor interface
// stays silent and any other source is done after a millisecond.
class TopLevel : public machine::Device {
 public:
  struct Go {
    eDataSource source;
    unsigned bank;
    std::uint32_t destinations;  // a DestinationBit each; a sensor interface without any is disarmed

    bool feeds(eDataDestination destination) const { return destinations & DestinationBit(destination); }
  };
  using GoHandler = std::function<void(const Go&)>;

  TopLevel(machine::Machine& machine, InterruptLines lines);

  void onGo(eDataSource source, GoHandler handler) { handlers_[Number(source)] = std::move(handler); }
  void finish(eDataSource source);
  bool isBusy(eDataSource source) const { return word(IspTopLevel::kBusySources) & SourceDoneBit(source); }
  void raise(std::uint32_t statusRegister, std::uint32_t bits);
  void raise(eAispInterruptSource source, std::uint32_t bits) {
    raise(sAispInterruptLine[Number(source)].status, bits);
  }
  void stampFrame(unsigned port);  // latches the time code of a start of frame

  std::uint32_t word(std::uint32_t offset) const { return words_[offset / 4]; }

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  std::function<void()> onReset;  // The processing blocks have lost what they were doing, and their registers.

 private:
  // Resets the blocks whose bits are set.
  struct ResetRegister : machine::Cells {
    explicit ResetRegister(TopLevel& owner) : top(owner) {}
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    TopLevel& top;
  };

  enum class Role : std::uint8_t { Plain, ReadOnly, Status, Enable, Go };

  std::uint32_t& at(std::uint32_t offset) { return words_[offset / 4]; }
  void start(eDataSource source, std::uint32_t go);
  void updateLines();

  machine::Machine& machine_;
  InterruptLines lines_;
  std::array<std::uint32_t, IspTopLevel::kBytes / 4> words_{};
  std::array<Role, IspTopLevel::kBytes / 4> roles_{};
  std::array<GoHandler, kDataSources> handlers_;
  std::bitset<kIspLines> raised_;
  ResetRegister resetRegister_{*this};
};

}  // namespace camhw
