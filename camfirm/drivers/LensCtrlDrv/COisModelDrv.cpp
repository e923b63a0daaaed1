/*
 * Runs the two axes of a lens position control and watches them for oscillation near the hard
 * stops. Each axis holds a fixed controller and a COisControllerLoad, and the selected version
 * decides which of them Step() uses. Selecting a version applies the stored calibration, so the
 * calibration has to be in place first; SetCalibrationData() keeps that order. EsDetection() is a
 * separate state machine fed with targets, errors and positions for each sample. It reads the
 * calibrated hard stops but doesn't touch the controllers, and reports through its state, two
 * counters and the caller's margins.
 */
#include "camfirm/drivers/LensCtrlDrv/COisModelDrv.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "drivers/LensCtrlDrv/COisModelDrv";

// The default records of X and Y, for each version from the first that is computed at run time.
constexpr std::uint32_t kFirstLoadedVersion = 9, kFirstInnerLoopVersion = 20;
// Rows count from version 9: version 9 takes records 0 and 1, and version 20 takes row 11, {22,
// 22}. From that row on, the listed rows give both axes the same record, so only the calibration
// tells the axes apart.
constexpr std::uint8_t kRecordsByVersion[OIS_CONTROLLER_NONE - kFirstLoadedVersion][2] = {
    {0, 1},   {2, 3},   {20, 21}, {20, 21}, {20, 21}, {10, 11}, {10, 11}, {14, 15}, {14, 15},
    {18, 19}, {18, 19}, {22, 22}, {23, 23}, {24, 24}, {25, 25}, {26, 26}, {27, 27},
};

// Lengths are µm in 8.8 fixed point, and energies µm² for each sample.
constexpr int kEsAmplitude = 25600;
constexpr std::uint32_t kEsSectionSamples = 600, kEsRecoverySamples = 2000;
// Averages for one sample, multiplied by the number of samples before they are compared with a
// sum. In a section, the error energy is noticeable above 240 * 600 = 144000.
constexpr float kEsNoticeableError = 240, kEsTargetLimit = 2000, kEsErrorLimit = 3200;
constexpr float kEsNearRatio = 2, kEsEndRatio = 3;
constexpr std::uint32_t kEsEvents = 7;
// The near band lies on top of the end band: 15 µm and another 25 µm, so a near crossing happens
// 40 µm before the hard stop.
constexpr float kEsEndBand = 3840, kEsNearBand = 6400;
constexpr std::int32_t kEsMarginStep = 2560, kEsMarginMax = 7680;

}  // namespace

COisModelDrv::COisModelDrv(const char* name, CObject* parent) : CObject(name, parent) {
  for (int i : {0, 1}) {
    axes_[i].load = new COisControllerLoad(i == 0 ? "ControllerLoadX" : "ControllerLoadY", this);
    FFW_ASSERT(axes_[i].load != nullptr);
    // Gives each load a record of its own to stand on until a version is selected.
    axes_[i].load->setDefaultControlParams(Ois::kEmptyRecord + i, nullptr);
  }
}

int COisModelDrv::Info() const {
  CObject::Info();
  const auto nameOf = [this](const Axis& axis) { return UsesLoads() ? axis.load->recordName() : axis.fixed.name(); };
  outputter_("  controller [x]: %s\n", nameOf(axes_[0]));
  outputter_("  controller [y]: %s\n", nameOf(axes_[1]));
  return 0;
}

// These bounds also keep the index into kRecordsByVersion in range.
bool COisModelDrv::UsesLoads() const {
  return selectedVersion_ >= kFirstLoadedVersion && selectedVersion_ < OIS_CONTROLLER_NONE;
}

