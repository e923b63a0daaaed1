#pragma once

#include "standins/hostrt/mokrusel/MkzExperiment.h"

// Streams the cameras of one synchronised group together and reports how many frames each of them gave, and how many
// frames late it started.
class MkzCameraSyncExperiment final : public MkzExperiment {
 public:
  // Port types, with a format index for each; the first port is the group's master.
  MkzCameraSyncExperiment(hostrt::Value ports, hostrt::Value formatIndexes, hostrt::Value frameRate);

  MkzDescription experimentDescription() const override;
  bool setupWithParameters(const hostrt::Value& parameters, const hostrt::Value& host, hostrt::Error* error) override;
  std::optional<MkzExperimentResult> run(hostrt::Error* error) override;

  const hostrt::Value ports;
  const hostrt::Value formatIndexes;
  const hostrt::Value frameRate;

 private:
  double duration_ = 0;  // seconds
};
