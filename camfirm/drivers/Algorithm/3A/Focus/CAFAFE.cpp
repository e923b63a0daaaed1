// The focus driver's settings and inputs, and what its activities share.

#include "camfirm/drivers/Algorithm/3A/Focus/CAFAFE.h"

#include <algorithm>
#include <cmath>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FrameReadings.h"
#include "camfirm/drivers/Algorithm/3A/Focus/WindowSums.h"
#include "camfirm/service/CMotionService.h"

using namespace af;

namespace {

// Evenly spaced by 32, except that the last is 255, the largest value the type holds.
constexpr std::uint8_t kDefaultPositions[] = {0, 32, 64, 96, 128, 160, 192, 224, 255};
constexpr sFocusPeakTrackingSpeedTable kDefaultSpeeds;
constexpr MatrixFocusParameters kDefaultParameters;

enum eRoiType : std::int32_t { kRoiWeighted = 0, kRoiWholeMatrix = 1, kRoiFace = 2 };

float Diagonal(float width, float height) { return std::sqrt(width * width + height * height); }

}  // namespace

// The speed table and manualRequestId_ are set here because neither Reset nor Initialize touches
// them.
CAFAFE::CAFAFE(const char* name, CObject* parent)
    : CObject(name, parent), speedTable_(&kDefaultSpeeds), manualRequestId_(sAFMetaData::kNoRequest) {
  Reset();
}

int CAFAFE::Info() const {
  CObject::Info();
  outputter_("  position = %d, focus mode = %d, peak prediction = %d\n", position_, focusMode_, peakPrediction_);
  outputter_("  windows = %d, search positions = %d, long history = %d\n", configuredWindows_, searchCount_,
             history_.IsLong());
  outputter_("  one-shot state = %d, peak tracking state = %d, type = %d\n", oneShot_.state, tracker_.state,
             tracker_.type);
  return 0;
}

// Restores the settings and then, through Initialize, the running state. Equal weights make the
// weighted score a plain mean over the windows.
void CAFAFE::Reset() {
  std::ranges::fill(weights_, 255);
  for (auto& weights : jitterWeights_) std::ranges::fill(weights, 1.0f);
  earlyOut_ = {};
  configuredWindows_ = 0;
  SetSearchPosition(kDefaultPositions, std::size(kDefaultPositions));
  special_ = {};
  activity_ = previousActivity_ = 0;
  continuousFocus_ = false;
  search_.selectedWindow = search_.defaultOverride = WindowSearch::kNone;
  search_.fellBack = false;
  Initialize();
}

// Clears what focusing has accumulated but keeps the window weights, the search positions and the
// continuous-focus switch. search_.params does return to its defaults, so the matrix and tensor
// configurations have to be set again afterwards.
void CAFAFE::Initialize() {
  RecordClear(frame_);
  RecordClear(channelMeans_);
  RecordClear(normalised_);
  RecordClear(scan_);
  RecordClear(curves_);
  RecordClear(tracker_);
  RecordClear(vote_);
  RecordClear(settled_);
  RecordClear(search_.debug);
  history_.Clear(true);
  oneShot_ = {};
  jitter_ = {};
  steps_ = {};
  manual_ = follow_ = {};
  pdaf_ = {};
  focusObject_ = {};
  position_ = settledPosition_ = 0;
  expected_ = {};
  scanStartTime_ = scanEndTime_ = scanDurationUs_ = 0;
  blurObject_ = kWholeFrameObject;
  SetSlaveWindowID(kNoWindow);
  manualRequestEcho_ = sAFMetaData::kNoRequest;
  focusMode_ = 0;
  search_.params = kDefaultParameters;
  tracker_.probeStep = tracker_.step = 3;
  tracker_.climbStep = 6;
  tracker_.probe = -1;
}

// Only whether `length` is 0 matters: 0 frees the buffers and always succeeds, and anything else
// allocates, with the result passed on.
bool CAFAFE::AllocateAFHistoryBuffers(std::uint32_t length) {
  if (length != 0) return history_.Allocate();
  history_.Free();
  return true;
}

