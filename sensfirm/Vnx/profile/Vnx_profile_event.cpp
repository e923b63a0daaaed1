#include "sensfirm/Vnx/profile/Vnx_profile_event.h"

#include "sensfirm/Vnx/profile/ProfileService.h"

void Vnx_profile_event(std::uint32_t level, std::uint32_t code, std::uint64_t time,
                       std::initializer_list<std::uint32_t> values) {
  Profiler* profiler = ProfileService::profiler(Profiler::kMotion);
  const std::uint32_t group = code & 0xff;
  const std::uint32_t event = code >> 8;
  if (level != VNX_PROFILE_LEVEL || !profiler || !profiler->isEnabled(group, event & 0x1f)) return;
  profiler->logValues(ProfileRecord::word(Profiler::kMotion, group, event, ProfileRecord::kValues),
                      ProfileService::nextSequence(), time ? time : ProfileService::timestamp(), values);
}
