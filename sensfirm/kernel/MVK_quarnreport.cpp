#include "sensfirm/kernel/MVK_quarnreport.h"

// Counters are registered in a buffer of the host's, and there is none.

MVK_status MVK_quarnreport_add_simple(MVK_quarnreporter*, MVK_quarnreport_simple, void*) { return MVK_ST_NOT_READY; }
MVK_status MVK_quarnreport_add_state(MVK_quarnreporter*, MVK_quarnreport_state, void*) { return MVK_ST_NOT_READY; }
MVK_status MVK_quarnreport_add_array(MVK_quarnreporter*, MVK_quarnreport_array, void*) { return MVK_ST_NOT_READY; }

MVK_status MVK_quarnreport_set_channel_name(std::uint64_t, std::uint32_t, const char*) { return MVK_ST_NO_DEVICE; }
MVK_status MVK_quarnreport_set_channel_names(std::uint64_t, std::uint32_t, const char* const*) {
  return MVK_ST_NO_DEVICE;
}
MVK_status MVK_quarnreport_set_channel_names_from(std::uint64_t, std::uint32_t, std::uint32_t, const char* const*) {
  return MVK_ST_NO_DEVICE;
}