// Each axis gets its own two modes, plus the second mode of the other axis. Null leaves
// calibration and selection unchanged.
void COisModelDrv::SetCalibrationData(const sOisCalData* calibration) {
  if (!calibration) return;
  const sOisCalData& c = *calibration;
  axes_[0].nvm = {{c.wexolXResFreq, c.apsXResFreq},
                  {c.wexolXResQ, c.apsXResQ},
                  c.apsYResFreq,
                  c.apsYResQ,
                  c.hardStopPX,
                  c.hardStopNX,
                  c.viscoElasticFlags,
                  c.viscoElasticValid != 0,
                  c.viscoElasticX};
  axes_[1].nvm = {{c.wexolYResFreq, c.apsYResFreq},
                  {c.wexolYResQ, c.apsYResQ},
                  c.apsXResFreq,
                  c.apsXResQ,
                  c.hardStopPY,
                  c.hardStopNY,
                  c.viscoElasticFlags,
                  c.viscoElasticValid != 0,
                  c.viscoElasticY};
  // The inner-loop version is selected only for long enough to copy its parameters. The second
  // selection then replaces the records in the same loads, so the copy has to come first.
  const auto innerLoopVersion = static_cast<eOpticalImageStabilizatioController>(c.controllerVersionIL);
  if (innerLoopVersion < OIS_CONTROLLER_NONE) {
    SelectController(innerLoopVersion);
    for (Axis& axis : axes_) axis.load->getInnerLoopParam(&axis.innerLoop);
  }
  SelectController(static_cast<eOpticalImageStabilizatioController>(c.controllerVersion));
}

// Versions outside the loaded range get only the fixed controller, and the result is then false.
int COisModelDrv::SelectController(eOpticalImageStabilizatioController version) {
  selectedVersion_ = version;
  useWithInnerLoop_ = UsesLoads() && version >= kFirstInnerLoopVersion;
  for (int i : {0, 1}) {
    Axis& axis = axes_[i];
    axis.fixed = COisControllerPositionStabilization(version, i);
    if (!UsesLoads()) continue;
    // A running load refuses new default parameters, so it has to be reset before the record
    // changes.
    axis.load->reset();
    axis.load->setDefaultControlParams(kRecordsByVersion[version - kFirstLoadedVersion][i], &axis.nvm);
    CLogger::Print(i == 0 ? "Initializing X-axis controller with NVM params:\n"
                          : "Initializing Y-axis controller with NVM params:\n");
    axis.load->updateControlParamsWithNVM(&axis.nvm);
  }
  return UsesLoads();
}

void COisModelDrv::QueryInnerLoopParam(sInnerLoopParams* x, sInnerLoopParams* y) const {
  if (!x || !y) return;
  *x = axes_[0].innerLoop;
  *y = axes_[1].innerLoop;
}

void COisModelDrv::ResetController() {
  for (Axis& axis : axes_) {
    axis.fixed.reset();
    axis.load->reset();
  }
}

void COisModelDrv::SetMode(eLCOpticalImageStabilizationMode mode) {
  if (mode == LC_OIS_MODE_MANUAL || mode == LC_OIS_MODE_OFF) ResetController();
}

void COisModelDrv::UpdateTemperatureModel(float celsius) {
  for (Axis& axis : axes_) axis.load->updateTemperatureModel(celsius);
}

void COisModelDrv::SetMotionDataRate(eXwqMotionRate rate) {
  for (Axis& axis : axes_) axis.load->setMotionRate(rate);
}

void COisModelDrv::SetUseFFWOverride(bool use) {
  for (Axis& axis : axes_) axis.load->setUseFFWOverride(use);
}

// The choice between run() and runBlocks() follows the record alone, so SetUseFFWOverride()
// doesn't alter it.
int COisModelDrv::AxisStep(Axis& axis, int target, int measured) {
  if (!UsesLoads()) return Saturate<int>(axis.fixed.run(target, measured));
  COisControllerLoad& load = *axis.load;
  return Saturate<int>(load.queryUseRunBlocksStepMethod() ? load.runBlocks(target, measured)
                                                          : load.run(target, measured));
}

void COisModelDrv::Step(int targetX, int targetY, int x, int y, int* driveX, int* driveY) {
  *driveX = AxisStep(axes_[0], targetX, x);
  *driveY = AxisStep(axes_[1], targetY, y);
}

// An axis already in the safe state keeps its parameters, so a decay in progress isn't disturbed.
void COisModelDrv::LoadSafeStateParams(sOisSafeModeParams params) {
  for (int i : {0, 1})
    if (axes_[i].load->state() != COisControllerLoad::kSafeState)
      axes_[i].load->setSafeStateParams(
          {params.decay, params.mode, static_cast<float>(params.start[i]), static_cast<float>(params.end[i])});
}

