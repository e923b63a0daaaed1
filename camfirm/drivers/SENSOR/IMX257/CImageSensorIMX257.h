#pragma once

#include <array>

#include "camfirm/drivers/SENSOR/SensorFamily.h"

// The IMX257, which sends a fixed video format over a display link. The driver only brings that link up: exposure, gain
// and frame rate succeed without effect.
class CImageSensorIMX257 : public CImageSensorFamily {
 public:
  enum videoMode_e { VIDEO_640x480, VIDEO_4032x3024, VIDEO_3264x2448, VIDEO_2752x1936, VIDEO_1920x1080 };

  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);

  CImageSensorIMX257(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake);

  eImageSensorInterface InterfaceType() const override { return SENSOR_INTERFACE_LPDP; }
  int FullLinkTraining() override;  // takes over 100 ms; its outcome is only logged
  // From 1 to 16 bytes of the receiver's registers. They return 0 or kFailed, and a failed read leaves the buffer.
  int imx257v_aux_read(std::uint32_t address, std::span<std::uint8_t> buffer);
  int imx257v_aux_write(std::uint32_t address, std::span<const std::uint8_t> data);

  int Reset() override;
  int Standby(bool) override { return StreamingStop(); }
  int StreamingStart() override;
  int StreamingStop() override;
  void ContextSwitchStreamingSuspend() override { StreamingStop(); }
  void ContextSwitchStreamingResume() override { StreamingStart(); }
  int TestPatternSet(std::uint32_t, bool) override;
  void SidebandDisable(bool) override {}
  std::uint32_t GetEmbDataHdrSize() const override { return 184; }

  // Both give the first mode.
  const sCImageSensorConfig* ConfigGet(std::uint64_t config) const override;
  const sCImageSensorConfig* ContextSensorConfigGet(std::uint32_t, eContextSwitchConfiguration) const override {
    return model_.modes.data();
  }

  // What has no effect.
  int ConfigSet(std::uint64_t) override { return 0; }
  int InitSettingsSet(std::uint32_t) override { return 0; }
  std::uint32_t CreateNewConfig(std::uint8_t, std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t) override {
    return 0;
  }
  std::uint32_t IsContextSwitchRequired(eContextSwitchConfiguration current, eContextSwitchConfiguration,
                                        eContextSwitchConfiguration* used) override {
    *used = current;
    return 0;
  }
  int OutputSizeSet(std::uint16_t, std::uint16_t) override { return 0; }
  int StartPositionSet(std::uint16_t, std::uint16_t) override { return 0; }
  void InputClockSet(std::uint32_t) override {}
  int MipiFreqConfigSet(std::uint64_t) override { return 0; }
  std::uint16_t FrameRateSet(std::uint16_t) override { return 1; }
  std::uint32_t SensorAnalogGainQuery(std::uint16_t& gain) const override { return gain = 1; }
  std::uint32_t LatchPointLineCountGet(eImageSensorUpdateType) const override { return 0; }
  int ExposureUpdate(std::uint32_t) override { return 0; }
  int ExposureWithTotalVUpdate(std::uint32_t, std::uint32_t) override { return 0; }
  int TotalVSizeSet(std::uint32_t) override { return 0; }
  int AnalogGainUpdate(std::uint16_t) override { return 0; }
  int DigitalGainUpdate(std::uint16_t) override { return 0; }
  int UpdateHdrWB(std::uint16_t, std::uint16_t) override { return 0; }
  float SensorTemperatureReadGet() override { return 0; }
  int ModuleInfoGet() override { return 0; }
  int getSensorSerialNumString() override { return 0; }
  int OisCalDataGet(sOisCalData*) override { return 0; }

 private:
  enum TrainingPattern : std::uint8_t { kTrainingOff = 0, kClockRecovery = 0x21, kEqualisation = 0x23 };
  using AuxStatus = std::array<std::uint8_t, 3>;

  void BytesWrite(std::span<const sSensorRegister> list);
  bool AuxBegin(std::uint32_t address, std::size_t length, std::uint8_t command);
  AuxStatus AuxFinish();
  void FWUpgrade();
  void imx257v_aux_read_link_training_status(bool verbose);
  void imx257v_setup_test_pattern(TrainingPattern pattern);
  void imx257v_setup_video_dimension(videoMode_e mode);
  void imx257v_set_frame_timing_0();
  void imx257v_main_link_setup_sensor_streaming();
  void imx257v_setup_link_rate();
  void CapabilitiesPrint();

  bool sending_ = false;  // The base's flag is not used.
};
