/*
 * Picks the candidate gain maps that best even out the colour of the marked blocks, and multiplies
 * planes 2 and 3 of a shading profile by them. Profiles and grid come first, then
 * prepareThumbnailGainMaps samples the candidates, and SearchStart opens a search. ApplyALS2 runs
 * once a frame: it smooths the white point and the maps, scores candidates, takes a winner once
 * the list is done, and applies the maps. ApplyALS2BaseProfile reuses those maps for another
 * profile. A change of profiles or map columns sets mapState_ to kReset, which restarts the maps
 * from unit gain.
 */
#include "camfirm/drivers/Algorithm/3A/CAdaptiveLS2.h"

#include <algorithm>
#include <iterator>
#include <limits>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/math/Lookup.h"
#include "camfirm/drivers/Algorithm/3A/ALS2DefaultProfiles.h"

namespace {

constexpr std::uint32_t kFirstAdaptedPlane = 2;
constexpr std::uint32_t kCandidatesPerFrame = 3;
constexpr float kCoordinateMax = 64, kNoWhitePoint = 15.5f;
// Squared, so a candidate may lie up to 4 from the white point.
constexpr float kCandidateRadiusSquared = 16;
constexpr float kCoordinateSpeed = 32 / 256.0f;
constexpr float kMapKeepFactor = 248 / 256.0f;
constexpr unsigned kBasisBits = 47;

// Puts the block centres in sensor pixels; the pitch is the block size divided by the scale.
// Blocks of 80 at a scale of one half are 160 apart, with centres at 80, 240 and 400.
void CentresPlace(std::span<std::uint16_t> centres, std::uint32_t blockSize, std::uint32_t scale, std::uint8_t shift) {
  const std::uint64_t pitch = FixedRatio<16>(blockSize, ShiftRight(scale, shift));
  for (std::size_t i = 0; i < centres.size(); ++i) centres[i] = Saturate<std::uint16_t>(pitch * i + pitch / 2);
}

// Sample variance of ratio times gain over the marked blocks, from running sums. Products of 1, 2
// and 3 give (14 - 36 / 3) / 2 = 1. Fewer than two marked blocks give 0.
double MaskedVariance(const float* ratios, const std::uint8_t* mask, std::span<const std::uint16_t> gains) {
  double sum = 0, squares = 0;
  std::uint32_t count = 0;
  for (std::size_t block = 0; block < gains.size(); ++block) {
    if (!mask[block]) continue;
    const double corrected = ratios[block] * gains[block];
    sum += corrected;
    squares += corrected * corrected;
    ++count;
  }
  // Rounding must not turn a perfect candidate's variance into 0, which stands for no score.
  return count > 1 ? std::max((squares - sum * sum / count) / (count - 1), std::numeric_limits<double>::min()) : 0;
}

}  // namespace

// Index 0 is a real candidate, so an empty history has to hold another value.
CAdaptiveLS2::CAdaptiveLS2() { std::ranges::fill(history_, kNoCandidate); }

CAdaptiveLS2::~CAdaptiveLS2() { delete thumbnailMaps_; }

// Both (0, 0) and (15.5, 15.5) mean that there is no white point. Other equal coordinates are
// valid.
bool CAdaptiveLS2::Point::IsValid() const { return !(x == y && (x == 0 || x == kNoWhitePoint)); }

void CAdaptiveLS2::getALS2state(sALS2state* state) const {
  CAdaptiveLS::getALS2state(state);
  std::ranges::copy(history_, state->index);
  // Ages count from the frame of the oldest entry. With the counter at 500, the newest choice at
  // 480 and the oldest at 100, they begin with 400 and 380.
  for (std::size_t i = 0; i < std::size(state->age); ++i)
    state->age[i] = static_cast<std::int16_t>((i ? historyFrame_[i - 1] : frameCounter_) - historyFrame_[kHistory - 1]);
}

// A null or invalid record leaves the present profiles in use. If the copy turns out invalid, both
// flags drop and adaptation stops until SetCameraChannel makes the built-in profiles.
void CAdaptiveLS2::ProfileSet(const sCIspCmdChAls2ProfileSet* record) {
  if (!record || !record->profiles.IsValid()) return;
  profiles_ = record->profiles;
  // The host can write to its record while it is being copied.
  hasProfiles_ = profilesFromHost_ = profiles_.IsValid();
  ProfilesChanged();
}

