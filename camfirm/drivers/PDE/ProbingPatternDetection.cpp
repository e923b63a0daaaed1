#include "camfirm/drivers/PDE/ProbingPatternDetection.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/PDE/CameraGeometry.h"

using Image = ProbingPatternDetection::Image;
using FaceRoi = ProbingPatternDetection::FaceRoi;
using Result = ProbingPatternDetection::Result;
using namespace MathLibs;

namespace {

constexpr std::uint32_t kPositions = 10, kGroups = 108, kCodeWords = 32;
constexpr std::uint32_t kPatternTypes = 4, kProbingTypes = 2, kListsMax = 27;
constexpr double kSubpixels = 32;  // Spots and shifts are in 1/32 pixel.

namespace PpdParams {
constexpr float kImageMargin = 6;
constexpr double kShiftBias = 0.5;
constexpr double kPedestal = 50;
constexpr int kRingRadius = 4;
constexpr std::uint32_t kFaceDotLimit = 10;
constexpr double kDepthMin = 100, kDepthMax = 850;
constexpr double kBrightnessMin = -1.7;
constexpr std::uint32_t kHistoryNeeded = 50;
constexpr double kKernel[] = {0.007507200578551177, 0.035814850903780476,
                              0.17086309761388785};  // Corner, edge, middle.
constexpr double kKernelGain = 1.0 / 16;
}  // namespace PpdParams

// What a dot has in place of a score.
enum Unscored { kOutside = -2, kNoShift = -4, kMissing = -5, kImplausible = -6, kBeyondLimit = -7 };

// Of the 252 words with five of ten bits, in rising order, each book takes every seventh.
constexpr auto kCodeBooks = [] {
  std::array<std::array<std::uint16_t, kCodeWords>, kProbingTypes> books{};
  for (std::uint16_t word = 0, rank = 0; rank < 7 * kCodeWords; ++word) {
    if (std::popcount(word) != 5) continue;
    if (rank % 7 == 0 || rank % 7 == 3) books[rank % 7 != 0][rank / 7] = word;
    ++rank;
  }
  return books;
}();

bool IsOn(std::uint32_t word, std::uint32_t position) { return word >> (kPositions - 1 - position) & 1; }

// Reads a file from the front. After a read past its end it stays failed.
struct Reader {
  std::span<const std::uint8_t> rest;
  bool failed = false;

  std::span<const std::uint8_t> Take(std::size_t bytes) {
    failed |= bytes > rest.size();
    return failed ? rest.first(0) : std::exchange(rest, rest.subspan(bytes)).first(bytes);
  }
  template <typename T>
  T Get() {
    T value = 0;
    if (const auto bytes = Take(sizeof value); !failed) std::memcpy(&value, bytes.data(), sizeof value);
    return value;
  }
};

struct Spot {
  static constexpr std::uint16_t kNone = 0xffff;
  std::uint16_t x, y, unused;
};

struct ProbeHistory {
  static constexpr std::uint8_t kNoneDead = 255;
  static constexpr std::uint32_t kEntries = 100;

  void Append(std::span<const double> sums) {
    std::ranges::copy(sums, entries[(head + count) % kEntries]);
    count < kEntries ? ++count : head = (head + 1) % kEntries;
  }

