#pragma once

#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"

class CBufferPoolDynamicManager;

// Buffers that the host lends. The manager decides what becomes of each after its last release.
class CBufferPoolDynamic : public CBufferPool {
 public:
  using Callback = void (*)(void* context, CBuffer* buffer);
  enum class eAdded { Yes, PoolFull, Refused };

  // In callback mode the pool hands each buffer of the host to its callbacks, and nobody needs to wait for one.
  CBufferPoolDynamic(const char* name, CObject* parent, CBufferPoolDynamicManager* manager, bool cached,
                     std::uint32_t id, std::uint64_t capacity, bool skipWiring, bool synced, bool unwireWithBufferSizes,
                     bool callbackMode);
  CBufferPoolDynamic(const char* name, CObject* parent, CBufferPoolDynamicManager* manager, bool cached,
                     std::uint32_t id, std::uint64_t capacity, std::uint64_t blocks, const unsigned long* sizes,
                     const unsigned long* alignments, const unsigned long* strides, bool skipWiring, bool synced,
                     bool unwireWithBufferSizes, bool callbackMode);
  ~CBufferPoolDynamic() override;  // waits until every buffer is back
  using CObject::Info;
  int Info() const override;
  void Return(CBuffer* buffer) override;
  // Refused: the planes don't lie in the host's memory, whole and aligned, or can't be mapped.
  eAdded Add(std::uint64_t tag, const void* const* addresses);
  // Holds for the buffers that the host lends from now on.
  void Configure(std::uint64_t blocks, const unsigned long* sizes, const unsigned long* alignments,
                 const unsigned long* strides, const sCompressBufferConfig* compression = nullptr);
  int InstallCallback(Callback callback, void* context);  // all ones: not in callback mode, or there are too many
  bool IsRecycleModeSupported() const { return !callbacks_; }
  bool IsSynced() const { return synced_; }

 protected:
  // Links a spare buffer over memory that no host lent; null when none is spare.
  CBuffer* LinkSpare(std::uint64_t tag, std::uint64_t planes, const void* const* addresses, const unsigned long* sizes,
                     const unsigned long* strides, const unsigned long* payloads);

 private:
  struct Callbacks;

  bool LiesInHostMemory(const void* const* addresses) const;
  bool IsAligned(const void* const* addresses) const;
  bool Wire(std::uint64_t planes, const void* const* addresses, const unsigned long* sizes) const;
  void Unwire(std::uint64_t planes, const void* const* addresses, const unsigned long* sizes) const;
  void CallBack();

  CBufferPoolDynamicManager* manager_;
  bool toBeWired_;
  bool synced_;
  bool unwireWithBufferSizes_;
  std::uint32_t received_ = 0;
  std::uint32_t returned_ = 0;
  std::uint32_t returning_ = 0;  // buffers whose Return still needs the pool
  Callbacks* callbacks_ = nullptr;
};
