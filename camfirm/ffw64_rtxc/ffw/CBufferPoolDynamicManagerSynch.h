#pragma once

#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicManager.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// Delivers filled buffers to the host: one message for each delivery, once all its buffers have been released.
class CBufferPoolDynamicManagerSynch : public CBufferPoolDynamicManager {
 public:
  using DeliveryCallback = int (*)(void* context, const ffwInterProcMsgBuff* message);  // non-zero: don't send

  CBufferPoolDynamicManagerSynch(const char* name, CObject* parent, int priority, CChannelManager* h2t,
                                 std::uint64_t h2tIndex, CChannelManager* t2h, std::uint64_t t2hIndex,
                                 std::uint64_t pools, bool fillEmptyDescriptors);
  ~CBufferPoolDynamicManagerSynch() override;
  using CObject::Info;
  int Info() const override;
  void GiveAccessToHost(std::uint32_t pin, std::uint64_t count, CBuffer** buffers, std::uint32_t metadataLength,
                        const void* metadata) override;
  bool Return(const CBufferPool* pool, std::uint64_t tag, std::uint64_t planes, const void** addresses,
              eRecycleMode keptFrom) override;
  void ProcessH2T(void* address, std::uint32_t word1, std::uint32_t word2) override;
  void InstallCallback(DeliveryCallback callback, void* context);

 private:
  struct Delivery;

  void ProcessList(const void* address);
  Delivery* Open(std::uint32_t pin);
  CBuffer** Fill(Delivery* delivery, CBuffer** buffers, CBuffer** end) const;
  bool IsListed(const Delivery& delivery, const CBuffer* buffer) const;
  static void BufferRefFill(ffwInterProcBuffDescr* descriptor, CBuffer* buffer);
  static Delivery* FindFirstSyncEntry(std::uint64_t count, CBuffer** buffers);
  void Await(Delivery* delivery);
  bool Match(const void* address);
  void SendComplete();
  void Send(const Delivery& delivery);
  void PrintDelivery(std::uint32_t number, const Delivery& delivery) const;

  Delivery* deliveries_;         // one for each message
  Delivery* pending_ = nullptr;  // newest first
  ResourceId lock_;              // of the pending deliveries
  DeliveryCallback callback_ = nullptr;
  void* callbackContext_ = nullptr;
};
