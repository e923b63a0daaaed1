#include "sensfirm/Vnx/service/VnxPelgarExt.h"

#include <algorithm>
#include <mutex>

#include "sensfirm/Vnx/endpoint/EndpointAdapter.h"
#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/service/VnxService.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr std::uint8_t kMark = 0x4a;
constexpr std::size_t kFlushThreshold = 8;  // records
constexpr std::size_t kGroup = 7;           // records in one report

enum Kind : std::uint8_t {
  kFree = 0,
  kEvent = 1,
  kScalar = 2,
  kSum = 3,
  kBucket = 5,  // plus how often the value has occurred
  kFullBucket = 0xff,
};

enum Command : std::uint32_t { kFlush = 9, kEnable = 30 };

constexpr struct {
  std::uint32_t sendingCommand;  // flushes afterwards in any case
  std::uint32_t command;
  Kind kind;
} kCounting[] = {{19, 21, kEvent}, {20, 22, kScalar}, {8, 23, kSum}, {5, 24, kBucket}};

}  // namespace

VnxPelgarExt::VnxPelgarExt(VnxService* owner) : owner_(owner) { owner->addExtension(this); }

VnxStatus VnxPelgarExt::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void*,
                                       std::uint32_t* length) {
  const auto* counting = std::ranges::find_if(
      kCounting, [=](const auto& each) { return code == each.sendingCommand || code == each.command; });
  const bool counts = counting != std::end(kCounting);
  if (!counts && code != kFlush && code != kEnable) return VNX_ST_UNSUPPORTED;

  *length = 0;
  Sample sample;
  if (counts && !Vnx_read(input, inputLength, &sample)) return VNX_ST_BAD_ARGUMENT;
  const std::lock_guard guard(mutex_);
  if (code == kEnable) enabled_ = true;
  if (counts) count(counting->kind, sample);
  if (!counts || code == counting->sendingCommand || count_ >= kFlushThreshold) flush();
  return VNX_ST_OK;
}

void VnxPelgarExt::count(std::uint8_t kind, const Sample& sample) {
  constexpr int kLines[] = {0, 178, 203, 229};  // of the failure to find room, which buckets don't tell
  const auto isSame = [&](const Record& known) {
    if (known.key != sample.key) return false;
    if (kind != kBucket) return known.kind == kind;
    return known.value == sample.value && known.kind > kBucket && known.kind < kFullBucket;
  };
  const auto record =
      std::ranges::find_if(records_, [&](const Record& known) { return known.kind == kFree || isSame(known); });
  if (record == records_.end()) {
    if (kind != kBucket) Vnx_log_failure("vnxpelgarext", kLines[kind]);
    return;
  }
  if (record->kind == kFree) {
    *record = {.mark = kMark, .kind = kind, .key = static_cast<std::uint8_t>(sample.key), .value = 0};
    ++count_;
  }
  if (kind == kSum) record->value += sample.value;
  if (kind == kScalar || kind == kBucket) record->value = sample.value;
  if (kind == kBucket) ++record->kind;
}

void VnxPelgarExt::flush() {
  if (!enabled_ || !owner_->endpoint()) return;
  const std::span used = std::span(records_).first(count_);
  for (std::size_t i = 0; i < used.size(); i += kGroup)
    send(used.subspan(i, std::min(kGroup, used.size() - i)), static_cast<std::uint16_t>(i));
  std::ranges::fill(used, Record{});
  count_ = 0;
}

void VnxPelgarExt::send(std::span<const Record> group, std::uint16_t firstIndex) const {
  VnxPacketHeader headers[kGroup];
  VnxBuffer buffers[2 * kGroup];
  for (std::size_t i = 0; i < group.size(); ++i) {
    Vnx_packet_header_init(&headers[i], VNX_REPORT_AGGREGATE, sizeof(Record), VNX_KIND_REPORT,
                           static_cast<std::uint16_t>(firstIndex + i));
    buffers[2 * i] = {&headers[i], sizeof headers[i]};
    buffers[2 * i + 1] = {&group[i], sizeof group[i]};
  }
  owner_->endpoint()->adapter->sendReport(owner_->record(), 0, VNX_FLAG_STORE, {buffers, 2 * group.size()});
}
