/*
 * Turns a short history of photometer detections into three confidences: that the light is
 * daylight, that it is steady, and that it has just changed. Each detection is summarised over the
 * ring of samples, looked up in piecewise linear curves, and the resulting weights are multiplied.
 * The caller owns the state and must have put the new sample into the slot at `index` before the
 * update, which moves `index` on at its end. The assist itself keeps only its type and a pointer
 * to constant tuning. The steadiness also feeds a separate factor for the temporal filter of the
 * chroma histogram.
 */
#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFEPhotometerAssist.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "camfirm/common/misc/BoardDesign.h"

using Table = sPhotometerTuningTable;
using State = sPhotometerAWBMetadata;

// Each table holds a node count, ascending positions and the weight at each position. The sets
// below name only what differs; members they omit keep these defaults.
struct CAWBAFEPhotometerAssist::Tuning {
  static constexpr std::uint32_t kTemporalWeights = 3;

  // The weights add up to 1, which keeps a weighted sum on the scale of the samples.
  float temporalWeights[kTemporalWeights] = {0.5f, 0.25f, 0.25f};  // Newest first.
  float daylightThreshold = 0.05f;                                 // Confidences below these count as 0.
  float secondThreshold = 0.05f;
  float thirdThreshold = 0.5f;
  // The floors keep a reading of 0 from becoming a divisor: with a floor of 1, lux going from 0 to
  // 3 counts as a ratio of 3.
  float luxFloor = 1;
  float floorC = 0.01f;
  float filterStrengthMax = 0.95f;

  // The weights are factors of a product, so a single 0 vetoes daylight. A C of 0.275 lies halfway
  // between the first two nodes and gives 0.5.
  Table daylightByC = {4, {0.2f, 0.35f, 0.7f, 0.8f}, {0, 1, 1, 0.25f}};
  Table daylightByB = {4, {12, 20, 32, 40}, {1, 0.8f, 0.1f, 0}};
  Table daylightByLux = {4, {5, 15, 30, 80}, {0, 0.05f, 0.8f, 1}};
  // A curve that is 1 throughout takes its value out of the product.
  Table daylightByD = {4, {50, 60, 65, 80}, {1, 1, 1, 1}};
  Table steadyByD = {4, {30, 40, 60, 65}, {1, 1, 1, 1}};
  Table steadyByC = {4, {0.05f, 0.2f, 0.3f, 0.35f}, {1, 0.5f, 0.5f, 1}};
  Table steadyByB = {4, {20, 30, 60, 100}, {0, 0.2f, 0.5f, 1}};
  Table steadyByDeviationC = {4, {0.01f, 0.1f, 0.15f, 0.2f}, {1, 0.5f, 0.1f, 0}};
  Table steadyByDeviationLux = {4, {10, 16, 25, 32}, {1, 0.6f, 0.2f, 0.1f}};
  Table changeByLuxRatio = {4, {1, 2, 3, 4}, {0, 0.2f, 0.8f, 1}};
  Table changeByRatioC = {4, {1, 5, 10, 15}, {0, 0.1f, 0.5f, 1}};
};

