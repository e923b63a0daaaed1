#include "camfirm/common/util/CMemoryDump.h"

#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"

namespace {

constexpr char kLogSource[] = "common/util/CMemoryDump";
constexpr std::uint64_t kWordsPerLine = 4;

}  // namespace

constinit CMemoryDump* CMemoryDump::instance = nullptr;

CMemoryDump::CMemoryDump(const char* name, CObject* parent, std::uint64_t size)
    : CObject(name, parent),
      size_(RoundUp(size, CMMU::cacheLineSize)),
      words_(static_cast<std::uint32_t*>(CSharedMemory::Malloc(size_, SharedMemoryTag("MEMD"), this, nullptr,
                                                               CACHE_MODE_LEGACY, kLogSource, __LINE__))) {
  if (words_) std::memset(words_, 0, size_);
  instance = words_ ? this : nullptr;
}

CMemoryDump::~CMemoryDump() {
  if (instance == this) instance = nullptr;
  CSharedMemory::Free(words_);
}

int CMemoryDump::Info() const {
  if (!words_) return 0;
  for (std::uint64_t i = 0; i < size_ / sizeof(*words_); i += kWordsPerLine) {
    const std::uint32_t* line = words_ + i;
    outputter_("  %08x : %08x %08x %08x %08x\n", static_cast<std::uint32_t>(i * sizeof(*words_)), line[0], line[1],
               line[2], line[3]);
  }
  return 0;
}
