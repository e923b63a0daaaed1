#pragma once

#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/SensorFamily.h"

// The family's sensors on a CSI-2 link, which are started, stopped and given their digital gain alike.
class CImageSensorMipi : public CImageSensorFamily {
 public:
  int Reset() override { return StopWith(SensorFamily::kSoftwareReset, 1); }
  int Standby(bool on) override {  // of a stream, which goes on afterwards
    RegOneByteUpdate(SensorFamily::kModeSelect, streaming_ && !on);
    return 0;
  }
  int StreamingStop() override { return StopWith(SensorFamily::kModeSelect, 0); }
  int StreamingStart() override {
    streaming_ = true;
    RegOneByteUpdate(SensorFamily::kModeSelect, 1);
    return 0;
  }
  void ContextSwitchStreamingSuspend() override { StreamingStop(); }
  void ContextSwitchStreamingResume() override { StreamingStart(); }

  int ConfigSet(std::uint64_t config) override {  // resets the sensor
    ConfigUpdate(config);
    if (config >= Modes().size()) return 1;
    InitSettingsSet(Mode().regListIndex);
    OutputSizeSet(Mode().outputWidth, Mode().outputHeight);
    return 0;
  }

  int DigitalGainUpdate(std::uint16_t gain) override {
    OneWordUpdateQueue(Banked(kDigitalGain), gain);
    return TriggerInBlanking(I2C_UPDATE_DIGITAL_GAIN);
  }

 protected:
  enum Register : std::uint16_t {
    kThermometer = 0x0140,
    kContext = 0x0150,
    kAnalogGain = 0x0157,
    kDigitalGain = 0x0158,  // 8.8
    kLinkDivider = 0x0305,
    kLinkMultiplier = 0x030C,
    kLinkRateUpdate = 0x0314,
    kFlashStart = 0x0320,
  };

  using CImageSensorFamily::CImageSensorFamily;

  virtual std::uint16_t Banked(std::uint16_t reg) const { return reg; }  // for a sensor with a set for each context

  // A shading table of these modules has evenly spaced nodes.
  struct UniformGrid {
    constexpr std::uint16_t Bytes() const { return static_cast<std::uint16_t>(4 * columns * rows); }
    void InfoGet(std::uint8_t* outColumns, std::uint8_t* outRows, std::uint16_t* bytes) const {
      *outColumns = columns;
      *outRows = rows;
      *bytes = Bytes();
    }
    void PositionsGet(float* x, float* y) const {
      PerModuleComputeUniformLSCGridPos(columns, rows, 0.01f, 0.99f, 0.01f, 0.99f, x, y);
    }

    std::uint8_t columns, rows;
  };

 private:
  int StopWith(std::uint16_t reg, std::uint8_t value) {
    RegOneByteUpdate(reg, value);
    streaming_ = false;
    return 0;
  }
};
