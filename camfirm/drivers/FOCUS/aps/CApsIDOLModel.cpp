/*
 * Turns calibrated creep data into lead terms and moves them with temperature and lens target.
 * setNVMParameters() must come first: it fills the one or two measurements and their laws.
 * setTemperature() then recomputes the current terms of both, and useTemperature() interpolates
 * between these into model_ and hands out a copy. A new temperature therefore reaches the model
 * only with the next useTemperature().
 */
#include "camfirm/drivers/FOCUS/aps/CApsIDOLModel.h"

#include <algorithm>

#include "camfirm/common/math/Lookup.h"
#include "camfirm/common/util/FilterDesign.h"

namespace {

using ViscoElastic = CNVMAPSControllerParam::ViscoElastic;

constexpr float kLawTemperature = 30;  // °C

ViscoElastic Blend(const ViscoElastic& low, const ViscoElastic& high, float lowWeight) {
  const auto mix = [&](float ViscoElastic::*field) { return lowWeight * low.*field + (1 - lowWeight) * high.*field; };
  return {mix(&ViscoElastic::tau1), mix(&ViscoElastic::tau2), mix(&ViscoElastic::rho1), mix(&ViscoElastic::rho2),
          mix(&ViscoElastic::temperature)};
}

// A fit for modules whose creep was not measured.
ViscoElastic EstimateFrom(float saddleQ) {
  // The fit is held to this range: a saddleQ of 2 counts as 1.1.
  const float q = std::clamp(saddleQ, 0.65f, 1.1f);
  return {.tau1 = 0.0016649445f,
          .tau2 = 0.04386676f,
          .rho1 = 5.712956f * q - 5.1172104f * q * q + 0.12113388f,
          .rho2 = 3.2132232f * q - 2.0058827f * q * q - 1.184482f,
          .temperature = kLawTemperature};
}

idolTempCompParams_t TermsOf(const ViscoElastic& gel, float damping) {
  sLeadCoeff first, second;
  GetAntidampingLeadFilterCoeffs(gel.rho1, gel.tau1, kApsPeriod, &first);
  GetAntidampingLeadFilterCoeffs(gel.rho2, gel.tau2, kApsPeriod, &second);
  return {0.5f / damping, first.k, second.k, first.p, second.p};
}

}  // namespace

CApsIDOLModel::CApsIDOLModel(const idolTempCo_t& singleLaws, const idolTempCo_t& doubleLaws)
    : singleLaws_(singleLaws), doubleLaws_(doubleLaws) {}

void CApsIDOLModel::setNVMParameters(const CNVMAPSControllerParam* parameters) {
  constexpr float kSingleLowWeight = 0.9f;
  const CNVMAPSControllerParam& p = *parameters;
  measuredTwice_ = p.idolEnable && p.hasHighModel;
  model_.F0 = measuredTwice_ ? p.highF0 : p.F0;
  model_.damping = 0.5f / (measuredTwice_ ? p.highQ : 3 * p.Q);
  P1_ = p.P1;
  P2_ = p.P2;

  // Needs measuredTwice_ and the damping set above, and the law's reference before
  // updateIdolTempCoeffs(), which reads it.
  const auto measure = [&](const ViscoElastic& gel) {
    Measurement measurement;
    measurement.calibrated = TermsOf(gel, model_.damping);
    measurement.laws.reference = gel.temperature;
    updateIdolTempCoeffs(&measurement.laws, &measurement.calibrated);
    return measurement;
  };
  if (measuredTwice_) {
    low_ = measure(p.low);
    high_ = measure(p.high);
    LeadTermsSet(TermsOf(Blend(p.low, p.high, 0.5f), model_.damping));
  } else {
    low_ = high_ = measure(p.idolEnable ? Blend(p.low, p.high, kSingleLowWeight) : EstimateFrom(p.saddleQ));
    LeadTermsSet(low_.calibrated);
  }
  // Fills the current terms. The low measurement stays as calibrated, while the high one is moved
  // to the low one's temperature.
  setTemperature(low_.laws.reference);
}

void CApsIDOLModel::updateIdolTempCoeffs(idolTempCo_t* laws, const idolTempCompParams_t* measured) const {
  const idolTempCo_t& general = measuredTwice_ ? doubleLaws_ : singleLaws_;
  const float d = laws->reference - kLawTemperature;
  const auto moved = [d](const idolTempCo_t::Law& law, float value) {
    // Moves the parabola's origin by d and scales it to pass through the measured value. With
    // kSingleLaws and a reference of 40 °C, d is 10: a k1 of 1.5 is divided by 0.752, giving 1.994
    // at 30 °C, and the linear term goes from -0.0284 to -0.0212.
    return idolTempCo_t::Law{value / (law.quadratic * d * d + law.linear * d + 1), law.quadratic,
                             law.linear + 2 * d * law.quadratic};
  };
  // Degrees from the reference to the parabola's turning point, 29.4 in that example; 0 if it is
  // already passed. The quadratic term must not be zero.
  const auto vertex = [](const idolTempCo_t::Law& law) { return std::max(-0.5f * law.linear / law.quadratic, 0.0f); };
  laws->Q = measuredTwice_ ? moved(general.Q, measured->Q) : general.Q;
  laws->k1 = moved(general.k1, measured->k1);
  laws->k2 = moved(general.k2, measured->k2);
  laws->largestOffset = std::min(vertex(laws->k1), vertex(laws->k2));
}

void CApsIDOLModel::setTemperature(float celsius) {
  for (Measurement* measurement : {&low_, &high_}) {
    auto& [laws, calibrated, current] = *measurement;
    const float d = std::min(celsius - laws.reference, laws.largestOffset);
    const auto change = [d](const idolTempCo_t::Law& law) {
      return law.at30 * (law.quadratic * d * d + law.linear * d);
    };
    // Each call starts from the calibrated terms, so that changes do not add up over calls. The
    // poles keep their calibrated values.
    current = calibrated;
    current.Q += change(laws.Q);
    current.k1 += change(laws.k1);
    current.k2 += change(laws.k2);
  }
}

void CApsIDOLModel::useTemperature(float target, idolModel_t* out) {
  const idolTempCompParams_t &low = low_.current, &high = high_.current;
  // With P1 = 100 and P2 = 300, a target of 250 gives 0.75 and one of 50 gives 0. No upper limit
  // is set here.
  const float s = measuredTwice_ ? std::max(0.0f, LineAt(target, P1_, P2_, 0.0f, 1.0f)) : 0;
  if (measuredTwice_) model_.damping = 0.5f / low.Q;
  model_.gainRatio = low.Q / low_.calibrated.Q;
  LeadTermsSet(
      {low.Q, Lerp(low.k1, high.k1, s), Lerp(low.k2, high.k2, s), Lerp(low.a1, high.a1, s), Lerp(low.a2, high.a2, s)});
  // This field takes the lens target, not a temperature.
  model_.temperature = target;
  *out = model_;
}

void CApsIDOLModel::LeadTermsSet(const idolTempCompParams_t& terms) {
  model_.k1 = terms.k1;
  model_.a1 = terms.a1;
  model_.k2 = terms.k2;
  model_.a2 = terms.a2;
}
