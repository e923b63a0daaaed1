#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"

class CBufferPool;
class CBufferPoolDiscrete;
class CBufferPoolStatic;
struct sBufferShape;

// The memory that the image flow lends to pools which were created without any.
//
// Hardware writes into a buffer for as long as somebody holds it, so memory is only freed when every buffer of its pool
// is back. Release() waits for that without limit, and warns after a second. ReleaseIfIdle() keeps the memory instead,
// for a later call. Both leave the pool empty. The pool must outlive the memory.

struct sMemorySource {
  static constexpr std::uint32_t kHeap = 0;

  std::uint32_t tag;  // tells the host what its shared memory is for; kHeap takes the firmware's own
  eCacheMode mode = CACHE_MODE_LEGACY;
};

// One area for all buffers of a static pool.
class CPoolArea {
 public:
  // Replaces the area by one for `count` buffers. Returns false, with none, if there is no memory.
  bool Allocate(CBufferPool* pool, std::uint64_t count, const sBufferShape& shape, sMemorySource source);
  // Likewise with an area of the given size, which the pool uses through its cached view.
  bool AllocateCached(CBufferPool* pool, std::uint64_t bytes, std::uint64_t count, const sBufferShape& shape,
                      sMemorySource source);
  // Allocates only if the area is too small for `count` buffers.
  bool Grow(CBufferPool* pool, std::uint64_t count, const sBufferShape& shape, sMemorySource source);
  void Release();
  bool ReleaseIfIdle();
  bool Exists() const { return memory_; }

 private:
  bool Take(CBufferPool* pool, std::uint64_t bytes, sMemorySource source);

  CBufferPoolStatic* pool_ = nullptr;
  void* memory_ = nullptr;
  std::uint64_t bytes_ = 0;
  bool onHeap_ = false;
  bool isCached_ = false;
};

// The buffers of a discrete pool, each in shared memory of its own.
class CPoolBuffers {
 public:
  static constexpr std::uint32_t kBuffersMax = 48;

  // Adds buffers until there are `count`, which the pool has room for. The first buffer gives the pool its shape;
  // later ones get the same, whatever `shape` says. Returns false if the host refuses memory; what it has granted
  // stays.
  bool Fill(CBufferPool* pool, std::uint32_t count, const sBufferShape& shape, sMemorySource source);
  // Gives an idle pool another shape and at most `count` buffers. Buffers that are too small for it are freed.
  void Reshape(std::uint32_t count, const sBufferShape& shape);
  void Release();
  bool ReleaseIfIdle();
  bool ReleaseWithin(int ticks);  // waits for the last users

  bool IsIdle() const;
  bool IsComplete() const;  // the pool has room for no further buffer
  std::uint32_t Count() const { return count_; }
  std::uint64_t BufferBytes() const { return bytes_; }
  void* Buffer(std::uint32_t index) const { return buffers_[index]; }

 private:
  void Trim(std::uint32_t count);

  CBufferPoolDiscrete* pool_ = nullptr;
  std::uint32_t count_ = 0;
  std::uint64_t bytes_ = 0;
  void* buffers_[kBuffersMax] = {};
};