  std::uint8_t deadPosition = kNoneDead;
  std::uint16_t count = 0;
  std::uint16_t head = 0;
  float entries[kEntries][kPositions];
};

// The median of the valid values in the 5 x 5 window, in pixels; NaN without any.
double WindowShift(const Image& map, std::int64_t column, std::int64_t row, double (*decode)(std::uint16_t)) {
  double values[25];
  std::size_t count = 0;
  for (std::uint64_t i = 0; i < std::size(values); ++i) {
    const std::uint64_t x = column - 2 + i % 5, y = row - 2 + i / 5;
    if (x >= map.width || y >= map.height) continue;
    const double value = decode(map.data[y * (map.pitch / 2) + x]);
    if (!std::isnan(value)) values[count++] = value;
  }
  return count ? ComputeMedian({values, count}) / kSubpixels : NAN;
}

double DxDecode(std::uint16_t word) { return word < 511 * kSubpixels ? word : NAN; }

double DyDecode(std::uint16_t word) {
  const int value = word & 0x1fff;
  return value > 0x1000 ? value - 0x2000 : value;
}

double Smoothed(const Image& image, std::int64_t column, std::int64_t row) {
  double sum = 0;
  for (std::uint64_t r = 0; r < 4; ++r) {
    for (std::uint64_t c = 0; c < 4; ++c) {
      const std::uint64_t x = column - 1 + c, y = row - 1 + r;
      if (x >= image.pitch / 2 || y >= image.height) continue;
      sum += PpdParams::kKernel[(r % 3 != 0) + (c % 3 != 0)] * PpdParams::kKernelGain *
             image.data[y * (image.pitch / 2) + x];
    }
  }
  return sum;
}

// The dot's brightness over that of a ring around it.
double Contrast(const Image& image, std::int64_t x, std::int64_t y) {
  using PpdParams::kRingRadius;
  double signal = 0, ring[8 * kRingRadius];
  std::size_t count = 0;
  for (int dy = -kRingRadius; dy <= kRingRadius; ++dy) {
    for (int dx = -kRingRadius; dx <= kRingRadius; ++dx) {
      const int distance = std::max(std::abs(dx), std::abs(dy));
      if (distance <= 1) signal += Smoothed(image, x + dx, y + dy);
      if (distance == kRingRadius)
        ring[count++] = Smoothed(image, std::max<std::int64_t>(x + dx, 0), std::max<std::int64_t>(y + dy, 0));
    }
  }
  return (signal / 9 - PpdParams::kPedestal) / (ComputeMedian(ring) - PpdParams::kPedestal);
}

// How much a contrast speaks for a lit dot, or against it.
double Evidence(double contrast) {
  if (contrast < 0.5) return 0;
  if (contrast < 0.92) return -3.4;
  if (contrast > 2.5) return 8;
  if (contrast > 1.2734) return 2 * contrast + 2.42;
  return 9 / (std::exp(-23.66 * (contrast - 1.0413)) + 1) - 4;
}

FaceRoi SearchRegion(FaceRoi roi, const Image& ir) {
  using PpdParams::kImageMargin;
  if (roi.kind == FaceRoi::kWholeImage)
    return {kImageMargin, kImageMargin, ir.width - kImageMargin, ir.height - kImageMargin, {}, roi.kind};
  if (roi.kind != FaceRoi::kFace) return roi;
  const float x = std::max(roi.x - 0.25f * roi.width, 1.0f), y = std::max(roi.y - 0.5f * roi.height, 1.0f);
  return {x,
          y,
          std::min<float>(roi.x + 1.25f * roi.width, ir.pitch / 2) - x,
          std::min<float>(roi.y + 1.6f * roi.height, ir.height) - y,
          {},
          roi.kind};
}

bool Within(double value, double start, double length, double margin) {
  return value >= std::trunc(start * kSubpixels - margin) &&
         value <= std::trunc((start + length) * kSubpixels + margin);
}

}  // namespace

double ComputeMedian(std::span<const double> values, int k) {
  std::array<double, 32> sorted;
  const std::size_t n = std::min(values.size(), sorted.size());
  std::ranges::partial_sort_copy(values, sorted);
  if (k < 0) return (sorted[(n - 1) / 2] + sorted[n / 2]) / 2;
  return k == 0 ? sorted[0] : (sorted[k - 1] + sorted[k]) / 2;
}

class ProbingPatternDetectionImpl : public ffwAllocated {
 public:
  struct Run {
    const Image& ir;
    const Image& dxMap;
    const Image& dyMap;
    FaceRoi region;
    std::uint32_t dotLimit;
    double dotScale;
    std::int32_t dxOffset;
    std::int32_t dyOffset;
    std::span<const std::uint8_t> spots;
    std::uint32_t probingType;
  };

