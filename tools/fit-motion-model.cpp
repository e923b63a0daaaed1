// Fits the activity classifier's model to simulated motion, and prints it as a source file:
//
//   cmake --build --preset native --target fit-motion-model
//   build/native/fit-motion-model | clang-format > sensfirm/Motion/Pelko/QvmMotionModel.cpp
//
// The features come from the firmware's own code. The projection is Fisher's linear discriminant: the features are
// whitened by their covariance within the classes, and the directions in which the classes' means spread most are kept.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <numbers>
#include <random>
#include <utility>
#include <vector>

#include "sensfirm/Motion/Pelko/QvmMotionFrontEnd.h"
#include "sensfirm/Motion/Pelko/QvmMotionModel.h"
#include "sensfirm/Motion/Shared/Math/QvmJacobi.h"
#include "sensfirm/Motion/Shared/Math/QvmQuaternion.h"

namespace {

using Model = QvmMotionModel;
constexpr std::size_t kFeatures = QvmMotionFeatureExtractor::kFeatures;
constexpr std::size_t kCoordinates = Model::kCoordinates;
constexpr int kExamples = 4000;  // of each class

template <std::size_t N>
using Point = std::array<double, N>;
template <std::size_t N>
using Matrix = QvmSquareMatrix<N, double>;

struct Range {
  double low;
  double high;
};

// Accelerations are in g and frequencies in Hz.
struct Motion {
  Range cadence;
  Range bounce;
  Range impact;       // of feet, fingertips or potholes
  double unevenness;  // of the rhythm: a step's pace differs by up to this share
  Range drift;        // of the slow pushes of hands, bends and brakes
  Range rattle;       // broad
  Range hum = {};     // of an engine or of tyres
};

// In the order of Model::kCodes.
constexpr Motion kMotions[Model::kClasses] = {
    {{0.9, 1.5}, {0.5, 0.9}, {0.02, 0.1}, 0.06, {0.02, 0.06}, {0.08, 0.16}},
    {{0.9, 1.5}, {0.008, 0.027}, {0.15, 0.7}, 0.6, {0.02, 0.08}, {0.15, 1.4}},
    {{1.8, 3.0}, {0.07, 0.15}, {0.01, 0.1}, 0.06, {0.02, 0.06}, {0.02, 0.06}},
    {{1.0, 2.0}, {0.003, 0.014}, {0.01, 0.04}, 0.6, {0.05, 0.11}, {0.004, 0.009}, {0.005, 0.02}},
    {{0.3, 2.0}, {0.002, 0.06}, {0.003, 0.11}, 0.6, {0.01, 0.05}, {0.014, 0.1}, {0.005, 0.05}},
    {{2.5, 3.2}, {0.8, 1.8}, {0.35, 15.0}, 0.06, {0.001, 0.02}, {0.007, 0.14}},
    {{1.5, 2.2}, {0.2, 0.9}, {1.0, 10.0}, 0.06, {0.001, 0.04}, {0.004, 0.014}},
    {{1.0, 2.2}, {0.1, 0.5}, {0.02, 0.4}, 0.06, {0.001, 0.008}, {0.001, 0.006}},
    {{0.5, 5.0}, {0.0015, 0.015}, {0.001, 0.3}, 0.6, {0.001, 0.3}, {0.005, 0.005}},
};

std::mt19937 generator;

double draw(Range range) { return range.low + (range.high - range.low) * (generator() / 0x1p32); }
// As often between 1 and 2 as between 2 and 4, since the same activity feels many times stronger in one place than in
// another.
double drawSize(Range range) { return range.low ? range.low * std::pow(range.high / range.low, draw({0, 1})) : 0; }
QvmVector3f drawVector(double size) {
  return QvmVector3f{float(draw({-1, 1})), float(draw({-1, 1})), float(draw({-1, 1}))} * float(size);
}

struct Wave {
  QvmVector3f at(double time) const {
    return amplitude * float(std::sin(2 * std::numbers::pi * frequency * time + phase));
  }

