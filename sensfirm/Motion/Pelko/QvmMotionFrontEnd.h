#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "sensfirm/Motion/Pelko/QvmSpectrumConsumer.h"
#include "sensfirm/Motion/Shared/QvmSamples.h"

// Keeps the accelerometer's last 256 samples at 100, 50 and 25 Hz, and the statistics on which the activity engine
// works. Once it is aligned, it also turns the 50 Hz samples into the frame in which gravity was then along y: the x
// and z of that frame are the two lateral components, which stay zero for as long as the device isn't tilted.
class QvmMotionFrontEnd {
 public:
  static constexpr std::size_t kBlockSamples = 32;  // at 100 Hz
  using Block = std::array<QvmAccelSample, kBlockSamples>;

  struct Moments {
    QvmVector3f mean{};
    QvmVector3f variance{};
  };

  void update(const Block& block);
  void align();  // with the newest block
  void unalign() { aligned_ = false; }
  void updateTiltStatistics();
  void dispatchSpectra(QvmSpectrumConsumer* consumers) const;

  // Whether the 50 Hz window is full, and has just moved on by a multiple of so many samples, up to its length.
  bool isDue(std::uint32_t samples) const { return window50.samples.full() && sampleCount_ % samples == 0; }
  std::uint64_t time() const { return raw.time; }

  bool isAligned() const { return aligned_; }
  float alignmentTilt() const { return alignmentTilt_; }  // radians
  // Of the newest block in the aligned frame. They stand still while there is none.
  const Moments& recent() const { return recent_; }
  // Of the whole window: in the aligned frame, or in the device's while there is none.
  QvmVector3f windowVariance() const { return aligned_ ? rotated_.variance() : window50.samples.variance(); }
  bool liesAsAligned() const;  // neither tilted nor moved up and down

  QvmSampleWindow raw{100};
  QvmSampleWindow window50{50};
  QvmSampleWindow window25{25};
  QvmRingBuffer<float, kQvmWindowSamples> norms;  // at 50 Hz
  QvmRunningStats<kQvmWindowSamples> tilts;       // radians
  float slowTilt = 0;

  static constexpr float kMovingVariance = 0.00459375f;  // g²

 private:
  static constexpr std::size_t kNewSamples = kBlockSamples / 2;

  void readBlock();
  QvmVector3f lowPassed(std::size_t index) const;
  void rotateBlock();
  void offerSpectra(const QvmSampleWindow& window, bool windowed, QvmSpectrumConsumer* consumers) const;

  std::uint32_t sampleCount_ = 0;  // at 50 Hz, modulo the window's length
  bool aligned_ = false;
  float alpha_ = 0;  // about y
  float beta_ = 0;   // and then about x
  float alignmentTilt_ = 0;
  QvmRunningStats3<kQvmWindowSamples> rotated_;
  Moments recent_;
};