// Settings

void CAFAFE::SetWindowWeight(const std::uint8_t* weights) { std::copy_n(weights, kWindows, weights_); }
void CAFAFE::GetWindowWeight(std::uint8_t* weights) const { std::ranges::copy(weights_, weights); }

// Entries from `count` on keep their earlier weights. The first index is the measure by which Vote
// looks them up.
void CAFAFE::SetOneShotJitterWinWeights(const float* a, const float* b, std::uint32_t count) {
  std::copy_n(a, std::min(count, kWindows), jitterWeights_[0]);
  std::copy_n(b, std::min(count, kWindows), jitterWeights_[1]);
}

// A count of 0 or above kSteps is ignored without a report, and the earlier positions stay. An
// accepted list also becomes the current scan's plan.
void CAFAFE::SetSearchPosition(const std::uint8_t* positions, std::uint16_t count) {
  if (count == 0 || count > kSteps) return;
  searchCount_ = count;
  std::copy_n(positions, count, searchPositions_);
  SetScanPosition({positions, count});
}

// Copies without checking the length, so callers must pass no more positions than the arrays hold.
void CAFAFE::SetScanPosition(std::span<const std::uint8_t> positions) {
  scanCount_ = positions.size();
  std::ranges::copy(positions, plannedPositions_);
  std::ranges::copy(positions, scanPositions_);
}

void CAFAFE::GetSearchPosition(std::uint8_t* positions, std::uint16_t& count) const {
  count = searchCount_;
  std::copy_n(searchPositions_, count, positions);
}

bool CAFAFE::CanSetOneShotSearchPositions() const {
  return oneShot_.state == ONE_SHOT_IDLE || oneShot_.state == ONE_SHOT_REQUESTED;
}

void CAFAFE::EnableContinuousFocus(bool on) {
  continuousFocus_ = on;
  if (!on) ResetPdafState(PDAF::Status::kNotAvailable);
}

void CAFAFE::MatrixModeConfigSet(const sAFMatrixModeConfig& config) {
  // Assigns only the base part of the parameters, so what TensorModeConfigSet has stored stays as
  // it is.
  static_cast<sAFMatrixModeConfig&>(search_.params) = config;
}

void CAFAFE::TensorModeConfigSet(const TensorParameters& params, std::span<const std::uint8_t> positions) {
  // Cut to kSteps first, so that the count, the copy and the differences all describe the same
  // list.
  positions = positions.first(std::min<std::size_t>(positions.size(), kSteps));
  static_cast<TensorParameters&>(search_.params) = params;
  search_.params.searchPositionCount = positions.size();
  std::ranges::copy(positions, search_.params.searchPositions);
  diff1d(positions, search_.params.positionDifferences);
}

bool CAFAFE::IsMatrixSearch() const {
  return focusMode_ == kMatrixMode && slaveWindow_ == kNoWindow && !special_.hasSingle;
}

std::int32_t CAFAFE::GetSingleAFRoiType() {
  // A weight of 0 takes a window out of the score, so a single one is enough for the result to be
  // no longer the whole matrix.
  const bool wholeMatrix = IsMatrixSearch() && std::ranges::count(weights_, 0) == 0;
  return wholeMatrix ? kRoiWholeMatrix : special_.hasSingle ? kRoiFace : kRoiWeighted;
}

// Inputs

void CAFAFE::SetStats(const _FE_3A_Stats_Tq11* primary, const _FE_3A_Stats_Tq11*, const sFEStatsSections& sections) {
  // Only pointers are kept, so the statistics have to stay in place while this frame is processed.
  stats_ = primary;
  windowStats_ = sections.afWindows;
  tileStats_ = sections.denseAf;
  // Without tiles the span has length 0, which makes RawBrightness loop over nothing.
  pictureStats_ = {sections.tiles, sections.tiles ? primary->tileSize / sizeof(_TILE_Stat_Elem) : 0};
  // A window whose size is all zero counts as not configured.
  configuredWindows_ = kWindows - std::ranges::count(primary->afWindowSize, sFEStatsSize{});
  special_ = {.hasSingle = HasFace(*primary),
              .single = primary->faceAfWindowIndex,
              .hasDesignated = primary->floatWindowSize.Word() != 0,
              .designated = primary->floatWindowIndex};
}

