#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"

#include <cctype>
#include <iterator>

#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CGPIOManager.h"

constinit CSharedMemory* CSharedMemory::instance = nullptr;

namespace {

constexpr char kLogSource[] = "ffw64_rtxc/ffw/CSharedMemory";

// A word in the packed form: the characters from bit 0 up, the cache mode, and the form's own bit.
constexpr std::uint32_t kPacked = 1u << 31;
constexpr int kModeShift = 20;
constexpr std::uint32_t kHighestMode = 14;
constexpr int kCharacterBits = 5;
constexpr int kUnpackable = -1;

int CharacterCode(int character) {
  if (character == '0') return 0;
  return std::isalpha(character) ? std::toupper(character) - 'A' + 1 : kUnpackable;
}

std::uint64_t WholePages(std::uint64_t size) { return (size + CMMU::wiringPageMask) & ~CMMU::wiringPageMask; }

}  // namespace

CSharedMemory::CSharedMemory(const char* name, CObject* parent, CChannelManager* channels, std::uint64_t index)
    : CObject(name, parent),
      channel_(channels, index),
      answered_(CSemaphorePool::instance->ObjectAcquire()),
      lock_(CResourcePool::instance->ObjectAcquire()) {
  KS_defres(lock_, 1);
  channel_.Register(answered_);
  instance = this;
}

CSharedMemory::~CSharedMemory() {
  instance = nullptr;
  channel_.Unregister();
  CSemaphorePool::instance->Return(answered_);
  CResourcePool::instance->Return(lock_);
}

void* CSharedMemory::Malloc(std::uint64_t size, std::uint32_t tag, CObject*, std::uint32_t* answerWord, eCacheMode mode,
                            const char*, int) {
  return Allocate(size, RequestWord(tag, mode), answerWord, Wait::Sleeping);
}

void* CSharedMemory::MallocSynchronous(std::uint64_t size, std::uint32_t tag) {
  return Allocate(size, tag, nullptr, Wait::Polling);
}

// Without a size, the host would take the request for one of its own regions.
void* CSharedMemory::Allocate(std::uint64_t size, std::uint32_t word, std::uint32_t* answerWord, Wait wait) {
  if (size == 0 || size > kSharedSize) return nullptr;
  Message answer;
  void* memory = instance->Obtain({0, static_cast<std::uint32_t>(WholePages(size)), word}, &answer, wait);
  if (memory && answerWord) *answerWord = answer.second;
  return memory;
}

void* CSharedMemory::Remap(std::uint32_t request, unsigned long* size, CObject*, const char*, int) {
  Message answer;
  void* memory = instance->Obtain({0, 0, request}, &answer, Wait::Sleeping);
  if (memory) *size = answer.first;
  return memory;
}

void CSharedMemory::Free(void* address) { instance->GiveBack(address, Wait::Sleeping); }
void CSharedMemory::FreeSynchronous(void* address) { instance->GiveBack(address, Wait::Polling); }
void CSharedMemory::UnRemap(void* address) { instance->GiveBack(address, Wait::Sleeping); }

void* CSharedMemory::Obtain(const Message& request, Message* answer, Wait wait) {
  CResourceLock lock(lock_);
  if (!Exchange(request, answer, wait) || !answer->address) return nullptr;
  const std::uint64_t length = WholePages(request.first ? request.first : answer->first);
  if (!InSharedWindow(answer->address, length)) {
    if (LogsErrors())
      FFW_ERROR("the host grants %#zx, %zu bytes, outside the shared window\n", answer->address, length);
    return nullptr;
  }
  if (CMMU::instance->WireShared(answer->address, length, CMMU::kBaseRegion) != 0) {
    Exchange({answer->address, 0, 0}, answer, wait);
    return nullptr;
  }
  ++successful_;
  ++outstanding_;
  return reinterpret_cast<void*>(answer->address);
}

void CSharedMemory::GiveBack(void* memory, Wait wait) {
  if (!memory) return;
  const auto address = reinterpret_cast<std::uintptr_t>(memory);
  CResourceLock lock(lock_);
  if (const std::uint64_t length = CMMU::instance->BaseRegionLength(address))
    CMMU::instance->UnwireShared(address, length, CMMU::kBaseRegion);
  Message answer;
  Exchange({address, 0, 0}, &answer, wait);
  --outstanding_;
}

// Time passes for a polling task only while it looks at a register.
bool CSharedMemory::Exchange(const Message& request, Message* answer, Wait wait) {
  KS_pend(answered_);
  if (!channel_.Send(request)) return false;
  while (!channel_.Receive(answer)) {
    if (wait == Wait::Sleeping)
      KS_wait(answered_);
    else
      CGPIOManager::instance->Read(0);
  }
  return true;
}

std::uint32_t CSharedMemory::RequestWord(std::uint32_t tag, eCacheMode mode) {
  if (mode >= std::size(encode_handler)) return 0;
  std::uint32_t word;
  return encode_handler[mode](tag, &word, mode) == 0 ? word : tag;
}

int CSharedMemory::EncodeLegacy(std::uint32_t tag, std::uint32_t* word, eCacheMode mode) {
  if (!word || mode != CACHE_MODE_LEGACY) return kFailed;
  *word = tag & ~kPacked;
  return 0;
}

int CSharedMemory::Encode5bPacking(std::uint32_t tag, std::uint32_t* word, eCacheMode mode) {
  if (!word) return kFailed;
  *word = tag;
  if (mode > kHighestMode) return kFailed;
  std::uint32_t characters = 0;
  for (int shift = 0; tag; tag >>= 8, shift += kCharacterBits) {
    const int code = CharacterCode(tag & 0xff);
    if (code == kUnpackable) return kFailed;
    characters |= code << shift;
  }
  *word = kPacked | mode << kModeShift | characters;
  return 0;
}

int CSharedMemory::Info() const {
  CObject::Info();
  outputter_("  Total number of successful allocations = %zu\n", successful_);
  outputter_("  Number of outstanding allocations = %zu\n", outstanding_);
  return 0;
}
