#include "sensfirm/kernel/MVK_shared_buffer.h"

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_vm.h"

namespace {

MVK_status open(MVK_shared_buffer* buffer, const MVK_shared_buffer& made) {
  const MVK_status status = MVK_mc_begin_access(made.cookie);
  if (status == MVK_ST_OK)
    *buffer = made;
  else
    MVK_mc_release(made.cookie);
  return status;
}

}  // namespace

MVK_status MVK_shared_buffer_map(MVK_shared_buffer* buffer, std::uint64_t physical, std::size_t size,
                                 std::uint32_t flags) {
  MVK_shared_buffer made{nullptr, size, physical};
  const MVK_status status = MVK_mc_map(physical, size, &made.address, &made.cookie, flags);
  return status == MVK_ST_OK ? open(buffer, made) : status;
}

MVK_status MVK_shared_buffer_create(MVK_shared_buffer* buffer, const MVK_shared_buffer_source& source, std::size_t size,
                                    std::uint32_t flags) {
  if (source.memory && source.memory_size < size) return MVK_ST_TOO_SMALL;
  MVK_shared_buffer made{source.memory, size};
  if (!made.address) made.address = MVK_memalign(MVK_mc_alignment(), size);
  if (!made.address) return MVK_ST_NO_MEMORY;
  MVK_status status = MVK_vm_virt_to_phys(made.address, &made.physical);
  if (status == MVK_ST_OK) status = MVK_mc_create(made.address, size, &made.cookie, flags);
  if (status == MVK_ST_OK) status = open(buffer, made);
  if (status != MVK_ST_OK && !source.memory) MVK_free(made.address);
  return status;
}

MVK_status MVK_shared_buffer_release(MVK_shared_buffer* buffer) {
  const MVK_mc_cookie cookie = buffer->cookie;
  *buffer = {};
  return MVK_mc_release(cookie);
}

MVK_status MVK_shared_buffer_publish(const MVK_shared_buffer* buffer) {
  const MVK_status status = MVK_mc_end_access(buffer->cookie, true);
  return status == MVK_ST_OK ? MVK_mc_begin_access(buffer->cookie) : status;
}
