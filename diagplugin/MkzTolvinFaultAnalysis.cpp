#include "diagplugin/MkzTolvinFaultAnalysis.h"

#include "diagplugin/MkzTolvinQuarnReportChannelNames.h"
#include "diagplugin/Utilities.h"

using hostrt::Error;
using hostrt::Value;

MkzDescription MkzTolvinFaultAnalysis::analysisDescription() const {
  return {"Analyse the results of a Tolvin Stream with QuarnReport capture.",
          {{"frameCount", "The minimum number of frames required in this analysis.", true}}};
}

bool MkzTolvinFaultAnalysis::setupWithParameters(const Value& parameters, const Value&, Error*) {
  frameCount = parameters.get("frameCount");
  return true;
}

std::optional<MkzAnalysisResult> MkzTolvinFaultAnalysis::analyzeExperimentResult(const MkzExperimentResult& result,
                                                                                 Error* error) {
  MkzAnalysisResult analysis;
  for (const char* name : MkzTolvinQuarnReportChannelNames) {
    if (!findMeasurement(result.measurements, name, error)) return {};
    analysis.measuredResults.push_back(
        *MkzZeroLimitedResult(result.measurements, name, name, MkzDimensionlessUnit::events, error));
  }
  const auto frames = result.measurements.find("FrameCount");
  if (frames == result.measurements.end()) {
    failWith(error, MkzErrorWithFormat(MkzErrorDomain, 6, "Missing FrameCount measurement!"));
    return {};
  }
  const MkzBound least = {{frameCount.asDouble(), MkzDimensionlessUnit::frames}, false};
  analysis.measuredResults.push_back({"Actual Frames", frames->second, MkzLimit{"Min Frame Count", least, {}}});

  for (const char* bus : {"I2C", "MIPI", "SIF"}) {
    const auto errors = MkzZeroLimitedResult(result.measurements, bus, std::string(bus) + " Errors",
                                             MkzDimensionlessUnit::errors, error);
    if (!errors) return {};
    analysis.measuredResults.push_back(*errors);
  }
  return analysis;
}
