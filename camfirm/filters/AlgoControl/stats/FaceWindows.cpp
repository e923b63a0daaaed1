// The AF window and the two AWB windows that follow the main face.

#include <cmath>
#include <optional>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/stats/StatUnit.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "filters/AlgoControl/CAlgoControl";

// The diagonal, in pixels, at which a face stops and starts to drive the focus; by the sensor context.
constexpr struct { float low, high; } kFaceSizeLimits[] = {{164, 189}, {582, 614}, {582, 614}};

constexpr struct {
  std::uint16_t window;
  double share;  // of the face's width and height
} kAwbFaceWindows[] = {{2, 0.4}, {3, 0.6}};

struct MainFace {
  bool selected = false;
  bool present = false;
  sFloatRect rect = {};  // fractions of the sensor frame
};

// Returns nothing if the channel has no face result. It is not inlined because the node fills most of a stack frame.
[[gnu::noinline]] std::optional<MainFace> MainFaceOf(std::uint64_t channel) {
  if (!CROIService::instance || !CProcWindowService::instance || channel >= kServiceChannels) return {};
  _sROIInfoNode node;
  if (CROIService::instance->GetLatest(ROI_FACES, &node, channel) != 0) return {};
  if (node.primary >= node.kRegionsMax) return MainFace{};
  return MainFace{true, node.count != 0, node.regions[node.primary].rawRect};
}

sRectSize SensorSize(std::uint64_t channel, const sMetaData& meta) {
  return *CProcWindowService::instance->ProcWindowOutputSizeGet(channel, PROC_SIZE_SENSOR, meta.frameNumber);
}

bool IsSlave(std::uint64_t channel) {
  const CSystemConfigurator* system = CSystemConfigurator::instance;
  return system && system->MasterSlaveMaskGet() >> channel & 1;
}

std::uint64_t FaceSourceOf(const StatUnit& unit) {
  if (unit.stat.af4fdSourceSelect) return unit.stat.af4fdSource;
  const std::uint64_t channel = unit.ch.channel;
  return IsSlave(channel) ? CSystemConfigurator::instance->MasterChannelGet(channel) : channel;
}

sBTRect FaceThousandths(const sFloatRect& face, float zoom) {
  const auto scale = [](float fraction) { return Saturate<std::uint16_t>(fraction * kThousandths); };
  const sCIspRectNormalized own = {scale(face.x), scale(face.y), scale(face.width), scale(face.height)};
  sCIspRectNormalized mapped = own;
  if (zoom != 1) CProcWindowService::MapRawNormalizedRect(zoom, &own, &mapped);
  return {mapped.x, mapped.y, mapped.width, mapped.height};
}

sBTRect FacePixels(const sBTRect& thousandths, sRectSize size) {
  const auto [x, y, width, height] = FromThousandths(thousandths, size);
  return {AlignedDown(x), AlignedDown(y), std::max(AlignedDown(width), kStatPixelMultiple),
          std::max(AlignedDown(height), kStatPixelMultiple)};
}

void FaceSizeJudge(StatInstance& stat, const sBTRect& window, std::uint32_t mode) {
  const float width = window.width, height = window.height;
  stat.faceSize = std::sqrt(height * height + width * width);
  if (mode >= std::size(kFaceSizeLimits)) return;
  if (stat.faceSize <= kFaceSizeLimits[mode].low) stat.faceLargeEnough = false;
  if (stat.faceSize >= kFaceSizeLimits[mode].high) stat.faceLargeEnough = true;
}

bool OverlapsDenseRegion(const StatInstance& stat, const sBTRect& window) {
  const sBTRect placed = AfWindowPlace(stat, window);
  const sBTRegion dense = GetAdjustedPreISPCropInput(stat);
  return HasArea(placed) && placed.x + placed.width > dense.x0 && placed.y + placed.height > dense.y0 &&
         placed.x < dense.x1 && placed.y < dense.y1;
}

// Scales one direction of a face about its centre by a 4.12 factor, and cuts it at the frame's edges.
Extent FaceExtent(float start, float length, std::uint32_t frame, std::uint32_t scale) {
  const std::uint32_t plain = Saturate<std::uint32_t>(length * frame), scaled = plain * scale / kUnityQ12;
  const std::int64_t first = Saturate<std::int32_t>(start * frame) - ((std::int64_t{scaled} - plain) >> 1);
  const std::uint32_t inside = std::clamp<std::int64_t>(first, 0, frame);
  return {inside, std::min(inside + scaled, frame)};
}

}  // namespace

