/*
 * Computes the drive around a chip that closes its own position loop. The TURVO controller runs a
 * state-space outer loop and supplies its feed-forward base with inverse-plant filters and creep
 * terms, while the IDOL controller ignores the measured position and works from the target alone.
 * Plant() reads the inner loop's gain, so setNVMParameters() has to run before setPlantModel() if
 * the inverses are to match the scheduled gain; a new gain alone redesigns nothing.
 */
#include "camfirm/drivers/FOCUS/aps/InnerLoopControllers.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Lookup.h"

namespace {

constexpr float kTurvoObserverGain = 0.09906318f;
constexpr float kSlowHertz = 70, kFastHertz = 150;  // of the reference filter
constexpr float kLongMove = 70;                     // µm
// Makes the first move after a reset count as long unless its target is near this value: 0 is 200
// away, more than kLongMove.
constexpr float kNoTarget = -200;
constexpr float kMotionDamping = 0.9f;

}  // namespace

void aps::CreepFilter::Design(const idolModel_t& model) {
  // Assigns only the coefficient part of each filter, which is how its memory survives a redesign.
  static_cast<sLeadCoeff&>(first_) = {model.k1, model.a1};
  static_cast<sLeadCoeff&>(second_) = {model.k2, model.a2};
}

float aps::CreepFilter::Step(float position) {
  return CalculateLeadFilter(position, &first_) + CalculateLeadFilter(position, &second_);
}

void aps::CreepFilter::Reset() {
  ResetLeadFilter(&first_);
  ResetLeadFilter(&second_);
}

CApsControllerPositionStabilizationTURVO::CApsControllerPositionStabilizationTURVO(const aps::TurvoVersion& version)
    : CApsControllerFeedForward(2, kTurvoObserverGain), version_(version), observerLowPass_(commandLowPass_) {
  // referenceHertz_ is still 0 here, so this call also designs the first reference filter.
  reset();
}

void CApsControllerPositionStabilizationTURVO::reset() {
  CApsControllerFeedForward::reset();
  x_ = {};
  feedForwardCreep_.Reset();
  observerCreep_.Reset();
  ResetDOBLPFFilter(&observerLowPass_);
  ReferenceFrequencySet(kSlowHertz);
  lastTarget_ = kNoTarget;
}

void CApsControllerPositionStabilizationTURVO::setControlArch(APSControlArchTypes architecture) {
  CApsControllerFeedForward::setControlArch(architecture);
  if (architecture_ == APS_ARCH_FEED_FORWARD_OBSERVER) ReferenceFrequencySet(kFastHertz);
}

void CApsControllerPositionStabilizationTURVO::setNVMParameters(const CNVMAPSControllerParam* parameters) {
  const auto [lowQ, highQ, fallback, minimum, maximum] = version_.gains;
  // A Q outside the bounds can lead the line out of the gain range, so the clamp below holds it,
  // and it limits the fallback too. With bounds of 10 and 20 and gains from 4 to 8, a Q of 15
  // would give 6.
  const float gain = highQ > lowQ ? LineAt(parameters->Q, lowQ, highQ, minimum, maximum) : fallback;
  innerLoop_.gain = std::clamp(gain, minimum, maximum);
}

float CApsControllerPositionStabilizationTURVO::getILGain(float) const {
  // The stored gain stays as it is, so repeated calls do not compound the ratio.
  return std::clamp(plant_.gainRatio * innerLoop_.gain, version_.gains.minimum, version_.gains.maximum);
}

void CApsControllerPositionStabilizationTURVO::getInnerLoopParam(sInnerLoopParams* parameters) const {
  if (parameters) *parameters = innerLoop_;
}

void CApsControllerPositionStabilizationTURVO::setPlantModel(const idolModel_t* model) {
  // Has to come first, because it stores the plant_ that Plant() and the creep design below read.
  updatePlantModel(model);
  InverseDesign(Plant(), observerPoles_, &observerInverse_);
  observerCreep_.Design(plant_);
}

