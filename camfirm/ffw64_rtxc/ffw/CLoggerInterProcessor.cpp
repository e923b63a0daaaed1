#include "camfirm/ffw64_rtxc/ffw/CLoggerInterProcessor.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CChannelManager.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/IOProcessor.h"

constinit CChannelManager* CLoggerInterProcessor::chanMan = nullptr;
constinit IOProcessorChannel* CLoggerInterProcessor::ch = nullptr;
constinit char* CLoggerInterProcessor::pool = nullptr;
constinit std::uint32_t CLoggerInterProcessor::index = 0;
constinit std::uint32_t CLoggerInterProcessor::lastentry = 0;
constinit bool CLoggerInterProcessor::cached = false;
constinit CLogger::Outputs CLoggerInterProcessor::parked = {};

CLoggerInterProcessor::CLoggerInterProcessor(PrintRoutine print, SNPrintRoutine snprint, bool writeBack)
    : CLogger(print, snprint) {
  chanMan = nullptr;
  ch = nullptr;
  pool = nullptr;
  index = lastentry = 0;
  cached = writeBack;
  parked = outputs;
}

CLoggerInterProcessor::~CLoggerInterProcessor() {
  if (!pool) return;
  outputs = parked;
  chanMan->Unregister(ch);
  CSharedMemory::Free(pool);
  pool = nullptr;
}

void CLoggerInterProcessor::Channel(CChannelManager* manager, std::uint64_t channel) {
  chanMan = manager;
  ch = manager->RegisterByIndex(channel, nullptr, nullptr);
  if (!ch) return;
  const auto entries = static_cast<std::uint32_t>(manager->Size(channel));
  pool = static_cast<char*>(CSharedMemory::MallocSynchronous(entries * kSlotBytes, SharedMemoryTag("LOG")));
  if (!pool) {
    manager->Unregister(ch);
    return;
  }
  index = 0;
  lastentry = (entries - 1) * kSlotBytes;
  outputs = {Line<kPrint>, Line<kLog>, Message<kDebug>, Message<kError>, Message<kAssert>};
}

// Slots are reused in turn, whatever the host has read.
char* CLoggerInterProcessor::ClaimSlot() {
  CInterruptLock lock;
  char* slot = pool + index;
  index = index == lastentry ? 0 : index + kSlotBytes;
  return slot;
}

int CLoggerInterProcessor::Send(char* slot, int length, Kind kind) {
  if (length <= 0) return 0;
  if (cached) WriteBackDataCacheRange(slot, length);
  IOProcessorChannelUnidirectionalSend(ch, reinterpret_cast<std::uintptr_t>(slot), length, kind);
  return length;
}

int CLoggerInterProcessor::SendPrint(Kind kind, const char* format, va_list arguments) {
  char* slot = ClaimSlot();
  return Send(slot, std::min<int>(vsnprint(slot, kSlotBytes, format, arguments), kSlotBytes), kind);
}

template <CLoggerInterProcessor::Kind kind>
int CLoggerInterProcessor::Message(const char* prefix, const char* source, std::uint64_t line, const char* format,
                                   va_list arguments) {
  char* slot = ClaimSlot();
  return Send(slot, BuildMessageString(slot, kSlotBytes, prefix, source, line, format, arguments), kind);
}
