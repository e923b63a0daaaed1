/*
 * Creates the controllers that a calibration names, keeps them in one slot per kind and steps the
 * selected one. kVersions drives this: a version's entry says how to create it, which slot it
 * belongs to and whether it takes an architecture. SetCalibrationData() fills the slots and the
 * plant model, and its last replacement decides the selection. After that, SetTemperature() only
 * moves the model, and ModifyControllerForTemperture() passes the result on to the controllers.
 * The open loop is stepped on its own, whatever is selected.
 */
#include "camfirm/drivers/FOCUS/aps/CApsModelDrv.h"

#include <cmath>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FOCUS/aps/FixedControllers.h"
#include "camfirm/drivers/FOCUS/aps/InnerLoopControllers.h"
#include "camfirm/drivers/FOCUS/aps/ScheduledControllers.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "drivers/FOCUS/CApsModelDrv";

constexpr float kLeastChange = 5;  // of the temperature in °C, and of the target in µm

using Controller = std::unique_ptr<CApsController>;
using Selvo = CApsControllerPositionStabilizationSELVO;
using Parvo = CApsControllerPositionStabilizationPARVO;
using Turvo = CApsControllerPositionStabilizationTURVO;

// Binding the arguments at compile time makes each instance a plain function without parameters,
// so that its address fits in the table.
template <typename T, const auto&... kArguments>
Controller Make() {
  return std::make_unique<T>(kArguments...);
}

// Named arrays, because a string literal cannot be a template argument.
constexpr char kQfx[] = "QFX controller 01", kZvj[] = "ZVJ controller 01";
constexpr char kZlv[] = "ZLV controller 01", kXqt[] = "XQT controller 01";

// The first number of each law stays 0, as updateIdolTempCoeffs() computes it from the
// measurement. An empty Q law leaves Q unchanged with temperature.
constexpr idolTempCo_t kSingleLaws = {
    .Q = {}, .k1 = {0, 0.00035985999f, -0.028385f}, .k2 = {0, 0.00020882999f, -0.017658f}};
// Ten degrees above 30 °C, these laws multiply Q by 1.16 and k1 by 0.87.
constexpr idolTempCo_t kKjqLaws = {.Q = {0, 5.3643042e-05f, 0.015847269f},
                                   .k1 = {0, 9.0905502e-05f, -0.01374362f},
                                   .k2 = {0, 0.00013385181f, -0.01644651f}};
constexpr idolTempCo_t kJqxLaws = {.Q = {0, -5.1007552e-05f, 0.0119716f},
                                   .k1 = {0, 3.100649e-05f, -0.01536034f},
                                   .k2 = {0, 5.8389542e-05f, -0.015920119f}};

// A default entry stands for a version without a controller.
struct Version {
  Controller (*create)() = nullptr;
  bool usesInnerLoop = false;
  bool takesArchitecture = false;
  const idolTempCo_t* doubleLaws = nullptr;  // Only the open-loop versions have them.
};

// The index is the version number that calibrations store, so entries must keep their places, the
// empty ones included. A new version goes at the end, and APS_CONTROLLER_NONE grows with it.
constexpr Version kVersions[APS_CONTROLLER_NONE] = {
    {Make<CApsControllerPositionStabilizationv01>},
    {},
    {},
    {Make<CApsControllerPositionStabilizationv03>},
    {Make<CApsControllerPositionStabilizationv04>},
    {Make<CApsControllerPositionStabilizationHighFreq>},  // 5
    {Make<CApsControllerPositionStabilization75HzNotch145_160>},
    {Make<CApsControllerPositionStabilization85HzNotch150_190>},
    {Make<Selvo, kQfx>},
    {Make<Selvo, kZvj>},
    {.create = Make<Selvo, kZlv>, .takesArchitecture = true},  // 10
    {Make<Selvo, kXqt>},
    {Make<Parvo, aps::kParvoMtm>},
    {Make<Parvo, aps::kParvoAlps>},
    {Make<Parvo, aps::kParvoAlpsLowQ>},
    {Make<Parvo, aps::kParvoCommon>},  // 15
    {.create = Make<Parvo, aps::kParvoInnerLoop>, .usesInnerLoop = true},
    {.create = Make<Parvo, aps::kParvoInnerLoopScheduled>, .usesInnerLoop = true},
    {.create = Make<CApsControllerIDOL>, .doubleLaws = &kSingleLaws},
    {.create = Make<CApsControllerIDOL>, .doubleLaws = &kKjqLaws},
    {.create = Make<CApsControllerIDOL>, .doubleLaws = &kJqxLaws},  // 20
    {.create = Make<Turvo, aps::kTurvoJqx>, .usesInnerLoop = true, .takesArchitecture = true},
    {.create = Make<Turvo, aps::kTurvoKjq>, .usesInnerLoop = true, .takesArchitecture = true},
};

// Checks the range only: 1 and 2 pass although they have no controller. A stored -1 turns into
// 4294967295 and fails.
bool Exists(std::uint32_t version) { return version < APS_CONTROLLER_NONE; }
Version VersionOf(std::uint32_t version) { return Exists(version) ? kVersions[version] : Version{}; }

