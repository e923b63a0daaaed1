// The settings and queries of the back-end outputs and of face detection's input. The next frame applies the settings.

#include "camfirm/IspEngine/driver/CISPAHFDDrv.h"
#include "camfirm/IspEngine/driver/CISPBEIFDrv.h"
#include "camfirm/IspEngine/driver/CISPBESProcDrv.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/setup/Pyramid.h"
#include "camfirm/filters/AlgoControl/setup/WarpMesh.h"

using namespace algoctl;

namespace {

// The setters store sizes, formats, crops and switches in the channel, and flags such as
// outputConfigChanged mark what has been altered. The queries derive their answers from these
// stored settings, so a size asked for before the outputs are configured can fail or differ later.
// Queries about lens correction first refresh the shared ch.gdc.gdcCfg and fall back to a plain
// answer when there is none. Face detection calls need their drivers, and return kFailed without
// them. Functions that return an int to Execute can report such failures, while the others only
// store or copy.
constexpr char kLogSource[] = "CAlgoControlCmdBES";

// The words are the binning shifts, the sensor's crop, the centred region and the output size. The tag is the sensor's
// size.
sGdcMetaInfo GeometryOf(const sAlgoCtrlBESOutputValidRectGetConfig& config) {
  const auto& w = config.words;
  const sBTRect crop = {w[1], w[2], w[3], w[4]}, region = {w[5], w[6], w[7], w[8]};
  // The tag packs two 32-bit numbers, the width in the low half and the height in the high half.
  const sRectSize sensor = {static_cast<std::uint32_t>(config.tag), static_cast<std::uint32_t>(config.tag >> 32)};
  sGdcMetaInfo geometry =
      GdcGeometry(crop, region, {region.width + 2 * region.x, region.height + 2 * region.y}, {w[9], w[10]}, sensor);
  geometry.binShiftX = w[0];
  // Both shifts share the first word, and the vertical one starts at bit 16.
  geometry.binShiftY = w[0] >> 16;
  return geometry;
}

sRectSize PyramidLimited(sRectSize size, const sBTRect& source, bool columnsAreHalved) {
  // The width limit is tested first, and a picture narrowed for it skips the test against half of
  // the source. Only the second case logs a warning, because there the size is raised to the least
  // one the source allows.
  if (size.width > kAuxScalerWidthMax) {
    size = PyramidNarrowed(size);
  } else if (IsBelowHalfOf(size, source)) {
    CLogger::Error("WRN: ", kLogSource, __LINE__, kAuxScalerLimitWarning);
    size = PyramidLeast(source, columnsAreHalved);
  }
  // Both sides are rounded down to a multiple of 4, so 1083 lines become 1080.
  return {size.width & ~3u, size.height & ~3u};
}

// Odometry at full scale gets an output's image itself. Returns no size without an output.
sRectSize OdometryImageSize(const Topic<OutputFields>& out) {
  // The auxiliary output wins when both are on. The extra lines count as part of the image, so
  // 1080 lines with 8 extra ones give 1088.
  for (const eBackEndOutput output : {kOutAux, kOutVideo})
    if (out.besOutEnable[output])
      return {out.besOutWidth[output], std::uint32_t{out.besOutHeight[output]} + out.besOutExtraLines[output]};
  // With neither output on, the colour crop serves if yccEnable is set. Otherwise the empty size
  // tells the caller that there is no image.
  return out.yccEnable ? sRectSize{out.clrCrop[kVideo].width, out.clrCrop[kVideo].height} : sRectSize{};
}

// The picture that the pyramid's levels are halves of. Before the first frame it is predicted.
sRectSize PyramidSourceSize(const Topic<OutputFields>& out, bool columnsAreHalved) {
  // A recorded base size takes precedence over any prediction, but only if both of its sides are
  // nonzero. The later lines guess from the enabled outputs in a fixed order of preference.
  if (out.pyrBaseWidth && out.pyrBaseHeight) return {out.pyrBaseWidth, out.pyrBaseHeight};
  if (out.besOutEnable[kOutAux]) return {out.besOutWidth[kOutAux], out.besOutHeight[kOutAux]};
  const sBTRect& colour = out.clrCrop[kVideo];
  if (out.yccEnable) return PyramidLimited({colour.width, colour.height}, colour, columnsAreHalved);
  if (!out.besOutEnable[kOutVideo]) return {};
  // The video output is the last resort. Its image, extra lines included, is limited against the
  // crop that its scaler reads.
  return PyramidLimited(OdometryImageSize(out), out.besScalerCrop[kOutVideo], columnsAreHalved);
}

}  // namespace

