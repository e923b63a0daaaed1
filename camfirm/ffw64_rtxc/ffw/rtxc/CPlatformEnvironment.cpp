#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformEnvironment.h"

#include <cstdio>

#include "camfirm/ffw64_rtxc/board/BuildInformation.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CDebugAgent.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/ffw64_rtxc/ffw/CLoggerInterProcessor.h"
#include "camfirm/ffw64_rtxc/ffw/CLoggerSharedBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "camfirm/ffw64_rtxc/ffw/CObjectTree.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/ffw64_rtxc/ffw/ChannelDirectory.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/BootHandshake.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CGPIOManager.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CIPSynchro.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformGPIOManager.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformIPIManager.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformTimerManager.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/GeneralHeap.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/InterruptRegisters.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "hardware/Hw.h"

namespace {

constexpr std::uint64_t kIspControl = 0x2'2B40'0040;
constexpr std::uint32_t kIspControlOn = 1;
constexpr std::uint64_t kSystemClock = 0x2'2B16'0020;  // MHz
constexpr std::uint64_t kHzPerMHz = 1'000'000;

constexpr std::uint64_t kGPTimers = 1;
constexpr std::uint32_t kShortestPeriod = 100;  // these in nanoseconds
constexpr std::uint32_t kTickPeriod = 1'000'000;
constexpr std::uint32_t kLongestPeriod = 1'000'000'000;

constexpr int kChannelPriority = 30;
constexpr int kDebugPriority = 35;

constexpr sResourceConfiguration kUsualKernel = {.partitions = 0,
                                                 .semaphores = 2048,
                                                 .signals = 1536,
                                                 .tasks = 128,
                                                 .resources = 512,
                                                 .timers = 32,
                                                 .mailboxes = 128,
                                                 .queues = 1152};

ResourceId CreateLock() {
  const ResourceId lock = CResourcePool::instance->ObjectAcquire();
  KS_defres(lock, 1);
  return lock;
}

const char* Enabled(bool enabled) { return enabled ? "enabled" : "disabled"; }

}  // namespace

CPlatformEnvironment* CPlatformEnvironment::Create(std::uint64_t bootArgs, const sResourceConfiguration* configuration,
                                                   bool pageWiring, bool handshakeOption, bool mmuLogger) {
  return new CPlatformEnvironment("VARSK", bootArgs, configuration ? *configuration : kUsualKernel, pageWiring,
                                  handshakeOption, mmuLogger);
}

CPlatformEnvironment::CPlatformEnvironment(const char* name, std::uint64_t bootArgs,
                                           const sResourceConfiguration& kernel, bool pageWiring, bool handshakeOption,
                                           bool mmuLogger)
    : CEnvironment(name, pageWiring, bootArgs, kGPTimers, &kernel, mmuLogger) {
  HwWrite32(kIspControl, HwRead32(kIspControl) | kIspControlOn);
  CMMU::instance->InitLogger();
  new CPlatformGPIOManager("GPIO", this);
  new CPlatformISRManager("ISRManager", this);
  OSInit();
  new CPlatformIPIManager("IPIManager", this);
  CreateTimers();
  systemClock_ = HwRead32(kSystemClock) * kHzPerMHz;

  RealChannelCreateTarget(this, kChannelPriority, buildInformation.sys_extra_heap_size_min, handshakeOption, &boot_,
                          bootArgs_, bootArgRoom_);
  while (CGPIOManager::instance->Read(GPR_HOST_READY) != HostHandshake::kReadyWord) {
  }
  ExtraHeapAdd();
  ChannelMatching(RealChannelManagerTargetGet, RealChannelIndexTargetGet);
  CreateServices();
  CGPIOManager::instance->Write(GPR_HOST_READY, 0);
  StartLogging();
  new CFSM("FSMMan", this);
  CTimerManager::rtosInstance->Start();
  PrintStart(pageWiring, mmuLogger);
}

// The logger needs the channels to end.
CPlatformEnvironment::~CPlatformEnvironment() { delete CLogger::instance; }

// The heap and the object tree are locked as soon as there is something to lock them with.
void CPlatformEnvironment::OSInit() {
  rtxc_mailbox_create(kernel_.mailboxes);
  rtxc_partition_create(kernel_.partitions);
  rtxc_queue_create(kernel_.queues);
  rtxc_resource_create(kernel_.resources);
  rtxc_semaphore_create(kernel_.semaphores);
  rtxc_signal_create(kernel_.signals);
  rtxc_task_create(kernel_.tasks);
  rtxc_timer_create(kernel_.timers);
  rtxcinit();
  new CQueuePool("QueuePool", this, kernel_.queues);
  new CMailboxPool("MailboxPool", this, kernel_.mailboxes);
  new CResourcePool("ResourcePool", this, kernel_.resources);
  heapLock_ = CreateLock();
  BSP_heap_multitasking(KS_lockw, KS_unlock, heapLock_);
  treeLock_ = CreateLock();
  CObjectTree::Initialize(KS_lockw, KS_unlock, treeLock_);
  new CSemaphorePool("SemaphorePool", this, kernel_.semaphores);
  new CSignalPool("SignalPool", this, kernel_.signals);
  new CTimerPool("TimerPool", this, kernel_.timers);
  new CTaskPool("TaskPool", this, static_cast<int>(kernel_.tasks));
}

void CPlatformEnvironment::CreateTimers() {
  new CPlatformTimerManager("RTOSTimer", this, kShortestPeriod, kLongestPeriod,
                            InterruptRegisters::kPhysicalTimerNumber, true);
  CTimerManager::rtosInstance->PeriodSet(kTickPeriod);
  gpTimers_[0] = new CPlatformTimerManager("GPTimer0", this, kShortestPeriod, kLongestPeriod,
                                           InterruptRegisters::kVirtualTimerNumber, false);
}

void CPlatformEnvironment::ExtraHeapAdd() {
  if (bDiagsImage) boot_.extraHeapSize = 0;
  if (boot_.extraHeapSize) _ffwHeapAddExtra(boot_.extraHeapBase | kCachedView, boot_.extraHeapSize);
}

void CPlatformEnvironment::CreateServices() {
  new CSharedMemory("SharedMemoryManager", this, ChannelManagerGet("SHAREDMALLOC"), ChannelIndexGet("SHAREDMALLOC"));
  new CDebugAgent("DEBUG AGENT", this, kDebugPriority, ChannelManagerGet("DEBUG"), ChannelIndexGet("DEBUG"));
  new CIPSynchroReal("IPSynchro", this, true);
}

// On the host's channel, until it has lent a buffer for the log.
void CPlatformEnvironment::StartLogging() {
  CLoggerInterProcessor::Channel(ChannelManagerGet("TERMINAL"), ChannelIndexGet("TERMINAL"));
  ArmEnableInterrupts();
  if (boot_.logBuffer)
    new CLoggerSharedBuffer(std::vsnprintf, reinterpret_cast<void*>(std::uintptr_t{boot_.logBuffer}),
                            boot_.logBufferSize, boot_.logSlotSize);
}

void CPlatformEnvironment::PrintStart(bool pageWiring, bool mmuLogger) {
  Configuration(CLogger::Print, true);
  InstallExceptionPrinter();
  CLogger::Print("ExtraHeapAdd():%ld\n", static_cast<long>(boot_.extraHeapSize >> 20));
  CLogger::Print("page wiring: %s\n", Enabled(pageWiring));
  CLogger::Print("mmu logger : %s\n", Enabled(mmuLogger));
}
