/*
 * Takes the quantised feature planes of the face network through dequantising, a recurrent layer
 * and a linear projection, then lets the decoder find the faces and corrects their distances. The
 * stages hand over through matrices in the caller's state block, which also holds copies of the
 * weights and bins. A successful start must come before processing, and stopping makes further
 * frames be refused. Customisation can be replaced in between without touching the track.
 */
#include "camfirm/filters/DCN/modules/fd/FwDetectorFdPostProc.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/filters/DCN/modules/fd/MatrixKernels.h"

using fwdetector::kLogSource;
using fwdetector::Refuse;
using namespace FaceNetwork;

namespace {

using Weights = FwDetectorFdWeights;
constexpr std::uint32_t kHidden = Weights::kHidden;
constexpr auto Floats = FwDetectorBuffer::OfFloats;

}  // namespace

// The views point into the state, so start must copy the weights there first.
bool FwDetectorFdPostProc::startGru(FwDetectorFdPostProcState& state) {
  const auto w = [&](Weights::eGate gate) { return Floats(state.weights.input[gate], kFeatures, kHidden); };
  const auto u = [&](Weights::eGate gate) { return Floats(state.weights.recurrent[gate], kHidden, kHidden); };
  const auto b = [&](Weights::eGate gate) { return Floats(state.weights.bias[gate], 1, kHidden); };
  using enum Weights::eGate;
  return gru_.start({kGridWidth, kGridHeight, 1}, w(kReset), w(kUpdate), w(kCandidate), u(kReset), u(kUpdate),
                    u(kCandidate), b(kReset), b(kUpdate), b(kCandidate), Floats(state.gruScratch, kHidden, kHidden));
}

bool FwDetectorFdPostProc::start(const FwDetectorFdPostProcConfig& config, const FwDetectorOcStorage& storage,
                                 FwDetectorFdPostProcState& state, bool singleFrame, const sCIspFwDetectorFdFov& fov,
                                 SysPlatformId platform) {
  if (platform == 0) return Refuse("Unknown platform ID!\n");
  std::ranges::copy(config.version, version_);
  // With the weights and bins copied, the configuration need not outlive this call.
  state.weights = config.weights;
  state.bins = config.headBins;
  ocDisabled_ = config.ocDisabled != 0;
  dequantMin_ = config.dequantMin;
  dequantMax_ = config.dequantMax;
  channels_ = 0;
  for (const std::uint32_t size : config.headSize) channels_ += size;
  // The projection and the decoder's input have room for kChannelsMax channels a cell. Heads of 4,
  // 2, 52, 52, 72 and 52 need 234.
  if (channels_ > Weights::kChannelsMax) return Refuse("Scratch buffer overrun!\n");
  const std::uint32_t scored = config.headSize[kHeadBox] + config.headSize[kHeadScore];
  // The projection is packed in strips of rows, so the work can be split only between strips. Box
  // and score need 6 channels, which are rounded up to whole strips but never beyond the last
  // channel.
  scoredChannels_ = std::min(RoundUp(scored, kSdotStripRows), channels_);

  projection_ = Floats(state.weights.projection, channels_, kHidden);
  projectionBias_ = Floats(state.weights.projectionBias, 1, channels_);
  gruInput_ = Floats(state.gruInput, kGridHeight, kGridWidth * kFeatures);
  gruOutput_ = Floats(state.gruOutput, kGridHeight, kGridWidth * kHidden);
  decoderInput_ = Floats(state.decoderInput, kGridHeight, kGridWidth * channels_);
  if (!startGru(state)) return Refuse("FD GRU start failed!\n");

  FwDetectorFdDecoderConfig decoder{
      config.imageWidth,         config.imageHeight,        kInputWidth, kInputHeight, config.selectThreshold,
      config.sensitiveThreshold, config.candidateThreshold, {}};
  std::ranges::copy(config.headSize, decoder.headSize);
  const auto bins = [&](eFdHead head) {
    return Floats(state.bins.centers[head - kHeadPose0], 1, config.headSize[head]);
  };
  const FwDetectorBuffer scratch{&state.decoderScratch, 1, sizeof state.decoderScratch, sizeof state.decoderScratch,
                                 kFwDetectorFormatU8};
  // The bins of pose 1 go before those of pose 0. All have one type, so the compiler would not
  // notice a swap.
  if (!decoder_.start(decoder, bins(kHeadPose1), bins(kHeadPose0), bins(kHeadAngle), bins(kHeadDistance), scratch,
                      singleFrame, fov))
    return Refuse("FD decoder start failed!\n");
  setOnlineCustomization(storage);
  // Set last, so that after a failed start a new or stopped object still refuses frames.
  netOutputFormat_ = config.netOutputFormat;
  return true;
}

