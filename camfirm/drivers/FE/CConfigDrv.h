#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"
#include "camfirm/drivers/FE/InterruptHandlerTable.h"
#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// How the back-end interface hands pixels to face detection. The values go to the hardware as they are.
using eAispBEIFChromaAlignment = std::uint32_t;
using eAispBEIFPixFormat = std::uint32_t;
using eAispBEIFConfigInSel = std::uint32_t;

// The ISP's top-level block: interrupt sources, the start of data sources, and the time code. There is one driver, that
// of this chip generation.
class CConfigDrv : public CDeviceDriver {
 public:
  // Runs in interrupt context with the source's pending bits, which are acknowledged after the last handler.
  using InterruptHandler = int (*)(void* context, std::uint32_t bits, eAispInterruptSource source);

  // Created on first use, under the root object when no parent is given.
  static CConfigDrv* Instance(CObject* parent = nullptr);
  static int ISRCallbackWithSource(void* driver, int line);

  CConfigDrv(const char* name, CObject* parent, std::uint64_t registers);
  ~CConfigDrv() override;

  virtual void ServiceRoutine(int line) = 0;
  // Returns a handle, or 0 when the source already has 16 handlers. The newest handler is called first.
  virtual int InterruptRegister(eAispInterruptSource source, InterruptHandler handler, void* context);
  virtual void InterruptUnregister(int handle);  // ignores a handle that is not registered
  virtual void IRQSet(eAispInterruptSource source) = 0;
  virtual void IRQEnable(eAispInterruptSource source, std::uint32_t bits) = 0;
  virtual void IRQDisable(eAispInterruptSource source, std::uint32_t bits) = 0;
  // Counted: a source is enabled while it has had more Unmask than Mask calls.
  virtual void Mask(eAispInterruptSource source) = 0;
  virtual void Unmask(eAispInterruptSource source) = 0;

  // Starts a source with the destinations configured so far. Returns the go bit as read back, which is 0 once the
  // hardware has taken the request.
  virtual std::uint32_t SourceGo(eDataSource source, eRegisterBank bank, eRegisterBank third = eRegisterBank::None) = 0;
  // Adds a destination to a source; eDataDestination::None clears the source.
  virtual void DataDestinationConfig(eDataSource source, eDataDestination destination, eRegisterBank bank) = 0;
  virtual int InSel(eInSel input, eDataDestination destination) = 0;
  // Returns 0 once the processing destinations are idle, and 1 if they are still busy after that many ticks.
  virtual int CheckProcessingDestinations(std::uint32_t ticks) = 0;
  // Ends what all blocks but the statistics units are doing, which have resets of their own. Returns when nothing is
  // written any more.
  virtual void ProcessingReset() = 0;

  virtual void TimerConfig(bool enable, std::uint8_t mode) = 0;
  virtual void TimeCodeGet(std::uint32_t* low, std::uint32_t* high) = 0;
  virtual std::uint64_t IspTimestampFrequency() = 0;  // of the time code, in Hz
  virtual void IspClockOff() = 0;
  virtual std::uint32_t ClockToMicroSecondConvert(std::uint32_t ticks) = 0;  // saturates
  virtual std::uint64_t IspTimerFrequency() = 0;
  virtual std::uint64_t IspSMBFrequency() = 0;

  // Each returns an error status and clears it.
  virtual std::uint32_t AXIRFEError() = 0;
  virtual std::uint32_t AXIRBEError() = 0;
  virtual std::uint32_t AXIWFEError() = 0;
  virtual std::uint32_t AXIWFEError2() = 0;
  virtual std::uint32_t AXIWBEError() = 0;

  virtual void SensorReset(std::uint64_t channel, bool reset) = 0;
  virtual void SensorShutdown(std::uint64_t channel, bool shutdown) = 0;
  virtual void SensorMIPICSIClockGating(std::uint64_t channel, bool gated) = 0;
  virtual void SensorClockEnable(std::uint64_t channel, bool enable, std::uint32_t frequency) = 0;

  // Sets the format of a channel's back-end interface. Returns 0, and does nothing, on a chip without that block.
  virtual int BEIFConfig(std::uint64_t channel, eAispBEIFChromaAlignment alignment, eAispBEIFPixFormat format,
                         int option, eAispBEIFConfigInSel input) = 0;

  // Quality of service of the sensor interfaces 0 to 3, and overrides of bandwidth and latency tolerance.
  virtual void SensorInterfaceQChainSet(std::uint64_t /*sif*/, std::uint64_t /*chain*/) {}
  virtual void SispBWROverride(bool /*enableA*/, std::uint8_t /*valueA*/, bool /*enableB*/, std::uint8_t /*valueB*/) {}
  virtual void SispLTROverride(bool /*enableA*/, std::uint8_t /*valueA*/, bool /*enableB*/, std::uint8_t /*valueB*/) {}
  virtual void SIFLatencyToleranceFactorSet(std::uint64_t /*sif*/, std::uint64_t /*factor*/) {}

  static CConfigDrv* instance;

 protected:
  using HandlerTable = InterruptHandlerTable<InterruptHandler>;

  ResourceId lock_ = 0;  // for changes of the handler table
  HandlerTable handlers_;
};

// Makes the generation's driver.
CConfigDrv* CConfigDrvTqxInit(CObject* parent);
