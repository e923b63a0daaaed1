#include "diagplugin/MkzCameraSyncAnalysis.h"

#include "diagplugin/Utilities.h"

using hostrt::Error;
using hostrt::Value;

MkzCameraSyncAnalysis::MkzCameraSyncAnalysis(const Value& ports) {
  for (const Value& port : ports.items()) cameras_.push_back(MkzCameraNameForPortType(port).text());
}

MkzDescription MkzCameraSyncAnalysis::analysisDescription() const {
  return {
      "Analyze the measurements of a multicam sesison status.\n"
      "    Each port produces an offset and frame count. "
      "The offset represents how many frames after the previous camera was started.\n"
      "    The primary port will always have an offset of 0. "
      "The sum of the offset and frame count of all synchronized cameras should be equal.",
      {}};
}

std::optional<MkzAnalysisResult> MkzCameraSyncAnalysis::analyzeExperimentResult(const MkzExperimentResult& result,
                                                                                Error* error) {
  MkzAnalysisResult analysis;
  std::optional<MkzLimit> limit;  // none for the first camera, whose total sets it
  for (const std::string& camera : cameras_) {
    const std::string offsetKey = camera + ".FrameOffset", framesKey = camera + ".Frames";
    const MkzMeasurement* offset = findMeasurement(result.measurements, offsetKey, error);
    const MkzMeasurement* frames = offset ? findMeasurement(result.measurements, framesKey, error) : nullptr;
    if (!frames) return {};
    const MkzMeasurement total = {frames->value + offset->value, MkzDimensionlessUnit::frames};
    analysis.measuredResults.push_back({offsetKey, *offset, {}});
    analysis.measuredResults.push_back({framesKey, *frames, {}});
    analysis.measuredResults.push_back({camera + ".Total", total, limit});
    if (!limit) limit = exactly("FrameTotalLimit", total);
  }
  return analysis;
}
