#pragma once

#include <cstdint>

enum eAllocatorType : std::uint32_t {
  ALLOCATOR_SHARED_MEMORY = 0,
  ALLOCATOR_NEURAL_ENGINE = 1,  // memory that the coprocessor sees
};

// Gathers requests and serves them all from one block.
class CAllocatorLinear {
 public:
  static constexpr std::uint32_t kMaxRequests = 1000;
  static constexpr std::uint32_t kNoHandle = 0xFFFFFFFF;

  CAllocatorLinear(std::uint64_t, eAllocatorType type) : type_(type) {}
  ~CAllocatorLinear() { deallocate(); }
  CAllocatorLinear(const CAllocatorLinear&) = delete;
  CAllocatorLinear& operator=(const CAllocatorLinear&) = delete;

  // `destination` receives the address once the block is there. The size is rounded up to the alignment, a power of
  // two; where a piece starts depends on the pieces before it alone. Each returns 1 when done, else 0.
  int request(std::uint64_t* destination, std::uint64_t size, std::uint64_t alignment);
  int allocate();
  int deallocate();  // forgets the requests too

  std::uint64_t block() const { return block_; }
  std::uint64_t size() const { return total_; }
  std::uint32_t handle() const { return handle_; }

 private:
  void* takeBlock();

  eAllocatorType type_;
  std::uint32_t handle_ = kNoHandle;  // the coprocessor's name for the block
  std::uint64_t total_ = 0;
  std::uint32_t count_ = 0;
  std::uint64_t block_ = 0;
  std::uint64_t offsets_[kMaxRequests];
  std::uint64_t* destinations_[kMaxRequests];
};
