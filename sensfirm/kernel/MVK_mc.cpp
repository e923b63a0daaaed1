#include "sensfirm/kernel/MVK_mc.h"

#include <algorithm>
#include <iterator>

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_cache.h"
#include "sensfirm/kernel/MVK_image.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_mc_transient.h"
#include "sensfirm/kernel/MVK_mmu.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_patchbay.h"
#include "sensfirm/kernel/MVK_power_handlers.h"
#include "sensfirm/kernel/MVK_vm.h"

namespace {

constexpr std::uint64_t kPhysicalEnd = std::uint64_t{1} << 48;  // of what a translation table can name
constexpr std::uint32_t kTypes = 0xff;
constexpr std::uint32_t kOpen = 1u << 30;
constexpr std::uint32_t kMapped = 1u << 31;  // by MVK_mc_map

struct Buffer {
  std::uint64_t address;  // 0 in a free record
  std::uint64_t pages;
  std::uint64_t physical;
  std::uint64_t size;
  std::uint32_t flags;
  std::uint32_t attributes;  // of the pages while access is open

  std::uint32_t type() const { return flags & kTypes; }
  bool is_in_reach() const { return type() == MVK_MC_CACHED_MAPPED || flags & kOpen; }
  void* at(std::size_t offset) const { return reinterpret_cast<void*>(address + offset); }
};
constexpr std::uint64_t kTaken = 1;  // address of a record that isn't filled yet
Buffer buffers[64];

Buffer* take_record() {
  const MVK_interrupt_guard masked;
  const auto free = std::find_if(std::begin(buffers), std::end(buffers), [](const Buffer& b) { return !b.address; });
  if (free == std::end(buffers)) return nullptr;
  free->address = kTaken;
  return free;
}

Buffer* find(MVK_mc_cookie cookie) {
  if (!cookie || cookie == MVK_MC_INVALID_COOKIE) return nullptr;
  auto* buffer = reinterpret_cast<Buffer*>(cookie);
  return buffer->address ? buffer : nullptr;
}

Buffer* checked(MVK_mc_cookie cookie, int line) {
  MVK_assert(cookie != MVK_MC_INVALID_COOKIE, "MVK_MC_INVALID_COOKIE != cookie", "mc", line);
  Buffer* buffer = find(cookie);
  MVK_assert(buffer, "mapping->vaddr != 0x00", "mc", line + 1);
  return buffer;
}

std::uint32_t attributes_for(std::uint32_t flags) {
  const bool read_only = flags & MVK_MC_READ_ONLY;
  switch (flags & kTypes) {
    case MVK_MC_CACHED:
    case MVK_MC_CACHED_MAPPED:
      if (flags & MVK_MC_TRANSIENT) return read_only ? MVK_PAGE_TRANSIENT_READ_ONLY : MVK_PAGE_TRANSIENT;
      return read_only ? MVK_PAGE_READ_ONLY : MVK_PAGE_DATA;
    case MVK_MC_UNCACHED:
      return read_only ? MVK_PAGE_UNCACHED_READ_ONLY : MVK_PAGE_UNCACHED;
    case MVK_MC_CODE:
      return MVK_PAGE_CODE;
    default:
      return MVK_PAGE_NONE;
  }
}

std::uint32_t with_type(std::uint32_t flags, std::uint32_t usual) { return flags & kTypes ? flags : flags | usual; }

bool overlaps(const MVK_image_part& part, std::uint64_t physical, std::uint64_t size) {
  const std::uint64_t length = part.end - part.start;
  std::uint64_t start;
  if (!length || MVK_vm_virt_to_phys(reinterpret_cast<const void*>(part.start), &start) != MVK_ST_OK) return false;
  return physical < start + length && start < physical + size;
}

// Of the firmware, which other processors must not have it write over.
bool is_own_memory(std::uint64_t physical, std::uint64_t size) {
  return overlaps(MVK_image_text(), physical, size) || overlaps(MVK_image_data(), physical, size);
}

bool is_page_aligned(std::uint64_t address, std::uint64_t size) { return (address | size) % MVK_PAGE_BYTES == 0; }

MVK_status set_page_attributes(const Buffer& buffer, std::uint32_t attributes) {
  const MVK_interrupt_guard masked;
  return MVK_mmu_map_pages(buffer.physical / MVK_PAGE_BYTES, buffer.address / MVK_PAGE_BYTES, buffer.pages, attributes);
}

// Drops what the cache holds of the buffer. Lines that it shares with other data are written back before.
void invalidate(const Buffer& buffer, std::size_t offset, std::size_t size) {
  // The processor invalidates only what it may write. Here it has nothing to write back.
  if (buffer.flags & MVK_MC_READ_ONLY) return MVK_cache_clean_invalidate(buffer.at(offset), size);
  const std::size_t line = MVK_cache_line();
  for (const std::size_t edge : {offset, offset + size})
    if ((buffer.address + edge) % line) MVK_cache_clean(buffer.at(edge), 1);
  MVK_cache_invalidate(buffer.at(offset), size);
}

void write_back(const Buffer& buffer) {
  if (buffer.type() == MVK_MC_CODE)
    MVK_cache_sync_code(buffer.at(0), buffer.size);
  else if (buffer.type() != MVK_MC_UNCACHED)
    MVK_cache_clean_invalidate(buffer.at(0), buffer.size);
}

MVK_status check_part(const Buffer* buffer, std::size_t offset, std::size_t size) {
  if (!buffer) return MVK_ST_BAD_ARGUMENT;
  if (buffer->type() != MVK_MC_CACHED && buffer->type() != MVK_MC_CACHED_MAPPED) return MVK_ST_NOT_SUPPORTED;
  return (offset | size) % MVK_cache_line() ? MVK_ST_BAD_ARGUMENT : MVK_ST_OK;
}

void assert_within(const Buffer& buffer, std::size_t offset, std::size_t size, int line) {
  MVK_assert(offset <= buffer.size, "base <= ((uintptr_t)mapping->vaddr + mapping->psize)", "mc", line);
  MVK_assert(size <= buffer.size - offset, "(base + size) <= ((uintptr_t)mapping->vaddr + mapping->psize)", "mc",
             line + 1);
}

}  // namespace

