#pragma once

#include <string>
#include <vector>

#include "standins/hostrt/mokrusel/MkzAnalysis.h"

// Requires that the frames that each camera gave and those that it started late add up to the same number.
class MkzCameraSyncAnalysis final : public MkzAnalysis {
 public:
  explicit MkzCameraSyncAnalysis(const hostrt::Value& ports);

  MkzDescription analysisDescription() const override;
  std::optional<MkzAnalysisResult> analyzeExperimentResult(const MkzExperimentResult& result,
                                                           hostrt::Error* error) override;

 private:
  std::vector<std::string> cameras_;
};
