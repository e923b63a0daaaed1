/*
 * Keeps the host's charger settings and gives a driver their effect through apply(); the getters
 * let its diagnostics show what was used.
 */
#pragma once

#include "sensfirm/Vnx/compass/Compensation.h"
#include "sensfirm/Vnx/compass/FieldVector.h"

// Takes out the field of the charger's current, which the host tells.
class ChargerCompensation final : public Compensation {
 public:
  enum Version : std::uint8_t { kOff = 0, kTable = 1, kLinear = 2 };

  explicit ChargerCompensation(bool hasTable) : hasTable_(hasTable) {}

  void apply(FieldVector& field) const;
  std::uint8_t version() const { return version_; }
  float current() const { return static_cast<float>(current_) / VNX_FIXED_ONE; }
  const FieldVector& coefficients() const { return coefficients_; }

  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;

 private:
  VnxStatus setCurrent(const void* data, std::uint32_t length);

  // False makes kTable do nothing, and its current can then be neither read nor written.
  const bool hasTable_;
  std::uint8_t version_ = kOff;
  std::uint64_t current_ = 0;      // 16.16
  FieldVector coefficients_ = {};  // per unit of the current
  // Apart from current_, so that a change of version overwrites neither.
  std::uint32_t tableCurrent_ = 0;
};
