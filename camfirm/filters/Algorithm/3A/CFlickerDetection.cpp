/*
 * Decides from the row means of successive frames whether the light flickers at the mains
 * frequency that is not assumed. Process smooths the rows and subtracts them from the last
 * frame's, FindBands measures the gaps between sign changes, IsFlickering judges them, and
 * DetectFlickering gathers the verdicts in a score that finally switches the mode. The stored
 * rows, the score and the skip flag carry the history, so frames must come in order. Config has to
 * supply clock and line length first, as the expected bands derive from them.
 */
#include "camfirm/filters/Algorithm/3A/CFlickerDetection.h"

#include <algorithm>
#include <numeric>
#include <span>
#include <utility>

#include "camfirm/bases/sAEMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

namespace {

constexpr int kInitialCapacity = 120;
constexpr std::uint32_t kMainsLowHz = 50;
constexpr std::uint32_t kMainsHighHz = 60;
constexpr double kPeriodTolerance = 0.004;
constexpr std::int32_t kDiffDivisor = 2;

// How far the number of bands may lie below that of 50 Hz and above that of 60 Hz, and a band's width from the mean.
constexpr std::int32_t kCrossToleranceLow = 2;
constexpr std::int32_t kCrossToleranceHigh = 1;
constexpr std::int32_t kBandTolerance = 1;

constexpr std::uint32_t kScoreOne = 4096;
constexpr std::uint32_t kScoreHit = 4178;

// Light flickers twice per mains cycle, so at 50 Hz an exposure of 20000 microseconds spans 2
// periods. The tolerance is relative: 10030 gives 1.003 and passes, 10050 gives 1.005 and fails.
// An exposure that rounds to zero periods is refused.
bool IsWholePeriods(std::uint32_t microseconds, std::uint32_t mainsHz) {
  const double periods = microseconds * 1e-6 * 2 * mainsHz, whole = std::round(periods);
  return whole != 0 && std::abs(periods - whole) <= kPeriodTolerance * whole;
}

// Weights each row 1-2-1 with its neighbours, so 0, 8, 0 turns the middle into 4. `above` keeps
// the unsmoothed value of the row just overwritten. The first and last rows stay as they are.
void Smooth(std::span<std::uint32_t> rows) {
  std::uint64_t above = rows.empty() ? 0 : rows[0];
  for (std::size_t i = 1; i + 1 < rows.size(); ++i)
    above = std::exchange(rows[i], (rows[i] + (above + rows[i + 1]) / 2) / 2);
}

// The mean without the two extremes, if that leaves any.
std::int32_t TypicalWidth(std::span<const std::int32_t> bands) {
  const auto count = static_cast<std::int32_t>(bands.size());
  const std::int32_t sum = std::accumulate(bands.begin(), bands.end(), 0);
  // Widths 10, 11 and 30 give 11. The caller must rule out an empty span, which would divide by
  // zero.
  if (count < 3) return sum / count;
  const auto [narrowest, widest] = std::ranges::minmax(bands);
  return (sum - narrowest - widest) / (count - 2);
}

}  // namespace

CFlickerDetection::CFlickerDetection(const char* name, CObject* parent, eCAEAntiFlickeringMode mode, int threshold)
    : CObject(name, parent), m_eAntiFlickerMode(mode), m_nConsecutiveFrameThreshold(threshold) {
  Init(kInitialCapacity);
}

CFlickerDetection::~CFlickerDetection() { _ffwFree(prevRows_); }

int CFlickerDetection::Info() const {
  CObject::Info();
  outputter_("  m_eAntiFlickerMode=%d\n", m_eAntiFlickerMode);
  outputter_("  m_nConsecutiveFrameThreshold=%d, m_nNumConsecutiveFrames=%d\n", m_nConsecutiveFrameThreshold,
             m_nNumConsecutiveFrames);
  outputter_("  m_nToleranceValidFlickerBandCnt=%d\n", m_nToleranceValidFlickerBandCnt);
  outputter_("  m_bCheckFlickerDataValidForFrameCount=%d\n", m_bCheckFlickerDataValidForFrameCount);
  return 0;
}

void CFlickerDetection::Init(int rows) {
  _ffwFree(prevRows_);
  prevRows_ = static_cast<std::int32_t*>(_ffwMalloc(3 * sizeof(std::int32_t) * rows));
  // After a failed allocation the capacity is zero, so Process finds the next non-empty frame too
  // large and tries Init again.
  capacity_ = prevRows_ ? rows : 0;
  std::fill_n(prevRows_, 3 * capacity_, 0);
  rowDiff_ = prevRows_ + capacity_;
  bands_ = rowDiff_ + capacity_;
  bandCount_ = m_nNumConsecutiveFrames = 0;
  skipNext_ = true;
}

void CFlickerDetection::Config(std::uint32_t eitClock, std::uint32_t lineLength) {
  eitClock_ = eitClock;
  lineLength_ = lineLength;
}

void CFlickerDetection::Tune(const sAntiFlickerTuningParamters& params) {
  m_nConsecutiveFrameThreshold = params.consecutiveFrameThreshold;
  m_nToleranceValidFlickerBandCnt = params.toleranceValidFlickerBandCnt;
  m_bCheckFlickerDataValidForFrameCount = params.checkFlickerDataValid != 0;
}

std::uint32_t CFlickerDetection::MainsHz() const {
  return m_eAntiFlickerMode == kAntiFlicker50Hz ? kMainsLowHz : kMainsHighHz;
}

