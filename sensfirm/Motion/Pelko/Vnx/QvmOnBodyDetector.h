#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/Motion/Pelko/QvmSpectrumConsumer.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmServiceModule.h"

// The energies of the two bands that the parameters name, and how much the x axis's elevation varies.
class QvmOnBodyFeatures final : public QvmSpectrumConsumer {
 public:
  explicit QvmOnBodyFeatures(const QvmOnBodyParameters& parameters) : parameters_(parameters) {}

  bool accepts(std::uint32_t rate) const override { return rate == 100; }
  void consume(const QvmSampleWindow& window, const QvmSpectra& spectra) override;

  float bandA = 0;
  float bandB = 0;
  float steadiness = 0;  // the elevation's standard deviation, relative to its mean

 private:
  const QvmOnBodyParameters& parameters_;
};

// Decides after each of the activity engine's windows whether the device is carried on the body, whose tremor shows in
// the spectrum. The host supplies the model; until it has, the state is undecided.
class QvmOnBodyDetector final : public QvmServiceModule {
 public:
  void start(RunLoop* runLoop, QvmVnxService* service) override;

 private:
  static constexpr std::size_t kMostVotes = 30;

  void onParameters();
  void onWindow() { qvmEvents.onBody.publish(decide()); }
  QvmOnBodyState decide();
  float probability() const;

  QvmSubscriber<QvmTick> window_{qvmEvents.spectraDone};
  QvmSubscriber<QvmOnBodyParameters> newParameters_{qvmEvents.onBodyParameters};
  QvmOnBodyParameters parameters_{};
  QvmOnBodyFeatures features_{parameters_};
  bool enabled_ = false;
  std::size_t warmUpCount_ = 0;
  std::size_t voteWindow_ = kMostVotes;
  QvmRingBuffer<bool, kMostVotes> votes_;
  QvmRunningStats<30> steadiness_;
};
