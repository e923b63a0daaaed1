#include "sensfirm/Vnx/profile/SmartCoverProfiler.h"

#include <algorithm>

#include "sensfirm/Vnx/profile/ProfileService.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/kernel/MVK_thread.h"

namespace {

constexpr std::uint32_t kSnapshotGroup = 0;
constexpr std::uint32_t kCodedGroup = 3;  // its events tell their first word apart

using DeviceState = std::array<std::uint8_t, 32>;

DeviceState readState(VnxServiceRow* service) {
  constexpr std::uint32_t kPropertyDeviceInfo = 69;
  DeviceState state = {};
  std::uint32_t length = sizeof state;
  if (service) Vnx_service_get_property(service, kPropertyDeviceInfo, state.data(), &length);
  return state;
}

std::uint32_t threadName() {
  std::uint64_t name = 0;
  return MVK_thread_get_info(nullptr, MVK_THREAD_NAME, &name) == MVK_ST_OK ? static_cast<std::uint32_t>(name) : 0;
}

}  // namespace

VnxStatus SmartCoverProfiler::ready(RunLoop*, ProfileHeap*) {
  constexpr std::uint32_t kConsumerPage = 12;
  constexpr std::uint32_t kConsumerControl = 1;
  Vnx_service_find(kConsumerPage, kConsumerControl, &services_[kButtons]);
  Vnx_service_find_by_name("mux", &services_[kMux]);
  Vnx_service_find_by_name("arc", &services_[kArc]);
  Vnx_service_find_by_name("btmspk", &services_[kSpeaker]);
  return VNX_ST_OK;
}

void SmartCoverProfiler::logSnapshotEvent(std::uint32_t group, std::uint32_t first, std::uint32_t second,
                                          std::uint32_t third, std::uint32_t fourth, std::uint32_t fifth) {
  auto* self = static_cast<SmartCoverProfiler*>(ProfileService::profiler(kSmartCover));
  if (!self || !self->isEnabled(group, 0)) return;
  const std::uint32_t sequence = ProfileService::nextSequence();
  const std::uint64_t time = ProfileService::timestamp();
  const std::uint32_t code = group == kCodedGroup ? first : 0;
  const std::uint32_t values[] = {first, threadName(), second, third, fourth, fifth};
  self->logValues(ProfileRecord::word(kSmartCover, group, code, ProfileRecord::kValues), sequence, time, values);
  if (group == kSnapshotGroup && self->services_[kButtons]) self->takeSnapshots(sequence, time);
}

void SmartCoverProfiler::takeSnapshots(std::uint32_t sequence, std::uint64_t time) {
  constexpr std::size_t kFirstBytes = 21;
  constexpr std::size_t kButtonBytes = 6;  // further ones, in the second snapshot
  constexpr std::size_t kRouteBytes = 7;
  const ProfileRecord empty{
      .event = ProfileRecord::word(kSmartCover, 0, 1, ProfileRecord::kSnapshot), .sequence = sequence, .time = time};
  const DeviceState buttons = readState(services_[kButtons]);
  ProfileRecord first = empty;
  std::copy_n(buttons.begin(), kFirstBytes, first.payload);
  hold(&held_[0], first);

  ProfileRecord second = empty;
  std::uint8_t* next = std::copy_n(buttons.begin() + kFirstBytes, kButtonBytes, second.payload);
  for (const Watched route : {kMux, kArc, kSpeaker})
    next = std::copy_n(readState(services_[route]).begin(), kRouteBytes, next);
  hold(&held_[1], second);
}

void SmartCoverProfiler::hold(std::optional<ProfileRecord>* held, const ProfileRecord& latest) {
  if (*held && std::ranges::equal((*held)->payload, latest.payload)) return;
  if (*held) append(**held);
  *held = latest;
}

void SmartCoverProfiler::flush() {
  for (const auto& held : held_)
    if (held) append(*held);
}

// The items' upper halves ask for an empty queue after each flush; by then the profiler must have been on.
VnxStatus SmartCoverProfiler::apply(const Entry& entry) {
  if (entry.operation == Entry::kSet) held_ = {};
  const bool asks = std::ranges::any_of(items_, [](std::uint32_t item) { return item >> 16 != 0; });
  service_->setDiscarding(enabled_ && asks);
  return VNX_ST_OK;
}
