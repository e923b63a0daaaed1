// Digital zoom: maps factors to the chain of crops, and hands that to capture and to the statistics.

#include <algorithm>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/sZoomParam.h"
#include "camfirm/common/controller/target/commands/SessionRecords.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CropInPicture.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/CProcWindowService.h"

namespace {

// Turns zoom factors from the host into crops for the sensor, the front-end scaler and the
// back-end outputs. One factor for all outputs goes through ProcessZoomCommand and ChannelZoom,
// separate factors per output through ProcessMulitCamZoomCommand and its groups. On both paths a
// mapping method fills an sDSCCrops, CropsAdopt makes it the channel's state and describes it for
// capture, and the statistics follow after capture has been updated. The requested factors are
// stored as pending before mapping, since mapping may limit them and ZoomRepeat needs them later.
constexpr std::uint32_t k1x = kZoom1x;
constexpr double kOne = kZoom1x;
constexpr std::uint32_t kChipWithoutSideBySideZoom = 9;
constexpr std::uint64_t kBootArgZoomGroups = 16;
// PROC_CROP_MAIN_AUX is missing here on purpose of the single-factor path; the per-output path
// adds its bit.
constexpr std::uint32_t kZoomCrops = 1u << PROC_CROP_SENSOR | 1u << PROC_CROP_FES_ALIGN | 1u << PROC_CROP_FES |
                                     1u << PROC_CROP_MAIN | 1u << PROC_CROP_SCL1 | 1u << PROC_CROP_YCC;

bool FrontEndZooms(const sDSCChannelInfo& info) {
  // Where this is false, the back end does the zooming and the front end just has to enclose its
  // crops.
  return info.fes.cropActive && !(info.fes.sideBySide && ChipIDGet() == kChipWithoutSideBySideZoom);
}

dsc::SensorCropRules CropRules(const sDSCChannelInfo& info, CSensorTuningParam& tuning, std::uint16_t zoom,
                               bool reconfigure) {
  // A reconfiguration lifts the rule that the sensor crop stays, so that a new crop can be chosen
  // once.
  dsc::SensorCropRules rules = {.keep = info.zoom.option.keepSensorCrop && !reconfigure};
  tuning.SensorCropLimitGet(info.configuration.selected, info.configuration.rawWidth, info.configuration.rawHeight,
                            zoom, &rules.maxX, &rules.maxY);
  return rules;
}

// All crops are filled in, but the mask tells the service which of them to take.
void ProcWindowCropsSet(const sDSCChannelInfo& info, const sDSCCrops& crops, std::uint32_t mask) {
  sProcWindowRect windows;
  windows.crop[PROC_CROP_SENSOR] = crops.sensor;
  windows.crop[PROC_CROP_FES_ALIGN] = crops.fesAlign;
  windows.crop[PROC_CROP_FES] = crops.fes;
  windows.crop[PROC_CROP_MAIN] = crops.bes[OUTPUT_MAIN];
  windows.crop[PROC_CROP_SCL1] = crops.bes[OUTPUT_SCL1];
  windows.crop[PROC_CROP_YCC] = crops.ycc;
  windows.crop[PROC_CROP_MAIN_AUX] = crops.window[OUTPUT_MAIN];
  CProcWindowService::instance->ProcWindowSet(
      static_cast<std::uint8_t>(info.channel), 0, &windows, nullptr, false, mask, 0, VISION_PIPE_DEFAULT,
      PDE_PIPELINE_DEFAULT, {.sbs = info.fes.sideBySide, .doubleWidth = info.fes.sideBySideShift != 0});
}

// The zoom that a chain of crops gives an output: the smaller of its two directions.
std::uint32_t AchievedZoom(const sDSCChannelInfo& info, const sDSCCrops& crops, std::uint32_t output) {
  // Multiplies the front end's zoom by the back end's in fixed point. A front crop of half its 1x
  // width gives 2x, and a back crop of 1600 out of 2000 gives 1.25x, together 2.5x. Adding k1x / 2
  // rounds to the nearest step.
  const auto total = [&](std::uint32_t sBTRect::*length) {
    const std::uint32_t front = Quotient(info.fes.crop1x.*length * k1x, crops.fes.*length);
    return (Quotient(info.output[output].crop1x.*length * k1x, crops.bes[output].*length) * front + k1x / 2) / k1x;
  };
  return std::min(total(&sBTRect::width), total(&sBTRect::height));
}

// Makes the crops the channel's, and describes them for capture.
void CropsAdopt(sDSCChannelInfo& info, const sDSCCrops& crops, std::uint16_t stillZoom, bool sensorMayChange,
                const std::uint16_t (&achieved)[2], sZoomParam* param) {
  sDSCZoom& zoom = info.zoom;
  // The number rises with each adoption, so two updates of a channel carry different numbers.
  param->sequence = ++zoom.sequence;
  std::ranges::copy(achieved, param->achievedZoom);
  // From here on, channel state and capture parameters are assigned together. A crop written to
  // just one of them would let later mappings start from something capture does not have.
  param->sensorCrop = zoom.sensorCrop = crops.sensor;
  zoom.cascadeImage = crops.size[OUTPUT_MAIN];
  param->fesAlign = info.fes.align = crops.fesAlign;
  param->fesCrop = info.fes.crop = crops.fes;
  if (!info.fes.cropActive) {  // The scale stays, because the back end's crops count the scaler's pixels.
    const sDSCFrontEndScaler& fes = info.fes;
    // The size shrinks with the crop: at 1x 4000 pixels scaled to 2000, a crop of 3000 gives 1500.
    // This needs the new crop from above and must precede the copy into fesSize.
    info.fes.width = Saturate<std::uint16_t>(Quotient(fes.crop.width * fes.size1x.width, fes.crop1x.width));
    info.fes.height = Saturate<std::uint16_t>(Quotient(fes.crop.height * fes.size1x.height, fes.crop1x.height));
  }
  param->fesSize = {info.fes.width, info.fes.height};
  // These are the main and the SCL1 output. The capture output is not in this loop, because the
  // mapping computes no crop for it.
  for (std::uint32_t i = 0; i < 2; ++i) {
    param->besCrop[i] = info.output[i].crop = crops.bes[i];
    param->outputWindow[i] = dsc::OutputWindow(info.output[i], crops.residual[i], zoom.residualOutput);
  }
  // The capture output keeps its crop, and its window is derived from the full still zoom instead
  // of a residual.
  const sDSCOutput& still = info.output[OUTPUT_CAPTURE];
  param->besCrop[OUTPUT_CAPTURE] = still.crop;
  param->outputWindow[OUTPUT_CAPTURE] = dsc::OutputWindow(still, stillZoom, zoom.residualOutput);
  param->yccWindow = crops.ycc;
  param->yccCaptureWindow = info.ycc.captureCrop;
  param->cascadeSub = zoom.cascadeSub;

  sZoomParam::Updates& update = param->update;
  // The sensor crop is sent when it is free to move, or on a first start or reconfiguration, and
  // then only if one of the two options allows it.
  update.sensorCrop =
      (sensorMayChange || !zoom.option.keepSensorCrop) && (zoom.option.enable || zoom.option.sensorCrop);
  update.fesAlign = update.fesCrop = update.besCrop = update.yccWindow = true;
  if (!zoom.cascade) return;
  param->cascade = update.cascadeSize = update.cascadeWindow = true;
  // The capture entries are written after the copies, because that output takes no part in the
  // cascade and shows its full size.
  std::ranges::copy(crops.size, param->cascadeSize);
  std::ranges::copy(crops.window, param->cascadeWindow);
  param->cascadeSize[OUTPUT_CAPTURE] = {still.width, still.height};
  param->cascadeWindow[OUTPUT_CAPTURE] = {0, 0, still.width, still.height};
}

// The crop that the statistics follow, in the front-end scaler's output.
sBTRect StatisticsCrop(const sDSCChannelInfo& info, const sDSCCrops& crops) {
  if (info.reprocess.cropMode == CROP_YCC) return crops.ycc;
  if (info.reprocess.cropMode != CROP_SCL1) return crops.bes[OUTPUT_MAIN];
  const sBTRect& scl1 = crops.bes[OUTPUT_SCL1];
  // In a cascade, the SCL1 crop is first taken back through the main output's size and crop, so
  // that the result counts in the same pixels as the other cases.
  return info.zoom.cascade ? CropInPicture(scl1, crops.size[OUTPUT_MAIN], crops.bes[OUTPUT_MAIN]) : scl1;
}

}  // namespace