// Process calls this for frames that it does not store in `prevRows_`. The next difference would
// span that gap, so one frame has to refill the rows first.
void CFlickerDetection::Restart() {
  m_nNumConsecutiveFrames = 0;
  skipNext_ = true;
  score_ = kScoreMax;
}

std::uint32_t CFlickerDetection::Process(std::uint32_t* rows, int count, std::uint32_t lineSpan,
                                         const sAEMetaData* frame, std::uint32_t mainsHz) {
  if (count > capacity_) Init(count);
  const eCAEAntiFlickeringMode other = m_eAntiFlickerMode == kAntiFlicker50Hz ? kAntiFlicker60Hz : kAntiFlicker50Hz;
  const bool isForced = (mainsHz == kMainsLowHz || mainsHz == kMainsHighHz) && mainsHz != MainsHz();
  if (isForced) m_eAntiFlickerMode = other;
  if (isForced || count > capacity_ || !IsWholePeriods(frame->exposureTime, MainsHz())) {
    Restart();
    return MainsHz();
  }

  Smooth({rows, static_cast<std::size_t>(count)});
  for (int i = 0; i < count; ++i) {
    // The unsigned subtraction may wrap, and the cast restores the sign: 90 after 100 gives 5, and
    // 100 after 90 gives -5. Halving also turns a change of one into zero.
    rowDiff_[i] = static_cast<std::int32_t>(prevRows_[i] - rows[i]) / kDiffDivisor;
    prevRows_[i] = static_cast<std::int32_t>(rows[i]);
  }
  const stFlickDetectData_t data = {rows, count, lineSpan};
  if (!std::exchange(skipNext_, false) && DetectFlickering(&data)) m_eAntiFlickerMode = other;
  return MainsHz();
}

void CFlickerDetection::FindBands(int rows) {
  bandCount_ = 0;
  // Differences of 3, -2, -1, 4 cross zero after entries 0 and 2, which makes one band of width 2.
  // Rows outside the first and last crossing belong to no band.
  for (int i = 0, previous = -1; i + 1 < rows; ++i) {
    const bool crosses = (rowDiff_[i] > 0 && rowDiff_[i + 1] <= 0) || (rowDiff_[i] < 0 && rowDiff_[i + 1] >= 0);
    if (!crosses) continue;
    if (previous >= 0) bands_[bandCount_++] = i - previous;
    previous = i;
  }
}

// A frame with bands halves the score's distance from 1, and any other multiplies it by 1.75. From the start that takes
// nine frames in a row.
bool CFlickerDetection::DetectFlickering(const stFlickDetectData_t* data) {
  FindBands(data->count);
  bool valid = false;
  if (IsFlickering(data, valid)) {
    ++m_nNumConsecutiveFrames;
    // The distance from 1 starts at 36864. Eight halvings leave 144, which is still too much; the
    // ninth leaves 72, a score of 4168 and within kScoreHit.
    score_ = kScoreOne + (score_ - kScoreOne) / 2;
  } else if (valid || !m_bCheckFlickerDataValidForFrameCount) {
    m_nNumConsecutiveFrames = 0;
    score_ = std::min(kScoreOne + (score_ - kScoreOne) * 7 / 4, kScoreMax);
  }
  if (score_ > kScoreHit) return false;
  m_nNumConsecutiveFrames = 0;
  score_ = kScoreMax;
  return true;
}

bool CFlickerDetection::IsFlickering(const stFlickDetectData_t* data, bool& valid) const {
  const std::uint32_t lines50 = Quotient(eitClock_ / (2 * kMainsLowHz), lineLength_);
  const std::uint32_t lines60 = Quotient(eitClock_ / (2 * kMainsHighHz), lineLength_);
  // Each flicker period brings two crossings. For a span of 3000 lines and periods of 1000 and 833
  // lines the limits are 4 and 9, both excluded, so 5 to 8 bands are plausible.
  const std::int64_t tooFew = std::int64_t{Quotient(data->lineSpan, lines50)} * 2 - kCrossToleranceLow;
  const std::int64_t tooMany = std::int64_t{Quotient(data->lineSpan + lines60 / 2, lines60)} * 2 + kCrossToleranceHigh;
  valid = bandCount_ > tooFew && bandCount_ < tooMany;
  if (!valid || bandCount_ == 0) return false;

  const std::span<const std::int32_t> bands(bands_, bandCount_);
  const std::int32_t width = TypicalWidth(bands);
  const std::int64_t regular =
      std::ranges::count_if(bands, [width](std::int32_t band) { return std::abs(band - width) <= kBandTolerance; });
  const std::int64_t irregularMax = std::int64_t{m_nToleranceValidFlickerBandCnt} + (bandCount_ < 6 ? 1 : 2);
  if (regular < 1 || regular < bandCount_ - irregularMax) return false;
  if (regular * width >= data->count / 2) return true;
  // A short read-out shows only one whole band, which may be narrower than half the rows.
  const std::uint32_t otherLines = m_eAntiFlickerMode == kAntiFlicker50Hz ? lines60 : lines50;
  // Whole periods of the assumed frequency blur its own bands away, so a single band must be half
  // a period of the other one. With 1000 lines per period, 120 rows and a span of 1500 lines that
  // is 40 rows.
  const auto expected = static_cast<std::int32_t>(Quotient(otherLines / 2 * data->count, data->lineSpan));
  return bandCount_ == 1 && std::abs(width - expected) <= kBandTolerance;
}
