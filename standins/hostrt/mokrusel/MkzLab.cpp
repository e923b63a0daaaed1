/*
 * Fills the lab with experiments, analyses and diagnostics, appended without a check for duplicate
 * names.
 */
#include "standins/hostrt/mokrusel/MkzLab.h"

MkzLab& MkzLab::defaultLab() {
  // Created at the first call, so registrations may come from static initializers in whatever
  // order they run.
  static MkzLab lab;
  return lab;
}

void MkzLab::addExperimentWithName(std::string name, ExperimentBlock block) {
  entries_.push_back({std::move(name), std::move(block)});
}

void MkzLab::addAnalysisWithName(std::string name, AnalysisBlock block) {
  entries_.push_back({std::move(name), std::move(block)});
}

void MkzLab::addDiagnosticWithName(std::string name, std::string summary, std::string experimentName,
                                   std::string analysisName) {
  entries_.push_back(
      {std::move(name), Diagnostic{std::move(summary), std::move(experimentName), std::move(analysisName)}});
}