void CAdaptiveLS2::SetCameraChannel(std::uint32_t channel, std::uint16_t width, std::uint16_t height,
                                    std::uint16_t stepX, std::uint16_t stepY, std::uint16_t columns,
                                    std::uint16_t rows) {
  width_ = width;
  height_ = height;
  stepX_ = stepX;
  columns_ = std::min<std::uint32_t>(columns, Profile::kColumnsMax);
  rows_ = std::min<std::uint32_t>(rows, Profile::kRowsMax);
  for (std::uint32_t row = 0; row < rows_; ++row) mapY_[row] = Saturate<std::uint16_t>(row * 2 * stepY);
  MapColumnsSet(columns_);
  if (!profilesFromHost_) ALS2DefaultProfilesMake(channel, profiles_);
  hasProfiles_ = true;
  ProfilesChanged();
}

// Everything that was derived from the profiles or the grid is computed again.
void CAdaptiveLS2::ProfilesChanged() {
  // Makes the next prepareThumbnailGainMaps sample again even if its arguments are unchanged.
  thumbnailReady_ = false;
  search_.state = kIdle;
  // Unless a candidate is fixed, ApplyALS2 now leaves the profile alone until SearchStart is
  // called.
  search_.ready = false;
  mapState_ = kReset;
}

// Places the map's columns on the calibration's grid. A narrower map takes every second grid
// column, held at the grid's edge: 9 columns on a grid of 16 lie at 0, 2 and so on to 14, then 15.
void CAdaptiveLS2::MapColumnsSet(std::uint32_t columns) {
  const std::uint32_t every = columns < columns_ ? 2 : 1;
  mapColumns_ = columns;
  for (std::uint32_t column = 0; column < columns; ++column)
    mapX_[column] = Saturate<std::uint16_t>(std::min(every * column, columns_ - 1) * 2 * stepX_);
  // The maps use mapColumns_ as their row length, so values kept from another width would belong
  // to the wrong nodes.
  mapState_ = kReset;
}

// Binary search for the first breakpoint above the position, held to the first and last intervals.
// With breakpoints 0, 100 and 200, position 150 gives nodes 1 and 2 with fraction 0.5, and 250
// gives the same nodes with 1.5. Fewer than two breakpoints give node 0.
CAdaptiveLS2::Interval CAdaptiveLS2::Locate(std::span<const std::uint16_t> breakpoints, float position) {
  if (breakpoints.size() < 2) return {};
  std::uint32_t low = 1, high = breakpoints.size() - 1;
  while (low < high) {
    const std::uint32_t middle = (low + high) / 2;
    if (breakpoints[middle] > position)
      high = middle;
    else
      low = middle + 1;
  }
  const float start = breakpoints[low - 1];
  return {low - 1, low, Quotient(position - start, breakpoints[low] - start)};
}

// Bilinear; it extrapolates outside the breakpoints.
template <typename From, typename To>
void CAdaptiveLS2::Resample(const From* from, std::span<const std::uint16_t> fromX,
                            std::span<const std::uint16_t> fromY, To* to, std::span<const std::uint16_t> toX,
                            std::span<const std::uint16_t> toY) {
  // The column intervals are the same for each row, so they are found once. `toX` must not be
  // longer than across_.
  for (std::size_t i = 0; i < toX.size(); ++i) across_[i] = Locate(fromX, toX[i]);
  for (const std::uint16_t position : toY) {
    const Interval y = Locate(fromY, position);
    const From *top = from + y.lower * fromX.size(), *bottom = from + y.upper * fromX.size();
    for (const Interval& x : std::span(across_, toX.size())) {
      const float value =
          Bilinear<float>(top[x.lower], top[x.upper], bottom[x.lower], bottom[x.upper], x.fraction, y.fraction);
      if constexpr (std::is_integral_v<To>)
        *to++ = Saturate<To>(value + 0.5f);
      else
        *to++ = value;
    }
  }
}

