/*
 * Turns a channel table in shared memory into host-side rings and empties them whenever the
 * firmware rings their group's doorbell. Each entry taken is logged or kept as an arrival and,
 * unless it is one of the host's own messages coming back, queued until reply puts an answer in
 * the ring. Pointers to a HostChannel end with open or close, which empty the deque.
 */
#include "standins/camhost/HostChannels.h"

#include <algorithm>
#include <cstring>

namespace camhost {
namespace {

// A name may fill the whole field without a terminating zero.
std::string nameOf(const sChannelDescriptor& descriptor) {
  return {descriptor.name, strnlen(descriptor.name, sizeof descriptor.name)};
}

}  // namespace

HostChannels::HostChannels(machine::Machine& machine, HostPort& port, SharedWindow& window, FirmwareLog& log,
                           Complaint complaint)
    : complain(std::move(complaint)), machine_(machine), port_(port), window_(window), log_(log) {
  // The host wakes after the firmware's access, not within it.
  port.onDoorbell = [this](unsigned group) { machine_.clock.after(0, [this, group] { service(group); }); };
}

void HostChannels::open(std::uint32_t table) {
  close();
  for (std::uint32_t i = 0; i < HostHandshake::kChannels; ++i) {
    const auto* descriptor = window_.at<sChannelDescriptor>(table + i * sizeof(sChannelDescriptor));
    if (!descriptor) return complain("the channel table lies outside the shared memory");
    // Widened to 64 bits first, so that a huge entry count can't wrap to a small size that would
    // pass the check.
    const std::uint64_t bytes = std::uint64_t{descriptor->entries} * sizeof(sRingEntry);
    auto* entries = reinterpret_cast<sRingEntry*>(window_.at(descriptor->ring, bytes));
    if (!entries || !bytes || descriptor->ring % sizeof(sRingEntry))
      return complain("the ring of channel " + std::to_string(i) + " is not in shared memory");

    HostChannel& channel = channels_.emplace_back();
    channel.name = nameOf(*descriptor);
    channel.type = descriptor->type;
    channel.group = descriptor->group;
    channel.ring = HostRing(entries, descriptor->entries, descriptor->type);
    // In this direction the host sends first, so it starts out holding all entries. Other rings
    // are left as they are in memory.
    if (channel.type == sChannelDescriptor::HostToFirmware) channel.ring.initialise();
  }
}

HostChannel* HostChannels::find(const std::string& name) {
  const auto found = std::ranges::find(channels_, name, &HostChannel::name);
  return found == channels_.end() ? nullptr : &*found;
}

void HostChannels::service(unsigned group) {
  for (HostChannel& channel : channels_) {
    if (channel.group != group) continue;
    while (const auto message = channel.ring.take()) receive(channel, *message);
  }
}

void HostChannels::receive(HostChannel& channel, const RingMessage& message) {
  if (channel.type == sChannelDescriptor::OneWay)
    logLine(message);
  else
    channel.arrivals.push_back({message, contentOf(channel, message)});
  if (channel.type == sChannelDescriptor::HostToFirmware) return;

  channel.unanswered.push_back(message);
  if (!channel.replyTicks) return;
  // The channel is looked up again by name, since open or close may have destroyed it meanwhile.
  // The reply goes to the oldest unanswered message, which need not be the one that set this
  // timer.
  machine_.clock.after(*channel.replyTicks, [this, name = channel.name] {
    if (HostChannel* known = find(name)) reply(*known);
  });
}

void HostChannels::logLine(const RingMessage& message) {
  const auto* text = reinterpret_cast<const char*>(window_.at(message.address, message.first));
  if (!text) return complain("a line of the log lies outside the shared memory");
  log_.add({text, strnlen(text, message.first)});
}

// Only the firmware's own messages change after they were returned.
std::vector<std::uint8_t> HostChannels::contentOf(const HostChannel& channel, const RingMessage& message) {
  if (channel.type != sChannelDescriptor::FirmwareToHost || !message.address) return {};
  const std::uint8_t* content = window_.at(message.address, message.first);
  if (content) return {content, content + message.first};
  complain("a message on " + channel.name + " lies outside the shared memory");
  return {};
}

bool HostChannels::reply(HostChannel& channel, const std::optional<RingMessage>& given) {
  if (channel.unanswered.empty()) return false;
  const RingMessage message = channel.unanswered.front();
  channel.unanswered.pop_front();
  // A given reply bypasses usualReply, and with it any change to the granted memory and the call
  // of serve.
  channel.ring.give(given ? *given : usualReply(channel, message));
  if (channel.type == sChannelDescriptor::FirmwareToHost) port_.ring(channel.group);
  return true;
}

RingMessage HostChannels::usualReply(const HostChannel& channel, const RingMessage& message) {
  if (channel.type == sChannelDescriptor::OneWay) return {};
  if (channel.name == "SHAREDMALLOC") return grantMemory(message);
  if (channel.name == "IO_T2H" && serve) serve(message.address);
  return {message.address, message.second, 0};  // the second word is the reply's length
}

// A region is named by its first page.
RingMessage HostChannels::grantMemory(const RingMessage& request) {
  // Three requests share one shape: an address frees that region, a size of 0 asks about the
  // region at page second, and otherwise first bytes are allocated. For {0, 0, 5} the address is 5
  // * kPageBytes; the reply holds it, the region's size and 5, or 0 for both address and size if
  // sizeOf gives 0.
  if (request.address) {
    window_.free(request.address);
    return {request.address, 0, 0};
  }
  if (request.first == 0) {
    const std::uint32_t address = request.second * SharedWindow::kPageBytes;
    const auto size = static_cast<std::uint32_t>(window_.sizeOf(address));
    return {size ? address : 0, size, request.second};
  }
  const std::uint32_t address = window_.allocate(request.first, SharedWindow::kPageBytes);
  // If nothing could be allocated, address and page are both 0 while the size is repeated.
  return {address, request.first, address / SharedWindow::kPageBytes};
}

}  // namespace camhost