void COisModelDrv::SafeStateStep(int* x, int* y, int* driveX, int* driveY) {
  *driveX = Saturate<int>(axes_[0].load->safeState());
  *driveY = Saturate<int>(axes_[1].load->safeState());
  *x = Saturate<int>(axes_[0].load->getSafeStatePosEstimate());
  *y = Saturate<int>(axes_[1].load->getSafeStatePosEstimate());
}

void COisModelDrv::ResetEsDetection() {
  esState_ = ES_RESET;
  for (Axis& axis : axes_) axis.load->endEsdRecovery();
}

void COisModelDrv::SetOisEsdRecoveryMode(int x, int y, int goalX, int goalY) {
  // Repeated calls must not restart the ramps. If just one axis is in recovery, both are set
  // again.
  if (std::ranges::all_of(axes_, [](const Axis& axis) { return axis.load->state() == axis.load->kEsdRecovery; }))
    return;
  axes_[0].load->setEsdRecoveryModeParmas(x, goalX);
  axes_[1].load->setEsdRecoveryModeParmas(y, goalY);
}

// Reading a counter clears it, so each call reports what came since the last one. A counter whose
// pointer is null goes on counting.
void COisModelDrv::GetEsDetectionCounters(std::uint32_t* events, std::uint32_t* sections) {
  if (events) *events = std::exchange(esOscillations_, 0);
  if (sections) *sections = std::exchange(esSections_, 0);
}

// The lens oscillates if the tracking error has much more energy at high frequencies than the target, while the
// position keeps running into the band before a hard stop. Very high energies mean that the device is shaken.
COisModelDrv::eEsVerdict COisModelDrv::esFilterUpdateAndCheck(Axis& axis, int target, int error, int measured,
                                                              bool withMargins) const {
  EsFilter::Section& section = axis.es.section;
  // Dividing by 256 turns 8.8 fixed point into µm, so a filtered error of 512 adds 2 * 2 = 4 µm².
  // The filters run in every state, which keeps their histories continuous when a section begins.
  const float fastTarget = CalculateBiquadFilter(target / 256.0f, &axis.es.target);
  const float fastError = CalculateBiquadFilter(error / 256.0f, &axis.es.error);
  section.targetEnergy += fastTarget * fastTarget;
  section.errorEnergy += fastError * fastError;
  // The previous output has to be read before the filter overwrites it. Position stays in 8.8
  // units, like the hard stops and bands.
  const float before = axis.es.position.y1, position = CalculateBiquadFilter(measured, &axis.es.position);
  if (esState_ != ES_SECTION && esState_ != ES_WIDENED && esState_ != ES_RECOVERY) return eEsVerdict::kQuiet;

  const float samples = esState_ == ES_RECOVERY ? kEsRecoverySamples : kEsSectionSamples;
  // In a section the limits are 1200000 for the target and 1920000 for the error. During recovery,
  // exceeding a limit clears the sums, and the verdict makes EsSectionStep() start the 2000
  // samples again.
  if (section.targetEnergy > samples * kEsTargetLimit || section.errorEnergy > samples * kEsErrorLimit) {
    if (esState_ == ES_RECOVERY) section.targetEnergy = section.errorEnergy = 0;
    return eEsVerdict::kShaken;
  }
  if (esState_ == ES_RECOVERY) return eEsVerdict::kQuiet;

  const float upper = axis.nvm.hardStopPositive - kEsEndBand, lower = axis.nvm.hardStopNegative + kEsEndBand;
  // Only entries into a band count, not the time spent there. With a hard stop at 30000, the end
  // band begins at 26160 and the near one at 19760. Without margins the near counts stay zero, so
  // no near verdict can arise.
  section.atPositive += before <= upper && position > upper;
  section.atNegative += before >= lower && position < lower;
  section.nearPositive += withMargins && before <= upper - kEsNearBand && position > upper - kEsNearBand;
  section.nearNegative += withMargins && before >= lower + kEsNearBand && position < lower + kEsNearBand;
  if (section.errorEnergy <= samples * kEsNoticeableError) return eEsVerdict::kQuiet;
  // With more than three times the target's energy but fewer than seven entries into an end band,
  // the check goes on to the weaker near condition.
  if (section.errorEnergy > kEsEndRatio * section.targetEnergy) {
    if (section.atNegative >= kEsEvents) return eEsVerdict::kAtNegative;
    if (section.atPositive >= kEsEvents) return eEsVerdict::kAtPositive;
  }
  if (section.errorEnergy <= kEsNearRatio * section.targetEnergy) return eEsVerdict::kQuiet;
  for (auto [count, verdict] : {std::pair{&section.nearNegative, eEsVerdict::kNearNegative},
                                std::pair{&section.nearPositive, eEsVerdict::kNearPositive}}) {
    // Clearing the count means that seven more entries are needed before the margin widens again.
    if (*count < kEsEvents) continue;
    *count = 0;
    return verdict;
  }
  return eEsVerdict::kQuiet;
}

