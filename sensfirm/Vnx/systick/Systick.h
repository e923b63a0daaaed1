#pragma once

#include <array>
#include <atomic>

#include "sensfirm/Vnx/service/VnxService.h"
#include "sensfirm/Vnx/systick/SystickSlot.h"
#include "sensfirm/kernel/MVK_lock.h"

// The service "systick", which ticks its clients.
class Systick final : public VnxService {
 public:
  enum Reason : std::uint32_t { kSensorTest = 1, kHost = 2 };

  Systick();
  static Systick* instance();  // stops the system when there is none

  SystickSlot* bind(SystickClient* client);
  // `run` false gives a reason to suspend the clients' watchdogs, true takes it back. They run while there is none.
  void setSuspended(bool run, Reason reason);

  void ready(RunLoop* runLoop) override;
  void broadcast(std::uint32_t event, MVK_argument first, MVK_argument second, MVK_argument third,
                 void* extra) override;
  void propertyChanged(MVK_argument key, MVK_argument value, MVK_argument size, void* extra) override;

 private:
  void sampled(std::uint64_t time, const void* source);

  std::array<SystickSlot, 8> slots_;
  MVK_lock lock_;                             // guards the binding
  std::atomic<std::uint32_t> suspended_ = 0;  // a bit for each reason
};
