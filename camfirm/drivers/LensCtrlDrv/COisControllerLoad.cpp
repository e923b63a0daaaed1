#include "camfirm/drivers/LensCtrlDrv/COisControllerLoad.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/util/FilterDesign.h"

using namespace Ois;

namespace {

constexpr float T = 0.001f, kInnerLoopPeriod = 0.0002f;  // seconds
constexpr float kPi = std::numbers::pi_v<float>;
constexpr float kRampFactor = 0.02f;
constexpr std::uint32_t kDobDelayMax = 2, kFfwDelayMax = 3;

template <std::size_t N>
void Push(float (&history)[N], float value) {
  std::copy_backward(history, history + N - 1, history + N);
  history[0] = value;
}

void LeadsDesign(sLeadFilter (&leads)[2], const sViscoElastic& gel, std::int32_t terms) {
  if (terms >= 1 && gel.tau1 > 0) GetAntidampingLeadFilterCoeffs(gel.rho1, gel.tau1, T, &leads[0]);
  if (terms >= 2 && gel.tau2 > 0) GetAntidampingLeadFilterCoeffs(gel.rho2, gel.tau2, T, &leads[1]);
}

float LeadsRun(sLeadFilter (&leads)[2], const bool (&enabled)[2], float x) {
  return (enabled[0] ? CalculateLeadFilter(x, &leads[0]) : 0) + (enabled[1] ? CalculateLeadFilter(x, &leads[1]) : 0);
}

bool HasGelResonance(const sNVMUpdateParams& nvm) {
  return nvm.gelResonanceValid && nvm.gel.resFreqHz > 0 && nvm.gel.resFreqQ > 0;
}

}  // namespace

void COisControllerLoad::reset() {
  memory_ = {};
  safePosition_ = 0;
  for (sBiquadFilter* filter : {&notch_, &dob_.inverseQuad, &ffw_.reference[0], &ffw_.reference[1]})
    ResetBiquadFilter(filter);
  for (sLeadFilter* filter :
       {&dob_.innerLoopLead, &dob_.lead[0], &dob_.lead[1], &ffw_.innerLoopLead, &ffw_.lead[0], &ffw_.lead[1]})
    ResetLeadFilter(filter);
  ResetBicubeFilter(&dob_.inverseCubic);
  ResetDOBLPFFilter(&dob_.lowPass);
  useFfw_ = params_->ffw.enable;
  if (state_ != kEmpty) state_ = kLoaded;
}

void COisControllerLoad::getInnerLoopParam(sInnerLoopParams* out) const {
  if (out) *out = params_->innerLoop;
}

void COisControllerLoad::setDefaultControlParams(std::uint32_t index, const sNVMUpdateParams* nvm) {
  if (state_ > kLoaded) {
    paramFlags |= kLoadWhileRunning;
    return;
  }
  if (index >= kDefaultRecords) {
    runFlags |= kBadRecord;
    return;
  }
  params_ = &DefaultParamsGet(index);
  std::uint32_t bin = 0;
  while (nvm && bin + 1 < params_->binCount && nvm->f[0] > params_->bins[bin].f[0].max) ++bin;
  bin_ = params_->bins[bin];
  plainF_ = params_->plainF;
  plainQ_ = params_->plainQ;
  dob_ = {};
  ffw_ = {};
  nvmApplied = false;
  computeControllerMatrices();
  state_ = kLoaded;
  reset();
}

// A mode is a resonance behind a zero-order hold, brought to real modal form; its input pair fixes the form's free
// rotation and scale, to which the gains refer.
void COisControllerLoad::ModeAppend(Plant& plant, int mode, float f, float Q) const {
  const sWexolLQIGainParams& gains = bin_.gains;
  const double omega = 2 * std::numbers::pi * f, zeta = 0.5 / Q;
  const double r = std::sqrt(1 - zeta * zeta), e = std::exp(-zeta * omega * T);
  const double s = std::sin(omega * r * T), c = std::cos(omega * r * T);
  const double a11 = (zeta * s + r * c) * e / r, a12 = s * e / (omega * r);
  const double a21 = omega * s * e / r, a22 = (r * c - zeta * s) * e / r;
  const double sigma = (a11 + a22) / 2, w = std::sqrt(a11 * a22 + a12 * a21 - sigma * sigma);
  const double b1 = gains.modalGain[mode] * (1 - a11), b2 = gains.modalGain[mode] * a21;
  const auto [c1, c2] = gains.inputPair[mode];
  const double v = -(c2 * w + c1 * (a11 - sigma)) / a12, u = (c1 * w - c2 * (a11 - sigma)) / a12;
  const double d = c1 * u - c2 * v;

  const int i = plant.states;
  plant.A[i][i] = plant.A[i + 1][i + 1] = sigma;
  plant.A[i][i + 1] = w;
  plant.A[i + 1][i] = -w;
  plant.B[i] = (b1 * u - b2 * c2) / d;
  plant.B[i + 1] = (b2 * c1 - b1 * v) / d;
  plant.C[i] = c1 * gains.outputScale[mode];
  plant.C[i + 1] = c2 * gains.outputScale[mode];
  plant.states += 2;
}

