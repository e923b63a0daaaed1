#include "sensfirm/Vnx/profile/Profiler.h"

#include <algorithm>
#include <utility>

#include "sensfirm/Vnx/profile/ProfileService.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr char kSource[] = "profile";
constexpr std::size_t kValues = 6;  // of a record

VnxStatus refuse(VnxStatus status, int line) {
  Vnx_log_failure(kSource, line, status);
  return status;
}

Profiler* find(Profiler::Index index, std::uint32_t group, std::uint32_t code) {
  Profiler* profiler = ProfileService::profiler(index);
  return profiler && profiler->isEnabled(group, code) ? profiler : nullptr;
}

}  // namespace

Profiler::Profiler(ProfileService* service, Index index, std::size_t items)
    : service_(service), index_(index), items_(storage_.data(), items) {
  service->add(index, this);
}

bool Profiler::isEnabled(std::uint32_t group, std::uint32_t code) const {
  return group < items_.size() && code < 32 && items_[group] >> code & 1;
}

void Profiler::reset() {
  std::ranges::fill(items_, 0);
  enabled_ = false;
}

VnxStatus Profiler::configure(const Entry& entry) {
  if (entry.profiler != index_) return refuse(VNX_ST_BAD_ARGUMENT, 67);
  if (entry.item >= items_.size()) return refuse(VNX_ST_BAD_ARGUMENT, 68);
  std::uint32_t& item = items_[entry.item];
  switch (entry.operation) {
    case Entry::kSet: {
      const std::uint32_t before = std::exchange(item, entry.value);
      const VnxStatus status = apply(entry);
      if (status == VNX_ST_OK) break;
      item = before;
      return refuse(status, 79);
    }
    case Entry::kClear:
      if (const VnxStatus status = apply(entry)) return refuse(status, 85);
      item = 0;
      break;
    case Entry::kClearAll:
      if (const VnxStatus status = apply(entry)) return refuse(status, 92);
      reset();
      break;
  }
  enabled_ = std::ranges::any_of(items_, [](std::uint32_t value) { return value != 0; });
  return VNX_ST_OK;
}

VnxStatus Profiler::describe(std::span<Entry> out, std::uint32_t* count) {
  *count = 0;
  for (std::uint32_t i = 0; i < items_.size(); ++i) {
    if (!items_[i]) continue;
    if (*count == out.size()) return VNX_ST_NO_MEMORY;
    Entry& entry = out[(*count)++];
    entry = {.profiler = index_, .item = i, .operation = !enabled_, .value = items_[i], .own = {}};
    fillDescription(&entry);
  }
  return VNX_ST_OK;
}

void Profiler::logEvent(Index profiler, std::uint32_t group, std::uint32_t code, std::uint32_t value,
                        std::uint32_t second, std::uint32_t third, std::uint32_t fourth, std::uint32_t fifth) {
  Profiler* self = find(profiler, group, code);
  if (!self) return;
  const std::uint32_t values[kValues] = {value, code, second, third, fourth, fifth};
  self->logValues(ProfileRecord::word(profiler, group, code, ProfileRecord::kValues), ProfileService::nextSequence(),
                  ProfileService::timestamp(), values);
}

void Profiler::logData(Index profiler, std::uint32_t group, std::uint32_t code, std::uint32_t tag, const void* data,
                       std::size_t length) {
  Profiler* self = find(profiler, group, code);
  if (!self) return;
  struct {
    std::uint16_t tag;
    std::uint16_t total;
    std::uint16_t length;
    std::uint16_t offset;
    std::uint8_t data[24];
  } chunk{static_cast<std::uint16_t>(tag), static_cast<std::uint16_t>(length), 0, 0, {}};
  std::size_t offset = 0;
  do {
    const std::size_t count = std::min(length - offset, sizeof chunk.data);
    chunk.length = static_cast<std::uint16_t>(count);
    chunk.offset = static_cast<std::uint16_t>(offset);
    std::ranges::fill(chunk.data, 0);
    if (count) std::memcpy(chunk.data, static_cast<const std::uint8_t*>(data) + offset, count);
    ProfileRecord record = ProfileService::newRecord(ProfileRecord::word(profiler, group, code, ProfileRecord::kData));
    record.set(chunk);
    self->append(record);
    offset += count;
  } while (offset < length);
}

void Profiler::logValues(std::uint32_t event, std::uint32_t sequence, std::uint64_t time,
                         std::span<const std::uint32_t> values) {
  if (values.size() > kValues) Vnx_panic_assert(kSource, 202, values.size());
  ProfileRecord record{.event = event, .sequence = sequence, .time = time};
  if (!values.empty()) std::memcpy(record.payload, values.data(), values.size_bytes());
  append(record);
}

void Profiler::append(const ProfileRecord& record) {
  service_->enqueue(record);
  checkFlush();
}

void Profiler::checkFlush() { service_->drainWhenFull(); }