void CApsControllerPositionStabilizationTURVO::updatePlantModel(const idolModel_t* model) {
  plant_ = *model;
  InverseDesign(Plant(), referencePoles_, &feedForwardInverse_);
  feedForwardCreep_.Design(plant_);
}

void CApsControllerPositionStabilizationTURVO::setZTarget(float micrometres) {
  // A move from 0 to 100 selects 70 Hz, and one from there to 130 selects 150 Hz. Exactly 70 still
  // counts as short.
  ReferenceFrequencySet(std::abs(micrometres - lastTarget_) > kLongMove ? kSlowHertz : kFastHertz);
  lastTarget_ = micrometres;
}

float CApsControllerPositionStabilizationTURVO::ObservedExtra(float measured) {
  // The low pass was copied from the base's commandLowPass_ at construction, so the creep term
  // gets the lag of that filter.
  return CalculateLpf1Tustin(observerCreep_.Step(measured), &observerLowPass_);
}

void CApsControllerPositionStabilizationTURVO::ReferenceFrequencySet(float hertz) {
  // Exact comparison works because the callers pass only the two constants; it spares a redesign
  // for each new target.
  if (hertz == referenceHertz_) return;
  referenceHertz_ = hertz;
  sBiquadPoles lowPass;
  GetPlantRoots(hertz, kReferenceQ, kApsPeriod, &lowPass);
  ReferenceFilterDesign(lowPass);
}

sBicubePoles CApsControllerPositionStabilizationTURVO::Plant() const {
  sBicubePoles poles;
  // The damping ratio becomes a Q here, 0.05 giving 10, so it must not be zero.
  GetPlantRootsWithInnerLoop(plant_.F0, 0.5f / plant_.damping, innerLoop_.a1, innerLoop_.gain, kApsPeriod, &poles);
  return poles;
}

CApsControllerIDOL::CApsControllerIDOL() {
  sStateSpace2nd m;
  C2dReso2ndOrderModel(kSlowHertz, kMotionDamping, kApsPeriod, &m);
  // Rewrites the state space as a transfer function to its first state. The trace becomes a1 and
  // the negated determinant a2, since the filter adds its feedback terms. With b0 at 0 the motion
  // starts one step after the target.
  static_cast<sBiquadCoeff&>(motion_) = {
      .b0 = 0, .b1 = m.B1, .b2 = m.A12 * m.B2 - m.A22 * m.B1, .a1 = m.A11 + m.A22, .a2 = m.A12 * m.A21 - m.A11 * m.A22};
}

float CApsControllerIDOL::run(float reference, float) {
  const float position = CalculateBiquadFilter(reference, &motion_);
  // Both terms take the planned motion, not the raw reference, so a jump of the target never
  // reaches the inverse directly.
  return creep_.Step(position) + CalculateBiquadFilter(position, &inversePlant_);
}

void CApsControllerIDOL::reset() {
  ResetBiquadFilter(&motion_);
  ResetBiquadFilter(&inversePlant_);
  creep_.Reset();
}

void CApsControllerIDOL::setPlantModel(const idolModel_t* model) {
  sStateSpace2nd m;
  C2dReso2ndOrderModel(model->F0, model->damping, kApsPeriod, &m);
  // The plant's transfer function turned over and delayed by one step, without which it would need
  // a future position. The plant's zero becomes the pole a1, whose magnitude must stay below 1 or
  // the drive grows without bound. B1 must not be zero.
  static_cast<sBiquadCoeff&>(inversePlant_) = {.b0 = 1 / m.B1,
                                               .b1 = -(m.A11 + m.A22) / m.B1,
                                               .b2 = (m.A11 * m.A22 - m.A12 * m.A21) / m.B1,
                                               .a1 = m.A22 - m.A12 * m.B2 / m.B1,
                                               .a2 = 0};
  creep_.Design(*model);
}