// The mean of the first green channel over all samples, with the ISP gain taken out. The gain has
// 8 fraction bits: a mean of 200 at a gain of 512 gives 100.
float CAFAFE::RawBrightness(const sMetaData& meta) const {
  std::uint64_t sum = 0, samples = 0;
  for (const _TILE_Stat_Elem& tile : pictureStats_) {
    sum += tile.G[0];
    samples += tile.N[0];
  }
  return Quotient(Quotient<float>(sum, samples), meta.ae.ispGain / 256.0f);
}

// A window's score is the mean response of the two gradient filters for each pixel. A face window stands alone.
void CAFAFE::ComputeWeightedAFScore(const sAFHostSections& host, const sMetaData&, bool, bool, bool) {
  std::uint64_t sum = 0, totalWeight = 0;
  frame_.usedCount = frame_.designated.weighted = frame_.slave.weighted = 0;
  RecordClear(frame_.usedScores);
  for (std::uint32_t window = 0; window < kWindows; ++window) {
    const sFEStatsSize size = stats_->afWindowSize[window];
    // With a face window, every other window scores 0 and drops out of the mean.
    const bool takesPart = size.Word() != 0 && (!special_.hasSingle || window == special_.single);
    const std::uint64_t gradients = WindowSums(windowStats_[window]).Gradients();
    // The shift by 12 leaves fraction bits for the two divisions, so small scores do not all round
    // to 0.
    const std::uint64_t score = takesPart ? Quotient(Quotient(gradients >> 16 << 12, size.height), size.width) : 0;
    if (window == special_.designated) frame_.designated.weighted = score;
    // The designated window's score is kept apart, in frame_.designated, and does not enter the
    // weighted mean.
    frame_.used[window] = takesPart && window != special_.designated;
    if (host.af) host.af->windowScores[window] = frame_.used[window] ? score : 0;
    if (!frame_.used[window]) continue;
    // usedScores is packed, so its index is a window's place among those used, not its number.
    frame_.usedScores[frame_.usedCount++] = score;
    sum += score * weights_[window];
    totalWeight += weights_[window];
  }
  frame_.whole.weighted = Quotient(sum, totalWeight);
  ScoresFinish(host.af);
}

void CAFAFE::ScoresFinish(sCIspMetaDataSharedAF* host) {
  // Steps beyond kReportedSteps are not recorded; the scan itself goes on.
  if (scan_.stepCount < kReportedSteps) scan_.scores[scan_.stepCount] = frame_.whole;
  // Set after the window scores have been filled in.
  if (host) host->written = 1;
}

// The face's tiles are used once it is about twelve of the grid's cells across.
bool CAFAFE::decideAFTile4FD(bool enable) const {
  // The index is checked here because the next statement uses it to read the face's window.
  if (!enable || stats_->denseRoiValid[kFaceObject] != 1 || special_.single >= kWindows) return false;
  const sFEStatsSize face = stats_->afWindowSize[special_.single];
  // The factor 0.9 allows a tenth less than twelve. For cells of 30 x 40, whose diagonal is 50,
  // the face's diagonal must reach 540.
  return Diagonal(face.width, face.height) >= Diagonal(stats_->denseTileWidth, stats_->denseTileHeight) * 12 * 0.9f;
}

bool CAFAFE::decideBlurMDataValid(const sMetaData& meta) const {
  // A blur measurement counts only if it was taken at the lens position that is the present
  // target.
  return blurResult_ && blurResult_->config.lensPosition == meta.af.targetPosition;
}

