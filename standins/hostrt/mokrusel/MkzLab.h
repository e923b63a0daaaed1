/*
 * Keeps a registry of factories for experiments and analyses, and of diagnostics that pair the two
 * by name. Entries of different kinds share one list, and find picks by kind as well as name, so
 * an experiment and an analysis may have the same name.
 */
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "standins/hostrt/mokrusel/MkzAnalysis.h"
#include "standins/hostrt/mokrusel/MkzExperiment.h"

// What plug-ins have registered, in that order.
class MkzLab {
 public:
  using ExperimentBlock = std::function<std::shared_ptr<MkzExperiment>()>;
  using AnalysisBlock = std::function<std::shared_ptr<MkzAnalysis>()>;
  // Holds names, not parts, so a diagnostic may be registered before the experiment and analysis
  // it refers to.
  struct Diagnostic {
    std::string summary;
    std::string experimentName;
    std::string analysisName;
  };
  struct Entry {
    std::string name;
    std::variant<ExperimentBlock, AnalysisBlock, Diagnostic> registered;
  };

  static MkzLab& defaultLab();

  void addExperimentWithName(std::string name, ExperimentBlock block);
  void addAnalysisWithName(std::string name, AnalysisBlock block);
  void addDiagnosticWithName(std::string name, std::string summary, std::string experimentName,
                             std::string analysisName);

  const std::vector<Entry>& entries() const { return entries_; }

  // Null if nothing of that kind has the name.
  template <typename Registered>
  const Registered* find(std::string_view name) const {
    // The first match wins. The pointer leads into the vector and may dangle once another
    // registration makes it grow.
    for (const Entry& entry : entries_) {
      const auto* registered = std::get_if<Registered>(&entry.registered);
      if (registered && entry.name == name) return registered;
    }
    return nullptr;
  }

 private:
  std::vector<Entry> entries_;
};