void FwDetectorFdPostProc::stop() {
  gru_ = {};
  decoder_.stop();
  gruOutput_ = decoderInput_ = {};
  netOutputFormat_ = kFwDetectorFormatUnknown;
}

// Storage that does not apply resets the correction to scale 1 and offset 0, which also undoes an
// earlier one.
void FwDetectorFdPostProc::setOnlineCustomization(const FwDetectorOcStorage& storage) {
  const bool applies = !ocDisabled_ && storage.status == 0 && storage.version == storage.kVersion;
  distanceScale_ = applies ? storage.distanceScale : 1;
  distanceOffset_ = applies ? storage.distanceOffset : 0;
}

// The network's output has a plane for each feature, while the recurrent layer wants each cell's features together.
void FwDetectorFdPostProc::dequantize(const FwDetectorBuffer& netOutput) {
  // Byte 0 becomes the minimum and 255 the maximum. With a range of 0 to 11.124813, byte 128
  // becomes about 5.584.
  const float scale = (dequantMax_ - dequantMin_) / 255;
  for (std::uint32_t feature = 0; feature < kFeatures; ++feature) {
    for (std::uint32_t row = 0; row < kGridHeight; ++row) {
      // The planes lie one below the other, so the caller must supply kFeatures * kGridHeight
      // rows.
      const auto* bytes = netOutput.Row<const std::uint8_t>(feature * kGridHeight + row);
      for (std::uint32_t column = 0; column < kGridWidth; ++column)
        gruInput_.Row(row)[column * kFeatures + feature] = scale * bytes[column] + dequantMin_;
    }
  }
}

// Most cells show no face. Of those the decoder reads only the score.
void FwDetectorFdPostProc::project(eCIspFwDetectorFdSensitivity sensitivity) {
  for (std::uint32_t row = 0; row < kGridHeight; ++row) {
    for (std::uint32_t column = 0; column < kGridWidth; ++column) {
      const float* hidden = gruOutput_.Row(row) + column * kHidden;
      float* cell = decoderInput_.Row(row) + column * channels_;
      const auto fill = [&](std::uint32_t first, std::uint32_t end) {
        const float* weights = projection_.Row(0) + first * kHidden;
        blaslite_lstm_sdot_arm64(kHidden, end - first, 1, weights, hidden, cell + first);
        for (std::uint32_t i = first; i < end; ++i) cell[i] += projectionBias_.Row(0)[i];
      };
      fill(0, scoredChannels_);
      // In other cells the later channels keep values from earlier frames, so the decoder must be
      // given this same sensitivity, or it could decode stale ones.
      if (decoder_.isCandidate(cell, sensitivity)) fill(scoredChannels_, channels_);
    }
  }
}

bool FwDetectorFdPostProc::process(FwDetectorBuffer netOutput, std::uint64_t timeCode,
                                   eCIspFwDetectorFdSensitivity sensitivity, sCIspFwDetectorFDResults& results) {
  // This comes before the checks and the decoder, so a refused frame still carries the settings,
  // and the checkpoint shows the track as it was before this frame.
  decoder_.describe(results.metaData);
  results.metaData.distanceScale = distanceScale_;
  results.metaData.distanceOffset = distanceOffset_;
  std::ranges::copy(version_, results.version);
  if (netOutputFormat_ != kFwDetectorFormatU8) {
    FFW_ERROR("Unsupported net output pixel format (%d)!\n", netOutputFormat_);
    return false;
  }
  if (netOutput.format != kFwDetectorFormatU8) {
    FFW_ERROR("Unexpected net output pixel format (%d)!\n", netOutput.format);
    return false;
  }

  dequantize(netOutput);
  if (!gru_.process(gruInput_, &gruOutput_)) return Refuse("GRU process failed!\n");
  project(sensitivity);
  // The decoder replaces the reported threshold with the one it used. Without candidates, the
  // configured one stays.
  if (!decoder_.process(&decoderInput_, timeCode, sensitivity, results, results.metaData.selectThreshold))
    return Refuse("FD decoder failed!\n");
  // The correction follows the smoothing, so the filters keep uncorrected distances and new
  // customisation does not disturb them. Scale 1.1 and offset 5 turn 300 into 335.
  for (sCIspFwDetectorFace& face : std::span(results.faces, results.faceCount))
    face.distance = distanceOffset_ + distanceScale_ * face.distance;
  return true;
}
