#pragma once

#include "standins/hostrt/mokrusel/MkzAnalysis.h"

// Requires that every fault counter of the face module was read and stands at 0.
class MkzTolvinQuarnReportAnalysis final : public MkzAnalysis {
 public:
  MkzDescription analysisDescription() const override;
  std::optional<MkzAnalysisResult> analyzeExperimentResult(const MkzExperimentResult& result,
                                                           hostrt::Error* error) override;
};