int CAlgoControl::OutputSizeSet(std::uint64_t channel, std::uint16_t width, std::uint16_t height,
                                std::uint16_t extraLines, std::uint16_t fullWidth, std::uint16_t fullHeight,
                                eBackEndOutput output) {
  if (output >= kOutputs) return kFailed;
  return Execute(eAlgoControlCmd::OutputSizeSet, channel, [&](Channel& ch) {
    auto& out = ch.out;
    out.besOutWidth[output] = width;
    out.besOutHeight[output] = height;
    out.besOutFullWidth[output] = fullWidth;
    out.besOutFullHeight[output] = fullHeight;
    // The auxiliary output has no extra lines, and neither has any output while pdeEnPreview is
    // set. That flag is read now, so a later change to it does not alter the stored count until
    // the size is set again.
    out.besOutExtraLines[output] = output == kOutAux || ch.vision.pdeEnPreview ? 0 : extraLines;
    if (output == kOutVideo) out.besOut0Size = {width, height};
    if (output == kOutAux) out.besOut1Size = {width, height};
    out.outputConfigChanged = true;
  });
}

int CAlgoControl::OutputFormatSet(std::uint64_t channel, eBESProcOutputFormat format, eBESProcOutputPackType pack,
                                  eBackEndOutput output, bool tileFlag) {
  if (output >= kOutputs) return kFailed;
  return Execute(eAlgoControlCmd::OutputFormatSet, channel, [&](Channel& ch) {
    ch.out.besOutFormat[output] = format;
    ch.out.besOutPack[output] = pack;
    ch.out.besOutTileFlag[output] = tileFlag;
  });
}

int CAlgoControl::ScalerCropSet(std::uint64_t channel, const sBTRect* crop, eBackEndOutput output) {
  if (output > kOutputs) return kFailed;
  return Execute(eAlgoControlCmd::ScalerCropSet, channel, [&](Channel& ch) { ch.out.besScalerCrop[output] = *crop; });
}

int CAlgoControl::ChromaSampleOffsetSet(std::uint64_t channel, std::uint8_t first, std::uint8_t second,
                                        eBackEndOutput output) {
  if (output >= kOutputs) return kFailed;
  return Execute(eAlgoControlCmd::ChromaSampleOffsetSet, channel, [&](Channel& ch) {
    ch.out.chromaSampleOffset[0][output] = first;
    ch.out.chromaSampleOffset[1][output] = second;
  });
}

int CAlgoControl::Zoom1xCropSet(std::uint64_t channel, const sBTRect* crop, std::uint8_t output) {
  if (output >= kOutputs) return kFailed;
  return Execute(eAlgoControlCmd::Zoom1xCropSet, channel, [&](Channel& ch) { ch.out.besZoom1xCrop[output] = *crop; });
}

int CAlgoControl::VisAlgParamSet(std::uint64_t channel, const std::uint32_t words[4]) {
  // These words belong to the whole object and not to the channel, so a call for one channel
  // replaces the values for all of them. The array's own size decides how many words are read, and
  // the caller supplies four.
  return Execute(eAlgoControlCmd::VisAlgParamSet, channel,
                 [&](Channel&) { std::copy_n(words, visAlgParam_.size(), visAlgParam_.begin()); });
}

