#pragma once

#include "camfirm/bases/CAEBase.h"

class CAEVorte : public CAEBase {
 public:
  using CAEBase::CAEBase;

  virtual int MaxDGSet(std::uint64_t channel, std::uint32_t gain);
  virtual int FlickerDetectionTuningParamsConfigure(std::uint64_t channel, const sAntiFlickerTuningParamters* params);
  virtual int ContextSwitchTransitionPointSet(std::uint64_t channel, std::uint32_t point);
};