// The controller joins the integrator and the observer of the suspension's modes.
void COisControllerLoad::computeControllerMatrices() {
  const sWexolLQIGainParams& gains = bin_.gains;
  plant_ = {};
  for (int mode = 0; mode < 2 && bin_.modes.f[mode] > 0; ++mode)
    ModeAppend(plant_, mode, bin_.modes.f[mode], bin_.modes.Q[mode]);
  SafeEstimatorDerive();

  matrices_ = {.states = 1 + plant_.states, .A = {{1}}, .B = {{T, -T}}, .C = {-gains.Ki}};
  for (int i = 0; i < plant_.states; ++i) {
    matrices_.A[i + 1][0] = -gains.Ki * plant_.B[i];
    for (int j = 0; j < plant_.states; ++j)
      matrices_.A[i + 1][j + 1] = plant_.A[i][j] - gains.L[i] * plant_.C[j] - plant_.B[i] * gains.K[j];
    matrices_.B[i + 1][1] = gains.L[i];
    matrices_.C[i + 1] = -gains.K[i];
  }
  if (params_->notchEnable) NotchAppend();
}

// The safe state's own plant is the first mode without the chip's inner loop, scaled to a steady-state gain of 1.
void COisControllerLoad::SafeEstimatorDerive() {
  safePlant_ = {};
  if (!(plainF_ > 0)) return;
  ModeAppend(safePlant_, 0, plainF_, plainQ_);
  const auto& [states, A, B, C] = safePlant_;
  const float decay = 1 - A[0][0], w = A[0][1];
  const float gain = (C[0] * (decay * B[0] + w * B[1]) + C[1] * (decay * B[1] - w * B[0])) / (decay * decay + w * w);
  for (float& weight : safePlant_.C) weight = Quotient(weight, gain);
}

void COisControllerLoad::NotchAppend() {
  const auto [centre, bandwidth, depth] = params_->notch;
  const float t = std::tan(kPi * bandwidth * T), beta = (1 - t) / (1 + t);
  const float a = (1 + beta) * std::cos(2 * kPi * centre * T);
  const float direct = 1 - depth / 2 + depth / 2 * beta, h = depth / 2 + (1 - depth / 2) * beta;
  const int n = matrices_.states;
  for (int k = 0; k < n; ++k) {
    matrices_.A[n][k] = matrices_.C[k];
    matrices_.C[k] *= direct;
  }
  matrices_.A[n][n] = a;
  matrices_.A[n][n + 1] = -beta;
  matrices_.A[n + 1][n] = 1;
  matrices_.C[n] = -(1 - direct) * a;
  matrices_.C[n + 1] = h - direct * beta;
  matrices_.states += 2;
  notch_ = {{direct, -a, h, a, -beta}};
}

void COisControllerLoad::updateControlParamsWithNVM(const sNVMUpdateParams* nvm) {
  if (state_ != kLoaded || !nvm) {
    runFlags |= kNvmRefused;
    return;
  }
  const sInnerLoopParams& loop = params_->innerLoop;
  sBicubePoles damped;
  if (params_->ffw.enable) initializeFFW(*nvm);
  if (params_->dob.enable)
    initializeDOB(*nvm, damped);
  else if (loop.enable)
    GetPlantRootsWithInnerLoop(nvm->f[0], nvm->Q[0], loop.a1, loop.gain, T, &damped);
  if (!MappingsApply(*nvm, damped)) return;
  computeControllerMatrices();
  nvmApplied = true;
}

// Takes `value`, which an unknown mapping does not have, if it or else `tested` lies in the range.
bool COisControllerLoad::Map(float& parameter, eMapping mapping, std::optional<float> value,
                             std::optional<float> tested, Range range, eParamFlag flag) {
  constexpr int kUnknownMappingShift = 4;
  if (mapping == MAP_NONE) return false;
  if (!value || !range.Holds(tested.value_or(*value))) {
    paramFlags |= value ? flag : flag << kUnknownMappingShift;
    return false;
  }
  parameter = *value;
  return true;
}

