// The back-end scalers: the main one with its warp, and the auxiliary one with its pyramid.

#include "camfirm/IspEngine/driver/CISPBESProcDrv.h"
#include "camfirm/common/misc/CropInPicture.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/FormatTables.h"
#include "camfirm/filters/AlgoControl/Geometry.h"
#include "camfirm/filters/AlgoControl/Routing.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/filters/AlgoControl/setup/Pyramid.h"
#include "camfirm/filters/AlgoControl/setup/ScalerReport.h"
#include "camfirm/filters/AlgoControl/setup/WarpMesh.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "CAlgoControlTq11";

constexpr std::uint32_t kAuxTakesYcc = 1 << 3;  // a bit of the auxiliary scaler's control word
constexpr std::uint16_t kWideFrame = 2048;      // pixels in half of the warp's line buffer

constexpr bool Is420(std::uint32_t format) { return format >= 4 && format <= 6; }
constexpr sRectSize SizeOf(const sBTRect& rect) { return {rect.width, rect.height}; }
constexpr sRectSize EvenHalf(sRectSize size) { return {size.width / 2 & ~1u, size.height / 2 & ~1u}; }
constexpr sRectSize Doubled(sRectSize size) { return {2 * size.width, 2 * size.height}; }

constexpr std::uint32_t besFormatOfClrFormat(std::uint32_t format) {
  constexpr std::uint32_t kFirst = 18, kOther = 4;
  constexpr std::uint8_t kFormats[] = {5, 5, 4, 4, 4, 4, 4, 3, 4, 1};
  return format - kFirst < std::size(kFormats) ? kFormats[format - kFirst] : kOther;
}

// What the auxiliary scaler takes of a live frame. If the host has chained the outputs, its crop counts the main
// output's pixels, but for the crop with which it begins. With the warp it reads the main output's picture, too, though
// its crop counts the pixels before that. Where the picture shows less, the shape stays.
sBTRect AuxCropOf(const sAlgoControlChDescr& ch, const sMetaData& meta) {
  const auto& out = ch.out;
  const sBTRect &crop = meta.scalerCrop[kOutAux], &main = meta.scalerCrop[kOutVideo];
  if (out.auxSclCascade == kCascadeAlways && IsWholePicture(crop, meta.fsclOutSize))
    return {0, 0, out.besOutWidth[kOutVideo], out.besOutHeight[kOutVideo]};
  if (out.auxSclCascade != kCascadeWithGdc || !ch.Warps(false) || IsEmpty(crop) || IsEmpty(main)) return crop;

  const std::uint32_t width = std::min({crop.width, main.width, crop.width * main.height / crop.height});
  const std::uint32_t height = std::min({crop.height, main.height, crop.height * main.width / crop.width});
  const std::uint32_t right = main.x + main.width - width, bottom = main.y + main.height - height;
  const std::uint32_t x = Clamp(crop.x + (crop.width - width) / 2, main.x, right) - main.x;
  const std::uint32_t y = Clamp(crop.y + (crop.height - height) / 2, main.y, bottom) - main.y;
  const auto across = [&](std::uint32_t pixels) { return pixels * out.besOutWidth[kOutVideo] / main.width; };
  const auto down = [&](std::uint32_t lines) { return lines * out.besOutHeight[kOutVideo] / main.height; };
  return {across(x), down(y), std::max(across(width), 1u), std::max(down(height), 1u)};
}

bool IsAboveHalfOf(const Topic<OutputFields>& out, const sBTRect& crop) {
  return out.besOutWidth[kOutAux] > crop.width / 2 || out.besOutHeight[kOutAux] > crop.height / 2;
}

// Programs both scalers for one frame.
class Scalers {
 public:
  Scalers(const Frame& frame, CIspHWRegConfigTq11& image, bool warn)
      : frame_(frame),
        ch_(frame.ch),
        out_(frame.ch.out),
        drv_(*frame.ch.drv.besProcDrv),
        image_(image),
        warn_(warn),
        tileGdc_(ch_.Warps(ch_.frame.stillInProgress)),
        shortFilter_(frame.extra.width > kWideFrame && ch_.frame.gdcOn && ch_.gdc.distCorrOn) {}

