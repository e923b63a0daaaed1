#pragma once

#include "standins/camhost/FirmwareLog.h"
#include "standins/camhost/SharedWindow.h"

namespace camhost {

// Reads the log buffer that the host lends to the firmware. Nothing rings when a line comes, so it looks regularly.
class LogBufferReader {
 public:
  LogBufferReader(machine::Machine& machine, SharedWindow& window, FirmwareLog& log)
      : machine_(machine), window_(window), log_(log) {}

  void watch(std::uint32_t buffer, std::uint32_t size, std::uint32_t slot);

 private:
  static constexpr std::uint64_t kInterval = machine::Clock::kHz / 1000;

  void look();

  machine::Machine& machine_;
  SharedWindow& window_;
  FirmwareLog& log_;
  std::uint32_t buffer_ = 0;
  std::uint32_t size_ = 0;
  std::uint32_t slot_ = 0;
};

}  // namespace camhost
