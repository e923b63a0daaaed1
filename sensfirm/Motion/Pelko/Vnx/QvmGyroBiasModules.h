#pragma once

#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Pelko/Vnx/QvmEmbeddedBiasEstimation.h"

// When the host replaces a model, the correction is shifted so that the published bias doesn't jump.

// Estimates on top of a straight line.
class QvmGyroBiasFitModule final : public QvmEmbeddedBiasEstimation {
 public:
  void onCommand(const QvmCommand& command) override;

 private:
  void onTemperature(float celsius) override;

  std::optional<QvmGyroBiasFitCommand> fit_;
};

// Estimates on top of a piecewise model that knows its own error.
class QvmGyroBiasModelModule final : public QvmEmbeddedBiasEstimation {
 public:
  void onCommand(const QvmCommand& command) override;

 private:
  void onTemperature(float celsius) override;

  std::optional<QvmGyroPiecewiseModel> model_;
};

// Sends the host the published bias, at most once a second. The host can have it demand one.
class QvmGyroBiasReporter final : public QvmServiceModule {
 public:
  void start(RunLoop* runLoop, QvmVnxService* service) override;
  void onCommand(const QvmCommand& command) override;

 private:
  void onBias();

  QvmVnxService* service_ = nullptr;
  QvmSubscriber<QvmGyroBiasRecord> bias_{qvmEvents.gyroBias};
  std::uint64_t lastPostTime_ = 0;
};
