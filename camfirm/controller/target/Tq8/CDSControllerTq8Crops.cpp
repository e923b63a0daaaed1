// The host's sizes and crops of the front-end scaler, the back-end scalers and the YCC output.

#include <algorithm>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/FESTAT/CFEStat.h"
#include "camfirm/service/CProcWindowService.h"

namespace {

constexpr char kLogSource[] = "controller/target/Tq8/CDSControllerTq8";
constexpr unsigned long kAlignment = 64;
constexpr sRectSize kEvenOrigin = {2, 2};

// Moves a rectangle into a picture, if there is one, and cuts it only if it is larger.
sBTRect MovedInto(sRectSize picture, const sBTRect& rect) {
  if (picture.width == 0 || picture.height == 0) return rect;
  const std::uint32_t width = std::min(rect.width, picture.width), height = std::min(rect.height, picture.height);
  return {std::min(rect.x, picture.width - width), std::min(rect.y, picture.height - height), width, height};
}

}  // namespace

// Beyond the front-end scaler's picture a back-end scaler would find nothing, and a later zoom would ask the sensor for
// pixels that it doesn't have.
void CDSControllerTq8::BackEndCropTake(sDSCChannelInfo& info, eBackEndOutput output, const sBTRect& crop) {
  const sRectSize picture = {info.fes.width, info.fes.height};
  const bool hasPicture = picture.width != 0 && picture.height != 0, isEmpty = crop.width == 0 || crop.height == 0;
  info.output[output].crop = MovedInto(picture, crop);
  info.preview.windowsChanged |= hasPicture && !isEmpty;
}

int CDSControllerTq8::BackEnd1xCropSet(sDSCChannelInfo& info, eBackEndOutput output, const sBTRect& crop) {
  info.output[output].crop1x = crop;
  return besProc_->Zoom1xCropSet(info.channel, &crop, output);
}

int CDSControllerTq8::StatisticsFollowCrop(const sDSCChannelInfo& info, eBackEndOutput index) {
  const sDSCOutput& output = info.output[index];
  CFEStat& statistics = *Extension(info).statistics;
  const sBTRect shown = dsc::InWholeFrame(info, output.crop);
  statistics.CropScaleWindowSet(static_cast<std::uint16_t>(output.width), static_cast<std::uint16_t>(output.height),
                                &shown, kApplyNow);
  const TileLayout tiles = TilesOver(info, dsc::PartOf(shown, Extension(info).grid.region));
  statistics.TileIntervalSet(tiles.width, tiles.height, kApplyNow);
  return statistics.ComponentRegionSet(CFESTAT_COMPONENT_TILES, &tiles.region, kApplyNow);
}

int CDSControllerTq8::ProcessFESSizeCommand(std::uint64_t channel, std::uint32_t width, std::uint32_t height) {
  if (width > UINT16_MAX || height > UINT16_MAX) return kFailed;
  sDSCChannelInfo& info = Channel(channel);
  sDSCFrontEndScaler& fes = info.fes;
  fes.width = static_cast<std::uint16_t>(width);
  fes.height = static_cast<std::uint16_t>(height);
  int result = bayerProc_->FSCLOutputSizeSet(channel, fes.width, fes.height);
  if (!info.flow.HasStarted()) result |= info.capture->FSCLSizeSet(channel, &fes.crop, fes.width, fes.height);

  for (const eBackEndOutput index : {OUTPUT_MAIN, OUTPUT_SCL1}) {
    sDSCOutput& output = info.output[index];
    if (!output.request.requested) {
      output.crop = {output.crop.x, output.crop.y, width, height};
      result |= BackEnd1xCropSet(info, index, {output.crop1x.x, output.crop1x.y, width, height});
    }
    if (!output.configured) {
      output.width = width;
      output.height = height;
    }
  }
  if (!info.ycc.request.requested) info.ycc.crop = {0, 0, width, height};

  if (const unsigned long stride = info.buffers.inputStride; stride != 0 && !info.flow.HasStarted()) {
    BufferInputConfigure(info);
    const unsigned long sizes[] = {stride * height, stride * height / 2};
    const unsigned long alignments[] = {kAlignment, kAlignment}, strides[] = {stride, stride};
    if (CBufferPoolDynamic* pool = info.pool[POOL_YCC_PROC_DMA]) pool->Configure(2, sizes, alignments, strides);
  }
  fes.cropActive = true;
  ProcWindowUpdate(info, 0, 1u << PROC_SIZE_FES);
  return result;
}

int CDSControllerTq8::ProcessFESCropCommand(std::uint64_t channel, const sCIspRect& crop) {
  sDSCChannelInfo& info = Channel(channel);
  sDSCFrontEndScaler& fes = info.fes;
  fes.crop1x = fes.crop = crop;
  int result = bayerProc_->FSCLCropSet(channel, &crop);
  result |= info.capture->Zoom1xFESCropSet(channel, &crop);
  fes.isCropped = true;
  WindowSwitchesSet(info);
  ProcWindowUpdate(info, 1u << PROC_CROP_FES, 0);
  if (!info.flow.HasStarted()) result |= info.capture->FSCLSizeSet(channel, &crop, fes.width, fes.height);
  Print("[%s] CH = 0x%x  FES CROP -> [%d, %d][%d, %d] sensor [%d, %d], FSCL output [%d, %d]\n", Name(),
        static_cast<unsigned>(channel), crop.x, crop.y, crop.width, crop.height, info.configuration.sensor.width,
        info.configuration.sensor.height, fes.width, fes.height);
  return result;
}