int CAlgoControl::ScalerSharpnessKnobSet(std::uint64_t channel, std::uint8_t knob) {
  constexpr int kSharpest = 10;
  // Larger knobs are cut to 10, so setting 14 makes ScalerSharpnessKnobGet return 10.
  return Execute(eAlgoControlCmd::ScalerSharpnessKnobSet, channel,
                 [&](Channel& ch) { ch.out.scalerSharpnessKnob = knob < kSharpest ? knob : kSharpest; });
}

int CAlgoControl::ScalerSharpnessKnobGet(std::uint64_t channel, std::uint8_t* knob) {
  return Execute(eAlgoControlCmd::ScalerSharpnessKnobGet, channel,
                 [&](Channel& ch) { *knob = ch.out.scalerSharpnessKnob; });
}

int CAlgoControl::StripProcessingFrameCntGet(std::uint32_t* count) {
  return Execute(eAlgoControlCmd::StripProcessingFrameCntGet, [&] { *count = stripProcessingFrameCount_; });
}

int CAlgoControl::OutputStreamEnable(std::uint64_t channel, eBackEndOutput output, bool enable, std::uint32_t frame) {
  if (output >= kOutputs) return kFailed;
  return Execute(eAlgoControlCmd::OutputStreamEnable, channel, [&](Channel& ch) {
    auto& out = ch.out;
    // An enable with a frame number is only noted for later. The output's present state, the
    // decimation and outputConfigChanged stay untouched, while frame 0 means at once.
    if (enable && frame) {
      out.besOutEnablePending[output] = true;
      out.besOutEnableFrame[output] = frame;
      return;
    }
    out.besOutEnable[output] = enable;
    // This depends on both outputs, so it is worked out again at every immediate change. Switching
    // either one off clears it.
    out.besAuxDecimate = out.besOutEnable[kOutVideo] && out.besOutEnable[kOutAux];
    out.outputConfigChanged = true;
    // A disable also cancels an enable that is still pending, which could otherwise switch the
    // output back on later.
    if (!enable && std::exchange(out.besOutEnablePending[output], false)) out.besOutEnableFrame[output] = frame;
  });
}

// The value comes before the channel here, unlike in the other calls that take a channel.
int CAlgoControl::InterleaveSet(std::uint32_t value, std::uint32_t channel) {
  return Execute(eAlgoControlCmd::InterleaveSet, channel, [&](Channel& ch) { ch.out.interleave = value != 0; });
}

int CAlgoControl::AuxSclPyrConfig(std::uint64_t channel, bool enable, bool halfStep, std::uint32_t levels) {
  return Execute(eAlgoControlCmd::AuxSclPyrConfig, channel, [&](Channel& ch) {
    ch.out.auxPyrEnable = enable;
    ch.out.auxPyrHalfStep = halfStep;
    ch.out.auxPyrLevels = levels;
  });
}

int CAlgoControl::PYRVIOOutputConfig(std::uint64_t channel, sPyrVioOutputConfigInfo* level, std::uint16_t scale) {
  *level = {};
  return Execute(eAlgoControlCmd::PyrVIOOutputConfigGet, channel, [&](Channel& ch) -> int {
    // The scale is in units of 1024, so 1024 means full size and 4096 a reduction by 4.
    const std::uint32_t reduction = scale >> 10;
    // Full size takes the output's image with its extra lines, whereas smaller levels start from
    // the pyramid's source, which may have been limited and rounded.
    sRectSize size = reduction == 1 ? OdometryImageSize(ch.out) : PyramidSourceSize(ch.out, ch.raw.dualRsclEnable);
    if (size == sRectSize{}) {
      if (LogsErrors()) CLogger::Error("ERR: ", kLogSource, __LINE__, "No output is enabled!");
      return kFailed;
    }
    // Each halving rounds up, as an odd row or column still needs a pixel. With a reduction of 4,
    // 1921 x 1080 becomes 961 x 540 and then 481 x 270. A reduction of 3 halves just once, because
    // 3 / 2 is already 1.
    for (std::uint32_t rest = reduction; rest > 1; rest /= 2) size = {(size.width + 1) / 2, (size.height + 1) / 2};
    *level = {size.width, size.height, 0};
    return 0;
  });
}

