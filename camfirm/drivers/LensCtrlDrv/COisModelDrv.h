#pragma once

#include <cstdint>

#include "camfirm/bases/LensCtrlTypes.h"
#include "camfirm/drivers/LensCtrlDrv/COisControllerLoad.h"

// Versions below 9 have fixed coefficients, and the others are computed from the module's calibration.
enum eOpticalImageStabilizatioController : std::uint32_t { OIS_CONTROLLER_DEFAULT = 0, OIS_CONTROLLER_NONE = 26 };

// The states of the detection of electrostatic (ES) oscillation, in which the lens sticks to a hard stop and breaks
// free.
enum eEsState : std::uint32_t { ES_RESTART, ES_WAITING, ES_SECTION, ES_RECOVERY, ES_OSCILLATION, ES_WIDENED, ES_RESET };

// How far the target keeps from the hard stops of X and Y.
struct sLCDynamicEsBuffer {
  struct Margins {
    std::int32_t positive = 0, negative = 0;
  } axes[2];
};

struct sOisSafeModeParams {
  float decay;
  sControllerSafeModeParams::eMode mode;
  std::int32_t start[2], end[2];
};

// The stabiliser's position controllers for both axes. Positions and drives are µm in 8.8 fixed point.
class COisModelDrv : public CObject {
 public:
  COisModelDrv(const char* name, CObject* parent);

  using CObject::Info;
  int Info() const override;

  void SetCalibrationData(const sOisCalData* calibration);  // also selects the controller that it names; ignores null
  int SelectController(eOpticalImageStabilizatioController version);  // 1 for a controller computed at run time
  eOpticalImageStabilizatioController SelectedControllerVer() const { return selectedVersion_; }
  bool QueryUseWithInnerLoop() const { return useWithInnerLoop_; }
  void QueryInnerLoopParam(sInnerLoopParams* x, sInnerLoopParams* y) const;
  void ResetController();
  void SetMode(eLCOpticalImageStabilizationMode mode);
  void UpdateTemperatureModel(float celsius);
  void SetMotionDataRate(eXwqMotionRate rate);
  void SetUseFFWOverride(bool use);

  void Step(int targetX, int targetY, int x, int y, int* driveX, int* driveY);
  void LoadSafeStateParams(sOisSafeModeParams params);
  void SafeStateStep(int* x, int* y, int* driveX, int* driveY);

  // Runs once for each sample. With `margins` it also widens them where the lens begins to stick.
  eEsState EsDetection(int targetX, int targetY, int unclampedX, int unclampedY, int errorX, int errorY, int x, int y,
                       sLCDynamicEsBuffer* margins);
  void ResetEsDetection();
  void SetOisEsdRecoveryMode(int x, int y, int goalX, int goalY);
  void GetEsDetectionCounters(std::uint32_t* events, std::uint32_t* sections);  // clears those that it returns

 private:
  enum class eEsVerdict { kQuiet, kShaken, kNearPositive, kNearNegative, kAtPositive, kAtNegative };

  struct EsFilter {
    struct Section {
      float targetEnergy = 0, errorEnergy = 0;
      std::uint32_t nearPositive = 0, nearNegative = 0, atPositive = 0, atNegative = 0;
    };

    sBiquadFilter target = {{0.98238546f, -1.96477091f, 0.98238546f, 1.96446061f, -0.96508116f}};
    sBiquadFilter error = target;
    sBiquadFilter position = {{0.010432414f, 0.020864828f, 0.010432414f, 1.69099641f, -0.73272604f}};
    Section section;
  };
  struct Axis {
    COisControllerLoad* load = nullptr;
    COisControllerPositionStabilization fixed;
    sInnerLoopParams innerLoop;
    sNVMUpdateParams nvm;
    EsFilter es;
  };

  bool UsesLoads() const;
  int AxisStep(Axis& axis, int target, int measured);
  eEsVerdict esFilterUpdateAndCheck(Axis& axis, int target, int error, int measured, bool withMargins) const;
  void EsSectionStep(const eEsVerdict (&verdicts)[2], sLCDynamicEsBuffer* margins);

  Axis axes_[2];
  eOpticalImageStabilizatioController selectedVersion_ = OIS_CONTROLLER_DEFAULT;
  bool useWithInnerLoop_ = false;
  eEsState esState_ = ES_RESET;
  std::uint32_t esCountdown_ = 0, esOscillations_ = 0, esSections_ = 0;
};
