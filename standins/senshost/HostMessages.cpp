/*
 * Holds back what the host sends until the mailbox has room, and passes each received entry to its
 * endpoint's handler, or else to onUnserved.
 */
#include "standins/senshost/HostMessages.h"

namespace senshost {
namespace {

constexpr std::uint64_t kLatency = 5 * machine::Clock::kTicksPerMicrosecond;

}  // namespace

HostMessages::HostMessages(machine::Machine& machine, Mailbox& mailbox) : machine_(machine), mailbox_(mailbox) {
  mailbox.onRoom = [this] { flush(); };
  mailbox.onEntry = [this] {
    // One read takes all entries that have come by then, so while it is due, reading_ keeps later
    // entries from scheduling another.
    if (!reading_) machine_.clock.after(kLatency, [this] { read(); });
    reading_ = true;
  };
  mailbox.listen();
}

void HostMessages::send(std::uint32_t endpoint, std::uint64_t payload) {
  waiting_.push_back({payload, endpoint});
  // Even with room the message goes through the queue, or it would overtake older ones.
  flush();
}

void HostMessages::flush() {
  while (!waiting_.empty() && !mailbox_.full()) {
    const Mailbox::Entry entry = waiting_.front();
    waiting_.pop_front();
    mailbox_.send(entry);
  }
}

void HostMessages::read() {
  while (const std::optional<Mailbox::Entry> entry = mailbox_.receive()) {
    const auto handler = handlers_.find(entry->endpoint);
    if (handler != handlers_.end())
      handler->second(entry->payload);
    else if (onUnserved)
      onUnserved(*entry);
  }
  reading_ = false;
}

}  // namespace senshost
