#include "sensfirm/XWQ/XWQCounters.h"

#include "sensfirm/kernel/MVK_tag.h"

bool XWQCounters::publish() {
  constexpr std::uint32_t kEvents = 2;
  constexpr std::uint64_t kCount = 0x6400000000000000;
  const auto read = [](void* counters, std::uint32_t channel) -> std::uint64_t {
    return static_cast<XWQCounters*>(counters)->counts_[channel];
  };
  MVK_quarnreporter reporter{MVK_long_tag(id_), group_, subgroup_, kEvents, kCount, channels_, 0};
  return MVK_quarnreport_add_array(&reporter, read, this) == MVK_ST_OK;
}