void CAFAFE::SetBlurMObjectIdForAf() {
  blurObject_ = BLURM_DEFAULT;
  // The level indexes roiSets below, so a level out of range leaves the default object.
  if (!blurResult_ || blurResult_->config.useLevel >= kBlurMLevels) return;
  const sBlurMConfig& config = blurResult_->config;
  const std::uint32_t* measured = config.roiSets[config.useLevel].enable;
  // The face is tested last and therefore wins if both objects were measured.
  if (config.isTTF && measured[BLURM_TTF] == 1) blurObject_ = BLURM_TTF;
  if (config.isFD && measured[BLURM_FD] == 1) blurObject_ = BLURM_FD;
}

// What the activities share

void CAFAFE::ActivitiesEnd() {
  oneShot_.state = ONE_SHOT_IDLE;
  oneShot_.scanning = oneShot_.flash = false;
  tracker_.state = TRACKING_IDLE;
  follow_.state = kMoveIdle;
  expected_ = {};
  ResetPdafState(PDAF::Status::kNotAvailable);
}

void CAFAFE::AbortFocus() {
  ActivitiesEnd();
  scanEndTime_ = IspTimeCodeGet();
}

void CAFAFE::GravityRecord(std::uint32_t step) {
  if (step < kGravitySteps && CMotionService::instance)
    CMotionService::instance->GetGravityByTs(0, &scan_.gravity[step], false);
}

void CAFAFE::MaxAngleRecord(std::uint32_t steps) {
  // No more than kGravitySteps samples were recorded, however many steps the scan had.
  scan_.maxAngle = GetMaxGravityAngle({scan_.gravity, std::min(steps, kGravitySteps)});
}

void CAFAFE::PositionList(std::uint16_t position) {
  if (scan_.stepCount < kSteps) scan_.positions[scan_.stepCount] = position;
}

// A search that follows a single curve ends at its peak, so nothing that it has seen there was sharper. A face that
// appears begins another curve.
void CAFAFE::ExpectationRaise(Scores FrameScores::*source) {
  if (IsMatrixSearch()) return;
  // A change of source starts again from 0, since scores from different curves cannot be compared.
  const std::uint64_t before = source == expected_.source ? expected_.score : 0;
  expected_ = {source, std::max(before, (frame_.*source).weighted)};
}

// One that weighs several windows may decide for another position. The scan's nearest one tells what to expect there.
void CAFAFE::MatrixExpectationSet() {
  const Positions positions = MeasuredPositions();
  const auto distance = [this](std::uint16_t position) { return AbsoluteDifference(position, position_); };
  // If two positions are equally near, the earlier one in the scan is taken. For an empty scan the
  // index is 0, but the check below keeps it from being used.
  const std::size_t nearest = std::ranges::min_element(positions, {}, distance) - positions.begin();
  expected_ = {CurveSource(), positions.empty() ? 0 : curves_.curve[nearest].weighted};
}

bool CAFAFE::HasSubjectMoved() const {
  constexpr std::uint64_t kLeastPercent = 80;
  // Multiplied out to stay in integers. With 1000 expected, a score of 799 means movement and 800
  // does not. An expected score of 0 never reports any.
  return (frame_.*expected_.source).weighted * 100 < expected_.score * kLeastPercent;
}

void CAFAFE::FocusObjectRecord() {
  focusObject_ = {special_.single, stats_->faceAfWindowSize.width, stats_->faceAfWindowSize.height};
}

Scan CAFAFE::ScanOf(Positions positions, bool edgeReject) const {
  return {history_, frame_, positions, weights_, edgeReject, oneShot_.flash, special_.hasSingle};
}