namespace {

using Tuning = CAWBAFEPhotometerAssist::Tuning;

constexpr Tuning photometerTuningParamsDefault = {};

// C hardly matters in this set: it scales daylight by a constant 0.9 and leaves steadiness alone.
// The weights for its change are all 0, so only lux can signal one.
constexpr Tuning photometerTuningParamsSennik = {
    .daylightByC = {2, {0, 1}, {0.9f, 0.9f}},
    .daylightByB = {4, {3, 6, 12, 15}, {1, 0.8f, 0.1f, 0}},
    .daylightByD = {4, {1, 20, 30, 80}, {1, 0.8f, 0.6f, 0.6f}},
    .steadyByC = {2, {0, 1}, {1, 1}},
    .steadyByB = {4, {10, 30, 60, 100}, {0, 0.2f, 0.5f, 1}},
    .steadyByDeviationC = {4, {0.01f, 0.1f, 0.15f, 0.2f}, {1, 1, 1, 1}},
    .changeByRatioC = {4, {1, 15, 0, 0}, {0, 0, 0, 0}},
};

// Unlike the default curve, this one does not rise again for a high C but stays at 0.5.
constexpr Table kGramovSteadyByC = {4, {0.05f, 0.2f, 0.3f, 0.4f}, {1, 0.7f, 0.5f, 0.5f}};

// The nodes for B reach 65536 here, against 100 at most in the default set, so a tuning fits only
// a type whose B has the matching scale.
constexpr Tuning photometerTuningParamsGramovOrangeMask = {
    .daylightByC = {4, {0.3f, 0.4f, 0.7f, 0.8f}, {0, 1, 1, 1}},
    .daylightByB = {4, {26214, 39322, 52429, 65536}, {1, 0.8f, 0.1f, 0}},
    .daylightByD = {4, {30, 35, 50, 80}, {0, 0.1f, 0.8f, 1}},
    .steadyByD = {4, {30, 40, 60, 65}, {1, 0.5f, 0.1f, 0}},
    .steadyByC = kGramovSteadyByC,
    .steadyByB = {4, {26214, 39322, 45875, 52429}, {0, 0.1f, 0.5f, 0.9f}},
};

// D pulls the two results in opposite directions: at 60 it gives daylight 0.8 and steadiness 0.5,
// and from 70 on steadiness is 0.
constexpr Tuning photometerTuningParamsGramovZuvek = {
    .daylightByC = {4, {0.2f, 0.25f, 0.3f, 0.5f}, {0, 0.5f, 1, 1}},
    .daylightByB = {4, {16384, 26214, 39321, 65536}, {1, 0.7f, 0.1f, 0}},
    .daylightByD = {4, {30, 35, 60, 80}, {0, 0.1f, 0.8f, 1}},
    .steadyByD = {4, {30, 60, 65, 70}, {1, 0.5f, 0.1f, 0}},
    .steadyByC = kGramovSteadyByC,
    .steadyByB = {4, {16384, 19660, 26214, 52429}, {0, 0.1f, 0.5f, 0.9f}},
};

// Factors of the chroma histogram's temporal filter. Moves are in bins.
constexpr struct {
  // A move towards cold weakens the filter at half the distance: 4 bins give 0.9, where a move
  // towards warm needs 8.
  Table byMoveToCold = {4, {1, 2, 3, 4}, {1.05f, 1, 0.95f, 0.9f}};
  Table byMoveToWarm = {4, {2, 4, 6, 8}, {1.05f, 1, 0.95f, 0.9f}};
  Table bySteadiness = {4, {0.25f, 0.6f, 0.8f, 1}, {0.8f, 0.9f, 1, 1.1f}};
  Table byChange = {4, {0.25f, 0.5f, 0.75f, 1}, {1, 1, 0.75f, 0.5f}};
} tfChromaHistTuningParamsDefault;

float Weight(const Table& table, float value) { return calculateWeightFromTuningTable(table, value); }

// The sample `age` detections before the newest.
float Sample(const State& state, const State::History& history, std::uint32_t age) {
  // The subtraction is unsigned and wraps below zero. The remainder then names the right slot only
  // if `kSlots` is a power of two: with 8 slots, index 0 and age 1 give slot 7.
  return history[(state.index - age) % State::kSlots];
}

// Needs three stored samples, which the callers check. Samples of 4, 8 and 8, newest first, give 2
// + 2 + 2 = 6.
float WeightedSum(const State& state, const State::History& history, const Tuning& tuning) {
  float sum = 0;
  for (std::uint32_t age = 0; age < Tuning::kTemporalWeights; ++age)
    sum += tuning.temporalWeights[age] * Sample(state, history, age);
  return sum;
}

// The mean and deviation cover all counted samples, while `weighted` is whatever the caller chose.
// At least one sample must be counted, or the mean divides by zero.
State::Summary SummaryOf(const State& state, const State::History& history, float weighted) {
  float sum = 0, squares = 0;
  for (std::uint32_t age = 0; age < state.samples; ++age) {
    const float value = Sample(state, history, age);
    sum += value;
    squares += value * value;
  }
  const float mean = sum / state.samples;
  // Rounding can make the variance of equal samples negative.
  return {weighted, mean, std::sqrt(std::max(squares / state.samples - mean * mean, 0.0f))};
}

// The larger over the smaller.
float Ratio(float a, float b, float floor) {
  a = std::max(a, floor);
  b = std::max(b, floor);
  return std::max(a, b) / std::min(a, b);
}

// Empty when no mass lies under the mask, so that the caller can pick its own fallback.
std::optional<float> CentreColumn(const awb::Histogram& histogram, const awb::WeightMap& mask) {
  awb::Centroid centroid;
  awb::ForEachBin(
      [&](int i, int column, int row) { centroid.Add(std::uint64_t{histogram[i]} * mask[i], column, row); });
  if (centroid.mass == 0) return std::nullopt;
  return static_cast<float>(centroid.doubleX) / 2 / centroid.mass;
}

}  // namespace