// `damped` are the poles that the chip's inner loop gives the plant.
bool COisControllerLoad::MappingsApply(const sNVMUpdateParams& nvm, const sBicubePoles& damped) {
  const Mappings& map = params_->mappings;
  auto& [f, Q] = bin_.modes;
  const auto frequency = [&](int mode) -> std::optional<float> {
    if (map.f[mode] == MAP_DIRECT) return nvm.f[mode];
    if (map.f[mode] == MAP_LINEAR_F) return map.linearF[mode](nvm.f[mode]);
    if (map.f[mode] == MAP_LINEAR_OTHER_F && mode == 1) return map.otherF(nvm.otherF);
    return {};
  };
  const auto quality = [&](eMapping mapping, int mode) -> std::optional<float> {
    if (mapping == MAP_DIRECT) return nvm.Q[mode];
    if (mapping == MAP_LINEAR_Q) return map.linearQ[mode](nvm.Q[mode]);
    if (mapping == MAP_LINEAR_OTHER_Q && mode == 1) return map.otherQ(nvm.otherQ);
    if (mapping == MAP_POWER_OF_F && mode == 1)
      return std::pow(10.0f, map.powerBase) * std::pow(f[1], map.powerExponent);
    return {};
  };

  bool applied = false;
  if (params_->innerLoop.enable) {
    CComplex pole;
    float modelF = 0, modelQ = 0;
    GetAnalogFromDiscreteComplex(damped.pole2, T, &pole);
    GetFandQFromContinuousPole(pole, &modelF, &modelQ);
    const bool plausible = modelF > 0.9f * nvm.f[0] && modelF < 1.3f * nvm.f[0] && modelQ < nvm.Q[0] && modelQ > 0.3f;
    if (!plausible) paramFlags |= kImplausibleModel;
    const auto mapped = [plausible](eMapping mapping, float modelled, float fitted) -> std::optional<float> {
      if (mapping > MAP_MODEL) return {};
      return mapping == MAP_MODEL && plausible ? modelled : fitted;
    };
    applied |= Map(f[0], map.innerLoopF, mapped(map.innerLoopF, modelF, map.quadraticF(nvm.f[0])), nvm.f[0], bin_.f[0],
                   kFirstFRange);
    applied |= Map(Q[0], map.innerLoopQ, mapped(map.innerLoopQ, modelQ, map.quadraticQ(nvm.Q[0])), nvm.Q[0], bin_.Q[0],
                   kFirstQRange);
  } else {
    applied |= Map(f[0], map.f[0], frequency(0), {}, bin_.f[0], kFirstFRange);
    if (applied) plainF_ = f[0];
    applied |= Map(Q[0], map.Q[0], quality(map.Q[0], 0), {}, bin_.Q[0], kFirstQRange);
  }
  applied |= Map(f[1], map.f[1], frequency(1), {}, bin_.f[1], kSecondFRange);
  applied |= Map(Q[1], map.Q[1], quality(map.Q[1], 1), {}, bin_.Q[1], kSecondQRange);
  applied |= Map(plainQ_, map.plainQ, quality(map.plainQ, 0), {}, bin_.Q[0], kFirstQRange);
  return applied;
}

void COisControllerLoad::ResonanceOf(const sNVMUpdateParams& nvm, float& f, float& Q) const {
  f = HasGelResonance(nvm) ? nvm.gel.resFreqHz : bin_.f[0].Holds(nvm.f[0]) ? nvm.f[0] : plainF_;
  Q = HasGelResonance(nvm) ? nvm.gel.resFreqQ : bin_.Q[0].Holds(nvm.Q[0]) ? nvm.Q[0] : plainQ_;
}

void COisControllerLoad::initializeDOB(const sNVMUpdateParams& nvm, sBicubePoles& damped) {
  float f, Q;
  ResonanceOf(nvm, f, Q);
  sBiquadPoles plain;
  GetPlantRootsZOH(f, Q, T, &plain);
  GetInvQuadFilterCoeffs(plain, &dob_.inverseQuad);
  if (const sInnerLoopParams& loop = params_->innerLoop; loop.enable) {
    GetInvILLeadFilterCoeffs(loop.gain, -loop.a1, kInnerLoopPeriod, T, &dob_.innerLoopLead);
    GetPlantRootsWithInnerLoop(f, Q, loop.a1, loop.gain, T, &damped);
    GetInvCubicFilterCoeffs(damped, &dob_.inverseCubic);
  }
  LeadsDesign(dob_.lead, nvm.gel, nvm.leadTerms);
  GetFirstOrderLPFTustinFilterCoeffs(params_->dob.cutOff, params_->dob.gain, T, &dob_.lowPass);
  dob_.ready = true;
}

