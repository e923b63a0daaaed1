#pragma once

#include <cstddef>
#include <cstdint>

// A boundary-tag allocator: each block begins with a word for its size and for whether it and the block before it are
// free. Memory is aligned to 8 bytes. The caller serialises the calls.
class MVKHeap {
 public:
  static constexpr std::size_t kMinBlockSize = 32;
  static constexpr std::size_t kMinPoolBlockSize = 4096;

  // Ignored when it is too small, overlaps memory that the heap has, or is one too many. Neighbours become one pool.
  void addPool(void* memory, std::size_t size);

  void* allocate(std::size_t size);
  void* reallocate(void* memory, std::size_t size);  // null leaves the memory as it was
  void release(void* memory);

  static std::size_t usableSize(const void* memory);
  std::size_t poolBytes() const { return poolBytes_; }
  std::size_t freeBytes() const;

 private:
  struct Block;
  struct Pool {
    std::uintptr_t start;
    std::uintptr_t end;
  };
  static constexpr std::size_t kMaxPools = 8;

  static Block* held(void* memory);
  void insert(Block* block);
  void unlink(Block* block);
  static Block* join(Block* left, Block* right);
  void makeFree(Block* block);
  void trim(Block* block, std::size_t size);

  Pool pools_[kMaxPools] = {};
  std::size_t poolCount_ = 0;
  std::size_t poolBytes_ = 0;
  Block* free_ = nullptr;  // the smallest first
};