void CDSControllerTq8::Set1xZoomFactor(std::uint64_t channel) {
  sDSCChannelInfo& info = Channel(channel);
  const sBTRect raw = {0, 0, info.configuration.rawWidth, info.configuration.rawHeight};
  info.zoom.sensorCrop = info.fes.align = raw;
  // A side-by-side shift of 1 halves the width, while the height stays whole.
  info.fes.crop1x = info.fes.crop = {0, 0, raw.width >> info.fes.sideBySideShift, raw.height};
  std::ranges::fill(info.zoom.pending, kZoom1x);
  info.capture->Zoom1xFESCropSet(channel, &info.fes.crop1x);
  // Capture has the 1x front-end crop by now. The back-end crops already in the channel become the
  // 1x references that later zooms are measured against.
  for (const eBackEndOutput output : {OUTPUT_MAIN, OUTPUT_SCL1})
    BackEnd1xCropSet(info, output, info.output[output].crop);
}

void CDSControllerTq8::MapZoomFactor(std::uint64_t channel, std::uint16_t zoom, bool reconfigure, sDSCCrops* crops) {
  const sDSCChannelInfo& info = Channel(channel);
  sMaxZoomFactor limits;
  ComputeMaxZoomFactor(channel, &limits);
  // When the sensor crop is to be kept, a reconfiguration maps 1x whatever was asked. CropRules
  // releases the old crop in the same call, so the one kept afterwards belongs to 1x.
  if (info.zoom.option.keepSensorCrop && reconfigure) zoom = kZoom1x;
  const std::uint16_t total = std::min(zoom, limits.total);
  // The common factor is what all configured outputs can reach. With 6x asked, a total limit of 5x
  // and a main limit of 4x, the total is 5x and the common factor 4x. An output that is not
  // configured does not lower it.
  std::uint16_t common = total;
  for (std::uint32_t i = 0; i < 2; ++i)
    if (info.output[i].configured) common = std::min(common, limits.output[i]);

  const dsc::ZoomShares shares = dsc::ZoomSplit(limits, common, total, total);
  const dsc::SensorCropRules rules = CropRules(info, Tuning(info), total, reconfigure);
  // The back-end crops are filled in before the front end is handled, which then completes the
  // same set of crops around them.
  for (std::uint32_t i = 0; i < 2; ++i)
    crops->bes[i] = dsc::BackEndCrop(info, i, shares.bes[i], 2, FrontEndZooms(info));
  if (FrontEndZooms(info))
    dsc::FrontEndZoom(info, shares.fes, rules, crops);
  else
    dsc::FrontEndEnclose(info, false, total == kZoom1x, rules, crops);
  // This gets the factor before the limits were applied, so the part that the crops could not
  // deliver is not lost.
  dsc::ResidualsSet(zoom, shares, crops);
}

