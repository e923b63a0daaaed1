// A configuration is a text "profiler:item:value,..." in hexadecimal with small letters. Entries that start with "+"
// are for the time when there are profilers only, the others for when all services are there.

#include "sensfirm/Vnx/profile/ProfileService.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

bool fail(int line, VnxStatus status = VNX_ST_BAD_ARGUMENT) {
  Vnx_log_failure("ProfileService", line, status);
  return false;
}

// Up to the first other character.
std::uint32_t parseNumber(std::string_view digits) {
  std::uint32_t value = 0;
  for (const char digit : digits) {
    if (digit >= '0' && digit <= '9')
      value = value << 4 | static_cast<std::uint32_t>(digit - '0');
    else if (digit >= 'a' && digit <= 'f')
      value = value << 4 | static_cast<std::uint32_t>(digit - 'a' + 10);
    else
      break;
  }
  return value;
}

}  // namespace

bool ProfileService::configure(std::string_view text, Phase phase) {
  while (!text.empty()) {
    const std::size_t end = text.find(',');
    if (!configureEntry(text.substr(0, end), phase)) {
      resetProfilers();
      return fail(202);
    }
    text.remove_prefix(end == text.npos ? text.size() : end + 1);
  }
  return true;
}

bool ProfileService::configureEntry(std::string_view entry, Phase phase) const {
  const std::size_t first = entry.find(':');
  if (first == entry.npos) return fail(256);
  const std::size_t second = entry.find(':', first + 1);
  if (second == entry.npos) return fail(260);
  if (entry.find(':', second + 1) != entry.npos) return fail(264);

  const bool isEarly = entry.starts_with('+');
  if (isEarly != (phase == kInit)) return true;
  const std::uint32_t index = parseNumber(entry.substr(isEarly));
  Profiler* target = profiler(index);
  if (!target) return true;
  const VnxStatus status = target->configure({.profiler = index,
                                              .item = parseNumber(entry.substr(first + 1)),
                                              .operation = Profiler::Entry::kSet,
                                              .value = parseNumber(entry.substr(second + 1)),
                                              .own = {}});
  return status == VNX_ST_OK || fail(275, status);
}

void ProfileService::resetProfilers() const {
  for (std::uint32_t i = 0; i < kProfilers; ++i)
    if (profilers_[i])
      profilers_[i]->configure(
          {.profiler = i, .item = 0, .operation = Profiler::Entry::kClearAll, .value = 0, .own = {}});
}
