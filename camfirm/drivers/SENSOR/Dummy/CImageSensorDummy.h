#pragma once

#include <cstdint>
#include <span>

#include "camfirm/bases/CImageSensor.h"

struct _clkblk;

// A sensor without hardware. It has three fixed modes; every other operation succeeds and does nothing.
class CImageSensorPlaceholder : public CImageSensor {
 public:
  static constexpr std::uint16_t kId = 0xBEEF;

  std::uint32_t IDGet() const override { return kId; }
  int ModuleInfoGet() override { return 0; }
  void InfoGet(sCImageSensorInfo* info) const override;
  int InitSettingsSet(std::uint32_t) override { return 0; }
  int ConfigSet(std::uint64_t config) override;
  const sCImageSensorConfig* ConfigGet(std::uint64_t config) const override;
  int OutputSizeSet(std::uint16_t, std::uint16_t) override { return 0; }
  int StartPositionSet(std::uint16_t, std::uint16_t) override { return 0; }

  using CImageSensor::AnalogGainUpdate, CImageSensor::DigitalGainUpdate, CImageSensor::ExposureUpdate,
      CImageSensor::ExposureWithTotalVUpdate, CImageSensor::TotalVSizeSet;
  std::uint16_t FrameRateSet(std::uint16_t) override { return 0; }
  int AnalogGainUpdate(std::uint16_t) override { return 0; }
  int DigitalGainUpdate(std::uint16_t) override { return 0; }
  int ExposureUpdate(std::uint32_t) override { return 0; }
  int ExposureWithTotalVUpdate(std::uint32_t, std::uint32_t) override { return 0; }
  int TotalVSizeSet(std::uint32_t) override { return 0; }
  std::uint32_t LatchPointLineCountGet(eImageSensorUpdateType) const override { return 0; }
  std::uint32_t SensorAnalogGainQuery(std::uint16_t&) const override { return 0; }

 protected:
  CImageSensorPlaceholder(const char* name, CObject* parent, std::span<const sCImageSensorConfig> modes, bool simulate);

 private:
  std::span<const sCImageSensorConfig> modes_;
};

// What a capture filter holds until it has found a real sensor. StreamingStartSimulate makes it signal frames.
class CImageSensorDummy : public CImageSensorPlaceholder {
 public:
  CImageSensorDummy(const char* name, CObject* parent);

  using CImageSensor::StreamingStart;
  int StreamingStart() override;
  int StreamingStop() override { return 0; }
};

// The simulated core of a sensor. While it streams, its task signals the start and the end of each frame at the highest
// frame rate of its own current mode.
class CImageSensorDummyCore : public CImageSensorPlaceholder {
 public:
  CImageSensorDummyCore(const char* name, CObject* parent);
  ~CImageSensorDummyCore() override;

  using CImageSensor::StreamingStart;
  int StreamingStart() override;
  int StreamingStop() override;  // takes 30 ms, and ends a frame that has begun
  void AttachSema(SemaphoreId frameStart, SemaphoreId frameEnd, SemaphoreId dmaDone) override;

 private:
  static void SimTimerTask();
  void Simulate();
  void FrameEndSignal() const;

  _clkblk* timer_;
  SemaphoreId wakeUp_;
  TaskId task_ = 0;
  SemaphoreId frameStart_ = 0;
  SemaphoreId frameEnd_ = 0;
  SemaphoreId dmaDone_ = 0;
  bool inFrame_ = false;
};
