/*
 * Picks the peaks from each spectrum that consume() gets and files them by the window's rate.
 * findPeaks() collects local maxima, sorts them by height, and of the six highest keeps those that
 * stand out enough from their feet on both sides. At 50 Hz, consume() also sums the roots of the
 * summed spectrum below and above 3 Hz.
 */
#include "sensfirm/Motion/Pelko/QvmPeakLists.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "sensfirm/Motion/Shared/QvmLogRing.h"

namespace {

void logUnexpectedRate() { QVM_LOG("Unexpected data rate!\n"); }

struct Maxima {
  std::array<std::size_t, 20> bins;
  std::size_t count = 0;
};

// Of maxima that lie close together only one is kept, and the later one must be clearly higher.
Maxima findMaxima(const QvmSpectrum& spectrum, std::size_t first, std::size_t end) {
  Maxima found;
  for (std::size_t bin = first; bin < end; ++bin) {
    const float value = spectrum[bin];
    // This reads from bin - 2 to bin + 1, so `first` must be at least 2 and `end` below the
    // spectrum's size.
    if (value < spectrum[bin - 1] || spectrum[bin + 1] > value || spectrum[bin - 2] > 1.2f * value) continue;
    std::size_t* const last = found.count ? &found.bins[found.count - 1] : nullptr;
    if (last && bin - *last <= 2) {
      // A kept maximum of 1 gives way to a close one above 1.11; of two equal neighbours the first
      // stays.
      if (spectrum[*last] < 0.9f * value) *last = bin;
    } else if (found.count < found.bins.size()) {
      found.bins[found.count++] = bin;
    }
  }
  return found;
}

std::size_t widestFoot(std::uint32_t rate) {
  if (rate == 50) return 3;
  if (rate == 25) return 4;
  if (rate != 100) logUnexpectedRate();
  return 1;
}

// Walks down one side of a peak until that levels out or rises again.
float footOf(const QvmSpectrum& spectrum, std::size_t peak, int direction, std::size_t reach) {
  std::size_t bin = peak;
  float steepest = 0;
  for (std::size_t step = 0; step < reach && bin + direction < spectrum.size(); ++step) {
    const float fall = spectrum[bin] - spectrum[bin + direction];
    if (fall < 0) break;
    bin += direction;
    // The bin is already taken when the slope levels out: 8, 5, 4.8 falls by 3 and then by 0.2, so
    // the foot is 4.8.
    if (fall < 0.1f * steepest) break;
    steepest = std::max(steepest, fall);
  }
  return spectrum[bin];
}

float sumOfRoots(const QvmSpectrum& spectrum, std::size_t first, std::size_t end) {
  float sum = 0;
  for (std::size_t bin = first; bin < end; ++bin) sum += std::sqrt(spectrum[bin]);
  return sum;
}

}  // namespace

QvmPeakList QvmPeakLists::findPeaks(const QvmSpectrum& spectrum, std::uint32_t rate, const Search& search) {
  const float width = QvmBinWidth(rate);
  // For 0.4 to 12 Hz at 50 Hz this searches bins 2 to 60: 0.4 / 0.195 rounds to 2, and 12 / 0.195
  // is cut to 61, the exclusive end.
  Maxima maxima = findMaxima(spectrum, std::max<std::size_t>(QvmRound<std::size_t>(search.low / width), 2),
                             std::min(QvmTruncate<std::size_t>(search.high / width), spectrum.size() - 2));
  const auto bins = std::span(maxima.bins).first(maxima.count);
  std::ranges::sort(bins, [&](std::size_t a, std::size_t b) {
    return spectrum[a] != spectrum[b] ? spectrum[a] > spectrum[b] : a < b;
  });

  QvmPeakList peaks;
  auto next = peaks.begin();
  const std::size_t widest = widestFoot(rate);
  // The cut to six comes before the test of prominence, so a candidate that fails shortens the
  // list and no seventh moves up.
  for (const std::size_t bin : bins.first(std::min(bins.size(), peaks.size()))) {
    const auto foot = [&](int direction) {
      // At most bin - 1 steps down end at bin 1, so the empty bin 0 isn't taken for a foot.
      return std::max(search.baseline, footOf(spectrum, bin, direction, std::min(bin - 1, widest)));
    };
    const float prominence = (spectrum[bin] - 0.5f * (foot(-1) + foot(1))) / spectrum[bin];
    if (prominence >= search.leastProminence) *next++ = {bin * width, spectrum[bin], prominence};
  }
  return peaks;
}

void QvmPeakLists::consume(const QvmSampleWindow& window, const QvmSpectra& spectra) {
  // A foot counts as at least the baseline, so a peak needs a magnitude of about 0.08 / 0.58 =
  // 0.14 on an axis and 0.12 / 0.58 = 0.21 in the sum.
  constexpr Search kInAxis{.low = 0.4f, .high = 12, .baseline = 0.08f, .leastProminence = 0.42f};
  constexpr Search kInSum{.low = 0.4f, .high = 12, .baseline = 0.12f, .leastProminence = 0.42f};
  Lists* const lists = window.rate == 100 ? &at100 : window.rate == 50 ? &at50 : window.rate == 25 ? &at25 : nullptr;
  if (!lists) return logUnexpectedRate();
  *lists = {};
  if (!window.samples.full()) return;  // the edge of the missing samples would give peaks
  for (std::size_t axis = 0; axis < 3; ++axis) lists->axes[axis] = findPeaks(spectra.axes[axis], window.rate, kInAxis);
  lists->summed = findPeaks(spectra.summed, window.rate, kInSum);
  if (lists != &at50) return;

  const auto binOf = [&](float hertz) { return QvmRound<std::size_t>(hertz / (window.rate * 0.5f / 127)); };
  // binOf(3) is 15 and binOf(9) is 46, so bins 2 to 15 stand against 16 to 45.
  lowEnergy = 0.25f * sumOfRoots(spectra.summed, 2, binOf(3) + 1);
  highEnergy = 0.25f * sumOfRoots(spectra.summed, binOf(3) + 1, binOf(9));
}
