#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_mbi.h"
#include "sensfirm/kernel/MVK_tag.h"

// A unit, as the host reads it.
inline constexpr std::uint64_t MVK_QUARNREPORT_MICROSECONDS = 0x0100007900000000;

// A group of counters for the host. Its buffer is new after every deep sleep: register again when the system comes up.
struct MVK_quarnreporter {
  std::uint64_t id;  // MVK_long_tag("MVSlpCnt")
  const char* group;
  const char* subgroup;
  std::uint32_t kind;
  std::uint64_t unit;
  std::uint32_t channels;
  std::uint32_t format;  // set by registration
};

using MVK_quarnreport_simple = std::uint64_t (*)(void* context);
using MVK_quarnreport_state = std::uint64_t (*)(void* context, std::uint32_t channel, std::uint64_t* second);
using MVK_quarnreport_array = std::uint64_t (*)(void* context, std::uint32_t channel);

// Registration blocks until the host acknowledges: not from a callback, nor with a lock that others need for that.
MVK_status MVK_quarnreport_add_simple(MVK_quarnreporter* reporter, MVK_quarnreport_simple read, void* context);
MVK_status MVK_quarnreport_add_state(MVK_quarnreporter* reporter, MVK_quarnreport_state read, void* context);
MVK_status MVK_quarnreport_add_array(MVK_quarnreporter* reporter, MVK_quarnreport_array read, void* context);

// Names have up to 8 characters.
MVK_status MVK_quarnreport_set_channel_name(std::uint64_t id, std::uint32_t channel, const char* name);
MVK_status MVK_quarnreport_set_channel_names(std::uint64_t id, std::uint32_t count, const char* const* names);
MVK_status MVK_quarnreport_set_channel_names_from(std::uint64_t id, std::uint32_t first, std::uint32_t count,
                                                  const char* const* names);

MVK_status MVK_quarnreport_open(MVK_mbi_endpoint_id endpoint);
