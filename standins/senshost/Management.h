#pragma once

#include <functional>

#include "standins/senshost/HostMessages.h"

namespace senshost {

// The host's side of the link management. It answers the firmware's hello, opens the endpoints that the host serves,
// and then says that the host is awake.
class Management {
 public:
  // Power states have the protocol's codes.
  static constexpr std::uint32_t kAwake = 0x20;
  static constexpr std::uint32_t kRetention = 0x201;

  explicit Management(HostMessages& messages);

  std::uint64_t served = ~std::uint64_t{0};  // a bit for each endpoint
  std::uint32_t state = kAwake;              // the host's, after the next hello; see setState()

  void setState(std::uint32_t code);
  void requestState(std::uint32_t code);  // of the firmware
  void keepAwake(bool hold);
  void openEndpoint(std::uint32_t number, bool open);
  void ping(std::uint32_t value);

  // What the firmware says. Each is also the last value.
  std::function<void(std::uint32_t code)> onReport;
  std::uint32_t reported = 0;
  std::uint32_t acknowledged = 0;
  std::uint32_t pinged = 0;
  std::uint64_t endpoints = 0;

 private:
  void take(std::uint64_t message);
  void connect(std::uint64_t map);
  void send(std::uint64_t type, std::uint64_t payload);

  HostMessages& messages_;
  std::uint32_t told_ = 0;  // the host's state as the firmware knows it
};

}  // namespace senshost
