#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/Vnx/util/ScopedLock.h"

struct VnxServiceRow;

// The services that want to know what the radar sees. Any thread may add and remove them, the radar's sends.
class TarvekXWQClientManager {
 public:
  enum Event : std::uint8_t { kState = 1, kMode = 2 };

  VnxStatus add(VnxServiceRow* client, Event event);
  void remove(VnxServiceRow* client, Event event);
  std::uint32_t stateSubscribers();

  void dispatchMode(std::uint8_t mode);
  void dispatchState(std::uint16_t state, std::span<const std::uint8_t> event);  // to new ones, or all if it changed
  std::array<std::uint8_t, 2> modeEvent();                                       // the latest

 private:
  static constexpr std::uint32_t kClients = 4;
  struct Client {
    VnxServiceRow* row;  // null: free
    std::uint8_t events;
    std::uint8_t pending;
  };

  bool dispatch(Event event, bool toAll, std::span<const std::uint8_t> message);

  MVK_lock lock_;
  std::array<Client, kClients> clients_ = {};
  std::uint8_t mode_ = 0;
  std::uint16_t state_ = 0;
};