// Limits the caller's factors in place. Whoever needs the requested values must copy them before
// the call.
void CDSControllerTq8::MapPerOutputZoomFactor(std::uint64_t channel, std::uint16_t (&zoom)[3], bool reconfigure,
                                              sDSCCrops* crops) {
  const sDSCChannelInfo& info = Channel(channel);
  sMaxZoomFactor limits;
  ComputeMaxZoomFactor(channel, &limits);
  if (info.zoom.option.keepSensorCrop && reconfigure) std::ranges::fill(zoom, kZoom1x);
  // Taken after a forced return to 1x but before the limits, for the residuals at the end.
  const std::uint16_t wanted = zoom[OUTPUT_MAIN];

  const bool enabled[] = {info.output[OUTPUT_MAIN].configured, info.output[OUTPUT_SCL1].configured,
                          info.ycc.configured};
  const std::uint16_t limit[] = {limits.output[OUTPUT_MAIN], limits.output[OUTPUT_SCL1], limits.ycc};
  // Starts at the largest value, so that the first configured output sets it.
  std::uint16_t common = UINT16_MAX;
  bool anyAt1x = false;
  for (std::size_t i = 0; i < std::size(zoom); ++i) {
    // Outputs that are not configured are limited too, but affect neither the common factor nor
    // the 1x flag. With 3x, 2x and an unconfigured YCC at 1x, the common factor is at most 2x and
    // the flag stays false.
    zoom[i] = std::min(zoom[i], limits.total);
    if (!enabled[i]) continue;
    common = std::min({common, zoom[i], limit[i]});
    anyAt1x |= zoom[i] == kZoom1x;
  }

  // Here the two outputs have targets of their own, whereas MapZoomFactor passes the same one
  // twice.
  dsc::ZoomShares shares = dsc::ZoomSplit(limits, common, zoom[OUTPUT_MAIN], zoom[OUTPUT_SCL1]);
  const dsc::SensorCropRules rules = CropRules(info, Tuning(info), common, reconfigure);
  ComputeBESZoomParam(channel, shares.bes, crops);
  if (FrontEndZooms(info))
    dsc::FrontEndZoom(info, shares.fes, rules, crops);
  else
    dsc::FrontEndEnclose(info, info.zoom.cascade, anyAt1x, rules, crops);
  dsc::ResidualsSet(wanted, shares, crops);
}

