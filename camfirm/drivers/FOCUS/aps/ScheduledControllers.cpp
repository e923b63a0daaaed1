/*
 * Builds observer and state-feedback matrices from a module's resonance frequency and runs them as
 * focus controllers. setF0() interpolates a gain schedule and recomputes the model, keeping the
 * running state. The sag is built into the model at that moment, so setGravitySag() takes effect
 * only with the next setF0(). SELVO adds feed-forward and observer inverses designed from the
 * module's parameters; PARVO can also carry a fixed model and feeds gravity in as a third input.
 */
#include "camfirm/drivers/FOCUS/aps/ScheduledControllers.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Lookup.h"

namespace {

constexpr float kSelvoQ = 20;
constexpr float kSelvoReferenceHertz = 80;
constexpr float kSelvoObserverGain = 0.19812636f;
constexpr float kGravityScale = 256;  // Positions are 8.8 fixed point.

// Beyond the schedule, the gains are those 0.1 Hz inside its ends.
aps::GainRow GainsAt(std::span<const aps::GainRow> schedule, float hertz) {
  constexpr float kMargin = 0.1f;
  // Written as a negation so that a NaN also lands at the lower end.
  if (!(hertz > schedule.front().F0)) hertz = schedule.front().F0 + kMargin;
  if (hertz >= schedule.back().F0) hertz = schedule.back().F0 - kMargin;
  // The limits above keep the result off both ends, so above[-1] and *above are valid rows. This
  // needs rows in ascending order, with more than the margin between the ends. Between rows at 60
  // and 70 Hz, 65 Hz gives a fraction of 0.5.
  const auto above = std::ranges::upper_bound(schedule, hertz, {}, &aps::GainRow::F0);
  aps::GainRow gains = above[-1];
  const float fraction = (hertz - gains.F0) / (above->F0 - gains.F0);
  for (std::size_t i = 0; i < std::size(gains.K); ++i) gains.K[i] = Lerp(gains.K[i], above->K[i], fraction);
  for (std::size_t i = 0; i < std::size(gains.L); ++i) gains.L[i] = Lerp(gains.L[i], above->L[i], fraction);
  return gains;
}

// The first two rows are an observer: a resonator with a static gain of 1 behind a zero-order hold, corrected by the
// measured position. Gravity acts on it like a command of the size of the sag. The third row is the state feedback,
// whose result drives the resonator in the next step, and the fourth integrates the error. Q must be above 0.5.
aps::ObserverModel ModelAt(float hertz, float Q, float sag, std::span<const aps::GainRow> schedule) {
  constexpr float kTwoPi = 6.28318f;
  const float damping = 0.5f / Q;
  const float omega = kTwoPi * hertz;
  // This is a divisor below: a Q of 0.5 makes it zero, and a lower one makes it NaN.
  const float r = std::sqrt(1 - damping * damping);
  const float decay = std::exp(-damping * omega * kApsPeriod);
  const float s = std::sin(omega * kApsPeriod * r), c = std::cos(omega * kApsPeriod * r);
  // The share of a displacement that is left after one period without drive. The command gets the
  // remaining 1 - kept, so an estimate that equals the command stays where it is.
  const float kept = decay * (damping * s + r * c) / r;
  const float push = omega * s * decay / r;

  const auto [F0, K, L] = GainsAt(schedule, hertz);
  // The third row of A repeats C, so that each output is stored as the command the observer sees
  // in the next step.
  return {.A = {{kept - L[0], decay * s / (omega * r), 1 - kept, 0},
                {-push - L[1], decay * (r * c - damping * s) / r, push, 0},
                {K[0], K[1], K[2], K[3]},
                {0, 0, 0, 1}},
          .B = {{0, L[0], sag * (1 - kept)}, {0, L[1], sag * push}, {}, {kApsPeriod, -kApsPeriod, 0}},
          .C = {K[0], K[1], K[2], K[3]}};
}

void SagUpdate(float* sag, float micrometres) {
  // Drops the sign and ignores zero and NaN, so -40 stores 40 and a missing value keeps the former
  // sag.
  if (std::abs(micrometres) > 0) *sag = std::abs(micrometres);
}

}  // namespace

CApsControllerPositionStabilizationSELVO::CApsControllerPositionStabilizationSELVO(const char* description)
    : CApsControllerFeedForward(1, kSelvoObserverGain), description_(description) {
  sBiquadPoles lowPass;
  GetPlantRootsZOH(kSelvoReferenceHertz, kReferenceQ, kApsPeriod, &lowPass);
  ReferenceFilterDesign(lowPass);
}

void CApsControllerPositionStabilizationSELVO::reset() {
  CApsControllerFeedForward::reset();
  x_ = {};
}

void CApsControllerPositionStabilizationSELVO::setF0(float hertz) {
  // The sag has no effect on this controller's output, because run() passes 0 as gravity.
  model_ = ModelAt(hertz, kSelvoQ, gravitySag_, aps::kSelvoSchedule);
}

void CApsControllerPositionStabilizationSELVO::setGravitySag(float micrometres) {
  SagUpdate(&gravitySag_, micrometres);
}

void CApsControllerPositionStabilizationSELVO::setNVMParameters(const CNVMAPSControllerParam* parameters) {
  sBiquadPoles plant;
  GetPlantRootsZOH(parameters->F0, parameters->Q, kApsPeriod, &plant);
  const auto design = [&](const sBiquadPoles& lowPass, sBicubeFilter* filter) {
    // The plant has two poles and the structure takes a third, which is filled with the zero of
    // the low pass in use. The plant is therefore put together anew for each of the two designs.
    InverseDesign({plant.gain, plant.zero1, {}, {}, plant.pole1, plant.pole2, lowPass.zero1}, lowPass, filter);
  };
  design(referencePoles_, &feedForwardInverse_);
  design(observerPoles_, &observerInverse_);
}

CApsControllerPositionStabilizationPARVO::CApsControllerPositionStabilizationPARVO(const aps::ParvoVersion& version)
    : version_(version), model_(version.model) {
  // Versions without an inner loop keep the default parameters of the structure.
  if (version.hasInnerLoop) innerLoop_ = {.enable = 1, .gain = 3.7738f, .a1 = -0.5095f, .notches = {}};
}

float CApsControllerPositionStabilizationPARVO::run(float reference, float measured) {
  // At a g of 0 the deviation is -1 and the input -256. With a sag of 40 µm that acts like a
  // command of -10240, which is -40 µm in 8.8 fixed point.
  return model_.Step(x_, {reference, measured, kGravityScale * gravityDeviation_});
}

void CApsControllerPositionStabilizationPARVO::setF0(float hertz) {
  // A fixed model is marked by a Q of 0 and has no schedule, so going on would read the first row
  // of an empty span.
  if (version_.Q != 0) model_ = ModelAt(hertz, version_.Q, gravitySag_, version_.schedule);
}

void CApsControllerPositionStabilizationPARVO::setGravitySag(float micrometres) {
  SagUpdate(&gravitySag_, micrometres);
}

void CApsControllerPositionStabilizationPARVO::getInnerLoopParam(sInnerLoopParams* parameters) const {
  if (parameters) *parameters = innerLoop_;
}
