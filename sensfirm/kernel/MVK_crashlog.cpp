#include "sensfirm/kernel/MVK_crashlog.h"

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_crashlog_parts.h"
#include "sensfirm/kernel/MVK_exception.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/drivers/MVK_force_wakeup.h"

namespace {

struct Entry {
  _mvk_crash_section section;
  void* context;
  Entry* next;
};

MVK_lock lock;
Entry* first = nullptr;
Entry** last_link = &first;

MVK_crash_record record;
std::uint32_t crashes = 0;  // that are being recorded

// It sleeps unless somebody needs it.
void use_host_memory(bool on) {
  MVK_dev_control({MVK_force_wakeup_dram, "crashlog_internal", 231}, on ? MVK_FORCE_ASSERT_SYNC : MVK_FORCE_RELEASE, {},
                  MVK_FORCE_DIRECT);
  on ? MVK_mc_transient_begin() : MVK_mc_transient_end();
}

void hand_over() {
  record.finish();
  _mvk_crashlog_hand_over(record.used());
}

void write_record(_mvk_crash* crash) {
  use_host_memory(true);
  record.begin(crash->type);
  for (const _mvk_crash_section& section : _mvk_crash_sections) record.add(section, crash);
  for (const Entry* entry = first; entry; entry = entry->next) record.add(entry->section, entry->context);
  if (crashes > 1) MVK_cpu_stop();  // the second one has handed the record over
  hand_over();
  if (crash->type < MVK_CRASH_SNAPSHOT) return;
  crashes = 0;
  use_host_memory(false);
}

void add_second_crash(const _mvk_crash& crash) {
  if (!record.used()) return;
  record.add_second_crash(crash.type, crash.frame ? crash.frame->elr : 0);
  hand_over();
}

}  // namespace

MVK_status MVK_crashlog_register(std::uint32_t tag, std::uint32_t version, MVK_crashlog_section section,
                                 void* context) {
  if (!section) return MVK_ST_BAD_ARGUMENT;
  auto* entry = static_cast<Entry*>(MVK_malloc(sizeof(Entry)));
  if (!entry) return MVK_ST_NO_MEMORY;
  *entry = {{tag, version, section}, context, nullptr};
  const MVK_lock_guard guard(&lock);
  *last_link = entry;
  last_link = &entry->next;
  return MVK_ST_OK;
}

MVK_status MVK_crashlog_set_buffer(void* address, std::size_t size) {
  if (!address && size) return MVK_ST_BAD_ARGUMENT;
  if (address && size < MVK_crash_record::kMinimumBytes) return MVK_ST_TOO_SMALL;
  const MVK_interrupt_guard masked;
  record.place(address, size);
  return MVK_ST_OK;
}

void MVK_crashlog_clear() {
  const MVK_interrupt_guard masked;
  if (record.has_memory() && !crashes) record.clear();
}

MVK_status MVK_crashlog_write(std::uint32_t type, const mvk_exception_frame* frame, const char* format,
                              std::va_list arguments) {
  const MVK_interrupt_guard masked;
  if (!record.has_memory()) return MVK_ST_NO_DEVICE;
  std::va_list copy;
  va_copy(copy, arguments);
  _mvk_crash crash{type, frame, format, &copy};
  switch (crashes++) {
    case 0:
      write_record(&crash);
      break;
    case 1:
      add_second_crash(crash);
      break;
    default:
      MVK_cpu_stop();  // or writing might crash for ever
  }
  va_end(copy);
  return MVK_ST_OK;
}

MVK_status MVK_crashlog_write_context(const mvk_exception_frame* frame, std::uint32_t type, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  const MVK_status status = MVK_crashlog_write(type, frame, format, arguments);
  va_end(arguments);
  return status;
}

void MVK_crashlog_message(std::uint32_t type) {
  MVK_crashlog_write_context(nullptr, type, "Message Log");
  if (type == MVK_CRASH_HOST_STOP) MVK_halt(MVK_HALT_CRASHLOG);
}

void MVK_crashlog_stop() {
  MVK_crashlog_write_context(nullptr, MVK_CRASH_STOP, nullptr);
  MVK_halt(MVK_HALT_CRASHLOG);
}