  // Returns the main scaler's crop.
  sBTRect OutputsSet() {
    sBTRect mainCrop;
    if (HasOwnSettings(frame_)) WholeFrameTake();
    if (frame_.IsStill() || out_.besOutEnable[kOutVideo]) mainCrop = MainOutputSet();
    const bool auxIsBase = out_.besOutEnable[kOutAux] && !frame_.meta.rawPixelInfo.FromHost() && AuxOutputSet();
    if (ch_.frame.gdcOn && !tileGdc_ && frame_.meta.cascadeSub) UnscaledWarpSet();
    if (IsPyramidFromColour()) PyramidFromColourSet();

    const int levels = ch_.frame.pyramidEn ? out_.auxPyrLevels - 1 + auxIsBase : 0;
    for (int level = 0; level < kPyramidDmaLevels; ++level) {
      ch_.frame.dmaEnableCurrent[kDmaPyramidLuma + level] = level < levels;
      ch_.frame.dmaEnableCurrent[kDmaPyramidChroma + level] = level < levels && out_.auxPyrHalfStep;
    }
    return mainCrop;
  }

  // The depth engine's image may have the main scaler to itself, and has then set its warp up.
  void WarpSet(bool ofMainScaler) {
    const std::uint32_t lineMode = sBESProcWarpConfig::LineModeFor(frame_.extra.width);
    const sBESProcWarpConfig plain = {.verticalTaps = 7, .lineMode = lineMode, .noWarp = true};
    const sBESProcWarpConfig warped = {.verticalTaps = shortFilter_ ? 2u : 7u,
                                       .lineMode = lineMode,
                                       .meshMode = ch_.gdc.distCorrOn ? 3u : 1u,
                                       .meshFlag = true};
    if (ofMainScaler) drv_.SetupWarpConfig(ch_.frame.gdcOn && !out_.vioReplayEnable ? warped : plain, kMainScaler);
    drv_.SetupWarpConfig(plain, kAuxScaler);
  }

  void AuxSourceSet() {
    const InputSelect source = out_.vioReplayEnable ? kFromPyramidInput : IsCascaded() ? kFromCascade : kFromColour;
    const std::uint32_t control = drv_.GetAuxSclConfig();
    drv_.SetAuxSclConfig(source == kFromColour ? control & ~kAuxTakesYcc : control | kAuxTakesYcc);
    InputSelectSet(image_, IspSection::AuxScaler, source);
    if (source == kFromCascade) drv_.SetSrcSize(out_.besOutWidth[kOutVideo], out_.besOutHeight[kOutVideo], kAuxScaler);
  }

 private:
  // A frame that the host hands in fills its outputs. The second scaler counts the pixels that it gets.
  void WholeFrameTake() const {
    const sBTRect whole = {0, 0, ch_.sizes.beInWidth, ch_.sizes.beInHeight};
    out_.besCropActive[kOutVideo] = whole;
    out_.besCropActive[kOutAux] =
        IsCascaded() ? sBTRect{0, 0, out_.besOutWidth[kOutVideo], out_.besOutHeight[kOutVideo]} : whole;
  }

  // Only the main scaler can take a finished picture.
  bool IsCascaded() const {
    if (frame_.IsYuvFromHost()) return true;
    const bool wanted = out_.auxSclCascade == kCascadeAlways || (out_.auxSclCascade == kCascadeWithGdc && tileGdc_);
    return wanted && (!ch_.frame.multiPassActive || IsLastPass(ch_.mpInfo.mode, ch_.mpInfo.passId));
  }

  bool IsPyramidFromColour() const {
    const bool hasSource = !tileGdc_ && !IsCascaded() && !IsEmpty(out_.clrCrop[kPyramidCrop]);
    return hasSource && ch_.frame.pyramidEn && !out_.besOutEnable[kOutAux];
  }

  sRectSize OutputSize(eBackEndOutput output) const { return {out_.besOutWidth[output], out_.besOutHeight[output]}; }

