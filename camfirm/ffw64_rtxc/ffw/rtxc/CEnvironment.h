#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CChannelManager;
class CGPIOManager;
class CLogger;
class CMMU;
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
  int Info() const override;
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
  std::uint32_t PlatformIdGet() const { return platformId_; }
  std::uint32_t RestartCounter() const;
  std::uint64_t SystemClockGet() const { return systemClock_; }  // Hz
  CTimerManager* GPTimerGet(std::uint64_t index) const;          // null when there is none
  std::uint64_t LinkTime(char* buffer, std::uint64_t size) const;
  std::uint64_t ToolChainName(char* buffer, std::uint64_t size) const;
  std::uint64_t ToolChainVersion(char* buffer, std::uint64_t size) const;
  std::uint64_t Release(char* buffer, std::uint64_t size) const;
  std::uint64_t RepositoryInfo(char* buffer, std::uint64_t size) const;
  void UnitTestStatusGet(bool* complete, std::uint32_t* passes, std::uint32_t* fails, std::uint32_t* elapsedMs) const;
  void LogToGPR(std::uint32_t value, std::uint32_t index);
  void Configuration(Outputter to, bool delimit) const;
  int Prepare4Coredump(bool verbose, const std::uint64_t* frame, bool ringDebug);

  static bool IsDiagsImage() { return bDiagsImage; }
  static CEnvironment* instance;
  static constexpr bool bDiagsImage = false;

 protected:
  CEnvironment(const char* name, bool pageWiring, std::uint64_t bootArgs, std::uint64_t gpTimers,
               const sResourceConfiguration* configuration, bool mmuLogger);
  ~CEnvironment() override;

  std::uint32_t platformId_ = 0;
  std::uint64_t systemClock_ = 0;
};