int CDSControllerTq8::ProcessBESCropCommand(std::uint64_t channel, const sCIspRect& crop, eBackEndOutput output) {
  FFW_ASSERT(output <= OUTPUT_SCL1);
  sDSCChannelInfo& info = Channel(channel);
  sBTRect& stored = info.output[output].crop;
  const sBTRect& sensor = info.configuration.sensor;
  Print("[%s] CH = 0x%x  BES[%d] CROP -> [%d, %d][%d, %d] within [%d, %d][%d, %d]  original crop = [%d %d %d %d]\n",
        Name(), static_cast<unsigned>(channel), output, crop.x, crop.y, crop.width, crop.height, sensor.x, sensor.y,
        sensor.width, sensor.height, stored.x, stored.y, stored.width, stored.height);
  const bool idle = !info.flow.HasStarted();
  int result = 0;
  if (crop != stored) {
    eStreamingMode mode = STREAMING_DMA_OTF;
    if (idle) {
      result |= info.capture->StreamingModeGet(channel, &mode, kApplyNow);
      result |= info.capture->StreamingModeSet(channel, STREAMING_STANDBY, kApplyNow);
    }
    BackEndCropTake(info, output, crop);
    UpdateFDCrop(info);
    if (!info.preview.outputsChanged) result |= CropRegionSet(info);
    if (idle) result |= info.capture->StreamingModeSet(channel, mode, kApplyNow);
    // The front end may pass on only a part of the frame, but the next zoom begins with the whole.
    const sBTRect whole = MovedInto(info.fes.WholeSize(), crop);
    result |= BackEnd1xCropSet(info, output, whole);
    ProcWindowUpdate(info, 1u << (PROC_CROP_MAIN + std::uint32_t{output}), 0);
    if (!idle && info.preview.scaler == output) result |= StatisticsFollowCrop(info, output);
  }
  return idle ? result | besProc_->ScalerCropSet(channel, &stored, output) : result;
}

int CDSControllerTq8::ProcessYCCCropCommand(std::uint64_t channel, const sCIspRect& crop) {
  sDSCChannelInfo& info = Channel(channel);
  sBTRect& stored = info.ycc.crop;
  Print("[%s] CH = 0x%x  YCC CROP -> [%d, %d][%d, %d]  original crop = [%d %d %d %d]\n", Name(),
        static_cast<unsigned>(channel), crop.x, crop.y, crop.width, crop.height, stored.x, stored.y, stored.width,
        stored.height);
  const bool changed = crop != stored, streams = info.flow.HasStarted();
  stored = crop;
  // A front end that passes on only a part of the frame may have to pass on another one now.
  if (changed && streams && info.fes.crop != info.fes.crop1x) return ZoomRepeat(info);
  int result = 0;
  if (changed) {
    ProcWindowUpdate(info, 1u << PROC_CROP_YCC, 0);
    result = info.capture->ProcWindowSizeSet(channel, PROC_WINDOW_YCC, &stored, nullptr);
  }
  return streams ? result : result | algoControl_->ClrProcCropSet(channel, &stored, ALGOCONTROL_FLOW_VIDEO);
}

void CDSControllerTq8::ComputeSinglePipelineMaxFESOutputSize(std::uint64_t channel) {
  sDSCChannelInfo& info = Channel(channel);
  const sRectSize size = dsc::MaxScalerSize(info);
  const CSystemConfigurator& board = *CSystemConfigurator::instance;
  info.fes.maxWidth = static_cast<std::uint16_t>(std::min<std::uint32_t>(size.width, board.MaxFESWidthGet()));
  info.fes.maxHeight = static_cast<std::uint16_t>(std::min<std::uint32_t>(size.height, board.MaxFESHeightGet()));
}

void CDSControllerTq8::OptimizeFESSize(std::uint64_t channel) {
  const sDSCChannelInfo& info = Channel(channel);
  if (!dsc::HasCropRequest(info)) return;
  const dsc::ScalerFit fit = dsc::FitScaler(info);
  ProcessFESSizeCommand(channel, fit.size.width, fit.size.height);
  ProcessFESCropCommand(channel, fit.crop);
  const std::uint32_t shift = info.fes.sideBySide;
  UpdateLTMParam(channel, {0, 0, std::uint32_t{info.fes.width} >> shift, std::uint32_t{info.fes.height} >> shift});
}

void CDSControllerTq8::ApplyFESAdjustment(std::uint64_t channel) {
  OptimizeFESSize(channel);
  const sDSCChannelInfo& info = Channel(channel);
  for (const eBackEndOutput output : {OUTPUT_MAIN, OUTPUT_SCL1}) {
    const sDSCCropRequest& request = info.output[output].request;
    if (request.requested)
      ProcessBESCropCommand(channel, dsc::RequestInScaler(info, request.area, kEvenOrigin), output);
  }
  if (!info.ycc.request.requested) return;
  const sRectSize unit = info.ycc.compressed ? dsc::kYCCCropUnit : kEvenOrigin;
  ProcessYCCCropCommand(channel, dsc::RequestInScaler(info, info.ycc.request.area, unit));
}
