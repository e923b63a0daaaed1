#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CBuffer;
class CBufferPool;
class CBufferPoolDynamic;
class CChannelManager;

enum class eRecycleMode : std::uint32_t { GiveBack = 0, KeepEmpty = 1, KeepAll = 2 };

// Owns the two buffer channels: feeds the host's buffers into their pools and gives them back.
class CBufferPoolDynamicManager : public CObject {
 public:
  CBufferPoolDynamicManager(const char* name, CObject* parent, int priority, CChannelManager* h2t,
                            std::uint64_t h2tIndex, CChannelManager* t2h, std::uint64_t t2hIndex, std::uint64_t pools,
                            bool fillEmptyDescriptors);
  ~CBufferPoolDynamicManager() override;
  using CObject::Info;
  int Info() const override;
  virtual void GiveAccessToHost(std::uint32_t pin, std::uint64_t count, CBuffer** buffers, std::uint32_t metadataLength,
                                const void* metadata) = 0;
  // What becomes of a host buffer after its last release; true when it went back into its pool.
  virtual bool Return(const CBufferPool* pool, std::uint64_t tag, std::uint64_t planes, const void** addresses,
                      bool empty);
  virtual void ProcessH2T(void* address, std::uint32_t word1, std::uint32_t word2) = 0;

  // Each is run by the manager's task.
  int Attach(std::uint64_t index, CBufferPoolDynamic* pool);
  int Detach(std::uint64_t index);
  int Recycle(std::uint64_t index, eRecycleMode mode);
  std::uint64_t InFlight(std::uint64_t index);  // received from the host and not given back

  void AddBuffer(std::uint64_t index, std::uint64_t tag, const void* const* addresses);
};