MVK_status MVK_mc_map(std::uint64_t physical, std::size_t size, void** address, MVK_mc_cookie* cookie,
                      std::uint32_t flags) {
  MVK_assert(MVK_arch_in_thread_context(), "false", "vm_vmsa", 195);
  if (!address || !cookie) return MVK_ST_BAD_ARGUMENT;
  *cookie = MVK_MC_INVALID_COOKIE;
  const bool is_nameable = physical < kPhysicalEnd && size <= kPhysicalEnd - physical;
  if (!physical || !is_nameable || !is_page_aligned(physical, size)) return MVK_ST_BAD_ALIGNMENT;
  if (is_own_memory(physical, size)) return MVK_ST_BAD_ARGUMENT;

  Buffer* buffer = take_record();
  if (!buffer) return MVK_ST_NO_MEMORY;
  const std::uint64_t pages = size / MVK_PAGE_BYTES;
  const std::uint64_t first = MVK_vm_alloc_pages(MVK_VM_HOST_BUFFERS, pages, physical / MVK_PAGE_BYTES);
  if (!first) {
    buffer->address = 0;
    return MVK_ST_NO_MEMORY;
  }
  flags = with_type(flags, MVK_MC_CACHED) | kMapped;
  *buffer = {first * MVK_PAGE_BYTES, pages, physical, size, flags, attributes_for(flags)};
  const bool stays_open = buffer->type() == MVK_MC_CACHED_MAPPED;
  const MVK_status status = set_page_attributes(*buffer, stays_open ? buffer->attributes : MVK_PAGE_NONE);
  MVK_assert(status == MVK_ST_OK, "MVK_ST_OK == status", "mc_vmsa", 348);
  if (flags & MVK_MC_TRANSIENT) _mvk_host_transition_hook = MVK_mc_power_hook;
  *address = buffer->at(0);
  *cookie = reinterpret_cast<MVK_mc_cookie>(buffer);
  return MVK_ST_OK;
}

