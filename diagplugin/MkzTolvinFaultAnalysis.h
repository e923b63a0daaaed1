#pragma once

#include "standins/hostrt/mokrusel/MkzAnalysis.h"

// Requires that no fault counter of the face module rose while its camera streamed, that enough frames came, and that
// their transport made no errors.
class MkzTolvinFaultAnalysis final : public MkzAnalysis {
 public:
  MkzDescription analysisDescription() const override;
  bool setupWithParameters(const hostrt::Value& parameters, const hostrt::Value& host, hostrt::Error* error) override;
  std::optional<MkzAnalysisResult> analyzeExperimentResult(const MkzExperimentResult& result,
                                                           hostrt::Error* error) override;

  hostrt::Value frameCount;  // the least that will do
};
