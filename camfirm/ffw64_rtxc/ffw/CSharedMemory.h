#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CChannelManager;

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
  CSharedMemory(const char* name, CObject* parent, CChannelManager* channels, std::uint64_t index,
                std::uint64_t simulationBase);
  ~CSharedMemory() override;
  using CObject::Info;
  int Info() const override;

  // Null when the host refuses. The owner, file and line name the requester in this firmware only.
  static void* Malloc(std::uint64_t size, std::uint32_t tag, CObject* owner, std::uint32_t* answerWord, eCacheMode mode,
                      const char* file, int line);
  static void Free(void* address, std::uint32_t unused = 0);
  // For the time before interrupts are open: these poll.
  static void* MallocSynchronous(std::uint64_t size, std::uint32_t tag);
  static void FreeSynchronous(void* address);
  static void* Remap(std::uint32_t request, unsigned long* size, CObject* owner, const char* file, int line);
  static void UnRemap(void* address, std::uint32_t unused = 0);

  static int EncodeLegacy(std::uint32_t tag, void* word, eCacheMode mode);
  static int Encode5bPacking(std::uint32_t tag, void* word, eCacheMode mode);

  static CSharedMemory* instance;
};
