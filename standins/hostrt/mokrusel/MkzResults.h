/*
 * Defines the data that pass from experiment to analysis to output. An experiment yields named
 * measurements and extra data; an analysis yields results, each of which passes if its limit
 * admits the measured value.
 */
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "standins/hostrt/Value.h"

enum class MkzDimensionlessUnit : std::uint8_t { frames, errors, events };

struct MkzMeasurement {
  double value = 0;
  MkzDimensionlessUnit unit = MkzDimensionlessUnit::frames;
};

// With a value of 5, an open upper bound refuses 5 and a closed one admits it.
struct MkzBound {
  MkzMeasurement value;
  bool open = false;  // the value itself lies outside
};

struct MkzLimit {
  std::string name;
  std::optional<MkzBound> lowerBound;
  std::optional<MkzBound> upperBound;

  bool admits(double value) const;
};

struct MkzMeasuredResult {
  std::string name;
  MkzMeasurement measurement;
  std::optional<MkzLimit> limit;

  // A result without a limit passes.
  bool passed() const { return !limit || limit->admits(measurement.value); }
};

using MkzMeasurements = std::map<std::string, MkzMeasurement>;

struct MkzExperimentResult {
  MkzMeasurements measurements;
  hostrt::Value::Dict auxiliaryData;
};

struct MkzAnalysisResult {
  std::vector<MkzMeasuredResult> measuredResults;
};