void CDSControllerTq8::ComputeBESZoomParam(std::uint64_t channel, dsc::Zoom2D (&zoom)[2], sDSCCrops* crops) {
  const sDSCChannelInfo& info = Channel(channel);
  // A cascade computes crops, sizes and windows together. Without one, the outputs do not depend
  // on each other, and each window below is the whole output.
  if (info.zoom.cascade) return dsc::CascadeCrops(info, zoom, crops);
  for (std::uint32_t i = 0; i < 2; ++i) {
    crops->bes[i] = dsc::BackEndCrop(info, i, zoom[i], 4, info.fes.cropActive);
    crops->size[i] = {info.output[i].width, info.output[i].height};
    crops->window[i] = {0, 0, info.output[i].width, info.output[i].height};
  }
}

int CDSControllerTq8::ApplyZoomFactor(std::uint64_t channel, std::uint16_t (&zoom)[3], bool first, bool reconfigure,
                                      const std::uint16_t (&achieved)[2], bool perOutput) {
  sDSCChannelInfo& info = Channel(channel);
  sDSCCrops crops;
  // MapZoomFactor takes its factor by value, so the array stays as requested on that path. The
  // per-output mapping limits it, and CropsAdopt then sees the limited main factor.
  if (perOutput || info.zoom.cascade)  // Only this mapping knows the cascade's intermediate image.
    MapPerOutputZoomFactor(channel, zoom, reconfigure, &crops);
  else
    MapZoomFactor(channel, zoom[OUTPUT_MAIN], reconfigure, &crops);

  sZoomParam param;
  param.fullUpdate = first;
  CropsAdopt(info, crops, zoom[OUTPUT_MAIN], first || reconfigure, achieved, &param);
  // Must follow CropsAdopt, because it reads the front-end scaler's size that was just updated,
  // and must precede ZoomUpdate, because it completes the parameters.
  FaceDetectionFollowZoom(info, &param);
  const int result = info.capture->ZoomUpdate(channel, &param);
  // The statistics follow even if capture reported an error. Joining the results keeps an error
  // from either.
  return result | StatisticsFollowZoom(info, StatisticsCrop(info, crops));
}

