#pragma once

#include <span>

#include "camfirm/drivers/FOCUS/aps/CApsControllerFeedForward.h"
#include "camfirm/drivers/FOCUS/aps/StateSpace.h"

// Controllers whose model follows the module's resonance frequency. Their matrices are zero until the first setF0.

namespace aps {

// States: the estimated position and velocity, the previous command, and the integral of the error. Inputs: the
// reference, the measured position and gravity.
using ObserverModel = StateSpace<4, 3>;

struct GainRow {
  float F0;    // Hz
  float K[4];  // state feedback
  float L[2];  // observer
};

// A version has either a schedule with its Q, or a fixed model.
struct ParvoVersion {
  const char* description;
  float Q = 0;
  std::span<const GainRow> schedule = {};
  ObserverModel model = {};
  bool hasInnerLoop = false;
};

extern const ParvoVersion kParvoMtm, kParvoAlps, kParvoInnerLoopScheduled;
extern const ParvoVersion kParvoAlpsLowQ, kParvoCommon, kParvoInnerLoop;
extern const std::span<const GainRow> kSelvoSchedule;

}  // namespace aps

class CApsControllerPositionStabilizationSELVO final : public CApsControllerFeedForward {
 public:
  explicit CApsControllerPositionStabilizationSELVO(const char* description);

  using CApsControllerFeedForward::run;
  float run(float reference, float measured) override { return model_.Step(x_, {reference, measured, 0}); }
  const char* getDescription() const override { return description_; }
  void reset() override;
  void setF0(float hertz) override;
  void setGravity(float g) override { gravityDeviation_ = g - 1; }  // The output does not depend on it.
  void setGravitySag(float micrometres) override;
  void setNVMParameters(const CNVMAPSControllerParam* parameters) override;

 private:
  const char* description_;
  aps::ObserverModel model_;
  aps::ObserverModel::State x_ = {};
  float gravityDeviation_ = 0;
  float gravitySag_ = 0;
};

class CApsControllerPositionStabilizationPARVO final : public CApsController {
 public:
  explicit CApsControllerPositionStabilizationPARVO(const aps::ParvoVersion& version);

  using CApsController::run;
  float run(float reference, float measured) override;
  const char* getDescription() const override { return version_.description; }
  void reset() override { x_ = {}; }
  void setF0(float hertz) override;  // A version with a fixed model ignores it.
  void setGravity(float g) override { gravityDeviation_ = g - 1; }
  void setGravitySag(float micrometres) override;
  void getInnerLoopParam(sInnerLoopParams* parameters) const override;
  float getILGain(float) const override { return innerLoop_.gain; }

 private:
  const aps::ParvoVersion& version_;
  aps::ObserverModel model_;
  aps::ObserverModel::State x_ = {};
  float gravityDeviation_ = 0;
  float gravitySag_ = 40;
  sInnerLoopParams innerLoop_;
};
