#pragma once

#include <cstddef>
#include <cstdint>

struct MVK_vm_block {
  std::uint64_t first;  // page
  std::uint64_t pages;
  std::uint64_t users;  // of a used block
  bool free;
  MVK_vm_block* previous;
  MVK_vm_block* next;
};

// Ranges of virtual pages, as used and free blocks in the order of their addresses. Whatever returns false or null has
// changed nothing.
class MVK_vm_region {
 public:
  std::uint64_t first() const { return first_; }  // page
  std::uint64_t pages() const { return pages_; }
  MVK_vm_block* blocks() const { return blocks_; }

  bool contains(std::uint64_t first, std::uint64_t pages) const;
  bool overlaps(std::uint64_t first, std::uint64_t pages) const;

  bool add(std::uint64_t first, std::uint64_t pages, bool free);
  MVK_vm_block* allocate(std::uint64_t pages);                   // of the smallest free block that is large enough
  MVK_vm_block* find(std::uint64_t first, std::uint64_t pages);  // the block that holds them all
  bool free(MVK_vm_block* block, std::uint64_t first, std::uint64_t pages);  // part of the block, or all of it

 private:
  void widen(std::uint64_t first, std::uint64_t pages);
  void insert(MVK_vm_block* block, MVK_vm_block* previous);
  bool split(MVK_vm_block* block, std::uint64_t pages);
  void join_with_next(MVK_vm_block* block);

  std::uint64_t first_ = 0;
  std::uint64_t pages_ = 0;
  MVK_vm_block* blocks_ = nullptr;
};