  QvmVector3f amplitude;
  double frequency;
  double phase = draw({0, 2 * std::numbers::pi});
};

// A third of the devices lie along one of their axes, as they often do.
QvmQuaternionf drawAttitude() {
  if (generator() % 3) return QvmQuaternion::fromRotationVector(drawVector(std::numbers::pi));
  QvmVector3f turn{};
  turn[generator() % 3] = generator() % 4 * kQvmPi / 2;
  return QvmQuaternion::fromRotationVector(turn);
}

// What a device feels that somebody carries. The rhythm is never quite even, and each impact rings on in the device for
// a moment, which puts harmonics of the strides up to 25 Hz into the spectrum. Pockets and holders soften the rattle.
class Carrier {
 public:
  explicit Carrier(const Motion& motion)
      : cadence_(draw(motion.cadence)),
        unevenness_(motion.unevenness),
        rattle_(drawSize(motion.rattle)),
        attitude_(drawAttitude()) {
    const double bounce = drawSize(motion.bounce);
    const auto share = [=](Range range) { return float(bounce * draw(range)); };
    gait_ = {{{0, 0, share({1, 1})}, 1},
             {{0, 0, share({0.1, 0.4})}, 2},
             {{0, 0, share({0, 0.15})}, 3},
             {{share({0.2, 0.6}), 0, 0}, 1},
             {{0, share({0.1, 0.45}), 0}, 0.5}};
    const double hardness = drawSize(motion.impact);
    for (QvmVector3f& impact : impacts_) impact = drawVector(hardness);

    pushes_ = {{drawVector(drawSize(motion.hum)), draw({12, 40})}};
    const double drift = drawSize(motion.drift);
    for (int i = 0; i < 3; ++i) pushes_.push_back({drawVector(drift), draw({0.05, 0.8})});
  }

  // To be called for one time after the other, in seconds.
  QvmVector3f feel(double time) {
    const double before = std::exchange(steps_, steps_ + cadence_ * pace_ * (time - std::exchange(time_, time)));
    if (std::floor(steps_) != std::floor(before)) {
      pace_ = draw({1 - unevenness_, 1 + unevenness_});
      strike_ = impacts_[std::size_t(steps_) % impacts_.size()] * float(draw({0.6, 1.4}));
      strikeTime_ = time;
    }
    QvmVector3f felt = QvmQuaternion::kDown + rattle();
    for (const Wave& wave : gait_) felt += wave.at(steps_);
    for (const Wave& wave : pushes_) felt += wave.at(time);
    const double since = time - strikeTime_;
    felt += strike_ * float(std::exp(-since / fading_) * std::sin(2 * std::numbers::pi * ringing_ * since));
    return QvmQuaternion::rotate(attitude_, felt);
  }

 private:
  // Noise through a low pass that keeps its size.
  QvmVector3f rattle() {
    const double size = rattle_ * std::sqrt(3 * (2 - softness_) / softness_);
    return shaken_ += (drawVector(size) - shaken_) * float(softness_);
  }

  double cadence_;
  double unevenness_;
  double rattle_;
  QvmQuaternionf attitude_;
  std::vector<Wave> gait_;              // their frequencies are multiples of the cadence
  std::vector<Wave> pushes_;            // and these are in Hz
  std::array<QvmVector3f, 2> impacts_;  // of the left and the right foot
  double ringing_ = draw({4, 25});      // Hz
  double fading_ = draw({0.02, 0.08});  // seconds
  double softness_ = draw({0.21, 1});   // the weight of each new sample

  double time_ = 0;
  QvmVector3f shaken_{};
  double steps_ = 0;
  double pace_ = 1;
  QvmVector3f strike_{};
  double strikeTime_ = 0;
};

Point<kFeatures> exampleOf(const Motion& motion) {
  Carrier carrier(motion);
  const auto frontEnd = std::make_unique<QvmMotionFrontEnd>();
  QvmMotionFeatureExtractor extractor;
  std::uint64_t time = 0;
  for (int spectra = 0; spectra < 2;) {
    QvmMotionFrontEnd::Block block;
    for (QvmAccelSample& sample : block) {
      time += 10 * kQvmMillisecond;
      sample = {carrier.feel(QvmSeconds(time)), time};
    }
    frontEnd->update(block);
    if (!frontEnd->isDue(kQvmWindowSamples / 2)) continue;
    frontEnd->dispatchSpectra(&extractor);
    ++spectra;
  }
  Point<kFeatures> features;
  std::ranges::copy(extractor.features(), features.begin());
  return features;
}

template <std::size_t Rows, std::size_t N>
Point<Rows> project(const std::array<Point<N>, Rows>& matrix, const Point<N>& point) {
  Point<Rows> result{};
  for (std::size_t i = 0; i < Rows; ++i)
    for (std::size_t k = 0; k < N; ++k) result[i] += matrix[i][k] * point[k];
  return result;
}

template <std::size_t N>
struct Cloud {
  explicit Cloud(const std::vector<Point<N>>& points) {
    for (const Point<N>& point : points)
      for (std::size_t i = 0; i < N; ++i) mean[i] += point[i] / points.size();
    for (const Point<N>& point : points)
      for (std::size_t i = 0; i < N; ++i)
        for (std::size_t k = 0; k < N; ++k)
          covariance[i][k] += (point[i] - mean[i]) * (point[k] - mean[k]) / points.size();
  }

