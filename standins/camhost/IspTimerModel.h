#pragma once

#include "standins/machine/Machine.h"

namespace camhost {

// The ISP's timer: its configuration and the time code that it counts.
class IspTimerModel : public machine::Device {
 public:
  static constexpr std::uint64_t kBase = 0x2'2B80'00CC;
  static constexpr std::uint64_t kSize = 12;

  explicit IspTimerModel(machine::Machine& machine) : machine_(machine) {}

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  static constexpr std::uint32_t kEnable = 1u << 31;
  static constexpr std::uint32_t kModeMask = 0xF;

  std::uint64_t timeCode() const { return stopped_ + elapsed(); }
  std::uint64_t elapsed() const;

  machine::Machine& machine_;
  std::uint32_t config_ = 0;
  std::uint64_t stopped_ = 0;  // the time code when the configuration was last written
  std::uint64_t since_ = 0;
};

}  // namespace camhost
