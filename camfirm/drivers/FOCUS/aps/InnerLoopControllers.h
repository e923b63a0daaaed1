#pragma once

#include "camfirm/drivers/FOCUS/aps/CApsControllerFeedForward.h"
#include "camfirm/drivers/FOCUS/aps/StateSpace.h"

// Controllers for actuators whose chip closes an inner position loop, and whose damping gel creeps.

namespace aps {

// The drive that makes up for the creep: the sum of the model's two lead terms.
class CreepFilter {
 public:
  void Design(const idolModel_t& model);  // keeps the state
  float Step(float position);
  void Reset();

 private:
  sLeadFilter first_, second_;
};

struct TurvoVersion {
  // The inner loop's gain rises linearly with the module's Q.
  struct GainSchedule {
    float lowQ, highQ;
    float fallback;  // if the two do not ascend
    float minimum, maximum;
  };
  const char* description;
  StateSpace<3> model;
  GainSchedule gains;
};

extern const TurvoVersion kTurvoJqx, kTurvoKjq;

}  // namespace aps

// The outer loop around the chip's own.
class CApsControllerPositionStabilizationTURVO final : public CApsControllerFeedForward {
 public:
  explicit CApsControllerPositionStabilizationTURVO(const aps::TurvoVersion& version);

  using CApsControllerFeedForward::run;
  float run(float reference, float measured) override { return version_.model.Step(x_, {reference, measured}); }
  const char* getDescription() const override { return version_.description; }
  void reset() override;
  void setControlArch(APSControlArchTypes architecture) override;
  void setNVMParameters(const CNVMAPSControllerParam* parameters) override;
  float getILGain(float) const override;
  void getInnerLoopParam(sInnerLoopParams* parameters) const override;
  void setPlantModel(const idolModel_t* model) override;
  void updatePlantModel(const idolModel_t* model) override;  // The observer keeps its filters.
  void setZTarget(float micrometres) override;               // Long moves are made more slowly.

 private:
  float FeedForwardExtra(float filteredReference) override { return feedForwardCreep_.Step(filteredReference); }
  float ObservedExtra(float measured) override;
  void ReferenceFrequencySet(float hertz);
  sBicubePoles Plant() const;

  const aps::TurvoVersion& version_;
  aps::StateSpace<3>::State x_ = {};
  aps::CreepFilter feedForwardCreep_, observerCreep_;
  sLpf1Tustin observerLowPass_;
  idolModel_t plant_;
  sInnerLoopParams innerLoop_ = {.enable = 1, .gain = 6, .a1 = -0.5095f, .notches = {}};
  float referenceHertz_ = 0;
  float lastTarget_ = 0;
};

// The open loop: the target passes a well-damped resonator, and the inverse plant turns that motion into the drive.
class CApsControllerIDOL final : public CApsController {
 public:
  CApsControllerIDOL();

  using CApsController::run;
  float run(float reference, float measured) override;
  const char* getDescription() const override { return "IDOL Controller"; }
  void reset() override;
  void setPlantModel(const idolModel_t* model) override;
  void updatePlantModel(const idolModel_t* model) override { setPlantModel(model); }

 private:
  sBiquadFilter motion_, inversePlant_;
  aps::CreepFilter creep_;
};
