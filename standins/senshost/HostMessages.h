#pragma once

#include <deque>
#include <map>

#include "standins/senshost/Mailbox.h"

namespace senshost {

// The host's messages to and from the firmware's endpoints. The host reads what the firmware has sent a little later.
class HostMessages {
 public:
  using Handler = std::function<void(std::uint64_t payload)>;

  HostMessages(machine::Machine& machine, Mailbox& mailbox);

  void serve(std::uint32_t endpoint, Handler handler) { handlers_[endpoint] = std::move(handler); }
  std::function<void(const Mailbox::Entry&)> onUnserved;

  void send(std::uint32_t endpoint, std::uint64_t payload);  // as soon as there is room

 private:
  void read();
  void flush();

  machine::Machine& machine_;
  Mailbox& mailbox_;
  std::map<std::uint32_t, Handler> handlers_;
  std::deque<Mailbox::Entry> waiting_;
  bool reading_ = false;
};

}  // namespace senshost