// Rebuilds one coarse map as the candidate's mean plus a weighted sum of basis maps, then
// resamples it at the given positions. It overwrites coarseMap_ and across_.
void CAdaptiveLS2::calcGainMap(std::uint32_t candidate, std::uint32_t map, std::span<const std::uint16_t> x,
                               std::span<const std::uint16_t> y, std::uint16_t* out) {
  const sALS2Profiles::Decomposition& parts = profiles_.maps[map];
  for (std::uint32_t point = 0; point < sALS2Profiles::kGridPoints; ++point) {
    __int128 sum = 0;
    for (std::size_t i = 0; i < std::size(parts.basis); ++i)
      sum += (std::int64_t{parts.offset} * 65536 + std::int64_t{parts.scale} * parts.basis[i][point]) *
             parts.weight[i][candidate];
    // Adding half of 2^47 before the shift rounds to nearest, so 1.5 times 2^47 becomes 2.
    const auto deviation =
        static_cast<std::int64_t>((sum * parts.amplitude + (std::int64_t{1} << (kBasisBits - 1))) >> kBasisBits);
    coarseMap_[point] = Saturate<std::uint16_t>(parts.mean[candidate] + deviation);
  }
  Resample(coarseMap_, profiles_.breakX, profiles_.breakY, out, x, y);
}

int CAdaptiveLS2::prepareThumbnailGainMaps(std::uint16_t width, std::uint16_t height, std::uint16_t blockWidth,
                                           std::uint16_t blockHeight, std::uint8_t shiftX, std::uint8_t shiftY,
                                           std::uint32_t scaleX, std::uint32_t scaleY) {
  const ThumbnailParams params = {width, height, blockWidth, blockHeight, shiftX, shiftY, scaleX, scaleY};
  if (thumbnailReady_ && params == thumbnailParams_) return 1;
  // Stored before the checks, but thumbnailReady_ stays false on failure, so a repeated call tries
  // again.
  thumbnailParams_ = params;
  thumbnailReady_ = false;
  blocksAcross_ = Quotient(width, blockWidth);
  blocksDown_ = Quotient(height, blockHeight);
  // A 1920 by 1080 frame in blocks of 60 by 45 gives 32 by 24 blocks, which just fits.
  if (!hasProfiles_ || Blocks() == 0 || blocksAcross_ > kBlocksAcrossMax || blocksDown_ > kBlocksDownMax) return 0;
  if (!thumbnailMaps_) thumbnailMaps_ = new ThumbnailMaps;
  if (!thumbnailMaps_) return 0;

  const std::span x(blockX_, blocksAcross_), y(blockY_, blocksDown_);
  CentresPlace(x, blockWidth, scaleX, shiftX);
  CentresPlace(y, blockHeight, scaleY, shiftY);
  for (std::uint32_t candidate = 0; candidate < profiles_.candidates; ++candidate)
    for (std::uint32_t map = 0; map < kMaps; ++map)
      calcGainMap(candidate, map, x, y, thumbnailMaps_->candidate[candidate][map]);
  thumbnailReady_ = true;
  return 1;
}

// Until a reset is carried out, applied_ can hold values of another grid, so unit gain is
// reported. Otherwise these are the applied gains themselves, without a reciprocal.
void CAdaptiveLS2::getInvThumbMap() {
  if (!thumbnailReady_) return;
  for (std::uint32_t map = 0; map < kMaps; ++map) {
    float* inverse = thumbnailMaps_->inverse[map];
    if (mapState_ == kReset || rows_ * mapColumns_ == 0)
      std::fill_n(inverse, Blocks(), kUnitMapGain);
    else
      Resample(applied_[map], MapX(), MapY(), inverse, {blockX_, blocksAcross_}, {blockY_, blocksDown_});
  }
}

std::span<const float> CAdaptiveLS2::InverseThumbMap(std::uint32_t map) const {
  return {thumbnailMaps_->inverse[map], Blocks()};
}

// A search in progress starts over. Its list and white point stay as earlier frames left them.
void CAdaptiveLS2::SearchStart(std::uint32_t exposure, std::uint16_t level) {
  search_.state = kSearching;
  search_.ready = true;
  search_.progress = 0;
  search_.exposure = exposure;
  search_.level = level;
}

