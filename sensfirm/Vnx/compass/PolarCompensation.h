#pragma once

#include "sensfirm/Vnx/compass/Compensation.h"
#include "sensfirm/Vnx/compass/FieldVector.h"

// Adds a field in proportion to a value that the host tells, with another direction when the value is negative.
class PolarCompensation final : public Compensation {
 public:
  enum Mode : std::uint8_t { kOneVector = 0, kTwoVectors = 1, kOff = 2 };

  void apply(FieldVector& field) const;
  std::uint8_t mode() const { return mode_; }
  float value() const { return static_cast<float>(value_) / VNX_FIXED_ONE; }
  const FieldVector& negative() const { return negative_; }
  const FieldVector& positive() const { return positive_; }

  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;

 private:
  VnxStatus setVectors(const void* data, std::uint32_t length);

  std::uint8_t mode_ = kOff;
  std::int64_t value_ = 0;  // 16.16
  FieldVector negative_ = {};
  FieldVector positive_ = {};
};