void COisModelDrv::EsSectionStep(const eEsVerdict (&verdicts)[2], sLCDynamicEsBuffer* margins) {
  using enum eEsVerdict;
  for (int i = 0; margins && i < 2; ++i) {
    if (verdicts[i] == kQuiet || verdicts[i] == kShaken) continue;
    const bool positive = verdicts[i] == kNearPositive || verdicts[i] == kAtPositive;
    std::int32_t& margin = positive ? margins->axes[i].positive : margins->axes[i].negative;
    // Successive verdicts raise a margin from 0 to 2560, 5120 and 7680, which is 30 µm, and there
    // it stays. Nothing here lowers it again.
    margin = std::min(margin + kEsMarginStep, kEsMarginMax);
    esState_ = ES_WIDENED;
  }
  // An oscillation on one axis takes precedence over shaking on the other, and replaces ES_WIDENED
  // if a margin has just grown. The countdown runs only when neither occurs.
  if (std::ranges::count(verdicts, kAtPositive) || std::ranges::count(verdicts, kAtNegative)) {
    esState_ = ES_OSCILLATION;
    ++esOscillations_;
  } else if (std::ranges::count(verdicts, kShaken)) {
    esState_ = ES_RECOVERY;
    esCountdown_ = kEsRecoverySamples;
  } else if (--esCountdown_ == 0) {
    esState_ = ES_RESTART;
  }
}

eEsState COisModelDrv::EsDetection(int targetX, int targetY, int unclampedX, int unclampedY, int errorX, int errorY,
                                   int x, int y, sLCDynamicEsBuffer* margins) {
  const eEsVerdict verdicts[2] = {esFilterUpdateAndCheck(axes_[0], unclampedX, errorX, x, margins),
                                  esFilterUpdateAndCheck(axes_[1], unclampedY, errorY, y, margins)};
  switch (esState_) {
    case ES_RESET:
      // The filters have already taken this sample, so it is dropped with their histories. Falling
      // through, a reset reaches ES_WAITING within the same call.
      for (Axis& axis : axes_) axis.es = {};
      esOscillations_ = esSections_ = 0;
      [[fallthrough]];
    case ES_RESTART:
      for (Axis& axis : axes_) axis.es.section = {};
      return esState_ = ES_WAITING;
    case ES_WAITING:
      // A section starts only once a target exceeds 100 µm on either axis; exactly 25600 still
      // waits. The 64-bit absolute value can't overflow, even for the smallest int.
      if (std::max(std::llabs(targetX), std::llabs(targetY)) <= kEsAmplitude) return esState_;
      esCountdown_ = kEsSectionSamples;
      ++esSections_;
      return esState_ = ES_SECTION;
    case ES_OSCILLATION:
      // ES_OSCILLATION is returned by one call only; the next one logs it and moves on to
      // ES_RESTART, which clears the sums and counts.
      CLogger::Print("%s: %s ElectroStatic oscillation detected! Occurance %u in the %u checking sections. \n", Name(),
                     __func__, esOscillations_, esSections_);
      return esState_ = ES_RESTART;
    default:
      EsSectionStep(verdicts, margins);
      return esState_;
  }
}
