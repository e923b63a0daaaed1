/*
 * Holds the state that the top-level driver carries between calls: handles of its interrupt lines,
 * nesting counts for unmasking, and the go words prepared for each data source. Configuration
 * calls change the go words in memory, and SourceGo sends them to the hardware. Interrupt enables
 * and counts are changed with interrupts masked, and handler registration takes a lock.
 */
#pragma once

#include <array>

#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/drivers/FE/RegisterBlock.h"
#include "camfirm/drivers/FE/TopLevelRegisters.h"

// Serves the ISP's 52 interrupt lines and splits them into sources. Destinations and go take no lock: each data source
// has one owner at a time.
class CConfigDrvTq11 : public CConfigDrv {
 public:
  CConfigDrvTq11(const char* name, CObject* parent, std::uint64_t registers);
  ~CConfigDrvTq11() override;  // resets the ISP

  int Reset() override;
  // Standby does nothing here and reports 1.
  int Standby(bool) override { return 1; }

  void ServiceRoutine(int line) override;
  int InterruptRegister(eAispInterruptSource source, InterruptHandler handler, void* context) override;
  void InterruptUnregister(int handle) override;  // the last one of a source disables it
  void IRQSet(eAispInterruptSource source) override;
  void IRQEnable(eAispInterruptSource source, std::uint32_t bits) override;
  void IRQDisable(eAispInterruptSource source, std::uint32_t bits) override;
  void Mask(eAispInterruptSource source) override;
  void Unmask(eAispInterruptSource source) override;

  // Returns nonzero while the go bit still reads as set. The third argument is ignored.
  std::uint32_t SourceGo(eDataSource source, eRegisterBank bank, eRegisterBank third) override;
  void DataDestinationConfig(eDataSource source, eDataDestination destination, eRegisterBank bank) override;
  // Returns 0 even for an input or a destination that it does not accept.
  int InSel(eInSel input, eDataDestination destination) override;
  int CheckProcessingDestinations(std::uint32_t ticks) override;
  // Leaves the statistics units running: 0x7FCFF800 without 0x6000 is 0x7FCF9800.
  void ProcessingReset() override { BlocksReset(kProcessingBlocks); }

  void TimerConfig(bool enable, std::uint8_t mode) override;
  void TimeCodeGet(std::uint32_t* low, std::uint32_t* high) override;
  std::uint64_t IspTimestampFrequency() override;
  void IspClockOff() override;
  std::uint32_t ClockToMicroSecondConvert(std::uint32_t ticks) override;
  std::uint64_t IspTimerFrequency() override;
  std::uint64_t IspSMBFrequency() override;

  // Reading clears the register, and AXIRFEError shares its register with AXIWFEError, as
  // AXIRBEError does with AXIWBEError. Whichever of a pair is called first takes the bits.
  std::uint32_t AXIRFEError() override { return top_.ReadAndClear(IspTopLevel::kAxiFrontEndError); }
  std::uint32_t AXIRBEError() override { return top_.ReadAndClear(IspTopLevel::kAxiBackEndError); }
  std::uint32_t AXIWFEError() override { return top_.ReadAndClear(IspTopLevel::kAxiFrontEndError); }
  std::uint32_t AXIWFEError2() override { return top_.ReadAndClear(IspTopLevel::kAxiFrontEndWriteError); }
  std::uint32_t AXIWBEError() override { return top_.ReadAndClear(IspTopLevel::kAxiBackEndError); }

  // This generation controls its sensors through the system configurator.
  void SensorReset(std::uint64_t, bool) override {}
  void SensorShutdown(std::uint64_t, bool) override {}
  void SensorMIPICSIClockGating(std::uint64_t, bool) override {}
  void SensorClockEnable(std::uint64_t, bool, std::uint32_t) override {}

  int BEIFConfig(std::uint64_t channel, eAispBEIFChromaAlignment alignment, eAispBEIFPixFormat format, int option,
                 eAispBEIFConfigInSel input) override;

  void SensorInterfaceQChainSet(std::uint64_t sif, std::uint64_t chain) override;
  void SispBWROverride(bool enableA, std::uint8_t valueA, bool enableB, std::uint8_t valueB) override;
  void SispLTROverride(bool enableA, std::uint8_t valueA, bool enableB, std::uint8_t valueB) override;
  void SIFLatencyToleranceFactorSet(std::uint64_t sif, std::uint64_t factor) override;

 private:
  // Sources from this number on have no registers or line in the table, though the handler table
  // may still know them.
  static constexpr std::uint32_t kWiredSources = std::size(sAispInterruptLine);
  static constexpr std::uint32_t kAllBlocks = 0x7FCF'F800, kStatisticsUnits = 0x6000;
  static constexpr std::uint32_t kProcessingBlocks = kAllBlocks & ~kStatisticsUnits;

  void BlocksReset(std::uint32_t blocks);
  // Mask calls this after lowering its own count and with interrupts masked, so the counts cannot
  // change during the scan.
  bool IsLineInUse(std::uint32_t line) const;
  void InputSelectWrite(eDataSource source, eDataDestination destination);
  void CompandingTablesClear(eRegisterBank bank);
  void OverrideWrite(std::uint32_t offset, bool enableA, std::uint8_t valueA, bool enableB, std::uint8_t valueB);

  // const fixes the base address, not the registers behind it.
  const RegisterBlock top_;
  int lineHandles_[kIspLines] = {};
  // Indexed by source, not by line; a line stays open while one of its sources has a nonzero
  // count.
  std::uint32_t unmaskCounts_[kWiredSources] = {};
  // Stored with the go bit clear; destinations pile up here until None is configured.
  std::uint32_t goWords_[kDataSources] = {};               // kept from one go to the next
  // SourceGo sets the entry back to 0, so these destinations have to be configured again for the
  // next go.
  std::uint32_t extendedDestinations_[kDataSources] = {};  // last for one go
};
