#pragma once

#include "camfirm/drivers/FOCUS/aps/CApsController.h"

// The quantities of a plant at one temperature: its Q, and the gain and pole of each lead term.
struct idolTempCompParams_t {
  float Q = 0, k1 = 0, k2 = 0, a1 = 0, a2 = 0;
};

// How Q, k1 and k2 change with the temperature.
struct idolTempCo_t {
  // At d degrees from the temperature that the law is written for: at30 * (quadratic d^2 + linear d).
  struct Law {
    float at30 = 0, quadratic = 0, linear = 0;
  };
  Law Q, k1, k2;
  float reference = 0;      // °C
  float largestOffset = 0;  // Beyond it the parabolas would turn back.
};

// Makes the plant model from a module's calibration, and keeps it current.
//
// The calibration measures the gel's creep once, or twice at the lens positions P1 and P2. Each measurement is moved to
// the present temperature along parabolas, and the model is interpolated between the two by the lens's target.
class CApsIDOLModel {
 public:
  // The laws around 30 °C for modules that were measured once, and twice.
  CApsIDOLModel(const idolTempCo_t& singleLaws, const idolTempCo_t& doubleLaws);

  void setNVMParameters(const CNVMAPSControllerParam* parameters);
  void setTemperature(float celsius);
  void useTemperature(float target, idolModel_t* out);  // `target` is the lens's, in the unit of P1 and P2
  void getUpdatedModelCoeff(idolModel_t* out) const { *out = model_; }
  // Rewrites the laws for the reference temperature in `laws`, at which `measured` holds.
  void updateIdolTempCoeffs(idolTempCo_t* laws, const idolTempCompParams_t* measured) const;

 private:
  struct Measurement {
    idolTempCo_t laws;
    idolTempCompParams_t calibrated, current;
  };

  void LeadTermsSet(const idolTempCompParams_t& terms);

  const idolTempCo_t singleLaws_, doubleLaws_;
  idolModel_t model_ = {61.01012f, 0.134699f, 1, 1.395824f, 0.57983196f, 0.15248869f, 0.9706856f, 0};
  Measurement low_, high_;
  float P1_ = 100, P2_ = 100;
  bool measuredTwice_ = false;
};
