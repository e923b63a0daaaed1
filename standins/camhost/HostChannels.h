#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "standins/camhost/FirmwareLog.h"
#include "standins/camhost/HostPort.h"
#include "standins/camhost/HostRing.h"
#include "standins/camhost/SharedWindow.h"

namespace camhost {

struct HostChannel {
  struct Arrival {
    RingMessage message;
    std::vector<std::uint8_t> content;  // what the message pointed to when it came
  };

  std::string name;
  std::uint32_t type = 0;
  std::uint32_t group = 0;
  HostRing ring;
  std::optional<std::uint64_t> replyTicks = 0;  // how long a message waits for its reply; nothing: until told
  std::deque<RingMessage> unanswered;
  std::deque<Arrival> arrivals;  // for whoever plays the host
};

// The host's end of the channels. It reads them when the firmware rings, and by itself grants memory, returns the
// firmware's messages and keeps the log.
class HostChannels {
 public:
  using Complaint = std::function<void(const std::string&)>;

  static constexpr std::uint32_t kBufferList = 1u << 28;  // in the second word on BUF_H2T: the address is a message's

  HostChannels(machine::Machine& machine, HostPort& port, SharedWindow& window, FirmwareLog& log, Complaint complaint);

  const Complaint complain;  // about the firmware

  std::function<void(std::uint32_t record)> serve;  // does what the firmware asks on IO_T2H, before the usual reply

  void open(std::uint32_t table);
  void close() { channels_.clear(); }

  HostChannel* find(const std::string& name);  // null when unknown
  const std::deque<HostChannel>& all() const { return channels_; }

  // Gives the oldest unanswered message back, with the usual reply or the given one. False when there is none.
  bool reply(HostChannel& channel, const std::optional<RingMessage>& reply = std::nullopt);

 private:
  void service(unsigned group);
  void receive(HostChannel& channel, const RingMessage& message);
  void logLine(const RingMessage& message);
  std::vector<std::uint8_t> contentOf(const HostChannel& channel, const RingMessage& message);
  RingMessage usualReply(const HostChannel& channel, const RingMessage& message);
  RingMessage grantMemory(const RingMessage& request);

  machine::Machine& machine_;
  HostPort& port_;
  SharedWindow& window_;
  FirmwareLog& log_;
  std::deque<HostChannel> channels_;  // which are pointed to
};

}  // namespace camhost
