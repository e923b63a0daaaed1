#pragma once

#include "camfirm/drivers/FOCUS/aps/CApsController.h"
#include "camfirm/drivers/FOCUS/aps/StateSpace.h"

// A controller whose matrices are constants. Its inputs are the reference and the measured position.
template <std::size_t kStates>
class CApsControllerFixed : public CApsController {
 public:
  using CApsController::run;
  float run(float reference, float measured) override { return model_.Step(x_, {reference, measured}); }
  const char* getDescription() const override { return description_; }
  void reset() override { x_ = {}; }

 protected:
  CApsControllerFixed(const char* description, const aps::StateSpace<kStates>& model)
      : model_(model), description_(description) {}

  const aps::StateSpace<kStates>& model_;
  std::array<float, kStates> x_ = {};

 private:
  const char* description_;
};

struct CApsControllerPositionStabilizationv01 final : CApsControllerFixed<7> {
  CApsControllerPositionStabilizationv01();
};

struct CApsControllerPositionStabilizationv03 final : CApsControllerFixed<6> {
  CApsControllerPositionStabilizationv03();
};

// From here on the first four states are the estimated position and velocity, the previous command, and the integral of
// the error. Four more are two second-order notch sections.

struct CApsControllerPositionStabilizationv04 final : CApsControllerFixed<4> {
  CApsControllerPositionStabilizationv04();
};

struct CApsControllerPositionStabilizationHighFreq final : CApsControllerFixed<4> {
  CApsControllerPositionStabilizationHighFreq();
};

struct CApsControllerPositionStabilization75HzNotch145_160 final : CApsControllerFixed<8> {
  CApsControllerPositionStabilization75HzNotch145_160();
};

class CApsControllerPositionStabilization85HzNotch150_190 final : public CApsControllerFixed<8> {
 public:
  CApsControllerPositionStabilization85HzNotch150_190();

  using CApsController::run;
  float run(float reference, float measured) override;
  void reset() override;
  void init(float position) override;  // starts in the state of a lens that rests there

 private:
  float outputOffset_ = 0;
};