void COisControllerLoad::initializeFFW(const sNVMUpdateParams& nvm) {
  const FfwParams& params = params_->ffw;
  float f, Q;
  ResonanceOf(nvm, f, Q);
  const float omega = 2 * kPi * f;
  ffw_.kv = 1 / (omega * Q);
  ffw_.ka = 1 / (omega * omega);
  for (int rate : {0, 1})
    CopyBiquadCoeffsFromTFNumDen(params.reference[rate].numerator, params.reference[rate].denominator,
                                 &ffw_.reference[rate]);
  if (const sInnerLoopParams& loop = params_->innerLoop; loop.enable)
    GetInvILLeadFilterCoeffs(loop.gain, -loop.a1, kInnerLoopPeriod, T, &ffw_.innerLoopLead);
  LeadsDesign(ffw_.lead, nvm.gel, nvm.leadTerms);
  if (!params.temperatureModel) return;

  // The polynomials give the trend, and the module's own values give the level.
  const float measuredAt = nvm.gel.temp > 0 ? nvm.gel.temp : params.referenceTemperature;
  const auto through = [&](Polynomial trend, float value) {
    trend.c0 += value - trend(measuredAt - params.referenceTemperature);
    return trend;
  };
  ffw_.omega = through(params.omega, omega);
  ffw_.kvModel = through(params.kv, ffw_.kv);
  for (int i : {0, 1}) {
    ffw_.leadGain[i] = through(params.leadGain[i], i == 0 ? nvm.gel.rho1 : nvm.gel.rho2);
    ffw_.leadTime[i] = through(params.leadTime[i], i == 0 ? nvm.gel.tau1 : nvm.gel.tau2);
  }
  ffw_.temperatureModel = true;
  updateFFWFiltersWithTemperatureModel(measuredAt);
}

void COisControllerLoad::updateTemperatureModel(float celsius) {
  if (ffw_.temperatureModel && std::fabs(celsius - ffw_.lastTemperature) >= params_->ffw.temperatureStep)
    updateFFWFiltersWithTemperatureModel(celsius);
}

void COisControllerLoad::updateFFWFiltersWithTemperatureModel(float celsius) {
  constexpr float kModelledMax = 70;
  const float t = Clamp(celsius, 0, kModelledMax) - params_->ffw.referenceTemperature;
  ffw_.lastTemperature = celsius;
  ffw_.ka = Quotient(1.0f, ffw_.omega(t) * ffw_.omega(t));
  ffw_.kv = ffw_.kvModel(t);
  for (int i : {0, 1})
    if (ffw_.leadTime[i](t) > 0)
      GetAntidampingLeadFilterCoeffs(ffw_.leadGain[i](t), ffw_.leadTime[i](t), T, &ffw_.lead[i]);
}

// Returns the output of a step that the controller does not compute.
std::optional<float> COisControllerLoad::StepBegin(eState method, float& reference) {
  if (state_ == kSafeState) return safeState();
  if (state_ == kEsdRecovery) {
    reference = ramp_ = std::round(ramp_ + kRampFactor * (rampGoal_ - ramp_));
  } else if (state_ == kLoaded || state_ == method) {
    state_ = method;
  } else {
    runFlags |= state_ != kEmpty ? kOtherMethod : method == kRunning ? kRunEmpty : kBlocksEmpty;
    return 0;
  }
  return {};
}

float COisControllerLoad::StepEnd(float output, float measured) {
  safePosition_ = 0.1358f * (measured + memory_.measured) + 0.7285f * safePosition_;
  memory_.measured = measured;
  return memory_.output = output;
}

float COisControllerLoad::run(float reference, float measured) {
  if (const auto output = StepBegin(kRunning, reference)) return *output;
  const float output = memory_.state.Output(matrices_);
  memory_.state.Advance(matrices_, reference, measured);
  return StepEnd(output, measured);
}

float COisControllerLoad::runBlocks(float reference, float measured) {
  if (const auto output = StepBegin(kRunningBlocks, reference)) return *output;
  const float feedForward = useFfw_ ? FeedForward(reference) : 0;
  float control = runBlocksLQI(reference, measured);
  if (dob_.ready) {
    control -= calculateDistObserver(useFfw_ ? measured - reference : measured);
    Push(memory_.controls, control);
  }
  return StepEnd(control + feedForward, measured);
}

