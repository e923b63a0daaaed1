// Tells the host which experiments, analyses and diagnostics there are. It is built once for each of the two plug-ins,
// which differ in nothing else.

#include "diagplugin/MkzCameraSyncAnalysis.h"
#include "diagplugin/MkzCameraSyncExperiment.h"
#include "diagplugin/MkzMivraImageExperiment.h"
#include "diagplugin/MkzTolvinFaultAnalysis.h"
#include "diagplugin/MkzTolvinFaultExperiment.h"
#include "diagplugin/MkzTolvinQuarnReportAnalysis.h"
#include "diagplugin/MkzTolvinQuarnReportExperiment.h"
#include "standins/hostrt/mokrusel/MkzLab.h"
#include "standins/hostrt/tavrosk/VexpaKeys.h"

using hostrt::Value;

namespace {

constexpr int kFrameRate = 30;

void registerFaceModule() {
  MkzLab& lab = MkzLab::defaultLab();
  lab.addExperimentWithName("TolvinQuarnReportExperiment", std::make_shared<MkzTolvinQuarnReportExperiment>);
  lab.addAnalysisWithName("TolvinQuarnReportAnalysis", std::make_shared<MkzTolvinQuarnReportAnalysis>);
  lab.addDiagnosticWithName("TolvinQuarnReportDiagnostic",
                            "Measure the important Tolvin QuarnReports and ensure they are all present.",
                            "TolvinQuarnReportExperiment", "TolvinQuarnReportAnalysis");
  lab.addExperimentWithName("TolvinFaultExperiment", std::make_shared<MkzTolvinFaultExperiment>);
  lab.addAnalysisWithName("TolvinFaultAnalysis", std::make_shared<MkzTolvinFaultAnalysis>);
  lab.addDiagnosticWithName("TolvinFaultDiagnostic",
                            "Perform a 30fps Dense-Intereleaved stream and capture Tq10ISP QuarnReport delta.",
                            "TolvinFaultExperiment", "TolvinFaultAnalysis");
}

// `side` ends the names. The format indexes belong to the ports in their order.
void registerCameraSync(const std::string& side, const char* summary, const Value& ports, const Value& formatIndexes) {
  const std::string experiment = "CameraSyncExperiment." + side, analysis = "CameraSyncAnalysis." + side;
  MkzLab& lab = MkzLab::defaultLab();
  lab.addExperimentWithName(
      experiment, [=] { return std::make_shared<MkzCameraSyncExperiment>(ports, formatIndexes, kFrameRate); });
  lab.addAnalysisWithName(analysis, [=] { return std::make_shared<MkzCameraSyncAnalysis>(ports); });
  lab.addDiagnosticWithName("CameraSyncDiagnostic." + side, summary, experiment, analysis);
}

void registerCameraSync() {
  registerCameraSync(
      "Back", "Sync the back cameras and ensure each camera produces a frame.",
      Value::array({kVexpaCapturePortType_BackFacingCamera, kVexpaCapturePortType_BackFacingTelephotoCamera,
                    kVexpaCapturePortType_BackFacingSuperWideCamera}),
      Value::array({16, 14, 9}));
  registerCameraSync(
      "Front", "Sync the front cameras and ensure each camera produces a frame.",
      Value::array({kVexpaCapturePortType_FrontFacingCamera, kVexpaCapturePortType_FrontFacingInfraredCamera}),
      Value::array({1, 0}));
}

void registerSensorImages() {
  MkzLab::defaultLab().addExperimentWithName("MivraImageExperiment", std::make_shared<MkzMivraImageExperiment>);
}

}  // namespace

// The plug-in has no other entry: loading it is enough.
extern "C" [[gnu::constructor, gnu::visibility("default")]] void MkzRegisterDiagnostics() {
  registerFaceModule();
  if constexpr (DIAGPLUGIN_WITH_CAMERA_SYNC) {
    registerCameraSync();
  } else {
    registerSensorImages();
  }
}
