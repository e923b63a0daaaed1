#pragma once

#include <cstdint>

#include "sensfirm/Vnx/sensor/AxisRemap.h"
#include "sensfirm/Vnx/sensor/PelkoSensor.h"
#include "sensfirm/Vnx/sensor/TestSignal.h"

// A sensor with three axes. Its driver applies `remap` to what it decodes; the host may calibrate that.
class VorteAxisSensor : public PelkoSensor {
 public:
  explicit VorteAxisSensor(std::uint8_t usage);  // by which clients find it, on usage page 0xff00

  virtual VnxStatus setRange(std::uint32_t range) = 0;  // the one that the calibration was made for
  virtual VnxStatus getRange(std::uint32_t* range) = 0;

  // After shouldReport. `auxiliary` is the driver's, mostly a temperature; `extra` goes behind the sample.
  void publish(VnxReportCode code, std::uint64_t time, std::uint32_t auxiliary, AxisVector values,
               Stream stream = kSamples, const VnxBuffer& extra = {});

  VnxStatus getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) override;
  bool matchUsage(std::uint32_t page, std::uint32_t usage) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus testSupport(std::uint32_t oldMode, std::uint32_t newMode, const void* record,
                        std::uint32_t length) override;

  AxisRemap remap;
  std::int32_t calibrationType = -1;  // only rises

 private:
  struct Statistics {
    std::uint32_t samples;
    std::int32_t minX, maxX;
    std::int32_t minY, maxY;
    std::int32_t minZ, maxZ;
    std::uint32_t minInterval, maxInterval;
    std::uint32_t minLatency, maxLatency;
    std::uint32_t secondarySamples;
  };
  static_assert(sizeof(Statistics) == 48);

  VnxStatus calibrate(std::int32_t type, const void* data, std::uint32_t length, std::uint32_t matrixOffset);
  VnxStatus getCalibration(void* out, std::uint32_t* length);
  void injectSignals(std::uint64_t& time, AxisVector& values) const;
  void count(std::uint64_t time, const AxisVector& values, Stream stream);

  const std::uint8_t usage_;
  bool withStatistics_ = false;
  Statistics statistics_ = {};
  std::uint64_t previousSample_ = 0;
  TestSignal timeSignal_;
  TestSignal xSignal_, ySignal_, zSignal_;
};