// The lens position in µm for a drive code and an additional current.
float PositionAt(const sApsCalData& calibration, int code, float extraMilliamperes) {
  constexpr int kNoCurrent = 1024;
  constexpr float kMilliamperesPerCode = 0.14655593f;
  // Code 1124 is 100 above no current, thus 14.66 mA; with 20 mA extra the polynomial is taken at
  // 34.66 mA.
  const float i = extraMilliamperes + kMilliamperesPerCode * static_cast<float>(code - kNoCurrent);
  const auto [c0, c1, c2, c3] = calibration.aps_vcm_c_ummA;
  return c0 + c1 * i + c2 * i * i + c3 * i * i * i;
}

// apsAuxFlag decides whether the high set counts as a second measurement. The two positions come
// from different codes, and only the low one gets the additional current.
CNVMAPSControllerParam ParametersOf(const sApsCalData& c) {
  constexpr float kLowMeasurementOffset = 20;  // mA
  return {.low = {c.viscoElasticLowTempTau1, c.viscoElasticLowTempTau2, c.viscoElasticLowTempRho1,
                  c.viscoElasticLowTempRho2, c.viscoElasticLowTemp},
          .F0 = c.afResFrequency,
          .Q = c.afResFrequencyQ,
          .saddleQ = c.afResFrequencyQSaddle,
          .high = {c.viscoElasticHighTempTau1, c.viscoElasticHighTempTau2, c.viscoElasticHighTempRho1,
                   c.viscoElasticHighTempRho2, c.viscoElasticHighTemp},
          .highF0 = c.afResFrequencyHTemp,
          .highQ = c.afResFrequencyQHTemp,
          .P1 = PositionAt(c, c.emCouplingCodeN, kLowMeasurementOffset),
          .P2 = PositionAt(c, c.emCouplingCodeP, 0),
          .idolEnable = c.viscoElasticValid2,
          .hasHighModel = c.apsAuxFlag};
}

}  // namespace

int CApsModelDrv::Info() const {
  CObject::Info();
  outputter_("  controller [z]: %s\n", selected_ ? selected_->getDescription() : "Unknown");
  return 0;
}

void CApsModelDrv::SetMode(eLCAbsolutePositionSystemMode mode) {
  if (mode == LC_APS_MODE_OFF && selected_) selected_->reset();
}

void CApsModelDrv::SetCalibrationData(const sApsCalData* calibration) {
  if (!calibration) return;
  calibration_ = calibration;
  const CNVMAPSControllerParam parameters = ParametersOf(*calibration);
  if (parameters.idolEnable) idolEnabled_ = true;
  idolModel_t plant;
  // Does nothing without a model, so the controller then keeps the plant it was created with.
  const auto plantSet = [&](CApsController* controller) {
    if (!model_) return;
    model_->getUpdatedModelCoeff(&plant);
    controller->setPlantModel(&plant);
  };

  // The open loop goes first because it makes the model from which the inner loop's plant is taken
  // below.
  if (Exists(calibration->controllerVersionIDOL) && idolEnabled_) {
    if (CApsController* openLoop = Replace(kOpenLoop, calibration->controllerVersionIDOL)) {
      // Replace() has just set selectedVersion_ to the open loop's version.
      model_ = CreateVeModel(selectedVersion_);
      if (model_) model_->setNVMParameters(&parameters);
      plantSet(openLoop);
    }
  }
  if (Exists(calibration->controllerVersionIL)) {
    if (CApsController* innerLoop = Replace(kInnerLoop, calibration->controllerVersionIL)) {
      innerLoop->setF0(calibration->afResFrequency);
      innerLoop->setGravitySag(calibration->vcmSagUm);
      if (idolEnabled_) innerLoop->setNVMParameters(&parameters);
      // Taken after the set-up calls. QueryInnerLoopParam() hands out this copy and does not ask
      // the controller again.
      innerLoop->getInnerLoopParam(&innerLoop_);
      plantSet(innerLoop);
    }
  }
  // Comes last, so this controller ends up selected. There is no range check here: an unknown
  // version goes through CreateController(), which can log it, and leaves nothing selected even if
  // the other slots are filled.
  if (CApsController* closedLoop = Replace(kClosedLoop, calibration->controllerVersion)) {
    closedLoop->setNVMParameters(&parameters);
    closedLoop->setF0(calibration->afResFrequency);
    closedLoop->setGravitySag(calibration->vcmSagUm);
  }
}

// Puts a new controller into the slot and selects its version. If there is no such version, nothing stays selected.
CApsController* CApsModelDrv::Replace(Slot slot, std::int32_t storedVersion) {
  const auto version = static_cast<eAbsolutePositionSystemController>(storedVersion);
  // This destroys the slot's former controller, to which selected_ may still point, so the
  // selection must follow at once. SelectController() looks in the slot of the version's kind,
  // which has to be the same slot.
  slots_[slot] = CreateController(version);
  SelectController(version);
  // An unsupported version maps to the closed-loop slot, where an older controller may still
  // stand.
  if (!slots_[slot]) selected_ = nullptr;
  return slots_[slot].get();
}

