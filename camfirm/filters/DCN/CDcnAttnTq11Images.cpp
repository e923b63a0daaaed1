// What the attention filter does to an image before the networks get it. The vision pipe crops and resizes.

#include <algorithm>
#include <cstring>
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/filters/DCN/CDcnAttnTq11State.h"

using namespace AttentionFilter;
using namespace AttentionNetworks;
using AttentionModel::kTest;

namespace {

constexpr std::uint32_t kImage16Stride = kImageSide * sizeof(std::uint16_t);
constexpr std::uint32_t kImage16Bytes = kImageSide * kImage16Stride;

// Formats of an sCIspBuffer.
constexpr std::uint16_t kFormat14Bit = 5;
constexpr std::uint16_t kFormatPacked10Bit = 0x47;

sCIspBuffer Image16(std::uint64_t address) {
  return {
      .address = address, .width = kImageSide, .height = kImageSide, .stride = kImage16Stride, .format = kFormat14Bit};
}
FwDetectorBuffer Image16View(std::uint64_t address) {
  return {CDcnProcTq11::Cached(address), kImageSide, kImageSide, kImage16Stride, kFwDetectorFormatU16};
}

// A plane of the frame, without its first rows; null if the buffer is too small for it.
sCIspBuffer PlaneOf(const CBuffer* buffer, std::uint32_t width, std::uint32_t height, std::uint16_t format,
                    std::uint32_t skippedRows = 0) {
  const std::uint64_t stride = buffer->stride[0];
  const std::uint64_t lineBytes = format == kFormatPacked10Bit ? width * 10 / 8 : width * sizeof(std::uint16_t);
  if (stride < lineBytes || stride * (skippedRows + height) > buffer->size[0]) return {};
  return {.address = buffer->address[0] + skippedRows * stride,
          .width = width,
          .height = height,
          .stride = static_cast<std::uint32_t>(stride),
          .format = format};
}
sCIspBuffer SmallImageOf(const CBuffer* buffer) {
  const FwDetectorMtPreProcConfig& config = AttentionModel::kPreProcConfig;
  return PlaneOf(buffer, config.smallWidth, config.smallHeight, kFormat14Bit);
}

ResizeConfig ResizeOf(const FwDetectorCropResizeCfg& crop, const sCIspBuffer& input) {
  return {static_cast<std::uint16_t>(input.width),
          static_cast<std::uint16_t>(input.height),
          static_cast<std::uint16_t>(crop.destinationSize[0]),
          static_cast<std::uint16_t>(crop.destinationSize[1]),
          {crop.source[0], crop.source[1]},
          {crop.step[0], crop.step[1]},
          {crop.factor[0], crop.factor[1]},
          {crop.upscale[0], crop.upscale[1]}};
}

// Takes the vision pipe's statistics of a stored image.
CIspOperationVisPipeTq11::Statistics StatisticsOf(std::span<const std::uint16_t> samples,
                                                  const FwDetectorAdPreProcMmsCfg& window) {
  CIspOperationVisPipeTq11::Statistics statistics = {};
  for (const std::uint16_t sample : samples) {
    const std::uint64_t value = sample >> 2;
    if (value < window.lowest || value > window.highest) continue;
    ++statistics.count;
    statistics.sum += value;
    statistics.sumOfSquares += value * value;
  }
  return statistics;
}

}  // namespace

// Crops the face out of the full image, or out of the small one if it is large there, and takes the crop's statistics.
bool CDcnAttnTq11::FaceCrop(AttnFrameContext& context) {
  FwDetectorCropResizeCfg crop;
  FwDetectorAdPreProcMmsCfg window;
  bool fullRes;
  const sMetaData* meta = resource_->meta.view().meta;
  if (!meta || !resource_->algorithms->preProc.generateCropResizeMmsCfgs(context.face.box, fullRes, crop, window))
    return false;

  constexpr std::uint32_t kEmbeddedRows = 2;
  const CBuffer* raw = context.frame.buffers[VisionResizeSlot::kRaw];
  const bool isPacked = meta->rawPixelInfo.packing == FE_PACKED;
  const sCIspBuffer source = !fullRes   ? SmallImageOf(context.frame.buffers[VisionResizeSlot::kImage])
                             : isPacked ? PlaneOf(raw, kIRImageWidth, kIRImageHeight, kFormatPacked10Bit, kEmbeddedRows)
                                        : PlaneOf(raw, kIRImageWidth, kIRImageHeight, kFormat14Bit);
  if (!source.address) return false;

  const ProfiledScope timed(resource_->profile, kAttentionCrop, "AD Crop");
  using Operation = CIspOperationVisPipeTq11;
  Operation::Key& key = resource_->key;
  Operation::configReset(key);
  Operation::configRes(key, ResizeOf(crop, source), true);
  Operation::configMms(key,
                       {.start = 1 | window.x << 1 | window.y << 13,
                        .size = window.width | window.height << 12,
                        .validRange = window.lowest | std::uint32_t{window.highest} << 16},
                       true);
  if (fullRes && !control_->pdpDisabled && meta->pdpParams) PdpSet(*meta);

  Operation::Statistics& statistics = resource_->statistics;
  const sCIspBuffer results = {.address = reinterpret_cast<std::uint64_t>(&statistics)};
  const bool done = resource_->operation->setConfig(key) == 0 &&
                    resource_->operation->Operate(resource_->runtime, source, Image16(context.crop), &results) == 0;
  std::uint8_t* image = Cached(context.crop);
  InvalidateDataCacheRange(image, kImage16Bytes);
  if (!control_->bitExactTest) return done;
  std::memcpy(image, kTest.crop, sizeof kTest.crop);
  statistics = StatisticsOf(kTest.crop, window);
  return true;
}