// Smooths and delays the reference, and returns the drive under which the plant follows it.
float COisControllerLoad::FeedForward(float& reference) {
  const FfwParams& params = params_->ffw;
  const float slew = params.slewLimit * 256;
  memory_.slewed = params.slewLimited ? Clamp(reference, memory_.slewed - slew, memory_.slewed + slew) : reference;
  const float normal = CalculateBiquadFilter(memory_.slewed, &ffw_.reference[0]);
  const float fast = CalculateBiquadFilter(memory_.slewed, &ffw_.reference[1]);
  Push(memory_.references, motionRate_ == XWQ_MOTION_RATE_NORMAL ? normal : fast);

  const float* const r = memory_.references;
  reference = r[std::min(params.delay, kFfwDelayMax)];
  const float velocity = (r[0] - r[2]) / (2 * T), acceleration = (r[0] - 2 * r[1] + r[2]) / (T * T);
  float drive = r[1] + ffw_.kv * velocity + ffw_.ka * acceleration + LeadsRun(ffw_.lead, params.lead, r[1]);
  if (params.innerLoopLead) drive += CalculateLeadFilter(r[1], &ffw_.innerLoopLead);
  return params.gain * drive;
}

float COisControllerLoad::runBlocksLQI(float reference, float measured) {
  const sWexolLQIGainParams& gains = bin_.gains;
  const auto dot = [this](const float* row) {
    return std::inner_product(row, row + plant_.states, memory_.estimate, 0.0f);
  };
  float control = -gains.Ki * memory_.integrator - dot(gains.K);
  if (params_->notchEnable) control = CalculateBiquadFilter(control, &notch_);
  memory_.integrator += (reference - measured) * T;

  const float innovation = (useFfw_ ? measured - reference : measured) - dot(plant_.C);
  float next[kPlantStates] = {};
  for (int i = 0; i < plant_.states; ++i) next[i] = dot(plant_.A[i]) + plant_.B[i] * control + gains.L[i] * innovation;
  std::ranges::copy(next, memory_.estimate);
  return control;
}

// The disturbance is what the inverse plant says has driven the lens, less what the controller has sent.
float COisControllerLoad::calculateDistObserver(float observed) {
  const DobParams& params = params_->dob;
  float drive = params.innerLoopLead ? CalculateBiquadFilter(observed, &dob_.inverseQuad) +
                                           CalculateLeadFilter(observed, &dob_.innerLoopLead)
                                     : CalculateBicubeFilter(observed, &dob_.inverseCubic);
  drive += LeadsRun(dob_.lead, params.lead, observed);
  return CalculateLpf1Tustin(drive - memory_.controls[std::min(params.delay, kDobDelayMax)], &dob_.lowPass);
}

void COisControllerLoad::setSafeStateParams(sControllerSafeModeParams params) {
  constexpr float kStartTolerance = 20;
  if (!(params.decay >= 0 && params.decay <= 1)) {
    paramFlags |= kBadDecay;
    params.decay = sControllerSafeModeParams().decay;
  }
  if (safeStartCheck && std::fabs(params.start - safePosition_) > kStartTolerance) params.start = safePosition_;
  safeParams_ = params;
  safePosition_ = params.start;
  safeStartOutput_ = memory_.output;
}

float COisControllerLoad::safeState() {
  constexpr float kNegligible = 0.001f;
  if (!safeParams_) {
    paramFlags |= kNoSafeStateParams;
    return 0;
  }
  state_ = kSafeState;
  paramFlags |= kSafeStateEntered;
  const auto [decay, mode, start, end] = *safeParams_;
  float& output = memory_.output;
  if (mode == sControllerSafeModeParams::kLinear) {
    const float remaining = std::max(0.0f, Quotient(output, safeStartOutput_) - (1 - decay));
    output = remaining * safeStartOutput_;
    safePosition_ = end + remaining * (start - end);
  } else {
    output *= decay;
    if (mode == sControllerSafeModeParams::kGeometric) safePosition_ = end + decay * (safePosition_ - end);
  }
  if (std::fabs(output) > kNegligible) return output;
  safePosition_ = end;
  return output = 0;
}

void COisControllerLoad::setEsdRecoveryModeParmas(float current, float goal) {
  ramp_ = current;
  rampGoal_ = goal;
  state_ = kEsdRecovery;
}

void COisControllerLoad::endEsdRecovery() {
  if (state_ == kEsdRecovery) state_ = kLoaded;
}
