#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ClockPairs.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"
#include "interproc/HostHandshake.h"

class CChannelManager;
class CTimerManager;

struct sResourceConfiguration {
  std::uint64_t partitions;
  std::uint64_t semaphores;
  std::uint64_t signals;
  std::uint64_t tasks;
  std::uint64_t resources;
  std::uint64_t timers;
  std::uint64_t mailboxes;
  std::uint64_t queues;
};

// The firmware's platform: created first, asked by everybody afterwards.
class CEnvironment : public CObject {
 public:
  enum eSuspendHookMode : int { BeforeSuspend = 0, AfterResume = 1 };
  using SuspendHook = void (*)(void* argument, int mode);
  using ChannelManagerLookup = CChannelManager* (*)(const char* name);
  using ChannelIndexLookup = std::uint64_t (*)(const char* name);

  using CObject::Info;
  int Info() const override;  // the same as Configuration prints
  virtual void Idle();
  virtual void Shutdown();
  virtual void Suspend();
  virtual void InstallExceptionPrinter();
  virtual void EnvDbgMode(bool enabled);

  int BootArg(std::uint64_t index, std::uint32_t* value) const;
  CChannelManager* ChannelManagerGet(const char* name) const;  // null when unknown
  std::uint64_t ChannelIndexGet(const char* name) const;
  void ChannelMatching(ChannelManagerLookup manager, ChannelIndexLookup index);
  void SuspendHookSet(SuspendHook hook, void* argument);
  std::uint32_t PlatformIdGet() const { return boot_.platform; }
  std::uint32_t RestartCounter() const;
  std::uint64_t SystemClockGet() const { return systemClock_; }  // Hz
  void SystemClockSet(std::uint64_t hz) { systemClock_ = hz; }
  CTimerManager* GPTimerGet(std::uint64_t index) const;  // null when there is none
  CClockPairs& ClockPairs() { return clockPairs_; }

  // Texts about the build. Each returns its length; one that doesn't fit is left empty.
  std::uint64_t LinkTime(char* buffer, std::uint64_t size) const;
  std::uint64_t ToolChainName(char* buffer, std::uint64_t size) const;
  std::uint64_t ToolChainVersion(char* buffer, std::uint64_t size) const;
  std::uint64_t Release(char* buffer, std::uint64_t size) const;
  std::uint64_t RepositoryInfo(char* buffer, std::uint64_t size) const;

  void UnitTestStatusGet(bool* complete, std::uint32_t* passes, std::uint32_t* fails, std::uint32_t* elapsedMs) const;
  void LogToGPR(std::uint32_t value, std::uint32_t index);
  void Configuration(Outputter to, bool delimit) const;
  // Leaves the registers of an exception's frame, which may be null, to the host at the end of the RAM. Answers 1.
  int Prepare4Coredump(bool verbose, const std::uint64_t* frame, bool ringDebug);

  static bool IsDiagsImage() { return bDiagsImage; }
  static CEnvironment* instance;
  static constexpr bool bDiagsImage = false;

 protected:
  CEnvironment(const char* name, bool pageWiring, std::uint64_t bootArgs, std::uint64_t gpTimers,
               const sResourceConfiguration* kernel, bool mmuLogger);
  ~CEnvironment() override;

  // Parts of an exception's report.
  static void PrintExceptionType(int type);
  static void PrintExceptionFrame(const std::uint64_t* frame);
  static const char* CurrentTaskLabel();

  sResourceConfiguration kernel_;
  ResourceId heapLock_ = 0;
  ResourceId treeLock_ = 0;
  SuspendHook suspendHook_ = nullptr;
  void* suspendArgument_ = nullptr;
  CTimerManager** gpTimers_;
  std::uint64_t gpTimerTot_;
  sBootInformation boot_ = {};
  std::uint32_t* bootArgs_;
  std::uint64_t bootArgRoom_;
  std::uint64_t systemClock_ = 24'000'000;
  std::uint32_t hardwareIds_[2] = {};

 private:
  static int ExceptionPrinter(int type, std::uint64_t* frame);
  std::uintptr_t ExtraHeap() const;  // where the firmware sees it; 0: there is none

  void LocalInfo(Outputter to) const;
  void PrintProcessor(Outputter to) const;
  void PrintBootArguments(Outputter to) const;
  void PrintMemory(Outputter to) const;
  void PrintSharedWindow(Outputter to) const;

  ChannelManagerLookup managerLookup_ = nullptr;
  ChannelIndexLookup indexLookup_ = nullptr;
  CClockPairs clockPairs_;
  // Set by unit-test builds.
  bool unitTestComplete_ = false;
  std::uint32_t unitTestPasses_ = 0;
  std::uint32_t unitTestFails_ = 0;
  std::uint32_t unitTestMs_ = 0;
};