  ProbingPatternDetectionImpl() {
    for (std::uint32_t type = 0; type < kProbingTypes; ++type)
      for (std::uint32_t word = 0; word < kCodeWords; ++word)
        for (std::uint32_t i = 0; i < kPositions; ++i)
          codeBooks_[type][word][i] = IsOn(kCodeBooks[type][word], i) ? 1 : -1;
  }

  bool SpotDBParse(Reader file);
  Result detect_internal(const Run& run);

  std::span<const std::uint8_t> spotLists[kPatternTypes][kListsMax];
  std::uint32_t listsPerType = 0;
  bool spotDbLoaded = false;
  const sCIspCmdChTolvinCalibration* calibration = nullptr;

 private:
  std::uint32_t ExpectedMask(std::uint32_t type) const {
    return patternWord_ >> kPositions * type & ((1 << kPositions) - 1);
  }
  double DotScore(const Run& run, std::uint32_t index, std::uint32_t& scored) const;
  double Depth(Point spot, double dx) const;
  bool doesMatchCodeWord(std::uint32_t type) const;
  bool tryDetectDeadEmitter(std::uint32_t type);
  void updateCodeBookWithDeadEmitters(std::uint32_t type);

  std::uint32_t patternWord_ = 0;
  std::uint32_t spotsPerGroup_ = 0;
  std::uint32_t expectedCodeWord_[kProbingTypes] = {};
  std::int8_t codeBooks_[kProbingTypes][kCodeWords][kPositions];
  double dotResults_[kPositions][kGroups];
  double positionSums_[kPositions];
  ProbeHistory histories_[kProbingTypes];
};

bool ProbingPatternDetectionImpl::SpotDBParse(Reader file) {
  for (auto& lists : spotLists) std::ranges::fill(lists, std::span<const std::uint8_t>());
  listsPerType = spotsPerGroup_ = 0;
  const auto version = file.Get<std::uint32_t>();
  if (version != 1 && version != 2) return false;
  patternWord_ = file.Get<std::uint32_t>();
  const auto blocks = file.Get<std::uint8_t>();
  if (blocks > kPatternTypes) return false;
  for (std::uint32_t block = 0; block < blocks; ++block) {
    const auto type = file.Get<std::uint32_t>();
    const auto lists = file.Get<std::uint8_t>();
    if (listsPerType == 0) listsPerType = lists;
    if (type >= kPatternTypes || lists > kListsMax || lists != listsPerType) return false;
    for (std::uint32_t list = 0; list < lists; ++list) {
      const auto spots = file.Get<std::uint16_t>();
      if (spotsPerGroup_ == 0) spotsPerGroup_ = spots / kGroups;
      spotLists[type][list] = file.Take(spots * sizeof(Spot));
    }
  }
  for (std::uint32_t type = 0; type < kProbingTypes; ++type) {
    expectedCodeWord_[type] = std::ranges::find(kCodeBooks[type], ExpectedMask(type)) - kCodeBooks[type].begin();
    if (expectedCodeWord_[type] == kCodeWords) return false;
  }
  return !file.failed;
}

// Triangulates a spot of the reference, in pixels, that the frame shows `dx` further right.
double ProbingPatternDetectionImpl::Depth(Point spot, double dx) const {
  const sCIspCmdChTolvinCalibration& c = *calibration;
  const Vector3 ray = {{c.ir.pixelSize * spot.x - c.proj.cx, c.ir.pixelSize * spot.y - c.proj.cy, c.proj.focal}};
  const Vector3 onPlane =
      ray * (c.refPlaneDist / Dot(Vector3::From(c.refPlaneNormal), ray)) - Vector3::From(c.refOrigin);
  const Vector3 p = Matrix3::From(c.refToCamRotation) * onPlane;
  const double seen = c.ir.pixelSize * (spot.x + dx + c.refPadLeft) - c.ir.cx;
  return c.ir.focal * (c.refToCamTranslation[0] * p[2] - c.refToCamTranslation[2] * p[0]) /
         (seen * p[2] - c.ir.focal * p[0]);
}

