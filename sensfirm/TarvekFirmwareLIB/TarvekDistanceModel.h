#pragma once

#include <array>

#include "sensfirm/TarvekFirmwareLIB/TarvekCalibration.h"

// The more light of its own the receiver gets, the less it sees of a signal.
class TarvekDistanceModel {
 public:
  struct Values {
    float signal;  // as it would be without that
    float level;   // of the whole scale
    float loss;    // part of the signal
  };

  void setUp(const TarvekDetection& detection);  // the usual model when there is no good fit
  Values evaluate(float level, float signal) const;
  float parameter() const { return parameter_; }  // of an exponential model; otherwise 0

 private:
  static constexpr std::size_t kPoints = 10;
  struct Curve {  // loss = 1 - exp(-rate * u^exponent), for a level of u * (1 - loss)
    double rate;
    double exponent;
    double error;
  };

  static bool fit(const TarvekDetection& detection, Curve* best);
  void tabulate(const Curve& curve);

  std::array<float, kPoints> levels_;
  std::array<float, kPoints> losses_;
  float parameter_ = 0;
};