std::unique_ptr<CApsController> CApsModelDrv::CreateController(eAbsolutePositionSystemController version) const {
  if (const auto create = VersionOf(version).create) return create();
  if (LogsErrors()) FFW_ERROR("%s: %s: Unsupported controller version %u", Name(), __func__, version);
  return nullptr;
}

std::unique_ptr<CApsIDOLModel> CApsModelDrv::CreateVeModel(eAbsolutePositionSystemController version) const {
  if (const idolTempCo_t* laws = VersionOf(version).doubleLaws)
    return std::make_unique<CApsIDOLModel>(kSingleLaws, *laws);
  if (LogsErrors()) FFW_ERROR("%s: %s: Unsupported IDOL controller version %u", Name(), __func__, version);
  return nullptr;
}

CApsModelDrv::Slot CApsModelDrv::SlotOf(eAbsolutePositionSystemController version) {
  // The laws are tested first, as they alone mark an open-loop version.
  if (VersionOf(version).doubleLaws) return kOpenLoop;
  return VersionOf(version).usesInnerLoop ? kInnerLoop : kClosedLoop;
}

void CApsModelDrv::SelectController(eAbsolutePositionSystemController version) {
  selectedVersion_ = version;
  selected_ = slots_[SlotOf(version)].get();
  useWithInnerLoop_ = VersionOf(version).usesInnerLoop;
  feedForwardEnabled_ = false;
  if (!selected_ || !VersionOf(version).takesArchitecture) return;
  selected_->setControlArch(architecture_);
  // Only 21 and 22 can report feed-forward. Version 10 takes the architecture too but has no inner
  // loop, so its flag stays false.
  if (useWithInnerLoop_) feedForwardEnabled_ = selected_->isFFWDEnabled();
}

void CApsModelDrv::QueryInnerLoopParam(sInnerLoopParams* out) const {
  if (out) *out = innerLoop_;
}

// Callers pass their own __func__, so that the log names the operation that failed.
CApsController* CApsModelDrv::Selected(const char* operation) const {
  if (!selected_ && LogsErrors()) FFW_ERROR("%s: %s: Controller not selected.", Name(), operation);
  return selected_;
}

void CApsModelDrv::ResetController() {
  if (CApsController* controller = Selected(__func__)) controller->reset();
}

void CApsModelDrv::InitController(float position) {
  if (CApsController* controller = Selected(__func__)) controller->init(position);
}

void CApsModelDrv::SetControlArch(APSControlArchTypes architecture) {
  // Stored even without a selection, because SelectController() applies it to the next controller
  // that takes one.
  architecture_ = architecture;
  if (CApsController* controller = Selected(__func__)) controller->setControlArch(architecture);
}

void CApsModelDrv::SetGravity(float g) {
  if (CApsController* controller = Selected(__func__)) controller->setGravity(g);
}

void CApsModelDrv::Step(int reference, int measured, int* command, int* feedForward) {
  CApsController* controller = Selected(__func__);
  // The outputs stay as the caller left them.
  if (!controller) return;
  // Starts at 0 because a controller without feed-forward does not write it.
  float ahead = 0;
  *command = Saturate<int>(controller->run(static_cast<float>(reference), static_cast<float>(measured), &ahead));
  if (feedForward) *feedForward = Saturate<int>(ahead);
}

float CApsModelDrv::StepIDOL(int target) {
  // The open loop has no measured position, so 0 is passed for it.
  return slots_[kOpenLoop] ? slots_[kOpenLoop]->run(static_cast<float>(target), 0) : 0;
}

void CApsModelDrv::SetTemperature(float celsius) {
  // Written as a negated comparison so that a NaN reading is ignored too. The difference is taken
  // from the last accepted value, so slow drift adds up: after 20, a reading of 23 is ignored and
  // 25 is taken.
  if (!model_ || !(std::abs(temperature_ - celsius) >= kLeastChange)) return;
  temperature_ = celsius;
  model_->setTemperature(celsius);
}

float CApsModelDrv::ModifyControllerForTemperture(float target) {
  if (selected_) selected_->setZTarget(target);
  // Compares with what was last applied, not last requested. From an applied target of 100 at the
  // same temperature, 104 keeps the plant and 106 recomputes it. The start value of -200 lets the
  // first ordinary target through.
  const bool changed =
      std::abs(appliedTarget_ - target) > kLeastChange || std::abs(temperature_ - appliedTemperature_) > kLeastChange;
  if (model_ && changed) {
    idolModel_t plant;
    model_->useTemperature(target, &plant);
    if (selected_) selected_->updatePlantModel(&plant);
    // The open loop needs the new plant even when it is not selected, since StepIDOL() runs it
    // regardless.
    if (slots_[kOpenLoop]) slots_[kOpenLoop]->updatePlantModel(&plant);
    appliedTemperature_ = temperature_;
    appliedTarget_ = target;
  }
  return selected_ ? selected_->getILGain(target) : 0;
}