// Interpolates linearly between the nodes round the value, and holds the end weights outside them.
// With `daylightByLux`, 22.5 lies halfway between 15 and 30 and gives 0.425. A table needs at
// least two nodes, and neighbours at different positions, because their distance is the divisor.
float calculateWeightFromTuningTable(const Table& table, float value) {
  const int last = table.count - 1;
  int end = 1;
  while (end < last && !(value < table.x[end])) ++end;
  const float share = (Clamp(value, table.x[0], table.x[last]) - table.x[end - 1]) / (table.x[end] - table.x[end - 1]);
  return awb::Mix(table.weight[end - 1], table.weight[end], share);
}

// The histories keep their old contents, but a count of 0 hides them. The index must return to 0
// too, since `Summarise` expects the first two detections in slots 0 and 1.
void State::Restart() {
  newDetection = initialised = false;
  index = samples = 0;
  daylightProbability = secondConfidence = thirdConfidence = 0;
}

CAWBAFEPhotometerAssist::CAWBAFEPhotometerAssist(std::uint32_t platform) : tuning_(&photometerTuningParamsDefault) {
  static constexpr struct {
    eBoard board;
    eType type;
    const Tuning* tuning;
  } kBoards[] = {{eBoard::Zuvek, kGramovZuvek, &photometerTuningParamsGramovZuvek},
                 {eBoard::Board172, kGramovOrangeMask, &photometerTuningParamsGramovOrangeMask},
                 {eBoard::Board174, kSennik, &photometerTuningParamsSennik},
                 {eBoard::Board175, kGramovOrangeMask, &photometerTuningParamsGramovOrangeMask},
                 {eBoard::Parvo, kDefault, &photometerTuningParamsDefault},
                 {eBoard::Hemko, kDefault, &photometerTuningParamsDefault}};
  // A board without a row keeps the default tuning and the initial type.
  for (const auto& row : kBoards) {
    if (row.board != BoardDesignOf(platform)) continue;
    type_ = row.type;
    tuning_ = row.tuning;
  }
}

void CAWBAFEPhotometerAssist::Summarise(State& state) const {
  float c = state.valueC[0], b = state.valueB[0], lux = state.luxCode[0], d = state.valueD[0];
  if (state.samples == 2) {
    // Of the first detection only C is trusted.
    lux = state.luxCode[0] = state.luxCode[1];
    // The replacement is written back into the history, so later weighted sums and deviations no
    // longer see the first values either.
    b = state.valueB[0] = state.valueB[1];
    state.valueD[0] = state.valueD[1];
    // Zero selects the first weight of `daylightByD`. That is 1 in the default set but 0 in both
    // Gramov sets, where the second detection therefore just halves the earlier probability.
    d = 0;
    c = (state.valueC[0] + state.valueC[1]) / 2;
  } else if (state.samples >= Tuning::kTemporalWeights) {
    c = WeightedSum(state, state.valueC, *tuning_);
    b = WeightedSum(state, state.valueB, *tuning_);
    lux = WeightedSum(state, state.luxCode, *tuning_);
    d = WeightedSum(state, state.valueD, *tuning_);
  }
  state.summaryC = SummaryOf(state, state.valueC, c);
  state.summaryB = SummaryOf(state, state.valueB, b);
  state.summaryLux = SummaryOf(state, state.luxCode, lux);
  state.summaryD = SummaryOf(state, state.valueD, d);
}

// Compares the two newest samples and takes the stronger sign of change, in either direction.
float CAWBAFEPhotometerAssist::ChangeConfidence(const State& state) const {
  const auto change = [&](const Table& table, const State::History& history, float floor) {
    return Weight(table, Ratio(Sample(state, history, 0), Sample(state, history, 1), floor));
  };
  const float byLux = change(tuning_->changeByLuxRatio, state.luxCode, tuning_->luxFloor);
  const float byC = change(tuning_->changeByRatioC, state.valueC, tuning_->floorC);
  // Comparisons with NaN are false, so a NaN from C falls through to the lux. Testing `byC <
  // byLux` instead would return the NaN.
  return byLux <= byC ? byC : byLux;  // A table that gives no number for C leaves the lux to decide.
}

