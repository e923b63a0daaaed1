#pragma once

#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"

// The environment on the camera processor, with the host at the other end.
class CPlatformEnvironment : public CEnvironment {
 public:
  // Returns when the host has done its part of the start and interrupts are open. `bootArgs` is how many arguments
  // there is room for; without a configuration the kernel has its usual sizes.
  static CPlatformEnvironment* Create(std::uint64_t bootArgs, const sResourceConfiguration* configuration,
                                      bool pageWiring, bool handshakeOption, bool mmuLogger);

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
};
