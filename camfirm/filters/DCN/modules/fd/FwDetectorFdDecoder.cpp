/*
 * Scans the grid cells of the projected network output, decodes those that score high enough and
 * drops overlapping boxes. It then picks one face that lies in the image and the field of view,
 * and smooths it against the face of earlier frames. The start method fixes the channel offsets
 * and bins and must succeed before a frame is processed. The softmax results share one member
 * array, so each must be used before the next is made. The track and its filters are the only
 * state that one frame hands to the next, and a checkpoint can save and restore them.
 */
#include "camfirm/filters/DCN/modules/fd/FwDetectorFdDecoder.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorGeometry.h"
#include "camfirm/filters/DCN/modules/fd/MatrixKernels.h"
#include "camfirm/filters/DIDuv/cvsrc/BmMath.h"
#include "interproc/FaceNetworkFeatures.h"

using fwdetector::kLogSource;

namespace {

constexpr float kPi = 3.1415927f;
constexpr std::uint64_t kTrackTicksMax = 600'000;  // 100 ms of the ISP's time code.

}  // namespace

// Both limits belong to the smaller turn, so 45 is upright and -135 is kFaceTurnedNegative. The
// input is not wrapped: 350 would count as upside down.
eCIspFwDetectorFaceOrientation fwDetectorOrientationOf(float degrees) {
  if (std::abs(degrees) <= 45) return kFaceUpright;
  if (std::abs(degrees) <= 135) return degrees > 0 ? kFaceTurnedPositive : kFaceTurnedNegative;
  return kFaceUpsideDown;
}

bool FwDetectorFdDecoder::start(const FwDetectorFdDecoderConfig& config, FwDetectorBuffer pose1Bins,
                                FwDetectorBuffer pose0Bins, FwDetectorBuffer angleBins, FwDetectorBuffer distanceBins,
                                FwDetectorBuffer scratch, bool singleFrame, const sCIspFwDetectorFdFov& fov) {
  if (scratch.Bytes() < sizeof(Scratch)) {
    FFW_ERROR("scratchBuffer too small (%d < %d)!\n", scratch.Bytes(), int{sizeof(Scratch)});
    return false;
  }
  // The probability, sine and cosine arrays have kBinsMax entries, so a larger head would write
  // past them.
  if (std::ranges::max(config.headSize) > kBinsMax) return false;
  config_ = config;
  channels_ = 0;
  for (std::uint32_t head = 0; head < kFdHeads; ++head) {
    // The offsets are running sums: head sizes 4, 2, 52, 52, 72, 52 give offsets 0, 4, 6, 58, 110,
    // 182 and 234 channels a cell.
    headOffset_[head] = channels_;
    channels_ += config.headSize[head];
  }
  bins_[kHeadPose0] = pose0Bins;
  bins_[kHeadPose1] = pose1Bins;
  bins_[kHeadAngle] = angleBins;
  bins_[kHeadDistance] = distanceBins;
  for (std::uint32_t i = 0; i < config.headSize[kHeadAngle]; ++i) {
    cosines_[i] = std::cos(angleBins.Row(0)[i] * kPi / 180);
    sines_[i] = std::sin(angleBins.Row(0)[i] * kPi / 180);
  }
  singleFrameMode_ = singleFrame;
  fov_ = fov;
  scratch_ = static_cast<Scratch*>(scratch.data);
  endTrack();
  return true;
}

void FwDetectorFdDecoder::softmax(const float* cell, eFdHead head) {
  bmSoftmax({cell + headOffset_[head], config_.headSize[head]}, probabilities_);
}

// The mean of the bin centres, weighted by their probabilities, can fall between bins: 0.25 at
// -2.5 and 0.75 at 2.5 give 1.25.
float FwDetectorFdDecoder::expectation(const float* cell, eFdHead head) {
  softmax(cell, head);
  return bmVectorDotCore(probabilities_, bins_[head].Row(0), config_.headSize[head]);
}

float FwDetectorFdDecoder::score(const float* cell) {
  softmax(cell, kHeadScore);
  return probabilities_[1];
}

// The projection uses this same test to choose which cells to complete, so both must get the same
// sensitivity. With thresholds of 0.5952 and 0.35, a score of 0.4 passes only at high sensitivity.
bool FwDetectorFdDecoder::isCandidate(const float* cell, eCIspFwDetectorFdSensitivity sensitivity) {
  const float threshold = sensitivity == kFdSensitivityHigh
                              ? std::min(config_.candidateThreshold, config_.sensitiveThreshold)
                              : config_.candidateThreshold;
  return score(cell) >= threshold;
}