  Point<N> mean{};
  Matrix<N> covariance{};
};

// A symmetric positive-definite matrix to any power.
template <std::size_t N>
Matrix<N> power(const Matrix<N>& matrix, double exponent) {
  const QvmJacobi<N, double> eigen(matrix);
  Matrix<N> result{};
  for (std::size_t j = 0; j < N; ++j)
    for (std::size_t i = 0; i < N; ++i)
      for (std::size_t k = 0; k < N; ++k)
        result[i][k] += std::pow(eigen.value(j), exponent) * eigen.vector(j)[i] * eigen.vector(j)[k];
  return result;
}

using Examples = std::array<std::vector<Point<kFeatures>>, Model::kClasses>;
using Projection = std::array<Point<kFeatures>, kCoordinates>;

Projection discriminantsOf(const Examples& examples) {
  constexpr double kRidge = 1.02;  // against features that depend on each other
  Matrix<kFeatures> within{};
  std::vector<Point<kFeatures>> means;
  for (const auto& points : examples) {
    const Cloud cloud(points);
    means.push_back(cloud.mean);
    for (std::size_t i = 0; i < kFeatures; ++i)
      for (std::size_t k = 0; k < kFeatures; ++k)
        within[i][k] += cloud.covariance[i][k] * (i == k ? kRidge : 1) / examples.size();
  }
  const Matrix<kFeatures> whitening = power(within, -0.5);
  for (Point<kFeatures>& mean : means) mean = project(whitening, mean);
  const QvmJacobi<kFeatures, double> between(Cloud<kFeatures>(means).covariance);
  Projection projection;
  for (std::size_t i = 0; i < kCoordinates; ++i)
    projection[i] = project(whitening, between.vector(between.descending()[i]));
  return projection;
}

template <std::size_t N>
void print(const Point<N>& numbers) {
  for (std::size_t i = 0; i < N; ++i) std::printf("%s%#.5gf", i ? ", " : "{", numbers[i]);
  std::printf("},\n");
}

void printClass(const std::vector<Point<kFeatures>>& examples, const Projection& projection) {
  constexpr double kWidening = 0.15;     // for the motion that the simulation doesn't know
  constexpr double kUsualScale = 0.048;  // puts the sums of vehicle evidence near the activity machines' limits
  std::vector<Point<kCoordinates>> points;
  for (const Point<kFeatures>& example : examples) points.push_back(project(projection, example));
  Cloud cloud(points);
  for (std::size_t i = 0; i < kCoordinates; ++i) cloud.covariance[i][i] += kWidening;
  const QvmJacobi<kCoordinates, double> eigen(cloud.covariance);
  double scale = kUsualScale;
  for (std::size_t i = 0; i < kCoordinates; ++i) scale /= std::sqrt(eigen.value(i));

  std::printf("{\n.mean = ");
  print(cloud.mean);
  std::printf(".inverseCovariance = {\n");
  for (const Point<kCoordinates>& row : power(cloud.covariance, -1)) print(row);
  std::printf("},\n.scale = %#.5gf,\n.prior = %#.5gf,\n},\n", scale, 1.0 / Model::kClasses);
}

}  // namespace

int main() {
  Examples examples;
  for (std::size_t j = 0; j < Model::kClasses; ++j)
    for (int i = 0; i < kExamples; ++i) examples[j].push_back(exampleOf(kMotions[j]));
  const Projection projection = discriminantsOf(examples);

  std::printf("// Written by tools/fit-motion-model.cpp.\n\n#include \"sensfirm/Motion/Pelko/QvmMotionModel.h\"\n\n");
  std::printf("const QvmMotionModel kQvmMotionModel = {\n.projection = {\n");
  for (const Point<kFeatures>& row : projection) print(row);
  std::printf("},\n.classes = {\n");
  for (const auto& each : examples) printClass(each, projection);
  std::printf("},\n};\n");
}