double ProbingPatternDetectionImpl::DotScore(const Run& run, std::uint32_t index, std::uint32_t& scored) const {
  constexpr double kReachX = 120 * kSubpixels, kReachY = 15 * kSubpixels;
  if (index >= run.spots.size() / sizeof(Spot)) return kMissing;
  Spot spot;
  std::memcpy(&spot, &run.spots[index * sizeof spot], sizeof spot);
  const FaceRoi& region = run.region;
  if (!Within(spot.x, region.x + calibration->refPadLeft, region.width, kReachX) ||
      !Within(spot.y, region.y, region.height, kReachY))
    return kOutside;
  if (spot.x == Spot::kNone) return kMissing;

  // The maps have half the grid's resolution, less a border.
  const Point pixel = {spot.x / kSubpixels, spot.y / kSubpixels};
  const double u = (pixel.x + 0.5) * run.dotScale * 0.5 - 3.5, v = (pixel.y + 0.5) * run.dotScale * 0.5 - 3.5;
  const std::uint64_t column = RoundAway<std::uint32_t>(u), row = RoundAway<std::uint32_t>(v);
  if (!(u > 1 && v > 1) || column + 1 >= std::min(run.dxMap.width, run.dyMap.width) ||
      row + 1 >= std::min(run.dxMap.height, run.dyMap.height))
    return kNoShift;
  const double dx =
      (WindowShift(run.dxMap, column, row, DxDecode) + run.dxOffset - PpdParams::kShiftBias) / run.dotScale;
  const double dy =
      (WindowShift(run.dyMap, column, row, DyDecode) + run.dyOffset - PpdParams::kShiftBias) / run.dotScale;
  if (std::isnan(dx) || std::isnan(dy)) return kNoShift;

  const double depth = Depth(pixel, dx);
  if (!(depth >= PpdParams::kDepthMin && depth <= PpdParams::kDepthMax)) return kImplausible;
  if (scored >= run.dotLimit) return kBeyondLimit;
  const double x = std::trunc(spot.x + kSubpixels * dx), y = std::trunc(spot.y + kSubpixels * dy);
  if (!Within(x, region.x, region.width, 0) || !Within(y, region.y, region.height, 0)) return kOutside;
  ++scored;
  return Contrast(run.ir, RoundAway(x / kSubpixels), RoundAway(y / kSubpixels));
}

Result ProbingPatternDetectionImpl::detect_internal(const Run& run) {
  const std::uint32_t type = run.probingType, firstPosition = type == 0 ? kPositions : 0;
  for (std::uint32_t position = 0; position < kPositions; ++position) {
    std::uint32_t scored = 0;
    for (std::uint32_t group = 0; group < kGroups; ++group)
      dotResults_[position][group] = DotScore(run, (firstPosition + position + spotsPerGroup_ * group) % 65536, scored);
  }
  for (std::uint32_t position = 0; position < kPositions; ++position) {
    if (std::ranges::none_of(dotResults_[position], [](double score) { return score > 0; })) return Result::kMismatch;
    positionSums_[position] = 0;
    for (const double score : dotResults_[position])
      if (score > 0) positionSums_[position] += Evidence(score);
  }

  const bool matches = doesMatchCodeWord(type) || (tryDetectDeadEmitter(type) && doesMatchCodeWord(type));
  histories_[type].Append(positionSums_);
  if (!matches) return Result::kMismatch;
  return ComputeMedian(positionSums_, kPositions - 2) >= PpdParams::kBrightnessMin ? Result::kFound : Result::kTooWeak;
}

