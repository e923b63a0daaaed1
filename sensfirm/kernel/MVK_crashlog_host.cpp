// Agrees with the host on a buffer for the crash log, and hands it over after a crash.

#include "sensfirm/kernel/MVK_crashlog_parts.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_tag.h"
#include "sensfirm/kernel/MVK_vm_dump.h"

MVK_crashlog_configuration _mvk_crashlog_configuration;

namespace {

constexpr std::uint64_t kClear = 0x10000;

MVK_mbi_endpoint_id endpoint = 0;
MVK_shared_buffer buffer;

MVK_status install() { return MVK_crashlog_set_buffer(buffer.address, buffer.size); }

MVK_status create_local() {
  const MVK_crashlog_configuration& config = _mvk_crashlog_configuration;
  const MVK_status status = MVK_shared_buffer_create(&buffer, config.memory, config.size, MVK_MC_CACHED);
  return status == MVK_ST_OK ? install() : status;
}

// What can't be mapped leaves the crash log without a buffer.
void request() {
  std::uint64_t answer;
  // Whatever the host sent before is no answer.
  while (MVK_mbi_receive(endpoint, &answer, 0) == MVK_ST_OK) {
  }
  MVK_status status = MVK_mbi_send(endpoint, MVK_buffer_word(0, _mvk_crashlog_configuration.size), MVK_MBI_FOREVER);
  if (status == MVK_ST_OK) status = MVK_mbi_receive(endpoint, &answer, MVK_MBI_FOREVER);
  if (status != MVK_ST_OK) return;
  const std::uint64_t physical = MVK_buffer_word_address(answer);
  if (MVK_shared_buffer_map(&buffer, physical, MVK_buffer_word_size(answer), MVK_MC_TRANSIENT) == MVK_ST_OK) install();
}

void on_power_change(void*, std::uint32_t from, std::uint32_t to) {
  const bool is_local = _mvk_crashlog_configuration.memory.is_local;
  if (!MVK_power_keeps_buffers(to) && !is_local && buffer.address) {
    MVK_crashlog_set_buffer(nullptr, 0);
    MVK_shared_buffer_release(&buffer);
  }
  if (!MVK_power_starts_anew(from, to)) return;
  if (is_local)
    MVK_mbi_send(endpoint, MVK_buffer_word(buffer.physical, buffer.size), MVK_MBI_FOREVER);
  else
    request();
}

bool take_command(void*, std::uint64_t command) {
  switch (command) {
    case MVK_CRASH_HOST_STOP:
    case MVK_CRASH_SNAPSHOT:
      MVK_crashlog_message(static_cast<std::uint32_t>(command));
      return true;
    case kClear:
      MVK_crashlog_clear();
      return true;
    default:
      return false;  // the answer to a request
  }
}

}  // namespace

MVK_status MVK_crashlog_open(MVK_mbi_endpoint_id id) {
  endpoint = id;
  MVK_status status = MVK_crashlog_register(MVK_tag("Ccdp"), _MVK_VM_DUMP_VERSION, _mvk_vm_dump, nullptr);
  if (status == MVK_ST_OK && _mvk_crashlog_configuration.memory.is_local) status = create_local();
  if (status == MVK_ST_OK) status = MVK_mbi_set_handler(endpoint, take_command, nullptr);
  return status == MVK_ST_OK ? MVK_power_register_handler(on_power_change, nullptr) : status;
}

// Whoever crashed can't wait, but the host makes room.
void _mvk_crashlog_hand_over(std::size_t used) {
  if (!buffer.address) return;
  MVK_shared_buffer_publish(&buffer);
  while (MVK_mbi_send(endpoint, MVK_buffer_word(buffer.physical, used), 0) == MVK_ST_FULL) {
  }
}
