#pragma once

#include "camfirm/drivers/FE/CSideBandInDrv.h"
#include "camfirm/drivers/FE/CSideBandOutDrv.h"
#include "camfirm/drivers/FE/RegisterBlock.h"

// The side-band units 0 to 3 of generation 11. A driver for any other unit has no registers and must not be used.

class CSideBandInDrvTq11 : public CSideBandInDrv {
 public:
  CSideBandInDrvTq11(const char* name, CObject* parent, std::uint64_t unit);

  int Reset() override;
  void StreamIDSelect(bool enable, std::uint8_t slot, std::uint8_t id, eSBDataDestination destination) override;
  void Destination(eSBDataDestination destination) override;
  void Go() override;
  void Enable(bool on) override;

 private:
  RegisterBlock control_{};
  RegisterBlock go_{};
};

class CSideBandOutDrvTq11 : public CSideBandOutDrv {
 public:
  CSideBandOutDrvTq11(const char* name, CObject* parent, eSBDataDestination destination);

  int Reset() override;
  void StreamSize(std::uint64_t bytes) override;
  void QChainSet(std::uint32_t queue) override;
  void UpdateBandwidth(std::uint32_t first, std::uint32_t second) override;
  void OutputDMAConfig(const void* address, std::uint32_t bytes) override;
  void OutputDMAEnable(bool on) override;
  void Enable(bool on) override;

 private:
  RegisterBlock control_{};
  RegisterBlock dma_{};
};
