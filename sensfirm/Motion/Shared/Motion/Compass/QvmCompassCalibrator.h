#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "sensfirm/Motion/Shared/Math/QvmLowPassFilter.h"
#include "sensfirm/Motion/Shared/Motion/Compass/QvmCompassCalibrationHistory.h"
#include "sensfirm/Motion/Shared/Motion/Compass/QvmSphereFit.h"
#include "sensfirm/Motion/Shared/QvmFsm.h"
#include "sensfirm/Motion/Shared/QvmSamples.h"

// Calibrates the compass while the device is moved about. Each sample that lies apart from those kept leads to a new
// fit of a sphere, and a state machine decides which fit becomes the calibration: any that is better at first, the
// history's choice once one was good, and one that holds for a single tilt in a vehicle's holder.
class QvmCompassCalibrator {
 public:
  using Record = QvmCompassCalibrationRecord;
  enum State : std::uint8_t { kUncalibrated, kPlanar, kCalibrated, kProvisional };

  class Listener {
   public:
    virtual void publish(const Record& record) = 0;
    virtual void countReset() = 0;
  };

  explicit QvmCompassCalibrator(Listener& listener);

  void setRange(float microtesla) { range_ = microtesla; }                          // of the sensor
  void setExpectedMagnitude(float microtesla) { expectedMagnitude_ = microtesla; }  // 0: unknown

  void feedField(QvmVector3f field, std::uint64_t time);  // 100 Hz
  void feedAccel(const QvmAccelSample& sample);           // 100 Hz
  void feedActivity(bool inVehicle, bool stable);
  void takeHostCalibration(QvmVector3f centre, QvmVector3f scale, float quality);
  void takeReset(std::uint64_t time);

  State state() const { return fsm_.state(); }

  // The record with its magnitude error, score and quality, as one of this source.
  static Record score(Record record, Record::Source source, float expectedMagnitude);

 private:
  enum Event : std::uint8_t { kFit = 1, kElection, kSaturation, kVehicleChange, kResetCommand, kHostCalibration };
  struct Occasion {
    Record record{};
    std::uint64_t time = 0;
    bool planar = false;     // of a fit: its samples were gathered at one tilt
    bool mild = false;       // of a reset: the best fit is remembered
    bool inVehicle = false;  // of a change
  };
  using Fsm = QvmFsm<QvmCompassCalibrator, State, Event, const Occasion&>;
  static std::span<const Fsm::Row> rows();

  // What a fit must meet; stricter once one was good.
  struct Demands {
    float rmsLimit = 4;  // µT
    std::size_t minSamples = 16;
  };

  bool testSaturation(QvmVector3f field, std::uint64_t time);
  bool keep(QvmVector3f field);
  bool isPlanar() const;
  void fit(std::uint64_t time);
  static bool checkRadius(const std::optional<QvmSphereFit::Sphere>& sphere);
  void clearSamples();
  float rangeLimit() const { return range_ - 60; }
  bool isMounted() const { return inVehicle_ && stable_; }
  bool bestFitsNewestSamples() const;
  bool isSolidFor(const Occasion& fit, std::uint64_t duration) const;
  Record scoreForHistory(const Record& record) const { return score(record, Record::kHistory, expectedMagnitude_); }
  static Record scorePlanar(const Record& record) { return score(record, Record::kPlanar, 0); }
  void setCalibration(const Record& record);

  // Guards.
  bool recentlyGood(const Occasion& fit) const;
  bool goodScore(const Occasion& fit) const;
  bool planarGood(const Occasion& fit) const;
  bool better(const Occasion& fit) const;
  bool enteredVehicle(const Occasion& change) const { return change.inVehicle; }
  bool recentlyGoodSolid(const Occasion& fit) const;
  bool longSolid(const Occasion& fit) const;
  bool shortSolid(const Occasion& fit) const;
  bool tiltChanged(const Occasion& fit) const;
  bool planarBetter(const Occasion& fit) const;

  // Actions.
  void accept(const Occasion& fit);
  void setHostCalibration(const Occasion& given) { setCalibration(given.record); }
  void tightenAndAdd(const Occasion& fit);
  void addToHistory(const Occasion& fit);
  void takeElected(const Occasion& elected) { setCalibration(scoreForHistory(elected.record)); }
  void takePlanar(const Occasion& fit) { setCalibration(scorePlanar(fit.record)); }
  void restart(const Occasion&);
  void reset(const Occasion& cause);
  void resetAndPublish(const Occasion& cause);

  Listener& listener_;
  Fsm fsm_;
  Demands demands_;
  float range_ = 2400;
  float expectedMagnitude_ = 48;

  QvmRingBuffer<std::uint8_t, 3> saturatedAxes_;
  std::uint64_t ignoreUntil_ = 0;
  QvmLowPassFilter3 fieldFilter_{0.007957747f, 0.01f};
  QvmSphereFit::Samples samples_;
  QvmSphereFit::Samples gravities_;  // the direction when each sample was taken; zero when unknown

  QvmDecimatedLowPassFilter3 accelFilter_{0.01f, 0.2f, 0.15915494f};
  QvmRingBuffer<QvmVector3f, 16> accelWindow_;
  QvmVector3f gravity_{};  // when the device last held its tilt; zero when unknown
  std::uint64_t gravityTime_ = 0;
  bool still_ = false;

  bool inVehicle_ = false;
  bool stable_ = false;
  std::optional<std::uint64_t> vehicleFitTime_;
  std::uint64_t lastPlanarFitTime_ = 0;
  std::uint64_t lastSolidFitTime_ = 0;

  QvmCompassCalibrationHistory history_;
  Record current_;
  float currentQuality_ = 0;  // what a fit has to beat
};
