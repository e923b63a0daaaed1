#pragma once

#include <cstddef>
#include <cstdint>

struct sApsCalData;

namespace Focus {

// One hall channel of the two-sensor model, which turns its reading into the lens height.
//
// The reading is corrected for the sensor's offset and temperature and looked up in a position table. The drift also
// depends on the height, so a second table gives a further correction for that first height, and the position is looked
// up again. Both tables sample fifth-order polynomials and are extrapolated beyond their ends.
class HallChannel {
 public:
  enum eSide { WEST, EAST };
  struct Estimate {
    float reading;       // after the first correction
    float finalReading;  // after the second
    float micrometres;
  };

  void Calibrate(const sApsCalData& calibration, eSide side);
  void BetaSet(std::int16_t beta) { beta_ = beta; }
  Estimate Evaluate(float reading, float temperature) const;

 private:
  template <int first, int step, std::size_t points>
  struct Table {
    void Sample(const double (&coefficients)[6]);
    float At(float x) const;

    float y[points] = {};
  };

  Table<-2048, 10, 411> position_;
  Table<-100, 20, 28> drift_;
  std::int16_t chi_ = 0, beta_ = 0, d2_ = 0, lambda_ = 0, rho_ = 0;
  std::int16_t initialTemperature_ = 0, adcOffset_ = 0;  // 8.8
};

}  // namespace Focus