void CDSControllerTq8::FaceDetectionFollowZoom(sDSCChannelInfo& info, sZoomParam* param) {
  // These references point into the parameters, so ComputeFDParam writes its results straight
  // there. UpdateFDCrop comes first to bring the channel's own crop up to date.
  sBTRect& crop = param->faceDetectionCrop;
  sRectSize& image = param->faceDetectionSize;
  UpdateFDCrop(info);
  ComputeFDParam(info, &crop, &image.width, &image.height);
  const sDSCOutput& scl1 = info.output[OUTPUT_SCL1];
  // Input 0 is fed by the front-end scaler, any other by the SCL1 output, and the map has to fit
  // the size of the one in use.
  const sRectSize input =
      info.faceDetection.input == 0 ? sRectSize{info.fes.width, info.fes.height} : sRectSize{scl1.width, scl1.height};
  // Face detection is updated only if the control block exists and accepts the sizes. Otherwise
  // the flag tells capture to leave it alone.
  param->update.faceDetection =
      algoControl_ && algoControl_->QueryFDMapSize(info.channel, input, crop, image, info.faceDetection.mapping) == 0;
}

int CDSControllerTq8::ProcessZoomCommand(CHostCommand& command, bool reconfigure) {
  const sDSCChannelInfo& addressed = Channel(command.Channel());
  const auto wanted = command.Value<std::uint16_t>();
  std::uint16_t achieved[2] = {kZoom1x, kZoom1x};
  if (!command.IsMultiChannel()) return ChannelZoom(Channel(addressed.channel), wanted, reconfigure, achieved, false);

  // The tele camera takes over beyond the ratio of the two fields of view.
  const std::uint32_t ratio = addressed.multiCam.fieldOfView[0];
  // At a ratio of 2x, a request for 3x gives the tele camera 1.5x, while 2x or less leaves it at
  // 1x. The first camera gets the request unchanged.
  const std::uint16_t factor[2] = {wanted,
                                   wanted > ratio ? Saturate<std::uint16_t>(Quotient(wanted * k1x, ratio)) : kZoom1x};
  // Used as a channel number below: 1 once the tele camera is zoomed beyond 1x, else 0.
  const std::uint32_t active = factor[1] > kZoom1x;
  // Both cameras must be ready before either is changed, so a failure leaves the pair as it was.
  if (!IsSetUp(0) || !IsSetUp(1)) return kFailed;
  sDSCCrops crops;
  MapZoomFactor(active, std::max(factor[active], kZoom1x), reconfigure, &crops);
  // The achieved zoom is reported in terms of the first camera. If tele reaches 1.5x at a ratio of
  // 2x, the result is 3x, and both cameras get the same values.
  for (std::uint32_t i = 0; i < 2; ++i)
    achieved[i] = Saturate<std::uint16_t>(AchievedZoom(addressed, crops, i) * (active ? ratio : k1x) / k1x);
  const int result = ChannelZoom(Channel(0), factor[0], reconfigure, achieved, true);
  return result | ChannelZoom(Channel(1), factor[1], reconfigure, achieved, true);
}

