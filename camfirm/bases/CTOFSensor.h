#pragma once

#include <cstdint>

#include "camfirm/bases/CImageSensor.h"

struct sCIspTofBankCommandParams;
struct sCIspTofBankConfig;
struct sCIspTofBankConfigES1;
struct sCIspTofBankXyShiftParams;
struct sCIspTofGlobalConfig;
struct sCIspTofGlobalConfigES1;
struct sCIspTofOffsetFrameInternal;
struct sCIspTofTransmitterBankContext;
struct sTofCalData;
enum eTofOutputParam : std::uint32_t;

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// The base of time-of-flight sensors. `changed` tells whether a register had to be written. The ES1 records are those
// of the first silicon revision.
class CTOFSensor : public CImageSensor {
 public:
  using CImageSensor::CImageSensor;

  bool IsTofSensor() const override { return true; }
  virtual std::uint16_t LayoutVersionGet() const { return 0; }  // 0 if the sensor takes the ES1 records

  // Starts the next frame now, or at an ISP time code.
  virtual int TriggerManualSync() { return 1; }
  virtual int TriggerManualSync(std::uint64_t timeCode) { return 1; }

  virtual int TofBankConfigSet(const sCIspTofBankCommandParams* bank, bool* changed, const sCIspTofBankConfig* config) {
    return 1;
  }
  virtual int TofBankConfigSet(const sCIspTofBankCommandParams* bank, bool* changed,
                               const sCIspTofBankConfigES1* config) {
    return 1;
  }
  virtual int TofBankXyShiftSet(const sCIspTofBankCommandParams* bank, bool* changed,
                                const sCIspTofBankXyShiftParams* shift, const std::uint8_t* referenceSpots,
                                std::uint32_t id, std::uint32_t flags, sCIspTofOffsetFrameInternal* durations) {
    return 1;
  }
  virtual int TofGlobalConfigSet(const sCIspTofGlobalConfig* config, bool* changed, std::uint32_t mask) { return 1; }
  virtual int TofGlobalConfigSet(const sCIspTofGlobalConfigES1* config, bool* changed, std::uint32_t mask) { return 1; }
  virtual int TofTbcSeqSet(const sCIspTofTransmitterBankContext* sequence) { return 1; }
  virtual int TofTbcConfigSet(std::uint8_t first, std::uint8_t second) { return 1; }
  virtual void TofEnableI2CCutoffDetection() {}
  virtual int TofI2CCutoffDetectionVerify() { return 1; }
  virtual void TofPauseStreaming(bool pause) {}
  virtual int TofCalDataGet(sTofCalData* data) { return 1; }
  virtual int TofSetExternalNVM(void* image) { return 1; }  // the sensor keeps the pointer
  virtual void TofPllVtMpySet(std::uint16_t multiplier, bool write) {}
  virtual std::uint16_t TofPllVtMpyGet() const { return 0; }
  virtual void TofFrameSyncPeriodSet(std::uint32_t period) {}
  virtual std::uint8_t SelfTestTemperatureGet() const { return 0; }  // the raw reading from the self-test's start
  virtual int MiscOutputParamGet(eTofOutputParam parameter, float* value, std::uint8_t bank) { return 1; }
};

#pragma GCC diagnostic pop