  // A replayed YUV picture is not scaled.
  sBTRect CropOf(eBackEndOutput output) const {
    if (out_.vioReplayEnable) return {0, 0, out_.besOutWidth[output], out_.besOutHeight[output]};
    return output == kOutAux && IsLive(frame_) ? AuxCropOf(ch_, frame_.meta) : out_.besCropActive[output];
  }

  bool StepsChange(sRectSize source, sRectSize size, std::uint8_t scaler) const {
    const auto step = [](std::uint32_t from, std::uint32_t to) { return (Quotient(from << 17, to) + 1) / 2; };
    return step(source.width, size.width) != out_.besLastStepX[scaler] ||
           step(source.height, size.height) != out_.besLastStepY[scaler];
  }

  // A picture in the format of an output.
  sBESProcPicture Picture(sRectSize source, sRectSize size, eBackEndOutput output, eDMAPixelFormat input) const {
    sBESProcPicture picture;
    picture.sourceWidth = source.width;
    picture.sourceHeight = source.height;
    picture.width = size.width;
    picture.height = size.height;
    picture.extraLines = out_.besOutExtraLines[output];
    picture.format = eBESProcOutputFormat{out_.besOutFormat[output]};
    picture.chromaOffset[0] = out_.chromaSampleOffset[0][output];
    picture.chromaOffset[1] = out_.chromaSampleOffset[1][output];
    picture.pixelFormat = input;
    picture.shortVerticalFilter = shortFilter_;
    return picture;
  }

  void Scale(const sBTRect& crop, const sBESProcPicture& picture, std::uint8_t scaler) {
    drv_.SetScalerCropStart(crop.x, crop.y, scaler);
    drv_.SetOutputPictureSizeFormat(picture, scaler);
  }

  void TilesSet(eBackEndOutput output, std::uint8_t scaler) {
    const bool is420 = Is420(out_.besOutFormat[output]);
    drv_.SetBesProcTileConfig(scaler, is420, is420, frame_.IsCompressed(eBackEndOutput{scaler}));
  }

  void MainSourceSet(InputSelect source, std::uint32_t warpBits) {
    MainScalerSourceSet(drv_, image_, source, warpBits);
  }

  // The flow halves the size for each level, also for the first one.
  void PyramidSourceSet(sRectSize size, DmaFormat format) {
    out_.pyrPack = format.pack;
    out_.pyrPixFmt = format.format;
    out_.pyrBaseWidth = size.width;
    out_.pyrBaseHeight = size.height;
  }

  DmaFormat FormatOf(eBackEndOutput output) const {
    return {besFormatOfOutFormat(out_.besOutFormat[output]), eFEPixelPackType{out_.besOutPack[output]}};
  }

  sBTRect MainOutputSet();
  void PyramidFromMainSet(const sBTRect& crop, sRectSize size);
  bool AuxOutputSet();
  void UnscaledWarpSet();
  void PyramidFromColourSet();

  const Frame& frame_;
  sAlgoControlChDescr& ch_;
  Topic<OutputFields>& out_;
  CISPBESProcDrv& drv_;
  CIspHWRegConfigTq11& image_;
  const bool warn_;
  const bool tileGdc_;
  const bool shortFilter_;  // the line buffer holds only three wide lines beside the warp's
  eDMAPixelFormat mainInput_ = DMA_YCC4228_1PLANE;
};

