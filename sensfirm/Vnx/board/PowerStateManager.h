#pragma once

#include <cstdint>
#include <span>

#include "sensfirm/kernel/MVK_lock.h"

// Counts who needs the host awake and switches its power accordingly. Boards without such a switch have no manager; the
// static functions then do nothing.
class PowerStateManager {
 public:
  static constexpr std::uint8_t kNoClient = 255;
  using Switch = void (*)(bool on);

  // One client for each entry of `counts`.
  PowerStateManager(Switch powerSwitch, std::span<std::int8_t> counts) : switch_(powerSwitch), counts_(counts) {}

  static inline PowerStateManager* shared = nullptr;
  static std::uint8_t newClient();
  static void netRefCount(std::uint8_t client, bool take);

  std::span<const std::int8_t> counts() const { return counts_; }  // of each client

 private:
  void count(std::uint8_t client, bool take);
  void countClient(std::uint8_t client, bool take);
  void switchPower(bool on);

  MVK_lock lock_;
  Switch switch_;
  std::span<std::int8_t> counts_;
  std::int8_t total_ = 0;
  std::uint8_t clients_ = 0;

  // For a debugger, in microseconds.
  std::uint64_t switchedOn_ = 0;
  std::uint64_t switchedOff_ = 0;
  std::uint64_t lastTimeOn_ = 0;
  std::uint64_t lastTimeOff_ = 0;
};
