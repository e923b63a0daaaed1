#pragma once

#include "standins/hostrt/mokrusel/MkzExperiment.h"

// Reads where the counters of the image processor's events stand.
class MkzTolvinQuarnReportExperiment final : public MkzExperiment {
 public:
  MkzDescription experimentDescription() const override;
  std::optional<MkzExperimentResult> run(hostrt::Error* error) override;
};