// The pipe corrects the phase-detection pixels as the frame's own processing does.
void CDcnAttnTq11::PdpSet(const sMetaData& meta) {
  CIspHWRegConfigTq11* image = resource_->runtime.Image();
  CISPPDPDrvTq11& driver = *resource_->pdp;
  driver.PDPBypass(false);
  driver.PDPSetParams(*meta.pdpParams, 0, 0);
  driver.PDPSetBlackLevel(static_cast<std::int16_t>(meta.blackLevel));

  CIspOperationVisPipeTq11::Key::Pipe& pipe = resource_->key.pipes[1];
  for (std::uint32_t i = 0; i < std::size(pipe.tableRegisters); ++i)
    image->ReadRegValue(kPdpRegisters + 4 * i, pipe.tableRegisters[i]);
  const std::span gains(meta.pdpParams->gainTables[0], sizeof meta.pdpParams->gainTables / sizeof(std::uint32_t));
  std::ranges::copy(gains, pipe.table);
  pipe.tableWords = static_cast<std::uint32_t>(gains.size());
  pipe.usesTable = 1;
}

bool CDcnAttnTq11::PreProcessor(AttnFrameContext& context) {
  const ProfiledScope timed(resource_->profile, kAttentionPre, "AD PRE");
  if (context.faceIndex == kNoFace || !FaceCrop(context)) return false;
  const CDcnVUKMetaManager& manager = resource_->meta;
  if (control_->saveIntermediate)
    CDebugUtility::saveDebugFile(Cached(context.crop), kImage16Bytes, "FD-%llu/ad-resout-%03d.raw",
                                 static_cast<unsigned long long>(manager.outputPathUUID()), manager.frameId());

  const FwDetectorMtPreProc& preProc = resource_->algorithms->preProc;
  const CIspOperationVisPipeTq11::Statistics& statistics = resource_->statistics;
  float mean, stddev;
  FwDetectorMtPreProc::computeMeanStddev(statistics.count, statistics.sum, statistics.sumOfSquares, mean, stddev);
  const FwDetectorAdPreProcGocCfg normalisation = preProc.generateGocParam(mean, stddev, kFwDetectorFormatU8);
  preProc.rotateUpright(Image16View(context.crop), context.face.orientation, Image16View(context.upright));

  std::uint8_t* image = Cached(context.networkImage);
  std::uint8_t* attentionInput = Cached(context.attentionInput);
  const auto* upright = reinterpret_cast<const std::uint16_t*>(Cached(context.upright));
  for (std::uint32_t i = 0; i < kImageBytes; ++i) image[i] = normalisation.Apply(upright[i]);
  std::memcpy(attentionInput, image, kImageBytes);
  if (control_->bitExactTest) std::memcpy(image, kTest.image, kImageBytes);
  WriteBackDataCacheRange(image, kImageBytes);
  WriteBackDataCacheRange(attentionInput, kImageBytes);
  return true;
}

bool CDcnAttnTq11::OdPreProcessor(AttnFrameContext& context) {
  const VukAttnAlgoContainer& algorithms = *resource_->algorithms;
  if (algorithms.objectPostProc.config().output.format != kFwDetectorFormatS8) return false;
  const ProfiledScope timed(resource_->profile, kObjectPre, "OD PRE");
  FwDetectorCropResizeCfg resize;
  if (!algorithms.objectPreProc.process(resize)) {
    FFW_ERROR("FwDetectorOdPreProc::process failed!\n");
    return false;
  }
  const sCIspBuffer source = SmallImageOf(context.frame.buffers[VisionResizeSlot::kImage]);
  if (!source.address) return false;
  {
    const ProfiledScope cropTimed(resource_->profile, kObjectCrop, "OD CROP");
    CIspOperationVisPipeTq11::Key& key = resource_->key;
    CIspOperationVisPipeTq11::configReset(key);
    CIspOperationVisPipeTq11::configRes(key, ResizeOf(resize, source), true);
    if (resource_->operation->setConfig(key) != 0 ||
        resource_->operation->Operate(resource_->runtime, source, Image16(context.objectCrop), nullptr) != 0)
      return false;
  }

  const ProfiledScope shiftTimed(resource_->profile, kObjectShift, "OD SHIFT");
  constexpr std::uint16_t kLimit = 1 << 14;
  const auto* crop =
      static_cast<const std::uint16_t*>(InvalidateDataCacheRange(Cached(context.objectCrop), kImage16Bytes));
  std::uint8_t* input = Cached(context.objectInput);
  for (std::uint32_t i = 0; i < kImageBytes; ++i)
    input[i] = static_cast<std::uint8_t>(crop[i] < kLimit ? crop[i] >> 6 : 255);
  if (control_->bitExactTest) std::memcpy(input, kTest.objectInput, kImageBytes);
  WriteBackDataCacheRange(input, kImageBytes);
  if (control_->saveIntermediate) {
    const auto save = [&](const void* data, std::uint64_t size, const char* format) {
      const CDcnVUKMetaManager& manager = resource_->meta;
      CDebugUtility::saveDebugFile(data, size, format, static_cast<unsigned long long>(manager.outputPathUUID()),
                                   manager.frameId());
    };
    save(crop, kImage16Bytes, "FD-%llu/od-resout-%03d.raw");
    save(input, kImageBytes, "FD-%llu/od-netin-%03d.raw");
  }
  return true;
}