int CAlgoControl::TileGDCEnable(std::uint64_t channel, bool video, bool still, bool stillTwoPass, bool videoTwoPass) {
  return Execute(eAlgoControlCmd::TileGDCEnable, channel, [&](Channel& ch) {
    // The order is fixed by the GdcFields indices with which MaxInputTileLinesGet reads the
    // two-pass switches.
    ch.gdc.tileGdc = {video, still, stillTwoPass, videoTwoPass};
  });
}

int CAlgoControl::TileGDCStrengthSet(std::uint64_t channel, float video, float still) {
  return Execute(eAlgoControlCmd::TileGDCStrengthSet, channel, [&](Channel& ch) {
    ch.gdc.tileGdcStrengthSet = true;
    ch.gdc.gdcStrength = {video, still};
  });
}

bool CAlgoControl::GdcConfigRefresh(Channel& ch) {
  // The driver is checked first, so without it the configuration is not even asked for. Callers
  // must use ch.gdc.gdcCfg only after a true result.
  if (ch.drv.besProcDrv && GetGDCConfig(ch, &ch.gdc.gdcCfg)) return true;
  if (LogsWarnings())
    CLogger::Error("WRN: ", kLogSource, __LINE__, "ch=%ld, no GDC config available!", static_cast<long>(ch.channel));
  return false;
}

int CAlgoControl::MaxGDCStrengthGet(std::uint64_t channel, const sAlgoCtrlMaxGDCStrengthGetConfig& config,
                                    float& strength) {
  constexpr float kSafeStrength = 0.6f;
  return Execute(eAlgoControlCmd::MaxGDCStrengthGet, channel, [&](Channel& ch) {
    const sGdcMetaInfo geometry = GeometryOf(config);
    // The fallback is written first, so the caller gets 0.6 if no configuration can be had.
    strength = kSafeStrength;
    if (GdcConfigRefresh(ch)) ch.drv.besProcDrv->GetMaxGDCStrength(&ch.gdc.gdcCfg, &geometry, &strength);
  });
}

int CAlgoControl::BESOutputValidRectGet(std::uint64_t channel, const sAlgoCtrlBESOutputValidRectGetConfig& config,
                                        sCIspRect& rect) {
  return Execute(eAlgoControlCmd::BESOutputValidRectGet, channel, [&](Channel& ch) {
    sGdcMetaInfo geometry = GeometryOf(config);
    // The valid area starts as the whole output, which is the size reported when there is no
    // configuration to narrow it.
    geometry.validW = geometry.outW;
    geometry.validH = geometry.outH;
    if (GdcConfigRefresh(ch)) {
      float strength;
      GDCHeader header;
      GDCTable table;
      ch.drv.besProcDrv->GetMaxGDCStrength(&ch.gdc.gdcCfg, &geometry, &strength);
      // Only the valid rectangle in the geometry is wanted from this call. The strength, header
      // and table are scratch results and are dropped.
      ch.drv.besProcDrv->GetM3GDCParamters(&ch.gdc.gdcCfg, &geometry, &header, &table, 1);
    }
    rect.x = geometry.validX;
    rect.y = geometry.validY;
    rect.width = geometry.validW;
    rect.height = geometry.validH;
  });
}

int CAlgoControl::AuxSclCascadeEnable(std::uint64_t channel, std::uint32_t mode) {
  return Execute(eAlgoControlCmd::AuxSclCascadeEnable, channel, [&](Channel& ch) { ch.out.auxSclCascade = mode; });
}

int CAlgoControl::YUVReplayEnable(std::uint64_t channel, bool enable) {
  return Execute(eAlgoControlCmd::YUVReplayEnable, channel, [&](Channel& ch) {
    ch.out.vioReplayEnable = enable;
    ch.out.vioReplayChanged = true;
  });
}

