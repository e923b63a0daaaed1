#include "diagplugin/MkzTolvinQuarnReportAnalysis.h"

#include "diagplugin/MkzTolvinQuarnReportChannelNames.h"
#include "diagplugin/Utilities.h"

using hostrt::Error;

MkzDescription MkzTolvinQuarnReportAnalysis::analysisDescription() const {
  return {"Make sure all the Tolvin QuarnReports were measured.", {}};
}

std::optional<MkzAnalysisResult> MkzTolvinQuarnReportAnalysis::analyzeExperimentResult(
    const MkzExperimentResult& result, Error* error) {
  MkzAnalysisResult analysis;
  for (const char* name : MkzTolvinQuarnReportChannelNames) {
    const MkzMeasurement* count = findMeasurement(result.measurements, name, error);
    if (!count) return {};
    analysis.measuredResults.push_back({name, *count, exactly("Max Reports", {0, MkzDimensionlessUnit::events})});
  }
  return analysis;
}
