#pragma once

#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"

// The environment on the camera processor, with the host at the other end.
class CPlatformEnvironment : public CEnvironment {
 public:
  // Returns when the host has done its part of the start and interrupts are open. `bootArgs` is how many arguments
  // there is room for; without a configuration the kernel has its usual sizes.
  static CPlatformEnvironment* Create(std::uint64_t bootArgs, const sResourceConfiguration* configuration,
                                      bool pageWiring, bool handshakeOption, bool mmuLogger);

  // Gets the processor ready to lose its power for good, and waits for that. If power stays on all the same, the caller
  // goes on without interrupts.
  void Shutdown() override;
  // Returns when the host has started the processor again, with all memory kept.
  void Suspend() override;
  void InstallExceptionPrinter() override;

 private:
  CPlatformEnvironment(const char* name, std::uint64_t bootArgs, const sResourceConfiguration& kernel, bool pageWiring,
                       bool handshakeOption, bool mmuLogger);
  ~CPlatformEnvironment() override;

  void OSInit();
  void CreateTimers();
  void ExtraHeapAdd();
  void CreateServices();
  void StartLogging();
  void PrintStart(bool pageWiring, bool mmuLogger);

  static int PlatformExceptionPrinter(int type, std::uint64_t* frame);
  std::uint64_t StopTimers();  // a bit for each general-purpose timer that ran
  void StartTimers(std::uint64_t running);
  void CallSuspendHook(eSuspendHookMode mode);
};