// 0 stands for a candidate that is out of the question.
double CAdaptiveLS2::Score(std::uint32_t candidate, const Thumbnails& thumbnails) const {
  const float dx = FixedToFloat<sALS2Profiles::kCoordinateBits>(profiles_.x[candidate]) - search_.at.x;
  const float dy = FixedToFloat<sALS2Profiles::kCoordinateBits>(profiles_.y[candidate]) - search_.at.y;
  // Offsets of 3 and 2 give 13 and pass; 3 and 3 give 18 and fail. List A is exempt from this
  // test.
  const bool near = search_.at.IsValid() && dx * dx + dy * dy <= kCandidateRadiusSquared;
  if (!thumbnailReady_ || (!near && search_.list != kListA)) return 0;
  double score = 0;
  for (std::uint32_t map = 0; map < kMaps; ++map)
    score += MaskedVariance(thumbnails.ratio[map], thumbnails.mask[map],
                            {thumbnailMaps_->candidate[candidate][map], Blocks()});
  return score;
}

// Scores part of the current list and returns a choice only once the list is done. Eight
// candidates take three calls, of 3, 3 and 2. After a reset one call scores all that remain, even
// with no search running, so that the maps get a target at once.
std::int16_t CAdaptiveLS2::determineALSprofile(const Thumbnails& thumbnails) {
  const bool afterReset = mapState_ != kRunning;
  if (search_.state != kSearching && !afterReset) return kNoCandidate;
  const sALS2Profiles::List* list = search_.list == kListA   ? &profiles_.listA
                                    : search_.list == kListB ? &profiles_.listB
                                                             : nullptr;
  const std::uint32_t count = list ? list->count : profiles_.candidates;
  const auto candidateAt = [&](std::uint32_t place) { return list ? list->index[place] : place; };

  const std::uint32_t end = afterReset || fastMode_ ? count : std::min(search_.progress + kCandidatesPerFrame, count);
  for (; search_.progress < end; ++search_.progress)
    search_.scores[search_.progress] = Score(candidateAt(search_.progress), thumbnails);
  if (search_.progress < count) return kNoCandidate;

  search_.state = kChoosing;
  // Stays the result if no candidate has a score. Before the first choice this is kNoCandidate.
  std::int16_t choice = history_[0];
  double best = 0;
  for (std::uint32_t place = 0; place < count; ++place) {
    const double score = search_.scores[place];
    // The negated test also passes over NaN. Of equal scores the first in the list wins.
    if (!(score > 0) || (best > 0 && score >= best)) continue;
    best = score;
    choice = static_cast<std::int16_t>(candidateAt(place));
  }
  search_.progress = 0;
  search_.state = kIdle;
  return choice;
}

void CAdaptiveLS2::MapsReset() {
  for (auto& map : applied_) std::ranges::fill(map, kUnitMapGain);
  for (auto& map : target_) std::ranges::fill(map, kUnitMapGain);
  mapState_ = kJustReset;
}

// Smooths the white point and the maps by one frame. The first call after a reset takes the white
// point as it is.
void CAdaptiveLS2::Track(Point whitePoint) {
  if (mapState_ == kReset) {
    MapsReset();
    filtered_ = whitePoint;
    return;
  }
  // Moves an eighth of the way: from 20 towards 28 it reaches 21.
  filtered_ = filtered_.IsValid() ? Point{Lerp(filtered_.x, whitePoint.x, kCoordinateSpeed),
                                          Lerp(filtered_.y, whitePoint.y, kCoordinateSpeed)}
                                  : whitePoint;
  ++frameCounter_;
  // Before the first choice there is no target to approach. Later, a difference of 1024 shrinks by
  // 32 in its first frame.
  if (mapState_ != kRunning) return;
  for (std::uint32_t map = 0; map < kMaps; ++map)
    for (std::uint32_t node = 0; node < rows_ * mapColumns_; ++node)
      applied_[map][node] = Lerp(applied_[map][node], target_[map][node], 1 - kMapKeepFactor);
}

// An index outside the profiles, kNoCandidate included, leaves target_ as it was.
bool CAdaptiveLS2::TargetsCompute(std::int16_t index) {
  if (index < 0 || index >= profiles_.candidates) return false;
  for (std::uint32_t map = 0; map < kMaps; ++map) calcGainMap(index, map, MapX(), MapY(), target_[map]);
  return true;
}

