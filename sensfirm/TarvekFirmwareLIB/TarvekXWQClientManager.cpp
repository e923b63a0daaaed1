/*
 * Keeps up to four client services, each with the events it subscribed to, and passes the radar's
 * mode and state on to them. A dispatch picks its receivers under the lock and calls them after
 * releasing it. A state goes to every subscriber when it has changed, and otherwise only to those
 * marked pending since they subscribed. A mode goes out only when it changes, so a new subscriber
 * learns the present one through modeEvent().
 */
#include "sensfirm/TarvekFirmwareLIB/TarvekXWQClientManager.h"

#include <algorithm>

#include "sensfirm/TarvekFirmwareLIB/tarvek_log.h"
#include "sensfirm/Vnx/radar/ProximitySubscription.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {
constexpr char kSource[] = "TarvekXWQClientManager";
}

VnxStatus TarvekXWQClientManager::add(VnxServiceRow* client, Event event) {
  tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Adding client : %p", static_cast<void*>(client));
  const ScopedLock guard(&lock_);
  auto found = std::ranges::find(clients_, client, &Client::row);
  // A client keeps one slot for both events. Only an unknown one takes a free slot, whose row is
  // null.
  if (found == clients_.end()) found = std::ranges::find(clients_, nullptr, &Client::row);
  if (found == clients_.end()) return VNX_ST_NO_ROOM;
  // This comes before the duplicate check, so a client that subscribes twice gets an error and
  // still receives the next state.
  found->pending |= event;  // also for a client that has restarted and knows nothing
  if (found->events & event) return VNX_ST_ERROR;
  found->row = client;
  found->events |= event;
  return VNX_ST_OK;
}

void TarvekXWQClientManager::remove(VnxServiceRow* client, Event event) {
  tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Removing client : %p", static_cast<void*>(client));
  const ScopedLock guard(&lock_);
  const auto found = std::ranges::find(clients_, client, &Client::row);
  if (found == clients_.end()) return;
  found->events &= static_cast<std::uint8_t>(~event);
  // The slot becomes free with its last event. Until then the client stays for the other one.
  if (!found->events) *found = {};
}

std::uint32_t TarvekXWQClientManager::stateSubscribers() {
  const ScopedLock guard(&lock_);
  return static_cast<std::uint32_t>(std::ranges::count_if(clients_, [](const Client& c) { return c.events & kState; }));
}

std::array<std::uint8_t, 2> TarvekXWQClientManager::modeEvent() {
  const ScopedLock guard(&lock_);
  return {ProximitySubscription::kMode, mode_};
}

void TarvekXWQClientManager::dispatchMode(std::uint8_t mode) {
  {
    const ScopedLock guard(&lock_);
    // mode_ begins at 0, so a first mode of 0 isn't sent.
    if (mode == mode_) return;
    mode_ = mode;
  }
  const std::uint64_t start = Vnx_get_current_timestamp();
  const std::uint8_t event[] = {ProximitySubscription::kMode, mode};
  if (dispatch(kMode, true, event))
    tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Detection mode event dispatched to XWQ clients, took %llu us",
               static_cast<unsigned long long>(Vnx_get_current_timestamp() - start));
}

void TarvekXWQClientManager::dispatchState(std::uint16_t state, std::span<const std::uint8_t> event) {
  const std::uint64_t start = Vnx_get_current_timestamp();
  // state_ is used here alone and without the lock, so calls must not overlap.
  const bool hasChanged = state != state_;
  state_ = state;
  if (dispatch(kState, hasChanged, event))
    tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Prox state event dispatched to XWQ clients, took %llu us",
               static_cast<unsigned long long>(Vnx_get_current_timestamp() - start));
}

// Clients have locks of their own, with which they subscribe: ours is free while they are called.
bool TarvekXWQClientManager::dispatch(Event event, bool toAll, std::span<const std::uint8_t> message) {
  std::array<VnxServiceRow*, kClients> receivers;
  std::uint32_t count = 0;
  {
    const ScopedLock guard(&lock_);
    for (Client& client : clients_) {
      if (!(client.events & event) || (!toAll && !(client.pending & event))) continue;
      // The mark goes before the sending, whose result isn't looked at: an unchanged state isn't
      // offered again.
      client.pending &= static_cast<std::uint8_t>(~event);
      receivers[count++] = client.row;
    }
  }
  for (VnxServiceRow* receiver : std::span(receivers).first(count))
    Vnx_service_send_data(receiver, message.data(), static_cast<std::uint32_t>(message.size()));
  return count;
}
