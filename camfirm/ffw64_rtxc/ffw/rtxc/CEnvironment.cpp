#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "camfirm/ffw64_rtxc/board/BuildInformation.h"
#include "camfirm/ffw64_rtxc/board/StartUp.h"
#include "camfirm/ffw64_rtxc/ffw/CLoggerInterProcessor.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "camfirm/ffw64_rtxc/ffw/CObjectTree.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CGPIOManager.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/GeneralHeap.h"

constinit CEnvironment* CEnvironment::instance = nullptr;

namespace {

int FormatNowhere(const char* format, va_list arguments) { return std::vsnprintf(nullptr, 0, format, arguments); }

__attribute__((format(printf, 3, 4))) std::uint64_t WriteText(char* buffer, std::uint64_t size, const char* format,
                                                              ...) {
  if (size == 0) return 0;
  va_list arguments;
  va_start(arguments, format);
  const std::uint64_t length = std::vsnprintf(buffer, size, format, arguments);
  va_end(arguments);
  if (length < size) return length;
  *buffer = '\0';
  return 0;
}

constexpr sResourceConfiguration kDefaultKernel = {.partitions = 0,
                                                   .semaphores = 255,
                                                   .signals = 127,
                                                   .tasks = 63,
                                                   .resources = 255,
                                                   .timers = 16,
                                                   .mailboxes = 39,
                                                   .queues = 319};

}  // namespace

CEnvironment::CEnvironment(const char* name, bool pageWiring, std::uint64_t bootArgs, std::uint64_t gpTimers,
                           const sResourceConfiguration* kernel, bool mmuLogger)
    : CObject(name, nullptr),
      kernel_(kernel ? *kernel : kDefaultKernel),
      gpTimerTot_(gpTimers),
      bootArgRoom_(bootArgs) {
  BSP_init();
  new CMMU("MMUManager", this, pageWiring, mmuLogger);
  std::srand(1);
  bootArgs_ = static_cast<std::uint32_t*>(_ffwCalloc(bootArgs, sizeof(std::uint32_t)));
  gpTimers_ = static_cast<CTimerManager**>(_ffwCalloc(gpTimers, sizeof(CTimerManager*)));
  new CLoggerInterProcessor(FormatNowhere, std::vsnprintf, false);
  infoOutputterDefault = CLogger::Print;
  instance = this;
}

// The newest child goes first, as nothing may outlive what it needs. Only the MMU manager came before its lock's pool.
CEnvironment::~CEnvironment() {
  delete CMMU::instance;
  while (CObject* newest = Child(0)) delete newest;
  BSP_heap_multitasking(nullptr, nullptr, 0);
  CObjectTree::Initialize(nullptr, nullptr, 0);
  _ffwFree(gpTimers_);
  _ffwFree(bootArgs_);
  instance = nullptr;
}

void CEnvironment::EnvDbgMode(bool) {}

int CEnvironment::BootArg(std::uint64_t index, std::uint32_t* value) const {
  if (index >= boot_.arguments) return kFailed;
  *value = bootArgs_[index];
  return 0;
}

void CEnvironment::ChannelMatching(ChannelManagerLookup manager, ChannelIndexLookup index) {
  managerLookup_ = manager;
  indexLookup_ = index;
}

CChannelManager* CEnvironment::ChannelManagerGet(const char* name) const { return managerLookup_(name); }

std::uint64_t CEnvironment::ChannelIndexGet(const char* name) const { return indexLookup_(name); }

void CEnvironment::SuspendHookSet(SuspendHook hook, void* argument) {
  suspendHook_ = hook;
  suspendArgument_ = argument;
}

CTimerManager* CEnvironment::GPTimerGet(std::uint64_t index) const {
  return index < gpTimerTot_ ? gpTimers_[index] : nullptr;
}

std::uint32_t CEnvironment::RestartCounter() const { return bsp_restart_cntr; }

std::uint64_t CEnvironment::LinkTime(char* buffer, std::uint64_t size) const {
  return WriteText(buffer, size, "%s - %s", GetLinkDate(), GetLinkTime());
}

std::uint64_t CEnvironment::ToolChainName(char* buffer, std::uint64_t size) const {
  return WriteText(buffer, size, "%s", GetToolchainName());
}

std::uint64_t CEnvironment::ToolChainVersion(char* buffer, std::uint64_t size) const {
  return WriteText(buffer, size, "%s", GetToolchainVersion());
}

std::uint64_t CEnvironment::Release(char* buffer, std::uint64_t size) const {
  return WriteText(buffer, size, "%s", GetRelease());
}

std::uint64_t CEnvironment::RepositoryInfo(char* buffer, std::uint64_t size) const {
  if (size == 0) return 0;
  *buffer = '\0';
  std::uint64_t length = 0;
  const char* name;
  const char* version;
  for (int i = 0; GetRepositoryInfo(i, &name, &version) == 0; ++i) {
    const std::uint64_t added = WriteText(buffer + length, size - length, "%s:%s,", name, version);
    if (added == 0) break;
    length += added;
  }
  if (length) buffer[--length] = '\0';
  return length;
}

void CEnvironment::UnitTestStatusGet(bool* complete, std::uint32_t* passes, std::uint32_t* fails,
                                     std::uint32_t* elapsedMs) const {
  *complete = unitTestComplete_;
  *passes = unitTestPasses_;
  *fails = unitTestFails_;
  *elapsedMs = unitTestMs_;
}

void CEnvironment::LogToGPR(std::uint32_t value, std::uint32_t index) { CGPIOManager::instance->Write(index, value); }