int CDSControllerTq8::ChannelZoom(sDSCChannelInfo& info, std::uint16_t factor, bool reconfigure,
                                  const std::uint16_t (&achieved)[2], bool paired) {
  int result = 0;
  // The next start needs the factors too, because capture then begins with the whole frame.
  info.zoom.perOutput = false;
  std::ranges::fill(info.zoom.pending, factor);
  info.multiCam.zoomed = 0;  // The session's last zoom is no longer the host's.
  // Kept for pairs so that ZoomRepeat can pass the values on again. ZoomRepeat itself calls with
  // paired false and hands in this very array.
  if (paired) std::ranges::copy(achieved, info.zoom.achieved);
  // Before the start there is nothing to update, and the pending factors above are all that is
  // kept.
  if (info.flow.HasStarted()) {
    std::uint16_t factors[] = {factor, factor, factor};
    result = ApplyZoomFactor(info.channel, factors, /*first=*/false, reconfigure, achieved, false);
  }
  if (CProcWindowService::instance) {
    // ApplyZoomFactor does not hand its crops out, and it may not have run at all, so they are
    // mapped again for the service.
    sDSCCrops crops;
    MapZoomFactor(info.channel, factor, reconfigure, &crops);
    ProcWindowCropsSet(info, crops, kZoomCrops);
  }
  Print("[%s] CH = %d  Set Zoom factor [%.2f]\n", Name(), static_cast<int>(info.channel), factor / kOne);
  return result;
}

int CDSControllerTq8::OutputsZoom(const sDSCChannelInfo& info, std::span<const std::uint16_t, 3> factors,
                                  bool reconfigure) {
  const auto channel = static_cast<std::uint16_t>(info.channel);
  // Wraps the factors in a request with a single entry, so that they take the same path as a host
  // command. One bool is therefore enough for the reconfigure array.
  sCIspCmdMultiCamZoom request = {{}, 1, {{channel, factors[0], factors[1], factors[2]}}};
  CHostCommand command(reinterpret_cast<uCIspCmd*>(&request), sizeof request, nullptr, nullptr);
  return ProcessMulitCamZoomCommand(command, &reconfigure);
}

int CDSControllerTq8::ZoomRepeat(sDSCChannelInfo& info) {
  const sDSCZoom& zoom = info.zoom;
  // A cascade needs the per-output path even when one factor was asked for, since that mapping
  // computes its intermediate image.
  if (zoom.perOutput || zoom.cascade) return OutputsZoom(info, zoom.pending, /*reconfigure=*/false);
  return ChannelZoom(info, zoom.pending[0], /*reconfigure=*/false, zoom.achieved, false);
}

int CDSControllerTq8::ProcessMulitCamZoomCommand(CHostCommand& command, const bool* reconfigure) {
  enum { kRear, kThirdRear, kFront, kGroups };
  auto request = command.Read<sCIspCmdMultiCamZoom>();
  // The count comes from the request and bounds the loops below, so it is checked before any entry
  // is read.
  if (request.count > sCIspCmdMultiCamZoom::kEntries) return kFailed;

  // Bit 1 of the boot argument decides: a value of 2 puts the super-wide camera in a group of its
  // own, a value of 1 does not.
  const bool thirdRearApart = BootArgOrZero(kBootArgZoomGroups) >> 1 & 1;
  sSyncGroupZoomFactor groups[kGroups];
  for (std::uint32_t i = 0; i < request.count; ++i) {
    sCIspCmdMultiCamZoom::Entry& entry = request.entry[i];
    if (!IsSetUp(entry.channel)) return kFailed;
    // Factors below 1x are raised to 1x in the local copy, which is what the groups, the reply and
    // lastZoom receive.
    for (std::uint16_t* factor : {&entry.backEndScaler, &entry.auxiliary, &entry.ycc})
      *factor = std::max(*factor, kZoom1x);
    const bool isFront = IsInFrontPair(entry.channel);
    const bool isApart = entry.channel == kSuperWideChannel && thirdRearApart;
    // The front pair is tested first, so the boot argument has no effect on it.
    sSyncGroupZoomFactor& group = groups[isFront ? kFront : isApart ? kThirdRear : kRear];
    if (group.count == sSyncGroupZoomFactor::kChannels) return kFailed;
    group.channel[group.count] = entry.channel;
    std::ranges::copy(std::initializer_list{entry.backEndScaler, entry.auxiliary, entry.ycc},
                      group.factor[group.count]);
    // The count rises last, because the lines above use it as the index of the new member. The
    // caller's array must have one flag per entry.
    group.reconfigure[group.count++] = reconfigure[i];
  }
  command.Write(request);

  // Channels are changed in this second pass, after all entries have passed their checks. A bad
  // entry thus leaves no channel half updated.
  for (std::uint32_t i = 0; i < request.count; ++i) {
    sDSCChannelInfo& info = Channel(request.entry[i].channel);
    info.multiCam.zoomed = 1;
    std::memcpy(info.multiCam.lastZoom, &request.entry[i], sizeof info.multiCam.lastZoom);
    if (info.reprocess.mode == sDSCReprocess::kReplay) info.zoom.cascadeSub = false;
  }
  int result = 0;
  for (sSyncGroupZoomFactor& group : groups)
    if (group.count != 0) result = ProcessSyncGroupZoomCommand(&group);
  return result;
}

