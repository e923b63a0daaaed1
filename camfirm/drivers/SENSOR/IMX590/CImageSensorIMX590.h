#pragma once

#include "camfirm/bases/CTOFSensor.h"
#include "camfirm/bases/TofRecords.h"
#include "camfirm/drivers/NVMParser/NvmBytes.h"
#include "camfirm/drivers/SENSOR/RegisterList.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

class CISPTimer;

// The time-of-flight sensor. It has no exposure or gain: a frame's timing is part of the bank that it is taken with.
// Banks and global settings are written only where they differ from what the sensor is known to hold.
//
// The capture filter's task calls everything. Frames that software triggers are started by a task of the driver's own.
class CImageSensorIMX590 : public CTOFSensor {
 public:
  static constexpr std::size_t kModuleImageBytes = 15'360;  // the least that TofSetExternalNVM may be given

  // Some bits of a register.
  struct BitField {
    std::uint16_t reg, width, lowestBit, value;
  };

  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);
  CImageSensorIMX590(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData);
  ~CImageSensorIMX590() override;

  std::uint64_t SpecialFn(std::uint64_t code, std::uint64_t a, std::uint64_t b, std::uint64_t) override;
  std::uint32_t IDGet() const override;
  int Standby(bool on) override;
  void PowerOn() override;
  void PowerOff() override;

  int ModuleInfoGet() override;
  void InfoGet(sCImageSensorInfo* info) const override;
  int NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) override;
  int TofSetExternalNVM(void* image) override;
  int TofCalDataGet(sTofCalData* data) override;  // 1 without an image

  int ConfigSet(std::uint64_t config) override;
  const sCImageSensorConfig* ConfigGet(std::uint64_t config) const override;
  int InitSettingsSet(std::uint32_t setting) override;
  eImageSensorInterface InterfaceType() const override { return SENSOR_INTERFACE_LPDP; }
  int FullLinkTraining() override;
  void TofPllVtMpySet(std::uint16_t multiplier, bool write) override;
  std::uint16_t TofPllVtMpyGet() const override { return pllMultiplier_; }
  int TestPatternSet(std::uint32_t pattern, bool enable) override;
  float SensorTemperatureReadGet() override;  // The last reading stays if the bus fails.
  std::uint32_t ValidateConfig() override;

  using CTOFSensor::StreamingStart;
  int StreamingStart() override;  // 1 without the module's image
  int StreamingStop() override;
  void TofPauseStreaming(bool pause) override;
  void SetSyncMode(eImageSensorMultiSync mode) override;  // The sensor is never alone or the master.
  int TriggerManualSync() override;
  // Starts the next frame one period after the time code, if the sensor is ready for one.
  int TriggerManualSync(std::uint64_t timeCode) override;
  void TofFrameSyncPeriodSet(std::uint32_t nanoseconds) override { syncPeriod_ = nanoseconds; }

  // These refuse a bank, a table's last index or a spot outside its range with 1, and then write nothing.
  int TofBankConfigSet(const sCIspTofBankCommandParams* bank, bool* changed, const sCIspTofBankConfig* config) override;
  int TofBankConfigSet(const sCIspTofBankCommandParams* bank, bool* changed,
                       const sCIspTofBankConfigES1* config) override;
  int TofBankXyShiftSet(const sCIspTofBankCommandParams* bank, bool* changed, const sCIspTofBankXyShiftParams* shift,
                        const std::uint8_t* referenceSpots, std::uint32_t id, std::uint32_t flags,
                        sCIspTofOffsetFrameInternal* durations) override;
  int TofGlobalConfigSet(const sCIspTofGlobalConfig* config, bool* changed, std::uint32_t mask) override;
  int TofGlobalConfigSet(const sCIspTofGlobalConfigES1* config, bool* changed, std::uint32_t mask) override;
  int TofTbcSeqSet(const sCIspTofTransmitterBankContext* sequence) override;
  int TofTbcConfigSet(std::uint8_t first, std::uint8_t second) override;
  void TofEnableI2CCutoffDetection() override;
  int TofI2CCutoffDetectionVerify() override;  // 4: the sensor has seen its bus cut off
  int MiscOutputParamGet(eTofOutputParam parameter, float* value, std::uint8_t bank) override;  // 1: has a value

  std::uint16_t LayoutVersionGet() const override { return static_cast<std::uint16_t>(revision_); }
  std::uint8_t SelfTestTemperatureGet() const override { return selfTestTemperature_; }

  // The sensor has none of these.
  std::uint16_t FrameRateSet(std::uint16_t rate) override;
  int AnalogGainUpdate(std::uint16_t) override { return 0; }
  int DigitalGainUpdate(std::uint16_t) override { return 0; }
  int ExposureUpdate(std::uint32_t) override { return 0; }
  int ExposureWithTotalVUpdate(std::uint32_t, std::uint32_t) override { return 0; }
  int TotalVSizeSet(std::uint32_t) override { return 0; }
  std::uint32_t LatchPointLineCountGet(eImageSensorUpdateType) const override { return 0; }
  std::uint32_t SensorAnalogGainQuery(std::uint16_t&) const override { return 0; }
  int OutputSizeSet(std::uint16_t, std::uint16_t) override { return 0; }
  int StartPositionSet(std::uint16_t, std::uint16_t) override { return 0; }

 private:
  enum Revision : std::uint32_t { kES1, kES2, kES2_1 };
  using Bytes = std::span<const std::uint8_t>;
  static constexpr std::size_t kSelfTestLists = 5, kSelfTestRecordBytes = 2048;

  // What the sensor holds of the global settings.
  struct Shadows {
    sCIspTofGlobalConfig global;
    sCIspTofGlobalConfigES1 globalES1;
  };

  bool IsES2() const { return revision_ != kES1; }
  int ReadBytes(std::uint16_t reg, std::span<std::uint8_t> out);
  std::uint8_t ReadOneByte(std::uint16_t reg);  // 0 if the read fails
  int WriteBytes(std::uint16_t reg, Bytes bytes);
  int WriteValue(std::uint16_t reg, std::uint32_t value, std::size_t bytes = 1);  // high byte first
  void Send(std::initializer_list<RegisterList> lists);
  // Polls for up to 100 ms until one of the bits is set, or none. Returns 1 after that time, or the bus's failure.
  int BitsWait(std::uint16_t reg, std::uint8_t bits, bool set);

  void TimingTake(std::uint32_t lineLength, std::uint32_t frameLength, std::uint32_t pixelClock);
  void LinkSetUp();
  void DefaultBanksLoad();
  int ManualFastLinkTraining(int linkIndex);
  void TrainingPhaseRun(int linkIndex, std::uint8_t pattern, std::uint32_t wanted, const char* name);
  void ReferenceSpotsWrite();
  int RawTemperatureRead(bool request, std::uint8_t* raw);  // leaves `raw` as it is if the read fails

  static void FSyncTask();
  static void FSyncTimerISRCallBack(std::uint64_t periods, void* driver);
  void FrameStartAtDeadline();

  void InitCache();
  void BankSequenceForget();
  int TofValidateBankConfig(const sCIspTofBankSpCfg& spots) const;
  int BankWrite(const sCIspTofBankCommandParams& params, bool* changed, Bytes block, const sCIspTofBankSpCfg& spots);
  int WriteBankCached(Bytes block, std::uint8_t bank, bool* changed);
  int BankCommand(std::uint32_t command);  // and waits for its end
  int BankCommit(bool check, std::uint16_t crc);
  int BankErrorTake();
  int WriteIfChanged(std::uint16_t reg, void* shadow, const void* value, std::size_t bytes, bool* changed);
  int WordWriteIfChanged(void* shadow, std::uint16_t value, bool* changed);
  template <typename Table>
  int TableWrite(const Table& table, Table& shadow, std::uint16_t lastRegister, std::uint16_t firstRegister,
                 bool* changed);
  int TofPriModulationSet(const sCIspTofPriModulation& modulation, bool* changed);
  int TofDitheringSet(const sCIspTofDithering& dithering, std::uint16_t word, bool* changed);
  int TofSpecConfigSet(const sCIspTofSpecConfigES1& spec, bool* changed);
  int TofVbdMonitorParamsSet(std::uint32_t period, const sCIspTofPriModulation* modulation);

  void SelfTestRun(std::uint32_t setting);
  void SelfTestBitsSend();
  std::uint32_t ApplyDnlBistPhase(std::uint32_t phase);
  void sendSensorBistConfig(std::span<const BitField> fields);
  std::uint64_t VbdStatistic(std::uint64_t operation, std::uint64_t sample);
  void RegistersCheck();
  int TofRegisterDump();

  Revision revision_ = kES1;
  Nvm::Bytes moduleImage_;
  std::uint16_t pllMultiplier_ = 0;
  std::uint16_t driveLevel_ = 0;  // mV

  CPooledSemaphore syncDue_, syncTaskIdle_;
  TaskId syncTask_ = 0;
  CISPTimer* syncTimer_ = nullptr;
  volatile std::uint32_t syncPeriod_ = 0;  // ns
  volatile std::uint64_t syncRequestTime_ = 0;
  volatile bool leaving_ = false;

  sCIspTofBankConfig bankCaches_[kTofBanks];
  bool bankConfigured_[kTofBanks];
  Shadows shadows_;
  sCIspTofTransmitterBankContext bankSequence_;

  // The monitor of the diodes' breakdown voltage (VBD).
  std::uint8_t shortestModulation_ = 0;
  std::uint32_t monitorPeriod_ = 0;
  float vbdMean_ = 0;
  std::uint64_t vbdCount_ = 1;  // one more than the samples

  // The self-test of differential non-linearity (DNL).
  std::uint64_t selfTestEnabled_ = 0;
  std::uint32_t selfTestIndex_ = 0;
  std::uint8_t selfTestTemperature_ = 0;
  std::uint8_t selfTestRecords_[kSelfTestLists][kSelfTestRecordBytes] = {};
};
