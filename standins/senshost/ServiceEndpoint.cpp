#include "standins/senshost/ServiceEndpoint.h"

#include "standins/senshost/Host.h"

namespace senshost {
namespace {

constexpr unsigned kTypeShift = 48;
constexpr std::uint64_t kPayload = (std::uint64_t{1} << kTypeShift) - 1;
constexpr std::uint64_t kUnit = 64;

constexpr std::uint64_t field(std::uint64_t message, unsigned shift) { return (message >> shift & 0xffff) * kUnit; }

void readAll(SharedRing& ring, std::deque<SharedRing::Record>& records) {
  if (!ring) return;
  while (auto record = ring.read()) records.push_back(std::move(*record));
}

}  // namespace

ServiceEndpoint::ServiceEndpoint(HostMessages& messages, machine::SharedMemory& memory, std::uint32_t number)
    : messages_(messages), memory_(memory), number_(number) {
  messages.serve(number, [this](std::uint64_t message) { handle(message); });
}

void ServiceEndpoint::send(std::uint8_t type, std::uint64_t payload) {
  messages_.send(number_, std::uint64_t{type} << kTypeShift | payload);
}

bool ServiceEndpoint::request(std::uint32_t key, std::string bytes) {
  if (!requestRing_ || !requestRing_.write({key, 0, std::move(bytes)})) return false;
  send(0xa2);
  return true;
}

void ServiceEndpoint::resume() {
  asleep = false;
  send(0xa3);
}

void ServiceEndpoint::readReports() {
  readAll(reportRing_, reports);
  readAll(historyRing_, history);
}

void ServiceEndpoint::handle(std::uint64_t message) {
  const auto type = static_cast<std::uint8_t>(message >> kTypeShift);
  heard.push_back(type);
  switch (type) {
    case 0x80:
      return send(0xa0);
    case 0x85:
      if (asleep) wakes.push_back(static_cast<std::uint32_t>(message & kPayload));
      return readReports();
    case 0x86:
      return readReports();
    case 0x87:
      asleep = true;
      return;
    case 0x88:
      return send(0xa5);
    case 0x89:
      sharedSize_ = (message >> 16 & 0xffff'ffff) * kUnit;
      shared_ = memory_.allocate(sharedSize_, Host::kBufferAlignment);
      return send(0xa1, shared_);
    case 0x8a:
      requestRing_ = place(message);
      return;
    case 0x8b:
      reportRing_ = place(message);
      return;
    case 0x8c:
      historyRing_ = place(message);
      return;
    default:
      onComplaint("endpoint " + std::to_string(number_) + " sent the unknown message " + std::to_string(message));
  }
}

SharedRing ServiceEndpoint::place(std::uint64_t message) const {
  const std::uint64_t offset = field(message, 32);
  const std::uint64_t size = field(message, 16);
  if (size && offset + size <= sharedSize_) return SharedRing(memory_.at(shared_ + offset, size));
  onComplaint("endpoint " + std::to_string(number_) + " has a ring outside of its memory");
  return {};
}

}  // namespace senshost