sBTRect Scalers::MainOutputSet() {
  const eBackEndOutput output = MainOutputOf(frame_);
  sBTRect crop = CropOf(output);
  sRectSize size = OutputSize(output);
  if (frame_.IsStill() && !CoversFrame(frame_.meta)) {
    // Only a part of the frame was captured. It keeps the scale that the whole would have had.
    const sBTRect active = CapturedPart(frame_), &whole = out_.besCropActive[kOutStill];
    crop = FindCommonRect(active, whole);
    crop.x -= active.x;
    crop.y -= active.y;
    size = {Quotient(crop.width * size.width, whole.width), Quotient(crop.height * size.height, whole.height)};
  }

  if (ch_.frame.gdcOn) {
    UpdateGDCMetaInfo(frame_, crop, size);
    mainInput_ = DMA_YCC4208_2PLANE;
  }
  if (frame_.IsYuvFromHost()) mainInput_ = eDMAPixelFormat{frame_.meta.rawPixelInfo.pixelFormat};
  if (out_.vioReplayEnable) mainInput_ = FormatOf(output).format;
  Scale(crop, Picture(SizeOf(crop), size, output, mainInput_), kMainScaler);
  if (frame_.IsStill() || !ch_.frame.pyramidEn || out_.besOutEnable[kOutAux])
    drv_.SetAuxSclPyrConfig(false, /*halfStep=*/false, /*levels=*/0);
  else if (!IsPyramidFromColour())
    PyramidFromMainSet(crop, size);
  TilesSet(output, kMainScaler);

  if (out_.vioReplayEnable) {
    MainSourceSet(out_.auxPyrEnable ? kFromPyramidInput : kFromReplayInput, kWarpFeedsScaler | kWarpOff);
  } else if (frame_.IsYuvFromHost()) {
    MainSourceSet(kFromWarp, kWarpFeedsScaler | kWarpOff);
  } else if (ch_.frame.gdcOn) {
    // The warp reads what colour processing has written, which therefore gets the output's format.
    constexpr std::pair<std::uint32_t, std::uint32_t> kColourFormats[] = {{1, 1}, {3, 25}, {4, 0}, {5, 19}};
    MainSourceSet(kFromWarp, kWarpFeedsScaler);
    for (const auto& [scaler, colour] : kColourFormats)
      if (!out_.yccEnable && out_.besOutFormat[output] == scaler) out_.clrOutputFormat = colour;
  } else {
    MainSourceSet(kFromColour, kWarpOff);
  }
  return crop;
}

// The auxiliary scaler writes the first level of this pyramid, which has half the target's size.
void Scalers::PyramidFromMainSet(const sBTRect& crop, sRectSize size) {
  sBTRect source = IsCascaded() ? sBTRect{0, 0, size.width, size.height} : crop;
  sRectSize target = size;
  if (out_.yccEnable && !IsCascaded()) {
    const sBTRect& colour = out_.clrCrop[kPyramidCrop];
    source = {colour.x, colour.y, ch_.sizes.beInWidth - 2 * colour.x, ch_.sizes.beInHeight - 2 * colour.y};
    target = SizeOf(colour);
  }
  if (target.width / 2 > kAuxScalerWidthMax) {
    target = PyramidNarrowed(target);
  } else if (IsBelowHalfOf(target, source)) {
    target = PyramidLeast(source, ch_.raw.dualRsclEnable);
    // Every small preview meets this limit, so it is reported only when the pyramid's size changes.
    if (warn_ && Doubled(EvenHalf(target)) != sRectSize{out_.pyrBaseWidth, out_.pyrBaseHeight})
      CLogger::Error("WRN: ", "filters/AlgoControl/CAlgoControlTq11", __LINE__, kAuxScalerLimitWarning);
  }

  const sRectSize first = EvenHalf(target);
  sBESProcPicture picture = Picture(SizeOf(source), first, kOutVideo, mainInput_);
  picture.extraLines = 0;
  picture.updateSteps = StepsChange(SizeOf(crop), size, kMainScaler);
  picture.shortVerticalFilter = false;
  Scale(source, picture, kAuxScaler);
  PyramidSourceSet(Doubled(first), FormatOf(kOutVideo));
  drv_.SetAuxSclPyrConfig(true, out_.auxPyrHalfStep, out_.auxPyrLevels - 1);
}

