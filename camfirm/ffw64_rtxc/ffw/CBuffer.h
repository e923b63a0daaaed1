#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

class CBufferPool;

// Up to four planes of memory with a reference count. The last Release gives the buffer back to its pool.
class CBuffer : public ffwAllocated {
 public:
  static constexpr std::uint64_t kPlanesMax = 4;
  static constexpr std::int32_t kIdle = -255;
  using ReleaseCallback = void (*)(void* context, CBuffer* buffer);

  CBuffer(CBufferPool* pool, bool cached);
  virtual ~CBuffer();
  CBuffer(const CBuffer&) = delete;
  CBuffer& operator=(const CBuffer&) = delete;
  virtual int DbgLevelSet(int level);
  virtual std::uint64_t SpecialFn(std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t);
  virtual void Retain(bool, bool);  // the flags have no meaning for a plain buffer
  virtual void Release(bool, bool);
  void Retain() { Retain(false, false); }
  void Release() { Release(false, false); }  // once for each reference that you hold

  void Assign(std::uint64_t tag, std::uint64_t planes, const void* const* addresses, const unsigned long* sizes,
              const unsigned long* strides);
  // As Assign, and an idle buffer becomes used, with one reference.
  void Link(std::uint64_t tag, std::uint64_t planes, const void* const* addresses, const unsigned long* sizes,
            const unsigned long* strides, const unsigned long* payloads);
  void Activate();                       // an idle buffer becomes used, with one reference and no payload
  void PayloadSet(std::uint32_t bytes);  // of every plane
  // The host reads an image by the lines that its pool has now, but may have lent the buffer before they changed. The
  // plane takes them over if the image fits into it with them. One that was under way at the change may not.
  void LinesUpdate(std::uint64_t plane, std::uint32_t lineBytes, std::uint64_t lines);
  std::int32_t GetRetain() const { return retain_; }

  // The pipe's three: Claim takes over the reference that Reserve made.
  void Reserve(bool flag, int) { Retain(flag, false); }
  void Unreserve(bool flag, int) { Release(flag, false); }
  void Claim(bool) {}

  void WriteBack();   // for cached buffers: what the processor wrote reaches memory
  void Invalidate();  // for cached buffers: what the hardware wrote reaches the processor
  int Info() const;   // to the log
  int Info(int (*to)(const char* format, ...)) const;

  CBufferPool* pool;
  std::uint64_t tag = 0;
  bool cached;
  std::uint64_t planes = 0;
  std::uint64_t address[kPlanesMax] = {};
  std::uint32_t size[kPlanesMax] = {};
  std::uint32_t payload[kPlanesMax] = {};  // valid bytes
  std::uint32_t stride[kPlanesMax] = {};
  bool writeBackPending = false;
  bool invalidatePending = false;
  void* ipcSyncEntry = nullptr;  // the delivery to the host that the buffer belongs to
  void* releaseContext = nullptr;
  ReleaseCallback releaseCallback = nullptr;  // called on every Release; cleared when the buffer leaves its pool

 protected:
  std::int32_t dbgLevel_ = 0;
  std::int32_t retain_ = kIdle;

 private:
  void Take();
};
