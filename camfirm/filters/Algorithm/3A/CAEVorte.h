#pragma once

#include "camfirm/bases/CAEBase.h"

// The channels that one exposure filter serves.
enum eAEMultiChUseCase : std::uint32_t {
  AE_USECASE_SINGLE = 0,
  AE_USECASE_FRONT_IR = 1,
  AE_USECASE_FRONT_RGB = 2,
  AE_USECASE_REAR = 3,
  AE_USECASE_REAR_PAIR = 4,
  AE_USECASE_REAR_FOUR = 5,
};

// Auto-exposure. UNBUILT: the filter releases its inputs and produces nothing.
class CAEVorte : public CAEBase {
 public:
  CAEVorte(const char* name, CObject* parent, int priority, eAEMultiChUseCase useCase);

  virtual int MaxDGSet(std::uint64_t channel, std::uint32_t gain);
  virtual int FlickerDetectionTuningParamsConfigure(std::uint64_t channel, const sAntiFlickerTuningParamters* params);
  virtual int ContextSwitchTransitionPointSet(std::uint64_t channel, std::uint32_t point);
};