int CAlgoControl::MaxInputTileLinesGet(std::uint64_t channel, std::uint32_t extraLines, std::uint32_t* lines) {
  const CSystemConfigurator* system = CSystemConfigurator::instance;
  if (!system) return kFailed;
  return Execute(eAlgoControlCmd::MaxInputTileLinesGet, channel, [&](Channel& ch) {
    const auto& tileGdc = ch.gdc.tileGdc;
    const bool wholeFrame = tileGdc[GdcFields::kStillTwoPass] || tileGdc[GdcFields::kVideoTwoPass] || ch.out.yccEnable;
    *lines = system->MaxFESHeightGet();
    // The configuration is refreshed even when the whole frame is needed, because that test comes
    // last. In that case the system's maximum height stands. Otherwise the sum is rounded up to a
    // multiple of 8: 130 lines plus 6 extra give 136, and 137 would give 144.
    if (algoMisc_ && GetGDCConfig(ch, &ch.gdc.gdcCfg) && !wholeFrame)
      *lines =
          (algoMisc_->CalcMaxInputTileLines(system->MaxFESWidthGet(), *lines, &ch.gdc.gdcCfg) + extraLines + 7) & ~7u;
    ch.out.maxInputTileLines = *lines;
  });
}

int CAlgoControl::FDEnable(std::uint64_t channel, bool enable) {
  return Execute(eAlgoControlCmd::FDEnable, channel, [&](Channel& ch) {
    const CSystemConfigurator* system = CSystemConfigurator::instance;
    // A request on hardware without the face detection block stores false and does not return
    // kFailed.
    ch.faces.fdEnable = enable && system && system->IsHWBlockSupported(ISP_HW_BLOCK_FACE_DETECTION);
  });
}

int CAlgoControl::SetFDOutputSize(std::uint64_t channel, std::uint16_t width, std::uint16_t height) {
  return Execute(eAlgoControlCmd::SetFDOutputSize, channel, [&](Channel& ch) -> int {
    if (!ch.drv.fdDrv) return kFailed;
    FaceOutputSet(ch, width, height);
    return 0;
  });
}

int CAlgoControl::SetFDCropRegion(std::uint64_t channel, std::uint16_t width, std::uint16_t height, const sBTRect& crop,
                                  std::uint16_t param, bool halve) {
  return Execute(eAlgoControlCmd::SetFDCropRegion, channel, [&](Channel& ch) -> int {
    // Both drivers are checked before anything is stored, so a refused call leaves the earlier
    // input size and crop intact.
    if (!ch.drv.fdDrv || !ch.drv.beifDrv) return kFailed;
    ch.faces.fdInSize = {width, height};
    ch.faces.fdCrop = crop;
    ch.faces.fdCropParam = param;
    ch.faces.fdCropSet = halve;
    FaceInputSet(ch, {width, height}, crop);
    return 0;
  });
}

int CAlgoControl::GetFDMapSize(std::uint64_t channel, std::uint16_t mapSize[4]) {
  return Execute(eAlgoControlCmd::GetFDMapSize, channel,
                 [&](Channel& ch) { std::ranges::copy(ch.faces.fdMapSize, mapSize); });
}

int CAlgoControl::QueryFDMapSize(std::uint64_t channel, sRectSize input, const sBTRect& crop, sRectSize output,
                                 std::uint16_t mapSize[4]) {
  return Execute(eAlgoControlCmd::QueryFDMapSize, channel, [&](Channel& ch) -> int {
    if (!ch.drv.fdDrv) return kFailed;
    // This works out a map size for a trial input and leaves the channel's fdMapSize alone, which
    // is what GetFDMapSize returns.
    ch.drv.fdDrv->GetActualMapSize(input.width, input.height, &crop, output.width, output.height, 2 * output.width,
                                   2 * output.height, &mapSize[0], &mapSize[1], &mapSize[2], &mapSize[3]);
    return 0;
  });
}

int CAlgoControl::BEIFPixelFormatSet(std::uint64_t channel, std::uint32_t format, std::uint32_t pack) {
  return Execute(eAlgoControlCmd::BEIFPixelFormatSet, channel, [&](Channel& ch) {
    ch.faces.beifPixelFormat = {format, pack};
  });
}