// Returns true if the output can be the base of a pyramid.
bool Scalers::AuxOutputSet() {
  const sBTRect crop = CropOf(kOutAux);
  const sRectSize size = OutputSize(kOutAux);
  eDMAPixelFormat input = ch_.frame.gdcOn && out_.auxSclCascade != kCascadeNever ? DMA_YCC4208_2PLANE : mainInput_;
  if (out_.vioReplayEnable) input = FormatOf(kOutAux).format;
  sBESProcPicture picture = Picture(SizeOf(crop), size, kOutAux, input);
  picture.updateSteps = StepsChange(SizeOf(crop), size, kAuxScaler);
  picture.shortVerticalFilter = false;
  Scale(crop, picture, kAuxScaler);

  bool& pyramid = ch_.frame.pyramidEn;
  const bool isBase = !out_.auxPyrHalfStep || !IsAboveHalfOf(out_, crop);
  if (isBase) {
    PyramidSourceSet(size, FormatOf(kOutAux));
  } else if (std::exchange(pyramid, false)) {
    CLogger::Error("WRN: ", kLogSource, __LINE__, "PyramidEn=%d but less than 2x downscale is used,ch=%ld,frame=%d!", 1,
                   static_cast<long>(ch_.channel), frame_.meta.frameNumber);
  }
  drv_.SetAuxSclPyrConfig(pyramid, pyramid && out_.auxPyrHalfStep, pyramid ? out_.auxPyrLevels : 0);
  TilesSet(kOutAux, kAuxScaler);
  return isBase;
}

void Scalers::UnscaledWarpSet() {
  const sBTRect whole = {0, 0, ch_.sizes.beInWidth, ch_.sizes.beInHeight};
  const eDMAPixelFormat input = Is420(out_.besOutFormat[kOutVideo]) ? DMA_YCC4208_2PLANE : DMA_YCC4228_2PLANE;
  Scale(whole, Picture(SizeOf(whole), SizeOf(whole), kOutVideo, input), kMainScaler);
  TilesSet(kOutVideo, kMainScaler);
  MainSourceSet(kFromWarp, kWarpFeedsScaler);
  UpdateGDCMetaInfo(frame_, whole, SizeOf(whole));
}

void Scalers::PyramidFromColourSet() {
  const sBTRect& crop = out_.clrCrop[kPyramidCrop];
  const sRectSize first = EvenHalf(SizeOf(crop));
  sBESProcPicture picture =
      Picture(SizeOf(crop), first, kOutVideo, ch_.frame.gdcOn ? DMA_YCC4208_2PLANE : DMA_YCC4228_2PLANE);
  picture.extraLines = 0;
  picture.format = eBESProcOutputFormat{besFormatOfClrFormat(out_.clrOutputFormat)};
  Scale(crop, picture, kAuxScaler);
  PyramidSourceSet(Doubled(first), clrFormatOfOutFormat(out_.clrOutputFormat));
  drv_.SetAuxSclPyrConfig(true, out_.auxPyrHalfStep, out_.auxPyrLevels - 1);
}

}  // namespace

void CAlgoControlTq11::BESSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  auto& out = ch.out;
  CISPBESProcDrv* drv = ch.drv.besProcDrv;
  if (!drv) return;
  const bool warpsDepth = ch.vision.pdeGdcTableValid;
  ch.frame.dmaEnableCurrent[kDmaWarpMesh] = warpsDepth;
  out.interleave = false;
  if (out.besAuxDecimate && frame.meta.outputMode == kOutputAuxDecimated)
    out.besOutEnable[kOutAux] = IsSlotDue(Slots::kPreview, frame.meta, 1.0f);
  drv->EnableScaler(true, kMainScaler);
  drv->EnableScaler(!ScalerSettingsRestore(frame), kAuxScaler);

  Scalers scalers(frame, *RegConfigsOf(ch).main, LogsWarnings());
  const sBTRect mainCrop = scalers.OutputsSet();
  scalers.WarpSet(!warpsDepth);
  if (!warpsDepth) MeshUpdate(frame);
  ScalersReport(frame, mainCrop);
  if (ch.frame.gdcOn && !out.besOutEnable[kOutVideo] && out.besOutEnable[kOutAux] && LogsWarnings())
    CLogger::Error("WRN: ", kLogSource, __LINE__, "ch %d streaming with Aux only, chaining is off but GDC is enable",
                   static_cast<int>(ch.channel));
  scalers.AuxSourceSet();
}

bool CAlgoControlTq11::AuxPyramidSizeCheck(const Channel& ch, const sMetaData& meta) {
  return ch.out.auxPyrHalfStep && ch.out.besOutEnable[kOutAux] && IsAboveHalfOf(ch.out, AuxCropOf(ch, meta));
}