// A face's window votes alone. In the blur measure a face is a single tile, so the whole frame's tiles vote with it,
// and it takes the last of the sixteen places.
void CAFAFE::Vote(bool blurM, int step, Undefined undefined) {
  const bool face = blurM && blurObject_ == kFaceObject;
  // The scores are packed, so the face's window has to be found by its place.
  const std::uint32_t firstWindow = special_.hasSingle ? frame_.singlePlace : 0;
  std::uint32_t voters = blurM                ? frame_.blurTileCount[blurObject_]
                         : special_.hasSingle ? std::min(frame_.usedCount, 1u)
                                              : frame_.usedCount;
  // With sixteen tiles in the whole frame the sum of 17 is cut back to 16, and the face replaces
  // the last tile.
  if (face) voters = std::min(voters + frame_.blurTileCount[kWholeFrameObject], kTiles);

  RecordClear(vote_);
  for (std::uint32_t voter = 0; voter < voters; ++voter) {
    const bool isFace = face && voter == kTiles - 1;
    const std::uint32_t object = face && !isFace ? kWholeFrameObject : blurObject_, tile = isFace ? 0 : voter;
    for (std::uint32_t measure : {0, 1}) {
      const auto at = [&](std::uint32_t probe) {
        const DetailScores& scores = history_.Probe(probe);
        return blurM ? scores.blur[object].tile[tile][measure]
                     : static_cast<double>(scores.windows.filter[firstWindow + voter][kMainFilters[measure]]);
      };
      // The slope through three probes that lie `step` apart. It is kept for each voter as well as
      // counted.
      const double gradient = vote_.gradients[measure][voter] = NormalisedSlope(at(0), at(1), at(2), step, step);
      // A slope that is not a number fails every comparison and would always count as falling, so
      // the caller chooses its side. A slope of exactly 0 counts as rising.
      const bool rises = std::isnan(gradient) ? undefined == Undefined::kRises : gradient >= 0;
      (rises ? vote_.rising : vote_.falling)[measure] += jitterWeights_[measure][voter];
    }
  }
}

// A valid position still counts as doubtful if the search had to fall back.
bool CAFAFE::IsDoubtful(std::uint16_t position) const { return !IsValidResult(position) || search_.fellBack; }

// With `retry`, a doubtful result is averaged with that of the whole frame, and an invalid one is replaced by it.
std::uint16_t CAFAFE::BlurPosition(const Scan& scan, bool retry) {
  const std::uint16_t first = search_.tensorFocusLensPositionBlurM(blurObject_, scan);
  // Has to be asked before the second search, because the answer depends on search_.fellBack.
  if (!retry || !IsDoubtful(first)) return first;
  const std::uint16_t second = search_.tensorFocusLensPositionBlurM(kWholeFrameObject, scan);
  // A doubtful 100 and a whole-frame result of 140 give 120.
  return IsValidResult(first) ? (first + second) / 2 : second;
}

// The other windows and tiles show the background, so a face is only left if its curve has no peak at all.
bool CAFAFE::IsFacePosition(std::uint16_t position) const { return IsValidResult(position) && search_.hasPeak; }

// The whole frame's tiles are searched only after the face's own tiles have failed.
std::uint16_t CAFAFE::FacePosition(const Scan& scan) {
  const std::uint16_t position = search_.tensorFocusLensPositionAFTiles(kFaceObject, scan);
  return IsFacePosition(position) ? position : search_.tensorFocusLensPositionAFTiles(kWholeFrameObject, scan);
}

// All windows decide where the single curve has no certain peak.
std::uint16_t CAFAFE::SinglePositionOrAll(std::uint16_t peak, const Scan& scan) {
  // A face has to meet only the looser test here, so a fallback alone does not hand the decision
  // to the other windows.
  const bool usable = special_.hasSingle ? IsFacePosition(peak) : !IsDoubtful(peak);
  // The search over all windows needs the long history. Without it the given peak is returned even
  // if it is not usable.
  return usable || !history_.IsLong() ? peak : search_.tensorFocusLensPosition(scan);
}

// `curve` must have an entry for each position, in the same order. The scores are gathered in the
// member weightedCurve_, so each call overwrites the curve of the previous one.
std::uint16_t CAFAFE::WeightedPeak(const Scores* curve, Positions positions) {
  std::ranges::transform(curve, curve + positions.size(), weightedCurve_, &Scores::weighted);
  return PeakPredict({weightedCurve_, positions.size()}, positions);
}
