#pragma once

#include <cstdint>

#include "sensfirm/Vnx/compass/FieldVector.h"
#include "sensfirm/Vnx/sensor/VorteAxisSensor.h"

// The magnetic field in microtesla, as reports of 16.16 numbers. A driver hands over what it decodes; the calibration
// is the host's.
class Compass : public VorteAxisSensor {
 public:
  Compass();

  void processSample(std::uint64_t time, std::uint32_t temperature, const AxisVector& field,
                     const VnxBuffer& diagnostics = {});
  virtual AxisVector adjustSample(const AxisVector& field) { return field; }  // the last step

  VnxStatus setRange(std::uint32_t) override { return VNX_ST_UNSUPPORTED; }
  VnxStatus getRange(std::uint32_t*) override { return VNX_ST_UNSUPPORTED; }
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;

 protected:
  enum Property : std::uint32_t { kRemap = 24, kSoftIron = 29, kHardIron = 215 };
  enum SoftIronMode : std::uint32_t { kColumns = 1, kRows = 2 };  // how the matrix is written; others switch it off

  bool hasSoftIron() const { return softIron_.mode == kColumns || softIron_.mode == kRows; }
  std::uint32_t softIronMode() const { return softIron_.mode; }
  const AxisVector& hardIron() const { return hardIron_; }

 private:
  struct SoftIron {
    std::uint32_t mode;
    FixedMatrix matrix;
  };

  AxisVector applySoftIron(const AxisVector& field) const;
  VnxStatus setRemap(const void* data, std::uint32_t length);

  SoftIron softIron_;
  AxisVector hardIron_;
};
