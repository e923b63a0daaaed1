#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CHostChannel.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

enum eCacheMode : std::uint32_t { CACHE_MODE_LEGACY = 0, CACHE_MODE_PACKED = 1 };

// The tag that tells the host what memory is for: up to four characters, the first one highest.
constexpr std::uint32_t SharedMemoryTag(const char* text) {
  std::uint32_t tag = 0;
  while (*text) tag = tag << 8 | static_cast<std::uint8_t>(*text++);
  return tag;
}

// Memory that firmware and host both see, granted by the host on request.
class CSharedMemory : public CObject {
 public:
  CSharedMemory(const char* name, CObject* parent, CChannelManager* channels, std::uint64_t index);
  ~CSharedMemory() override;
  using CObject::Info;
  int Info() const override;

  // Null when the host refuses. The owner, file and line name the requester in this firmware only.
  static void* Malloc(std::uint64_t size, std::uint32_t tag, CObject* owner, std::uint32_t* answerWord, eCacheMode mode,
                      const char* file, int line);
  static void Free(void* address);
  // For the time before interrupts are open: these poll.
  static void* MallocSynchronous(std::uint64_t size, std::uint32_t tag);
  static void FreeSynchronous(void* address);
  // Memory that the host holds already: `request` names it.
  static void* Remap(std::uint32_t request, unsigned long* size, CObject* owner, const char* file, int line);
  static void UnRemap(void* address);

  // The word that goes with a request. 0, or all ones when the encoding is not possible.
  static int EncodeLegacy(std::uint32_t tag, std::uint32_t* word, eCacheMode mode);
  static int Encode5bPacking(std::uint32_t tag, std::uint32_t* word, eCacheMode mode);

  std::uint64_t Outstanding() const { return outstanding_; }  // allocations that have not been freed

  static CSharedMemory* instance;

 private:
  using Message = CHostChannel::Message;
  enum class Wait { Sleeping, Polling };
  using Encoder = int (*)(std::uint32_t tag, std::uint32_t* word, eCacheMode mode);

  static constexpr Encoder encode_handler[] = {EncodeLegacy, Encode5bPacking};  // by cache mode

  static std::uint32_t RequestWord(std::uint32_t tag, eCacheMode mode);
  static void* Allocate(std::uint64_t size, std::uint32_t word, std::uint32_t* answerWord, Wait wait);
  void* Obtain(const Message& request, Message* answer, Wait wait);
  void GiveBack(void* address, Wait wait);
  bool Exchange(const Message& request, Message* answer, Wait wait);

  CHostChannel channel_;
  SemaphoreId answered_;
  ResourceId lock_;
  std::uint64_t successful_ = 0;
  std::uint64_t outstanding_ = 0;
};
