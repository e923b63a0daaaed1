#include "camfirm/filters/AlgoControl/setup/ScalerReport.h"

#include "camfirm/bases/StoredPicture.h"
#include "camfirm/filters/AlgoControl/Geometry.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/service/CProcWindowService.h"

namespace algoctl {
namespace {

using InputSection = sCIspMetaDataSharedInput;
using OutputSection = sCIspMetaDataSharedOutput;

constexpr std::uint16_t kScalerSettingsKind = 4;
constexpr std::uint32_t kUnitZoom = 1024;

// The host's output formats and the scaler's.
enum HostFormat : std::uint16_t { kHost420 = 0, kHost422 = 1, kHost420Deep = 18, kHost422TwoPlanes = 27 };
enum ScalerFormat : std::uint32_t { k422 = 0, k422TwoPlanes = 1, k420 = 4, k420Deep = 5 };
constexpr std::pair<HostFormat, ScalerFormat> kFormats[] = {
    {kHost420, k420}, {kHost422, k422}, {kHost420Deep, k420Deep}, {kHost422TwoPlanes, k422TwoPlanes}};

struct Zoom {
  std::uint32_t x = kUnitZoom;
  std::uint32_t y = kUnitZoom;
};

Zoom ZoomOf(sRectSize size, const sBTRect& crop) {
  return {Quotient(size.width * kUnitZoom, crop.width), Quotient(size.height * kUnitZoom, crop.height)};
}

void ZoomRatiosUpdate(Topic<OutputFields>& out, Zoom front) {
  const auto product = [](std::uint32_t a, std::uint32_t b) { return (a * b + kUnitZoom / 2) / kUnitZoom; };
  for (const eBackEndOutput output : {kOutVideo, kOutAux}) {
    const Zoom back =
        ZoomOf({out.besZoom1xCrop[output].width, out.besZoom1xCrop[output].height}, out.besScalerCrop[output]);
    out.besZoomRatio[output] = std::min(product(back.x, front.x), product(back.y, front.y));
  }
}

void CropsReport(const Frame& frame, const sBTRect& mainCrop, Zoom front, InputSection& input) {
  const auto& out = frame.ch.out;
  const bool still = frame.IsStill();
  input.fieldOfView = sRect16::From(out.besCropActive[kOutAux]);
  input.outputCrop = sRect16::From(still ? mainCrop : out.besCropActive[kOutVideo]);
  input.fsclRatio = still ? kUnitZoom : std::min(front.x, front.y);
  for (std::size_t i = 0; i < 2; ++i) {
    input.zoomRatio[i] = still ? kUnitZoom : out.besZoomRatio[i];
    if (!still) input.videoZoomRatio[i] = out.besZoomRatio[i];
    input.msOffset[i] = frame.ch.pair.msControl ? frame.meta.msOffset[i] : 0;
  }
}

sBTRect ValidAreaOf(const Frame& frame) {
  const auto& out = frame.ch.out;
  const sMetaData& meta = frame.meta;
  const std::uint32_t width = out.besOutWidth[MainOutputOf(frame)], height = out.besOutHeight[MainOutputOf(frame)];
  if (frame.IsStill() && !CoversFrame(meta)) {
    const sBTRect& active = meta.activeRect;
    return {Quotient(active.x * width, meta.frameWidth), Quotient(active.y * height, meta.frameHeight),
            Quotient(active.width * width, meta.frameWidth), Quotient(active.height * height, meta.frameHeight)};
  }
  const sBTRect& stabilised = out.besScalerCrop.back();
  if (!frame.IsStill() && out.besVisOn & kVisApply) return {0, 0, stabilised.width, stabilised.height};
  return {0, 0, width, height};
}

// Where the processed picture lies in an output.
sBTRect PictureIn(const Frame& frame, eBackEndOutput output) {
  constexpr eProcWindowDomain kDomains[] = {PROC_DOMAIN_MAIN, PROC_DOMAIN_SCL1, PROC_DOMAIN_CAPTURE};
  const sAlgoControlChDescr& ch = frame.ch;
  sBTRect source = {0, 0, ch.sizes.rgbWidth, ch.sizes.rgbHeight};
  if (output == kOutStill) {  // Its crop counts from the corner of the whole frame.
    const sBTRect captured = CapturedPart(frame);
    source.x = captured.x >> ch.frame.sbsActive;
    source.y = captured.y >> ch.frame.sbsActive;
  }
  sBTRect mapped = {0, 0, ch.out.besOutWidth[output], ch.out.besOutHeight[output]};
  if (const CProcWindowService* windows = CProcWindowService::instance)
    windows->MapAbsoluteRect(ch.channel, PROC_DOMAIN_FES_SBS, kDomains[output], &source, &mapped,
                             frame.meta.frameNumber, output == kOutStill);
  return mapped;
}

// The same within the frame around that output.
sBTRect FramedPictureIn(const Frame& frame, eBackEndOutput output) {
  const auto& out = frame.ch.out;
  sBTRect rect = PictureIn(frame, output);
  rect.x = (rect.x + (out.besOutFullWidth[output] - out.besOutWidth[output]) / 2) & ~1u;
  rect.y = (rect.y + (out.besOutFullHeight[output] - out.besOutHeight[output]) / 2) & ~1u;
  return rect;
}

sBTRegion MainValidRegion(const Frame& frame, const sBTRect& valid) {
  const auto& out = frame.ch.out;
  const sBTRect picture = FramedPictureIn(frame, kOutVideo);
  const std::uint32_t left = std::max<std::int32_t>(valid.x, picture.x),
                      top = std::max<std::int32_t>(valid.y, picture.y);
  return {left, top, std::min({valid.x + valid.width, left + out.besOutWidth[kOutVideo], picture.x + picture.width}),
          std::min({valid.y + valid.height, top + out.besOutHeight[kOutVideo], picture.y + picture.height})};
}

void OutputReport(const Frame& frame, OutputSection& section) {
  const auto& out = frame.ch.out;
  const eBackEndOutput output = MainOutputOf(frame);
  if (!frame.meta.rawPixelInfo.FromHost()) {
    section.reprocessKind = kScalerSettingsKind;
    section.version = out.besOutFormat[output] == k420 || out.besOutFormat[output] == k420Deep ? kHost420 : kHost422;
  }
  section.width = out.besOutWidth[output];
  section.height = out.besOutHeight[output];
  section.extraLines = out.besOutExtraLines[output];
  section.cropScale = out.chromaSampleOffset[0][output] | out.chromaSampleOffset[1][output] << 8;
  const sBTRect valid = ValidAreaOf(frame);
  section.crop = sRect16::From(valid);

  section.mainValidRegion = {};
  section.auxValidRect = section.window = {};
  if (frame.IsStill()) {
    const sBTRect picture = PictureIn(frame, kOutStill);
    sBTRect window = FindCommonRect(frame.ch.sizes.stillOutValidRect.Wide(), picture);
    const sGdcMetaInfo& warp = frame.ch.gdc.gdcMetaInfo;
    if (frame.ch.frame.gdcOn && warp.validW && warp.validH)
      window = FindCommonRect(window, {window.x + warp.validX, window.y + warp.validY, warp.validW, warp.validH});
    section.window = window;
    return;
  }
  if (out.besOutEnable[kOutVideo]) section.mainValidRegion = MainValidRegion(frame, valid);
  if (out.besOutEnable[kOutAux]) {
    const sBTRect picture = FramedPictureIn(frame, kOutAux);
    section.auxValidRect = {picture.x, picture.y, std::min<std::uint32_t>(picture.width, out.besOutWidth[kOutAux]),
                            std::min<std::uint32_t>(picture.height, out.besOutHeight[kOutAux])};
  }
}

}  // namespace

bool ScalerSettingsRestore(const Frame& frame) {
  constexpr std::uint16_t kFirstVersionWithExtraLines = 10;
  const auto* input = frame.host.Get<InputSection>();
  const auto* section = frame.host.Get<OutputSection>();
  if (!frame.meta.rawPixelInfo.FromHost() || !input || !section || section->reprocessKind != kScalerSettingsKind)
    return false;

  auto& out = frame.ch.out;
  const bool wasStill = section->window.width && section->window.height;
  const eBackEndOutput output = wasStill && frame.ch.frame.stillInProgress ? kOutStill : kOutVideo;
  const sRectSize size = StoredPictureSize(*input, *section);
  out.besCropActive[output] = (!wasStill && input->vhdrEnabled ? input->fieldOfView : input->outputCrop).Wide();
  out.besOutWidth[output] = size.width;
  out.besOutHeight[output] = size.height;
  out.besCropActive[kOutAux] = input->fieldOfView.Wide();
  out.besOutExtraLines[kOutVideo] =
      frame.host.Header()->version >= kFirstVersionWithExtraLines ? section->extraLines : 0;
  for (const auto& [host, scaler] : kFormats)
    if (section->version == host) out.besOutFormat[kOutVideo] = scaler;
  out.chromaSampleOffset[0][kOutVideo] = section->cropScale & 0xFF;
  out.chromaSampleOffset[1][kOutVideo] = section->cropScale >> 8;
  return true;
}

void ScalersReport(const Frame& frame, const sBTRect& mainCrop) {
  auto& out = frame.ch.out;
  const Zoom front = frame.ch.sizes.fsclOutputSizeSet ? ZoomOf(frame.meta.fsclOutSize, frame.meta.fsclCrop) : Zoom{};
  if (!frame.IsStill()) ZoomRatiosUpdate(out, front);

  const bool keepRecorded = HasOwnSettings(frame) || frame.ch.frame.cropReportHold;
  if (auto* input = frame.host.Get<InputSection>()) {
    if (!keepRecorded) CropsReport(frame, mainCrop, front, *input);
    for (const eBackEndOutput output : {kOutVideo, kOutAux}) {
      input->outputSize[output][0] = out.besOutEnable[output] ? out.besOutWidth[output] : 0;
      input->outputSize[output][1] = out.besOutEnable[output] ? out.besOutHeight[output] : 0;
    }
  }
  auto* section = frame.host.Get<OutputSection>();
  if (section && !keepRecorded) OutputReport(frame, *section);
}

}  // namespace algoctl
