#include "sensfirm/kernel/MVK_quarnreport.h"

#include <algorithm>

#include "sensfirm/kernel/MVK_quarnreport_parts.h"
#include "sensfirm/kernel/MVK_workloop.h"

namespace {

class Gate {
 public:
  Gate() { MVK_workloop_lock(MVK_mbi_workloop()); }
  ~Gate() { MVK_workloop_unlock(MVK_mbi_workloop()); }
  Gate(const Gate&) = delete;
  Gate& operator=(const Gate&) = delete;
};

MVK_status write(const MVK_quarnreporter& reporter, MVK_method read, void* context) {
  const MVK_quarnreport_use buffer;
  const MVK_status status = buffer->add(reporter, read, context);
  if (status == MVK_ST_OK) buffer->stamp();
  return status;
}

template <typename Read>
MVK_status MVK_quarnreport_add(MVK_quarnreporter* reporter, std::uint32_t format, Read read, void* context) {
  reporter->format = format;
  _mvk_quarnreport_wait_for_wake();
  const Gate gate;  // no refresh comes between the record and the host's answer
  const MVK_lock_guard guard(&_mvk_quarnreport_lock);
  if (!_mvk_quarnreport_is_open()) return MVK_ST_NOT_READY;
  const MVK_status status = write(*reporter, reinterpret_cast<MVK_method>(read), context);
  return status == MVK_ST_OK ? _mvk_quarnreport_announce() : status;
}

}  // namespace

MVK_status MVK_quarnreport_add_simple(MVK_quarnreporter* reporter, MVK_quarnreport_simple read, void* context) {
  reporter->channels = 1;
  return MVK_quarnreport_add(reporter, MVK_quarnreport_buffer::kSimple, read, context);
}

MVK_status MVK_quarnreport_add_state(MVK_quarnreporter* reporter, MVK_quarnreport_state read, void* context) {
  if (reporter->channels <= 1) return MVK_ST_BAD_ARGUMENT;
  return MVK_quarnreport_add(reporter, MVK_quarnreport_buffer::kState, read, context);
}

MVK_status MVK_quarnreport_add_array(MVK_quarnreporter* reporter, MVK_quarnreport_array read, void* context) {
  if (!reporter->channels) return MVK_ST_BAD_ARGUMENT;
  return MVK_quarnreport_add(reporter, MVK_quarnreport_buffer::kArray, read, context);
}

MVK_status MVK_quarnreport_set_channel_name(std::uint64_t id, std::uint32_t channel, const char* name) {
  return MVK_quarnreport_set_channel_names_from(id, channel, 1, &name);
}

MVK_status MVK_quarnreport_set_channel_names(std::uint64_t id, std::uint32_t count, const char* const* names) {
  return MVK_quarnreport_set_channel_names_from(id, 0, count, names);
}

MVK_status MVK_quarnreport_set_channel_names_from(std::uint64_t id, std::uint32_t first, std::uint32_t count,
                                                  const char* const* names) {
  const MVK_quarnreport_use buffer;
  if (!buffer->exists()) return MVK_ST_NO_DEVICE;
  const MVK_quarnreport_buffer::Group* group = buffer->find(id);
  if (!group) return MVK_ST_NOT_FOUND;
  if (group->format == MVK_quarnreport_buffer::kSimple) return MVK_ST_NOT_SUPPORTED;
  const std::uint32_t left = group->channels - std::min(first, group->channels);
  for (std::uint32_t i = 0; i < std::min(count, left); ++i) buffer->name(*group, first + i, names[i]);
  return MVK_ST_OK;
}
