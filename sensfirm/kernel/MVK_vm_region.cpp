#include "sensfirm/kernel/MVK_vm_region.h"

#include <algorithm>

#include "sensfirm/kernel/MVK_heap.h"

namespace {

MVK_vm_block* spare_records = nullptr;  // they never go back to the heap

MVK_vm_block* new_record(std::uint64_t first, std::uint64_t pages, std::uint64_t users, bool free) {
  MVK_vm_block* record = spare_records;
  if (record)
    spare_records = record->next;
  else
    record = static_cast<MVK_vm_block*>(MVK_malloc(sizeof(MVK_vm_block)));
  if (record) *record = {first, pages, users, free, nullptr, nullptr};
  return record;
}

void drop_record(MVK_vm_block* record) {
  record->next = spare_records;
  spare_records = record;
}

// Whether the first range lies within the second.
bool is_within(std::uint64_t first, std::uint64_t pages, std::uint64_t outer, std::uint64_t outer_pages) {
  const std::uint64_t offset = first - outer;
  return offset < outer_pages && pages <= outer_pages - offset;
}

bool do_overlap(std::uint64_t first, std::uint64_t pages, std::uint64_t other, std::uint64_t other_pages) {
  return first - other < other_pages || other - first < pages;
}

}  // namespace

bool MVK_vm_region::contains(std::uint64_t first, std::uint64_t pages) const {
  return is_within(first, pages, first_, pages_);
}

bool MVK_vm_region::overlaps(std::uint64_t first, std::uint64_t pages) const {
  for (const MVK_vm_block* block = blocks_; block; block = block->next)
    if (do_overlap(first, pages, block->first, block->pages)) return true;
  return false;
}

bool MVK_vm_region::add(std::uint64_t first, std::uint64_t pages, bool free) {
  MVK_vm_block* block = new_record(first, pages, free ? 0 : 1, free);
  if (!block) return false;
  MVK_vm_block* previous = nullptr;
  for (MVK_vm_block* other = blocks_; other && other->first < first; other = other->next) previous = other;
  widen(first, pages);
  insert(block, previous);
  return true;
}

void MVK_vm_region::widen(std::uint64_t first, std::uint64_t pages) {
  const std::uint64_t last = first + pages - 1;
  const std::uint64_t begin = blocks_ ? std::min(first_, first) : first;
  pages_ = (blocks_ ? std::max(first_ + pages_ - 1, last) : last) - begin + 1;
  first_ = begin;
}

void MVK_vm_region::insert(MVK_vm_block* block, MVK_vm_block* previous) {
  MVK_vm_block*& link = previous ? previous->next : blocks_;
  block->previous = previous;
  block->next = link;
  if (link) link->previous = block;
  link = block;
}

MVK_vm_block* MVK_vm_region::allocate(std::uint64_t pages) {
  MVK_vm_block* best = nullptr;
  for (MVK_vm_block* block = blocks_; block; block = block->next)
    if (block->free && block->pages >= pages && (!best || block->pages < best->pages)) best = block;
  if (!pages || !best || !split(best, pages)) return nullptr;
  best->free = false;
  best->users = 1;
  return best;
}

MVK_vm_block* MVK_vm_region::find(std::uint64_t first, std::uint64_t pages) {
  MVK_vm_block* block = blocks_;
  while (block && !is_within(first, pages, block->first, block->pages)) block = block->next;
  return block;
}

// The pieces before and after stay used, with a user of their own.
bool MVK_vm_region::free(MVK_vm_block* block, std::uint64_t first, std::uint64_t pages) {
  if (first > block->first) {
    if (!split(block, first - block->first)) return false;
    block = block->next;
  }
  if (!split(block, pages)) return false;
  block->free = true;
  block->users = 0;
  join_with_next(block);
  if (block->previous) join_with_next(block->previous);
  return true;
}

// Leaves that many pages in the block and puts the others into a block behind it.
bool MVK_vm_region::split(MVK_vm_block* block, std::uint64_t pages) {
  if (block->pages == pages) return true;
  MVK_vm_block* rest = new_record(block->first + pages, block->pages - pages, block->users, block->free);
  if (!rest) return false;
  block->pages = pages;
  insert(rest, block);
  return true;
}

void MVK_vm_region::join_with_next(MVK_vm_block* block) {
  MVK_vm_block* next = block->next;
  if (!next || !block->free || !next->free || block->first + block->pages != next->first) return;
  block->pages += next->pages;
  block->next = next->next;
  if (next->next) next->next->previous = block;
  drop_record(next);
}