int CDSControllerTq8::ProcessSyncGroupZoomCommand(sSyncGroupZoomFactor* group) {
  // The next start needs what the host has asked for. Mapping limits the factors, and may take them back to 1x.
  for (std::uint32_t i = 0; i < group->count; ++i) {
    sDSCZoom& zoom = Channel(group->channel[i]).zoom;
    // Has to happen before the call below, which limits the group's factors in place.
    std::ranges::copy(group->factor[i], zoom.pending);
    zoom.perOutput = true;
  }
  const int result = ApplySynchronziedZoomFactor(group, {kZoom1x, kZoom1x});
  for (std::uint32_t i = 0; i < group->count; ++i) {
    const sDSCChannelInfo& info = Channel(group->channel[i]);
    auto& factor = group->factor[i];
    if (CProcWindowService::instance) {
      sDSCCrops crops;
      // By now the factors have been limited by the first mapping, and the crops it made were
      // local to that call. The log line prints the limited values as well.
      MapPerOutputZoomFactor(info.channel, factor, group->reconfigure[i], &crops);
      ProcWindowCropsSet(info, crops, kZoomCrops | 1u << PROC_CROP_MAIN_AUX);
    }
    Print("[%s] CH = %d  Set multi-cam zoom factor [BES %.2f AUX %.2f YCC %.2f]\n", Name(), group->channel[i],
          factor[0] / kOne, factor[1] / kOne, factor[2] / kOne);
  }
  return result;
}

int CDSControllerTq8::ApplySynchronziedZoomFactor(sSyncGroupZoomFactor* group, const std::uint16_t (&achieved)[2]) {
  // Parameters for the whole group are collected first, so that capture receives the cameras in
  // one call instead of one after the other.
  sMultiCamZoomCmdParam entries[sSyncGroupZoomFactor::kChannels];
  sBTRect followed[sSyncGroupZoomFactor::kChannels];
  for (std::uint32_t i = 0; i < group->count; ++i) {
    sDSCChannelInfo& info = Channel(group->channel[i]);
    sDSCCrops crops;
    MapPerOutputZoomFactor(info.channel, group->factor[i], group->reconfigure[i], &crops);
    entries[i].channel = static_cast<std::uint8_t>(info.channel);
    CropsAdopt(info, crops, group->factor[i][OUTPUT_MAIN], group->reconfigure[i], achieved, &entries[i].zoom);
    // Saved per camera, as the crops go out of scope with each turn and the statistics are updated
    // after capture.
    followed[i] = StatisticsCrop(info, crops);
  }
  // The group must not be empty, or the index would wrap round. ProcessMulitCamZoomCommand skips
  // empty groups for this reason. The last member's capture object handles the call for all of
  // them.
  CICBase& capture = *Channel(group->channel[group->count - 1]).capture;
  int result = capture.MultiCamZoomUpdate(static_cast<std::uint8_t>(group->count), entries);
  for (std::uint32_t i = 0; i < group->count; ++i)
    result = StatisticsFollowZoom(Channel(group->channel[i]), followed[i]);
  return result;
}