MVK_status MVK_mc_create(void* address, std::size_t size, MVK_mc_cookie* cookie, std::uint32_t flags) {
  if (!cookie) return MVK_ST_BAD_ARGUMENT;
  *cookie = MVK_MC_INVALID_COOKIE;
  std::uint64_t physical;
  if (!address || MVK_vm_virt_to_phys(address, &physical) != MVK_ST_OK) return MVK_ST_BAD_ARGUMENT;
  flags = with_type(flags, MVK_MC_CACHED_MAPPED);
  const std::uint32_t type = flags & kTypes;
  const auto start = reinterpret_cast<std::uintptr_t>(address);
  if ((type == MVK_MC_CACHED || type == MVK_MC_UNCACHED) && !is_page_aligned(start, size)) return MVK_ST_BAD_ALIGNMENT;

  Buffer* buffer = take_record();
  if (!buffer) return MVK_ST_NO_MEMORY;
  const std::uint64_t pages = (physical % MVK_PAGE_BYTES + size + MVK_PAGE_BYTES - 1) / MVK_PAGE_BYTES;
  *buffer = {start, pages, physical, size, flags, attributes_for(flags)};
  if (type == MVK_MC_UNCACHED || type == MVK_MC_CODE) MVK_cache_clean_invalidate(address, size);
  *cookie = reinterpret_cast<MVK_mc_cookie>(buffer);
  return MVK_ST_OK;
}

MVK_status MVK_mc_release(MVK_mc_cookie cookie) {
  Buffer* buffer = find(cookie);
  if (!buffer) return MVK_ST_BAD_ARGUMENT;
  if (buffer->flags & kMapped) {
    if (buffer->is_in_reach()) write_back(*buffer);  // or the cache does it later, over the host's new data
    MVK_vm_unmap(buffer->address, buffer->pages * MVK_PAGE_BYTES);
  } else {
    if (buffer->type() != MVK_MC_CACHED_MAPPED) set_page_attributes(*buffer, MVK_PAGE_DATA);
    MVK_cache_clean_invalidate(buffer->at(0), buffer->size);
  }
  buffer->address = 0;
  return MVK_ST_OK;
}

MVK_status MVK_mc_begin_access(MVK_mc_cookie cookie) {
  Buffer* buffer = checked(cookie, 90);
  MVK_status status = MVK_ST_OK;
  if (buffer->type() == MVK_MC_CACHED_MAPPED)
    invalidate(*buffer, 0, buffer->size);
  else
    status = buffer->attributes ? set_page_attributes(*buffer, buffer->attributes) : MVK_ST_NOT_SUPPORTED;
  if (status == MVK_ST_OK) buffer->flags |= kOpen;
  return status;
}

MVK_status MVK_mc_end_access(MVK_mc_cookie cookie, bool wrote) {
  Buffer* buffer = checked(cookie, 134);
  if (!buffer->is_in_reach()) return MVK_ST_OK;  // out of reach, also for the cache's instructions
  const bool is_cached = buffer->type() == MVK_MC_CACHED || buffer->type() == MVK_MC_CACHED_MAPPED;
  if (is_cached && (!wrote || buffer->flags & MVK_MC_READ_ONLY))
    invalidate(*buffer, 0, buffer->size);
  else
    write_back(*buffer);
  buffer->flags &= ~kOpen;
  return buffer->type() == MVK_MC_CACHED_MAPPED ? MVK_ST_OK : set_page_attributes(*buffer, MVK_PAGE_NONE);
}

MVK_status MVK_mc_invalidate(MVK_mc_cookie cookie, std::size_t offset, std::size_t size) {
  const Buffer* buffer = find(cookie);
  MVK_status status = check_part(buffer, offset, size);
  if (status != MVK_ST_OK) return status;
  if (buffer->type() == MVK_MC_CACHED && !(buffer->flags & kOpen)) status = MVK_mc_begin_access(cookie);
  if (status != MVK_ST_OK) return status;
  assert_within(*buffer, offset, size, 221);
  invalidate(*buffer, offset, size);
  return MVK_ST_OK;
}

MVK_status MVK_mc_flush(MVK_mc_cookie cookie, std::size_t offset, std::size_t size) {
  const Buffer* buffer = find(cookie);
  const MVK_status status = check_part(buffer, offset, size);
  if (status != MVK_ST_OK) return status;
  if (buffer->type() == MVK_MC_CACHED && !(buffer->flags & kOpen)) return MVK_ST_NOT_READY;
  if (buffer->flags & MVK_MC_READ_ONLY) return MVK_ST_OK;
  assert_within(*buffer, offset, size, 275);
  MVK_cache_clean_invalidate(buffer->at(offset), size);
  return MVK_ST_OK;
}

std::size_t MVK_mc_alignment() {
  return std::max<std::size_t>(MVK_patchbay_get<std::uint32_t>("McRA"), MVK_PAGE_BYTES);
}