void FwDetectorFdDecoder::decode(const float* cell, std::uint32_t row, std::uint32_t column,
                                 sCIspFwDetectorFace& face) {
  // The smaller ratio fits the whole image into the network's input. Dividing by it leads back to
  // image pixels: at 0.5, a width of 64 becomes 128.
  const float scale = std::min(static_cast<float>(config_.netWidth) / config_.imageWidth,
                               static_cast<float>(config_.netHeight) / config_.imageHeight);
  const float* box = cell + headOffset_[kHeadBox];
  // The first two outputs shift the centre from the middle of the cell. The other two are the
  // size, all in network pixels.
  const float centerX = (column + 0.5f) * FaceNetwork::kCellWidth + box[0];
  const float centerY = (row + 0.5f) * FaceNetwork::kCellHeight + box[1];
  face.box = {(centerX - box[2] / 2) / scale, (centerY - box[3] / 2) / scale, box[2] / scale, box[3] / scale};
  face.pose[0] = expectation(cell, kHeadPose0);
  face.pose[1] = expectation(cell, kHeadPose1);
  face.distance = expectation(cell, kHeadDistance);

  // The angle's bins cover the full circle, so their mean is the circular one.
  softmax(cell, kHeadAngle);
  const std::uint32_t bins = config_.headSize[kHeadAngle];
  // Equal weights at 177.5 and -177.5 would average to 0, but their summed sines and cosines point
  // to 180 degrees.
  face.angle =
      std::atan2(bmVectorDotCore(probabilities_, sines_, bins), bmVectorDotCore(probabilities_, cosines_, bins)) * 180 /
      kPi;
  face.orientation = fwDetectorOrientationOf(face.angle);
}

// A candidate is compared only with faces already taken. If A overlaps B and B overlaps C, but A
// and C are apart, taking A drops B and still lets C in.
void FwDetectorFdDecoder::merge(std::uint32_t candidates, sCIspFwDetectorFDResults& results) {
  bmSort(std::span(scratch_->candidates, candidates), [](const auto& a, const auto& b) { return a.score < b.score; });
  std::ranges::fill(scratch_->accepted, 0);
  for (std::uint32_t i = 0; i < candidates && results.faceCount < kDetectorFacesMax; ++i) {
    const sCIspFwDetectorFace& candidate = scratch_->candidates[i];
    if (std::ranges::any_of(std::span(results.faces, results.faceCount),
                            [&](const auto& face) { return fwDetectorBoxesOverlap(face.box, candidate.box); }))
      continue;
    scratch_->accepted[results.faceCount] = i;
    results.faces[results.faceCount++] = candidate;
  }
}

bool FwDetectorFdDecoder::process(const FwDetectorBuffer* input, std::uint64_t timeCode,
                                  eCIspFwDetectorFdSensitivity sensitivity, sCIspFwDetectorFDResults& results,
                                  float& thresholdUsed) {
  std::memcpy(results.decoderVersion, fwDetectorVersion(), sizeof results.decoderVersion);
  results.faceCount = results.acceptedCount = 0;
  const bool sensitive = sensitivity == kFdSensitivityHigh;

  std::uint32_t candidates = 0;
  for (std::uint32_t row = 0; row < input->rows; ++row) {
    for (std::uint32_t column = 0; column < input->cols / channels_; ++column) {
      const float* cell = input->Row(row) + column * channels_;
      if (!isCandidate(cell, sensitivity)) continue;
      // One candidate too many fails the whole frame, with faceCount still 0.
      if (candidates == kCandidatesMax) {
        FFW_ERROR("FD decoder: too many candidates!\n");
        return false;
      }
      sCIspFwDetectorFace& face = scratch_->candidates[candidates++] = {};
      face.score = score(cell);
      decode(cell, row, column, face);
    }
  }
  if (candidates == 0) return true;
  merge(candidates, results);

  thresholdUsed = config_.selectThreshold;
  std::uint32_t primary = selectFace(results.faces, results.faceCount, thresholdUsed, results.acceptedCount);
  // The lower threshold is tried only when the normal one accepts no face, and the second pass
  // replaces acceptedCount.
  if (primary == results.faceCount && sensitive) {
    thresholdUsed = config_.sensitiveThreshold;
    primary = selectFace(results.faces, results.faceCount, thresholdUsed, results.acceptedCount);
  }
  // The faces stay listed without a selected one, and the next accepted face begins a new track.
  if (primary == results.faceCount) {
    endTrack();
    return true;
  }
  sCIspFwDetectorFace& face = results.faces[primary];
  face.selected = 1;
  if (singleFrameMode_) {
    face.newTrack = 1;
  } else {
    track(face, timeCode);
  }
  return true;
}