void CAWBAFEPhotometerAssist::updatePhotometerDetectionOutput(State& state) const {
  if (type_ == kNone) {
    state.daylightProbability = state.secondConfidence = state.thirdConfidence = 0;
    return;
  }
  const Tuning& tuning = *tuning_;
  // Counted before `Summarise`, which thus has at least one sample to divide by. The count stops
  // at the size of the ring.
  state.samples = std::min(state.samples + 1u, State::kSlots);
  Summarise(state);
  const State::Summary &c = state.summaryC, &b = state.summaryB, &lux = state.summaryLux, &d = state.summaryD;
  const bool hasHistory = state.samples >= Tuning::kTemporalWeights;

  float probability = Weight(tuning.daylightByC, c.weighted);
  // The very first detection is judged by C alone.
  if (state.samples > 1 || state.initialised) {
    probability = Weight(tuning.daylightByB, b.weighted) * Weight(tuning.daylightByLux, lux.weighted) * probability *
                  Weight(tuning.daylightByD, d.weighted);
  }
  float steady = 0;
  // Steadiness stays 0 until a third sample exists.
  if (hasHistory) {
    steady = Weight(tuning.steadyByB, b.weighted) * Weight(tuning.steadyByDeviationLux, lux.deviation) *
             Weight(tuning.steadyByC, c.weighted) * Weight(tuning.steadyByDeviationC, c.deviation) *
             Weight(tuning.steadyByD, d.weighted);
  }
  // Averaging with the previous result damps jumps: a first steadiness of 0.8 is reported as 0.4,
  // because the value before it was 0.
  if (state.initialised) {
    probability = (probability + state.daylightProbability) / 2;
    steady = (steady + state.secondConfidence) / 2;
  }
  const auto gated = [](float value, float threshold) { return value < threshold ? 0 : value; };
  state.daylightProbability = gated(probability, tuning.daylightThreshold);
  state.secondConfidence = gated(steady, tuning.secondThreshold);
  // Not averaged, so a change shows at once; anything below the threshold of 0.5 becomes 0.
  state.thirdConfidence = gated(hasHistory ? ChangeConfidence(state) : 0, tuning.thirdThreshold);
  // This type also needs evidence of flicker values, so its daylight stays 0 for the first two
  // detections. The scaled result is what the next detection averages with.
  if (type_ == kSennik) state.daylightProbability *= hasHistory ? WeightedSum(state, state.flickerEvidence, tuning) : 0;

  state.initialised = true;
  state.newDetection = false;
  // Must stay last: everything above finds the newest sample at `index`, and from here on it names
  // the slot for the next one.
  state.index = (state.index + 1) % State::kSlots;
}

float CAWBAFEPhotometerAssist::calcTemproalFilterForChromaHist(const State& state, const awb::Histogram& filtered,
                                                               const awb::Histogram& current,
                                                               const awb::WeightMap& mask, float previousLux, float lux,
                                                               float defaultCentre) const {
  const auto& factors = tfChromaHistTuningParamsDefault;
  const float change = Weight(tuning_->changeByLuxRatio, Ratio(previousLux, lux, tuning_->luxFloor));
  // An empty filtered histogram falls back to the default centre, and an empty current one to
  // `before`, which counts as no move.
  const float before = CentreColumn(filtered, mask).value_or(defaultCentre);
  const float now = CentreColumn(current, mask).value_or(before);
  const float byMove =
      before > now ? Weight(factors.byMoveToCold, before - now) : Weight(factors.byMoveToWarm, now - before);
  // The factors can exceed 1 together, hence the cap. Full steadiness without a move or change
  // gives 1.1 * 1 * 1.05 = 1.155, cut to 0.95. If the lux triples, the change is 0.8, its factor
  // 0.7, and the result about 0.81.
  return std::min(Weight(factors.bySteadiness, state.secondConfidence) * Weight(factors.byChange, change) * byMove,
                  tuning_->filterStrengthMax);
}