void CAlgoControl::UpdateAFFD(const StatUnit& unit, const sMetaData& meta) {
  StatInstance& stat = unit.stat;
  Channel& ch = unit.ch;
  const std::uint64_t source = FaceSourceOf(unit);
  const std::optional<MainFace> face = MainFaceOf(source);
  if (!face) return;
  stat.af4fdEnableChanged = false;
  stat.af4fdSavedWindow = stat.af4fdWindow;
  stat.af4fdFaceRect = {};
  if (!face->selected) {
    stat.faceSize = 0;
    stat.faceLargeEnough = false;
    return;
  }
  if (!face->present) return FaceSizeJudge(stat, {}, meta.ae.csTransition);

  std::ranges::copy(meta.fovRatios, ch.faces.faceZoomRatio.begin());
  const bool fromPartner = IsSlave(ch.channel) && source != ch.channel && IsRear(source) && IsRear(ch.channel);
  const float zoom = fromPartner ? FovZoomBetween(source, ch.channel, ch.faces.faceZoomRatio.data()) : 1;
  const sBTRect thousandths = FaceThousandths(face->rect, zoom);
  const sBTRect window = FacePixels(thousandths, SensorSize(ch.channel, meta));
  FaceSizeJudge(stat, window, meta.ae.csTransition);
  if (meta.afFaceCheckEnable && !OverlapsDenseRegion(stat, window)) stat.faceLargeEnough = false;
  if (stat.af4fdWindowIndex == kFEStatsNoWindow || !stat.cropScaleChanged || !stat.af4fdEnable || !stat.faceLargeEnough)
    return;
  stat.af4fdFaceRect = thousandths;
  stat.af4fdSavedWindow = window;
}

void CAlgoControl::ConfigAFWindow4FD(const StatUnit& unit, sMetaData& meta) {
  const StatInstance& stat = unit.stat;
  _FE_3A_Stats_Tq11& header = unit.header;
  const std::uint16_t window = header.faceAfWindowIndex = stat.af4fdWindowIndex;
  const bool assigned = window != kFEStatsNoWindow;
  if (assigned) ConfigAFWindow(unit, window, stat.af4fdSavedWindow);

  const sBTRect face = assigned ? stat.af4fdFaceRect : sBTRect{};
  const sBTRegion placed = assigned ? unit.AfWindowCorners(window) : sBTRegion{};
  header.faceAfWindowSize = DecimatedSize(stat, face);
  header.faceAfCentre[0] = face.x >> stat.hShift;
  header.faceAfCentre[1] = face.y >> stat.vShift;
  header.faceAfWindowOrigin[0] = placed.x0;
  header.faceAfWindowOrigin[1] = placed.y0;
  header.faceAfWindowExtent = header.faceAfWindowSize.Word() ? header.afWindowSize[window] : sFEStatsSize{};
  if (!assigned || !unit.HasAfTiles()) return;

  const sBTRegion dense = GetAdjustedPreISPCropInput(stat);
  if (stat.IsFaceWindowInForce()) {
    DenseGridUpdate(unit, dense, placed.y1);
    DenseRoiSet(unit, kRoiFace, placed);
  } else if (meta.denseGridFaceRoi || header.denseRoiValid[kRoiFace]) {
    DenseGridUpdate(unit, dense);
  }
  meta.denseGridFaceRoi = stat.IsFaceWindowInForce();
}

void CAlgoControl::ProcessAWBFDInput(StatInstance& stat, const sMetaData& meta) const {
  const std::optional<MainFace> face = MainFaceOf(meta.chIndex);
  if (!face) return;
  if (!face->present || !stat.cropScaleChanged) {
    stat.awbFaceWindow = {};
    return;
  }
  const sFloatRect& rect = face->rect;
  if (!(rect.x <= 1 && rect.y <= 1 && rect.width <= 1 && rect.height <= 1)) {
    ALGO_ERROR("Invalid face window from ROI service x %f y %f w %f h %f", rect.x, rect.y, rect.width, rect.height);
    return;
  }
  const sRectSize size = SensorSize(meta.chIndex, meta);
  const Extent x = FaceExtent(rect.x, rect.width, size.width, stat.af4fdParam);
  const Extent y = FaceExtent(rect.y, rect.height, size.height, stat.af4fdParam);
  stat.awbFaceWindow = {x.start, y.start, x.Length(), y.Length()};
}

void CAlgoControl::ConfigAWBWindow4FD(const StatUnit& unit) {
  constexpr std::uint16_t kParkedSize = 100;
  const sBTRect& face = unit.stat.awbFaceWindow;
  for (const auto& [window, share] : kAwbFaceWindows) {
    if (!HasArea(face)) {
      unit.drv.AWBAECongfig(window, false);
      unit.drv.AWBAEWindowCongfig(window, 0, 0, kParkedSize, kParkedSize);
      unit.header.awbWindowSize[window] = {};
      continue;
    }
    const std::uint32_t width = face.width * share, height = face.height * share;
    const sBTRect box = {face.x + face.width / 2 - width / 2, face.y + face.height / 2 - height / 2, width, height};
    if (HasArea(box)) ConfigAWBWindow(unit, window, box);
  }
}
