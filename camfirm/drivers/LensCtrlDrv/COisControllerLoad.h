#pragma once

#include <cstdint>
#include <optional>

#include "camfirm/common/util/ControlFilter.h"
#include "camfirm/drivers/LensCtrlDrv/OisDefaultParams.h"
#include "camfirm/drivers/LensCtrlDrv/OisFixedControllers.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

struct sBicubePoles;

enum eXwqMotionRate : std::uint32_t { XWQ_MOTION_RATE_NORMAL = 0, XWQ_MOTION_RATE_FAST = 1 };

// One axis of a module's calibration.
struct sNVMUpdateParams {
  float f[2] = {}, Q[2] = {};
  float otherF = 0, otherQ = 0;  // the second mode of the other axis
  std::int32_t hardStopPositive = 0, hardStopNegative = 0;
  std::int32_t leadTerms = 0;
  bool gelResonanceValid = false;
  sViscoElastic gel;
};

struct sControllerSafeModeParams {
  enum eMode : std::uint16_t { kGeometric = 0, kLinear = 1 };

  float decay = 0.99f;
  eMode mode = kGeometric;
  float start = 0, end = 0;
};

// The position controller of one axis, computed from a default record and the module's calibration: an integrator with
// state feedback from an observer of the resonances, optionally with a notch, a disturbance observer and feed-forward.
// It runs every millisecond. Problems never stop it; they are noted in the two words of flags.
class COisControllerLoad : public CObject {
 public:
  enum eState : std::uint32_t { kEmpty, kLoaded, kRunning, kRunningBlocks, kSafeState, kEsdRecovery };
  enum eParamFlag : std::uint32_t {
    kFirstFRange = 0x1,  // the next three: first Q, second f, second Q; shifted by four: their mapping is unknown
    kFirstQRange = 0x2,
    kSecondFRange = 0x4,
    kSecondQRange = 0x8,
    kLoadWhileRunning = 0x100,
    kSafeStateEntered = 0x200,
    kBadDecay = 0x400,
    kNoSafeStateParams = 0x800,
    kImplausibleModel = 0x1000,
  };
  enum eRunFlag : std::uint32_t { kNvmRefused = 1, kRunEmpty = 2, kBlocksEmpty = 4, kBadRecord = 8, kOtherMethod = 16 };

  COisControllerLoad(const char* name, CObject* parent) : CObject(name, parent) {}

  void reset();
  void setDefaultControlParams(std::uint32_t index, const sNVMUpdateParams* nvm);  // refused while it runs
  void updateControlParamsWithNVM(const sNVMUpdateParams* nvm);
  const char* recordName() const { return params_->name; }
  void getInnerLoopParam(sInnerLoopParams* out) const;

  bool queryUseRunBlocksStepMethod() const { return params_->dob.enable || params_->ffw.enable; }
  float run(float reference, float measured);
  float runBlocks(float reference, float measured);
  void setMotionRate(eXwqMotionRate rate) { motionRate_ = rate; }
  void setUseFFWOverride(bool use) { useFfw_ = use && params_->ffw.enable; }
  void updateTemperatureModel(float celsius);

  // The safe state lets the output decay without measurements, until reset().
  void setSafeStateParams(sControllerSafeModeParams params);
  float safeState();
  float getSafeStatePosEstimate() const { return safePosition_; }
  // Replaces the reference by a ramp to the goal, until endEsdRecovery().
  void setEsdRecoveryModeParmas(float current, float goal);
  void endEsdRecovery();

  eState state() const { return state_; }
  std::uint32_t paramFlags = 0, runFlags = 0;
  bool nvmApplied = false;
  bool safeStartCheck = false;  // The safe state starts from its estimate where the given start is far from that.

 private:
  static constexpr int kPlantStates = 4;

  struct Plant {
    int states = 0;
    float A[kPlantStates][kPlantStates] = {}, B[kPlantStates] = {}, C[kPlantStates] = {};
  };
  struct Dob {
    bool ready = false;
    sBiquadFilter inverseQuad;
    sBicubeFilter inverseCubic;
    sLeadFilter innerLoopLead, lead[2];
    sLpf1Tustin lowPass;
  };
  struct Ffw {
    sBiquadFilter reference[2];
    sLeadFilter innerLoopLead, lead[2];
    float kv = 0, ka = 0;
    bool temperatureModel = false;
    Ois::Polynomial omega, kvModel, leadGain[2], leadTime[2];
    float lastTemperature = 0;
  };
  // What a reset forgets. Histories are newest first.
  struct Memory {
    Ois::State state;
    float estimate[kPlantStates] = {}, integrator = 0;
    float controls[3] = {}, references[5] = {}, slewed = 0;
    float output = 0, measured = 0;
  };

  void ModeAppend(Plant& plant, int mode, float f, float Q) const;
  void computeControllerMatrices();
  void SafeEstimatorDerive();
  void NotchAppend();
  bool MappingsApply(const sNVMUpdateParams& nvm, const sBicubePoles& damped);
  bool Map(float& parameter, Ois::eMapping mapping, std::optional<float> value, std::optional<float> tested,
           Ois::Range range, eParamFlag flag);
  void ResonanceOf(const sNVMUpdateParams& nvm, float& f, float& Q) const;
  void initializeDOB(const sNVMUpdateParams& nvm, sBicubePoles& damped);
  void initializeFFW(const sNVMUpdateParams& nvm);
  void updateFFWFiltersWithTemperatureModel(float celsius);
  std::optional<float> StepBegin(eState method, float& reference);
  float StepEnd(float output, float measured);
  float FeedForward(float& reference);
  float runBlocksLQI(float reference, float measured);
  float calculateDistObserver(float observed);

  const Ois::DefaultParams* params_ = &Ois::DefaultParamsGet(Ois::kEmptyRecord);
  eState state_ = kEmpty;
  Ois::Bin bin_;
  float plainF_ = 0, plainQ_ = 0;
  Plant plant_, safePlant_;
  Ois::Matrices matrices_;
  sBiquadFilter notch_;
  Dob dob_;
  Ffw ffw_;
  bool useFfw_ = false;
  eXwqMotionRate motionRate_ = XWQ_MOTION_RATE_NORMAL;
  Memory memory_;

  std::optional<sControllerSafeModeParams> safeParams_;
  float safePosition_ = 0, safeStartOutput_ = 0;
  float ramp_ = 0, rampGoal_ = 0;
};