std::uint32_t FwDetectorFdDecoder::selectFace(const sCIspFwDetectorFace* faces, std::uint32_t count, float threshold,
                                              std::uint32_t& accepted) const {
  const auto isAccepted = [&](const sCIspFwDetectorFace& face) {
    const auto [x, y, width, height] = face.box;
    // A box partly outside still counts. At x = -50 a width of 50 ends at -1 and is out, while 51
    // reaches pixel 0 and is in.
    const bool inImage = width > 0 && height > 0 && x < config_.imageWidth - 1.0f && y < config_.imageHeight - 1.0f &&
                         x + width - 1 >= 0 && y + height - 1 >= 0;
    if (face.score < threshold || !inImage) return false;
    // A radius of 0 or less sets no limit. Otherwise half the box must lie in the circle: 4000
    // square pixels for a box of 100 by 80.
    return fov_.radius <= 0 ||
           width * height * 0.5f <=
               fwDetectorRectCircleIntersectArea(x, y, width, height, fov_.centerX, fov_.centerY, fov_.radius);
  };
  accepted = std::count_if(faces, faces + count, isAccepted);
  return std::find_if(faces, faces + count, isAccepted) - faces;
}

void FwDetectorFdDecoder::track(sCIspFwDetectorFace& face, std::uint64_t timeCode) {
  // The difference is unsigned, so a time code that steps back a little wraps to a huge value and
  // ends the track.
  if (trackValid_) elapsed_ = timeCode - lastTimeCode_;
  if (!trackValid_ || elapsed_ > kTrackTicksMax || !fwDetectorBoxesOverlap(face.box, previousFace_.box)) {
    endTrack();
    face.newTrack = 1;
  }
  face.pose[0] = pose_[0].filter(face.pose[0]);
  face.pose[1] = pose_[1].filter(face.pose[1]);
  face.angle = angle_.filter(face.angle);
  face.distance = distance_.filter(face.distance);
  face.filteredOrientation = fwDetectorOrientationOf(face.angle);
  // The box is not smoothed, so the next overlap test compares two decoded boxes.
  previousFace_ = face;
  trackValid_ = true;
  lastTimeCode_ = timeCode;
}

// The old face and time code stay stored, but track does not read them while trackValid_ is false.
void FwDetectorFdDecoder::endTrack() {
  trackValid_ = false;
  elapsed_ = 0;
  pose_[0].state.count = pose_[1].state.count = angle_.state.count = distance_.state.count = 0;
}

void FwDetectorFdDecoder::setSingleFrameMode(bool on) {
  if (on != singleFrameMode_) endTrack();
  singleFrameMode_ = on;
}

void FwDetectorFdDecoder::describe(sCIspFwDetectorFDDMetaData& metaData) const {
  metaData.selectThreshold = config_.selectThreshold;
  metaData.candidateThreshold = config_.candidateThreshold;
  metaData.singleFrame = singleFrameMode_;
  // The filters are listed by position here and read back by named index in resumeFromCheckpoint,
  // so the two orders must agree.
  metaData.checkpoint = {
      trackValid_, previousFace_, {}, {}, {pose_[0].state, pose_[1].state, angle_.state, distance_.state}};
  metaData.checkpoint.lastTimeCode = lastTimeCode_;
  metaData.checkpoint.elapsed = elapsed_;
}

// Call this after start, which would end the restored track. The configuration, field of view and
// frame mode are not restored.
void FwDetectorFdDecoder::resumeFromCheckpoint(const sCIspFwDetectorFdPostProcCheckpoint& checkpoint) {
  trackValid_ = checkpoint.trackValid != 0;
  previousFace_ = checkpoint.previousFace;
  lastTimeCode_ = checkpoint.lastTimeCode;
  elapsed_ = checkpoint.elapsed;
  pose_[0].state = checkpoint.filters[checkpoint.kPose0];
  pose_[1].state = checkpoint.filters[checkpoint.kPose1];
  angle_.state = checkpoint.filters[checkpoint.kAngle];
  distance_.state = checkpoint.filters[checkpoint.kDistance];
}