// The expected word must correlate strictly better than every other.
bool ProbingPatternDetectionImpl::doesMatchCodeWord(std::uint32_t type) const {
  const auto correlation = [&](std::uint32_t word) {
    double sum = 0;
    for (std::uint32_t i = 0; i < kPositions; ++i) sum += positionSums_[i] * codeBooks_[type][word][i];
    return sum;
  };
  const double expected = correlation(expectedCodeWord_[type]);
  for (std::uint32_t word = 0; word < kCodeWords; ++word)
    if (word != expectedCodeWord_[type] && !(expected > correlation(word))) return false;
  return true;
}

// A position that should be lit, and has been in the darker half for a long time, is dead. Only one is accepted.
bool ProbingPatternDetectionImpl::tryDetectDeadEmitter(std::uint32_t type) {
  using PpdParams::kHistoryNeeded;
  ProbeHistory& history = histories_[type];
  if (history.deadPosition != ProbeHistory::kNoneDead || history.count < kHistoryNeeded) return false;
  double averages[kPositions] = {};
  for (std::uint32_t i = 0; i < kPositions; ++i) {
    for (std::uint32_t age = kHistoryNeeded; age > 0; --age)
      averages[i] += history.entries[(history.head + history.count - age) % ProbeHistory::kEntries][i];
    averages[i] /= kHistoryNeeded;
  }
  const double median = ComputeMedian(averages);
  for (std::uint8_t i = 0; i < kPositions; ++i) {
    if (!IsOn(ExpectedMask(type), i) || !(averages[i] < median)) continue;
    history.deadPosition = i;
    updateCodeBookWithDeadEmitters(type);
    return true;
  }
  return false;
}

void ProbingPatternDetectionImpl::updateCodeBookWithDeadEmitters(std::uint32_t type) {
  for (auto& word : codeBooks_[type]) word[histories_[type].deadPosition] = 0;
}

ProbingPatternDetection::ProbingPatternDetection() : impl_(new ProbingPatternDetectionImpl) {}
ProbingPatternDetection::~ProbingPatternDetection() { delete impl_; }

std::uint32_t ProbingPatternDetection::CodeWord(std::uint32_t probingType, std::uint32_t index) {
  return kCodeBooks[probingType][index];
}

bool ProbingPatternDetection::setSpotDB(const std::uint8_t* data, std::size_t size) {
  if (!impl_) return false;
  impl_->spotDbLoaded = false;
  return impl_->spotDbLoaded = impl_->SpotDBParse({{data, size}});
}

bool ProbingPatternDetection::setPceCalib(const sCIspCmdChTolvinCalibration* calibration, std::size_t size) {
  if (!impl_ || size != sizeof *calibration) return false;
  impl_->calibration = calibration;
  return true;
}

Result ProbingPatternDetection::detect(const Image& ir, const PCEDepthConfig* config, std::uint32_t patternType,
                                       std::uint32_t listIndex, std::uint32_t probingType, const Image& dxMap,
                                       const Image& dyMap, const FaceRoi& roi) {
  if (!impl_ || !impl_->spotDbLoaded || !impl_->calibration || listIndex >= impl_->listsPerType ||
      patternType >= kPatternTypes)
    return kNotReady;
  const auto spots = impl_->spotLists[patternType][listIndex];
  if (!spots.data()) return kNotReady;
  if (probingType >= kProbingTypes) return kBadProbingType;
  const bool sparse = patternType < 2;
  return impl_->detect_internal({.ir = ir,
                                 .dxMap = dxMap,
                                 .dyMap = dyMap,
                                 .region = SearchRegion(roi, ir),
                                 .dotLimit = roi.kind == FaceRoi::kFace ? PpdParams::kFaceDotLimit : kGroups,
                                 .dotScale = config   ? config->scale
                                             : sparse ? 0.8
                                                      : 1.0,
                                 .dxOffset = config   ? config->predOffsetX
                                             : sparse ? -60
                                                      : -72,
                                 .dyOffset = config ? config->predOffsetY : 0,
                                 .spots = spots,
                                 .probingType = probingType});
}
