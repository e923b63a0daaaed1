/*
 * Calibrate samples the record's two polynomials into tables and copies the correction terms of
 * one side. Evaluate then needs only look-ups and changes no state. Before Calibrate the tables
 * are all 0, and so is each height. Calibrate also overwrites a beta set through BetaSet.
 */
#include "camfirm/drivers/FOCUS/lens/HallChannel.h"

#include <cmath>

#include "camfirm/drivers/FOCUS/lens/ApsCalibration.h"

namespace Focus {

template <int first, int step, std::size_t points>
void HallChannel::Table<first, step, points>::Sample(const double (&coefficients)[6]) {
  for (std::size_t i = 0; i < points; ++i) {
    const double x = first + step * static_cast<double>(i);
    double sum = 0;
    for (int order = 5; order >= 0; --order) sum = sum * x + coefficients[order];
    y[i] = sum;
  }
}

template <int first, int step, std::size_t points>
float HallChannel::Table<first, step, points>::At(float x) const {
  // Stopping at points - 2 keeps i + 1 inside the table and makes the outermost segment extend
  // beyond its end. The position table spans -2048 to 2052 and the drift table -100 to 440.
  const int i = Clamp<int>(Truncated(std::floor((x - first) / step)), 0, points - 2);
  return y[i] + (y[i + 1] - y[i]) * (x - (first + step * i)) / step;
}

void HallChannel::Calibrate(const sApsCalData& calibration, eSide side) {
  const bool west = side == WEST;
  const auto& c = west ? calibration.APS_West_C : calibration.APS_East_C;
  const auto& a = west ? calibration.APS_West_A : calibration.APS_East_A;
  // The lower orders are fixed-point words, each with its own scale. Orders 4 and 5 are used as
  // stored.
  position_.Sample({c[0] * 0x1p-6, c[1] * 0x1p-14, c[2] * 0x1p-24, c[3] * 0x1p-32, c[4] * 1.0, c[5] * 1.0});
  drift_.Sample({0, a[0] * 0x1p-10, a[1] * 0x1p-22, a[2] * 0x1p-30, a[3] * 1.0, a[4] * 1.0});
  chi_ = west ? calibration.chi_W : calibration.chi_E;
  beta_ = west ? calibration.beta_W : calibration.beta_E;
  d2_ = west ? calibration.d2_W : calibration.d2_E;
  lambda_ = west ? calibration.lambda_W : calibration.lambda_E;
  rho_ = west ? calibration.rho_W : calibration.rho_E;
  initialTemperature_ = west ? calibration.ApsInitialTemp_W : calibration.ApsInitialTemp_E;
  adcOffset_ = west ? calibration.b_adc_W : calibration.b_adc_E;
}

HallChannel::Estimate HallChannel::Evaluate(float reading, float temperature) const {
  // The temperature is cut to 8.8 like the reference: 30 against a stored 6400 gives (7680 - 6400)
  // / 256 = 5.
  const double warming = (static_cast<double>(Truncated(temperature * 256)) - initialTemperature_) / 256;
  const double offset = -adcOffset_ / 256.0;
  const float corrected = reading - chi_ * offset - beta_ / 256.0 * warming - d2_ / 4096.0 * warming * warming;
  const float drift = drift_.At(position_.At(corrected));
  // This starts from `corrected`, so it adds only the part that depends on the height.
  const float finalReading = corrected - drift * offset * lambda_ - drift * warming * rho_ * 0x1p-20;
  return {corrected, finalReading, position_.At(finalReading)};
}

}  // namespace Focus
