#include "sensfirm/kernel/MVK_crashlog.h"

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_panic.h"

namespace {

struct Section {
  std::uint32_t tag;
  std::uint32_t version;
  MVK_crashlog_section write;
  void* context;
  Section* next;
};

MVK_lock lock;
Section* first = nullptr;
Section** last_link = &first;

}  // namespace

MVK_status MVK_crashlog_register(std::uint32_t tag, std::uint32_t version, MVK_crashlog_section section,
                                 void* context) {
  if (!section) return MVK_ST_BAD_ARGUMENT;
  auto* entry = static_cast<Section*>(MVK_malloc(sizeof(Section)));
  if (!entry) return MVK_ST_NO_MEMORY;
  *entry = {tag, version, section, context, nullptr};
  const MVK_lock_guard guard(&lock);
  *last_link = entry;
  last_link = &entry->next;
  return MVK_ST_OK;
}

// Sections are kept, but there is no buffer to write them to.
MVK_status MVK_crashlog_write(std::uint32_t, const mvk_exception_frame*, const char*, std::va_list) {
  return MVK_ST_NO_DEVICE;
}

MVK_status MVK_crashlog_write_context(const mvk_exception_frame* frame, std::uint32_t type, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  const MVK_status status = MVK_crashlog_write(type, frame, format, arguments);
  va_end(arguments);
  return status;
}

void MVK_crashlog_stop() {
  MVK_crashlog_write_context(nullptr, MVK_CRASH_STOP, nullptr);
  MVK_halt(MVK_HALT_CRASHLOG);
}
