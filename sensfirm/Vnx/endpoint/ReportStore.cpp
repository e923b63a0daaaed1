/*
 * Keeps reports in one block of memory as a list linked by offsets, oldest first. keep appends
 * behind the newest entry, and replay walks the list, hands entries on and unlinks them. An
 * unlinked entry in front or in the middle leaves a gap that isn't filled while later entries
 * remain. One lock guards the list and the memory.
 */
#include "sensfirm/Vnx/endpoint/ReportStore.h"

#include <cstring>

#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr std::uint32_t kFillingUpPercent = 75;

}  // namespace

// Call with the lock held. An entry at 0 with 5 bytes of payload ends at 33, so the next one
// begins at 36, aligned for Entry.
std::uint32_t ReportStore::end() {
  if (newest_ == kNone) return 0;
  return (newest_ + sizeof(Entry) + at(newest_).length + 3) & ~3u;
}

bool ReportStore::isFillingUp() {
  const MVK_lock_guard guard(&lock_);
  // Gaps between the oldest entry and the end count as used. The limit is reached at 12288 of
  // 16384 bytes.
  return oldest_ != kNone && (end() - oldest_) * 100 >= kCapacity * kFillingUpPercent;
}

std::optional<std::uint32_t> ReportStore::wakeValueFor(const HostEndpoint* endpoint) {
  const MVK_lock_guard guard(&lock_);
  for (std::uint16_t offset = oldest_; offset != kNone; offset = at(offset).next) {
    // Reports that just go to the history don't wake the host, so they are passed over.
    const EndpointStore::Report report = at(offset).report;
    if (report.endpoint == endpoint && report.mode == EndpointStore::kDeliver) return report.wakeValue;
  }
  return std::nullopt;
}

bool ReportStore::keep(const EndpointStore::Report& report, VnxBuffers buffers) {
  const MVK_lock_guard guard(&lock_);
  std::uint64_t length = 0;
  for (const VnxBuffer& buffer : buffers) length += buffer.length;
  // Fits into 16 bits, since the end is at most 0x4000, which also keeps it apart from kNone.
  const auto offset = static_cast<std::uint16_t>(end());
  if (offset + sizeof(Entry) + length > kCapacity) return false;

  at(offset) = {report, kNone, static_cast<std::uint16_t>(length)};
  std::uint8_t* to = memory_ + offset + sizeof(Entry);
  for (const VnxBuffer& buffer : buffers) {
    if (buffer.length) std::memcpy(to, buffer.data, buffer.length);
    to += buffer.length;
  }
  if (newest_ == kNone)
    oldest_ = offset;
  else
    at(newest_).next = offset;
  newest_ = offset;
  return true;
}

std::uint32_t ReportStore::replay(const HostEndpoint* endpoint, std::uint32_t maximum) {
  std::uint32_t replayed = 0;
  // Logs after replayLocked has released the lock.
  if (const HostEndpoint* failed = replayLocked(endpoint, maximum, &replayed))
    Vnx_log(1, "EndpointStore", 218, "sendToHistorical failed; ep=%p (%s)", static_cast<const void*>(failed),
            failed->name);
  return replayed;
}

// Returns the last endpoint whose history took no report.
const HostEndpoint* ReportStore::replayLocked(const HostEndpoint* endpoint, std::uint32_t maximum,
                                              std::uint32_t* replayed) {
  const MVK_lock_guard guard(&lock_);
  const HostEndpoint* failed = nullptr;
  std::uint16_t previous = kNone;
  std::uint16_t next;
  // A maximum of 0 means no limit, and a null endpoint means all of them.
  for (std::uint16_t offset = oldest_; offset != kNone && (!maximum || *replayed < maximum); offset = next) {
    next = at(offset).next;
    const HostEndpoint* owner = at(offset).report.endpoint;
    if (endpoint && owner != endpoint) {
      previous = offset;
      continue;
    }
    if (!send(offset)) failed = owner;
    // A report that the history refused is counted and unlinked as well, so it isn't tried again.
    ++*replayed;
    if (previous == kNone)
      oldest_ = next;
    else
      at(previous).next = next;
    // With the newest entry gone, end() moves back to the one before it, or to 0 when the list is
    // empty.
    if (next == kNone) newest_ = previous;
  }
  return failed;
}

// False when the history takes no more.
bool ReportStore::send(std::uint16_t offset) {
  const EndpointStore::Report report = at(offset).report;
  const VnxBuffer payload{memory_ + offset + sizeof(Entry), at(offset).length};
  // Only this path can return false. Delivered reports are marked as replayed and keep their own
  // flags and wake value.
  if (report.mode != EndpointStore::kDeliver) return report.endpoint->store->sendToHistory(report.key, {&payload, 1});
  report.endpoint->enqueueReport(report.key, {&payload, 1}, report.flags | VNX_FLAG_REPLAYED, report.wakeValue);
  return true;
}
