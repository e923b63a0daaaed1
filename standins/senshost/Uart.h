#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "standins/senshost/InterruptController.h"
#include "standins/senshost/PowerManager.h"
#include "standins/senshost/ShimChannel.h"

namespace senshost {

// A serial port of the sensor processor. Bytes take their time on the line.
class Uart : public machine::Cells {
 public:
  Uart(machine::Machine& machine, PowerManager& power, PowerManager::Domain domain, InterruptController& interrupts,
       std::uint64_t base, std::uint32_t line, ShimChannel* dma = nullptr);

  // The other end of the line.
  std::function<void(std::uint8_t byte)> onSent;
  void send(std::string_view bytes);  // to the firmware, after what is still on its way
  void sendBreak() { report(kBreak); }
  void fail(std::uint32_t error) { report(error); }  // 1, 2 or 4
  std::uint32_t baud();

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  static constexpr std::uint32_t kBreak = 8;

  std::uint64_t byteTicks();
  unsigned mode(unsigned shift);
  void report(std::uint32_t errors);
  void set(std::uint32_t events);
  void update();

  bool next(std::uint8_t& byte);
  void transmit();
  void arrive();
  void keep(std::uint8_t byte);
  void fallIdle();

  machine::Machine& machine_;
  InterruptController& interrupts_;
  const std::uint32_t line_;
  ShimChannel* const dma_;

  std::deque<std::uint8_t> queued_;
  bool sending_ = false;
  std::deque<std::uint8_t> coming_;
  std::deque<std::uint8_t> received_;
  std::optional<machine::Clock::Key> idleAlarm_;
  bool idle_ = false;
  std::uint32_t events_ = 0;
  std::uint32_t errors_ = 0;
};

}  // namespace senshost
