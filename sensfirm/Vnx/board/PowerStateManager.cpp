#include "sensfirm/Vnx/board/PowerStateManager.h"

#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_panic.h"

std::uint8_t PowerStateManager::newClient() {
  if (!shared) return kNoClient;
  if (shared->clients_ >= shared->counts_.size()) Vnx_panic_assert("ClientIdManager", 27);
  return shared->clients_++;
}

void PowerStateManager::netRefCount(std::uint8_t client, bool take) {
  if (shared) shared->count(client, take);
}

void PowerStateManager::count(std::uint8_t client, bool take) {
  if (!switch_) MVK_panic("PSM: No Power State Function Provided");
  const MVK_lock_guard guard(&lock_);
  total_ += take ? 1 : -1;
  if (total_ < 0) MVK_panic("PSM: Imbalance in netRefCount");
  countClient(client, take);
  if (total_ == (take ? 1 : 0)) switchPower(take);
}

void PowerStateManager::countClient(std::uint8_t client, bool take) {
  if (client >= counts_.size()) MVK_panic("PSM: Unknown Client Type %d", client);
  counts_[client] += take ? 1 : -1;
  if (counts_[client] < 0) MVK_panic("PSM: Imbalance in Power State Calls Client Type %d Request %d", client, take);
}

void PowerStateManager::switchPower(bool on) {
  switch_(on);
  const std::uint64_t now = Vnx_get_current_timestamp();
  if (on) {
    lastTimeOff_ = now - switchedOff_;
    switchedOn_ = now;
  } else {
    lastTimeOn_ = now - switchedOn_;
    switchedOff_ = now;
  }
}
