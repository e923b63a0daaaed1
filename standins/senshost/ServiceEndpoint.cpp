/*
 * Speaks for the host in the message protocol of one endpoint. A message has its type from bit 48
 * on and its payload below. The firmware first asks for memory, then says where in it each ring
 * lies; from then on its notices make the host empty the report and history rings into queues.
 * Requests go the other way: a record into the request ring, then a message that announces it.
 */
#include "standins/senshost/ServiceEndpoint.h"

#include "standins/senshost/HostMemory.h"

namespace senshost {
namespace {

constexpr unsigned kTypeShift = 48;
constexpr std::uint64_t kPayload = (std::uint64_t{1} << kTypeShift) - 1;
constexpr std::uint64_t kUnit = 64;  // bytes, of sizes and offsets

enum FromFirmware : std::uint8_t {
  kHello = 0x80,
  kNotify = 0x85,
  kResumed = 0x86,
  kSuspended = 0x87,
  kEnable = 0x88,
  kNeedMemory = 0x89,
  kRequestRing = 0x8a,
  kReportRing = 0x8b,
  kHistoryRing = 0x8c,
};
enum FromHost : std::uint8_t {
  kHelloAnswer = 0xa0,
  kMemory = 0xa1,
  kRequests = 0xa2,
  kResume = 0xa3,
  kSuspend = 0xa4,
  kEnabled = 0xa5,
};

void readAll(SharedRing& ring, std::deque<SharedRing::Record>& records) {
  // A ring that hasn't been placed yet has no memory to read.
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
  // The ring is tested first because write() would use its null memory. A failed write sends no
  // message.
  if (!requestRing_ || !requestRing_.write({key, 0, std::move(bytes)})) return false;
  send(kRequests);
  return true;
}

void ServiceEndpoint::suspend() { send(kSuspend); }

void ServiceEndpoint::resume() {
  asleep = false;
  send(kResume);
}

void ServiceEndpoint::neglect(bool on) {
  isNeglected_ = on;
  // isNeglected_ is already cleared here; otherwise readReports() would only note the news again.
  if (!on && std::exchange(hasNews_, false)) readReports();
}

void ServiceEndpoint::readReports() {
  // While neglected, remembers that there is something to read and leaves it in the rings.
  hasNews_ = isNeglected_;
  if (isNeglected_) return;
  readAll(reportRing_, reports);
  readAll(historyRing_, history);
}

void ServiceEndpoint::handle(std::uint64_t message) {
  const auto type = static_cast<std::uint8_t>(message >> kTypeShift);
  heard.push_back(type);
  switch (type) {
    case kHello:
      return send(kHelloAnswer);
    case kNotify:
      if (asleep) wakes.push_back(static_cast<std::uint32_t>(message & kPayload));
      return readReports();
    case kResumed:
      return readReports();
    case kSuspended:
      asleep = true;
      return;
    case kEnable:
      return send(kEnabled);
    case kNeedMemory:
      // Bits 16 to 47 count units of 64 bytes: 256 units are 16384 bytes.
      sharedSize_ = (message >> 16 & 0xffff'ffff) * kUnit;
      shared_ = memory_.allocate(sharedSize_, HostMemory::kPageBytes);
      return send(kMemory, shared_);
    case kRequestRing:
      requestRing_ = place(message);
      return;
    case kReportRing:
      reportRing_ = place(message);
      return;
    case kHistoryRing:
      historyRing_ = place(message);
      return;
    default:
      onComplaint("endpoint " + std::to_string(number_) + " sent the unknown message " + std::to_string(message));
  }
}

SharedRing ServiceEndpoint::place(std::uint64_t message) const {
  const std::uint64_t offset = (message >> 32 & 0xffff) * kUnit;
  const std::uint64_t size = (message >> 16 & 0xffff) * kUnit;
  // An offset of 2 and a size of 4 units cover bytes 128 to 383, so at least 384 must be shared.
  // Before any memory is given sharedSize_ is 0, and every ring is refused.
  if (size && offset + size <= sharedSize_) return SharedRing(memory_.at(shared_ + offset, size));
  onComplaint("endpoint " + std::to_string(number_) + " has a ring outside of its memory");
  return {};
}

}  // namespace senshost