void CAdaptiveLS2::ChoiceTake(std::int16_t index) {
  // If no branch matches, the list stays. With a low level, exposures between the two limits
  // therefore keep the earlier list, which prevents flipping at a single limit.
  if (search_.exposure >= profiles_.upperExposure)
    search_.list = kListA;
  else if (search_.level > profiles_.levelThreshold)
    search_.list = kListB;
  else if (search_.exposure < profiles_.lowerExposure)
    search_.list = kAllCandidates;

  const bool changed = index != history_[0];
  // A reset filled target_ with unit gain, so even an unchanged candidate must be computed again.
  if (changed || mapState_ != kRunning) TargetsCompute(index);
  if (!changed) return;
  std::shift_right(std::begin(history_), std::end(history_), 1);
  std::shift_right(std::begin(historyFrame_), std::end(historyFrame_), 1);
  history_[0] = index;
  historyFrame_[0] = frameCounter_;
}

void CAdaptiveLS2::MapsApply(Profile& profile, bool fixed, bool normalised, bool half) const {
  // halfALSC_ shifts by one, so the right half of the columns keeps its gains.
  const std::uint32_t rows = std::min<std::uint32_t>(profile.rows, rows_), columns = profile.columns >> halfALSC_;
  for (std::uint32_t map = 0; map < kMaps; ++map) {
    for (std::uint32_t row = 0; row < rows; ++row) {
      const auto gainAt = [&](std::uint32_t column) -> float {
        const std::uint32_t node = row * mapColumns_ + std::min(column, mapColumns_ - 1);
        return fixed || fastMode_ ? target_[map][node] : applied_[map][node];
      };
      for (std::uint32_t column = 0; column < columns; ++column) {
        // Odd columns lie between two nodes: column 5 averages nodes 2 and 3, while column 4 reads
        // node 2 twice.
        const float gain = half ? (gainAt(column / 2) + gainAt((column + 1) / 2)) / 2 : gainAt(column);
        std::uint16_t& value = profile.gains[kFirstAdaptedPlane + map][row * profile.columns + column];
        const std::uint32_t adapted = Saturate<std::uint16_t>(value * gain / kUnitMapGain + 0.5f);
        // Unit gain is the ceiling of a normalised profile and the floor of any other.
        value = normalised ? std::min(adapted, Profile::kUnitGain) : std::max(adapted, Profile::kUnitGain);
      }
    }
  }
}

void CAdaptiveLS2::ApplyALS2(std::uint32_t x, std::uint32_t y, std::int16_t index, Profile* profile,
                             const float* thumbA, const float* thumbB, const std::uint8_t* maskA,
                             const std::uint8_t* maskB, bool fixed, bool normalised) {
  if ((!fixed && !IsRunning()) || !hasProfiles_ || columns_ == 0 || profile->columns == 0) return;
  if (profile->columns != mapColumns_) MapColumnsSet(profile->columns);
  // A fixed candidate bypasses tracking and search, so the filtered white point and the frame
  // counter stand still.
  if (fixed) {
    if (TargetsCompute(index)) MapsApply(*profile, fixed, normalised, false);
    return;
  }

  Track({std::min(FixedToFloat<12>(x), kCoordinateMax), std::min(FixedToFloat<12>(y), kCoordinateMax)});
  if (!search_.ready) return;
  // The search after a reset runs in this same frame and needs its point now. Otherwise the point
  // follows only while idle, so one search compares its candidates with one point.
  if (mapState_ == kJustReset) search_.at = filtered_;
  const std::int16_t choice = determineALSprofile({{thumbA, thumbB}, {maskA, maskB}});
  if (search_.state == kIdle) search_.at = filtered_;
  if (choice != kNoCandidate) ChoiceTake(choice);
  mapState_ = kRunning;
  MapsApply(*profile, fixed, normalised, false);
}

// Neither tracks nor searches, so the maps do not advance twice in a frame.
void CAdaptiveLS2::ApplyALS2BaseProfile(std::int16_t index, Profile* profile, bool fixed, bool normalised, bool half) {
  if ((!fixed && !IsRunning()) || !hasProfiles_ || mapColumns_ == 0) return;
  // A profile of 33 columns needs maps of 17. ApplyALS2 must be given that width too, or the two
  // calls would keep resetting each other's maps.
  if (half && profile->columns / 2u + 1 != mapColumns_) MapColumnsSet(profile->columns / 2 + 1);
  if (fixed && !TargetsCompute(index)) return;
  if (!fixed && mapState_ == kReset) MapsReset();
  MapsApply(*profile, fixed, normalised, mapColumns_ < profile->columns);
}
