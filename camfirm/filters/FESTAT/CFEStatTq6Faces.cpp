// The focus window and the two white-balance windows that follow the main face.

#include <algorithm>
#include <cmath>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/FESTAT/CFEStatTq6.h"
#include "camfirm/filters/FESTAT/Command.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

// Turns the faces from CROIService into hardware windows in two steps. UpdateAFFD and
// ProcessAWBFDInput fetch the latest faces and leave their choice in faceFocus_ and
// faceWhiteBalance_; ConfigAFWindow4FD and ConfigAWBWindow4FD program the driver from that state
// and report it in the header. Both fetches fill the same faces_, so MainFace is only meaningful
// straight after the FacesFetch it belongs to. The focus path may follow another channel's faces,
// and the AF4FD commands set its window index, switch and source.
constexpr char kLogSource[] = "filters/FESTAT/CFEStatTq6";

using namespace festat;

namespace {

constexpr std::uint32_t kThousand = 1000;
constexpr std::uint32_t kFaceRoi = 1;

// White balance measures these parts of the face, in tenths of its width and height.
constexpr struct {
  std::uint32_t index;
  std::uint32_t tenths;
} kSkinWindows[] = {{2, 4}, {3, 6}};

// Focus lets go of a face whose diagonal shrinks to the first size in pixels, and takes it at the second. By
// the sensor's context.
constexpr struct {
  float release;
  float take;
} kFaceSizes[] = {{164, 189}, {582, 614}, {582, 614}};

// Gives the factor that carries a face from the source channel's view to this channel's. Pairs
// that do not involve channel 0 go through it: 4 to 1 is 4 to 0, ratio[3], times 0 to 1, ratio[1].
// Equal channels and unlisted pairs give 1, which the caller takes as nothing to map.
float FieldOfViewRatio(std::uint64_t source, std::uint64_t channel, const float (&ratio)[4]) {
  const struct {
    std::uint64_t source, channel;
    float ratio;
  } pairs[] = {{4, 1, ratio[3] * ratio[1]}, {4, 0, ratio[3]}, {1, 0, ratio[0]},
               {1, 4, ratio[0] * ratio[2]}, {0, 4, ratio[2]}, {0, 1, ratio[1]}};
  for (const auto& pair : pairs)
    if (pair.source == source && pair.channel == channel) return pair.ratio;
  return 1;
}

sCIspRectNormalized Thousandths(const sFloatRect& rect) {
  const auto of = [](float fraction) { return Saturate<std::uint16_t>(fraction * kThousand); };
  return {of(rect.x), of(rect.y), of(rect.width), of(rect.height)};
}

sBTRect FocusWindowOf(const sCIspRectNormalized& face, sRectSize frame) {
  constexpr std::uint32_t kGrain = 4;
  // Multiplies before dividing to keep precision, then rounds down to a multiple of 4: 333
  // thousandths of 4032 is 1342, which becomes 1340.
  const auto of = [](std::uint32_t whole, std::uint32_t part) { return whole * part / kThousand / kGrain * kGrain; };
  // The sides are at least 4 pixels, so even a tiny face gives a window with an area.
  return {of(frame.width, face.x), of(frame.height, face.y), std::max(of(frame.width, face.width), kGrain),
          std::max(of(frame.height, face.height), kGrain)};
}

bool Overlap(const sBTRegion& a, const sBTRegion& b) {
  // Regions that merely touch do not overlap, since all four comparisons are strict.
  return a.y1 > b.y0 && a.x1 > b.x0 && a.x0 < b.x1 && a.y0 < b.y1;
}

// Scales one side of a face about its centre, within the frame. The scale is 4.12.
Span Grown(float start, float length, std::uint32_t frame, std::uint16_t scale) {
  const std::int64_t pixels = Saturate<std::uint16_t>(length * frame);
  // 4096 leaves the size alone and smaller scales shrink it, which is why the sums are signed.
  // With a scale of 6144, start 0.5, length 0.25 and a frame of 1000, 250 pixels grow to 375 and
  // the start moves from 500 to 438.
  const std::int64_t grown = pixels * scale >> 12;
  const std::int64_t first =
      Clamp<std::int64_t>(Saturate<std::int32_t>(start * frame) - (grown - pixels) / 2, 0, frame);
  // A side pushed against the start of the frame keeps its length and is shifted; at the far end
  // it is cut off at the frame.
  return {first, std::min(grown, frame - first)};
}

// Uses the service without a null check, so it may only be called after FacesFetch has succeeded.
sRectSize SensorSize(std::uint64_t channel, const sMetaData& meta) {
  return *CProcWindowService::instance->ProcWindowOutputSizeGet(channel, PROC_SIZE_SENSOR, meta.frameNumber);
}

}  // namespace

bool CFEStatTq6::FacesFetch(std::uint64_t channel) {
  // Checks the window service as well, because the callers go on to SensorSize. On false they
  // return at once and the previous windows stay.
  return CROIService::instance && CProcWindowService::instance && channel < kServiceChannels &&
         CROIService::instance->GetLatest(ROI_FACES, faces_, channel) == 0;
}

const sROIInfo* CFEStatTq6::MainFace() const {
  // The primary index is checked against the array's size before use; null stands for no usable
  // face.
  return faces_->count && faces_->primary < _sROIInfoNode::kRegionsMax ? &faces_->regions[faces_->primary] : nullptr;
}

std::uint64_t CFEStatTq6::FaceSource() const {
  // An explicit source wins even when the cameras are linked. Otherwise linked cameras all take
  // the master's faces.
  if (faceFocus_.sourceOverridden) return faceFocus_.source;
  return IsLinked() ? CSystemConfigurator::instance->MasterChannelGet(channel_) : channel_;
}

void CFEStatTq6::UpdateAFFD(const sMetaData& meta) {
  const std::uint64_t source = FaceSource();
  if (!FacesFetch(source)) return;
  // Falls back to the saved window before the checks below, so whichever of them returns early
  // leaves no old face behind.
  faceFocus_.thousandths = {};
  faceFocus_.window = faceFocus_.saved;
  const sROIInfo* face = MainFace();
  if (!face) {
    faceFocus_.largeEnough = false;
    return;
  }

  sCIspRectNormalized thousandths = Thousandths(face->rawRect);
  if (const float ratio = FieldOfViewRatio(source, channel_, meta.fovRatios); IsLinked() && ratio != 1) {
    // Keeps a copy as input, because the mapping writes its result to thousandths.
    const sCIspRectNormalized seen = thousandths;
    CProcWindowService::MapRawNormalizedRect(ratio, &seen, &thousandths);
  }
  const sBTRect window = FocusWindowOf(thousandths, SensorSize(channel_, meta));
  if (meta.ae.csTransition < std::size(kFaceSizes)) {
    const float width = window.width, height = window.height;
    const float diagonal = std::sqrt(width * width + height * height);
    // Between the two sizes the flag keeps its value, which stops the window flickering. In the
    // first context 120 by 160 (diagonal 200) takes the face, 108 by 144 (180) changes nothing and
    // 96 by 128 (160) releases it.
    if (diagonal <= kFaceSizes[meta.ae.csTransition].release) faceFocus_.largeEnough = false;
    if (diagonal >= kFaceSizes[meta.ae.csTransition].take) faceFocus_.largeEnough = true;
  }
  if (meta.afFaceCheckEnable) {
    // Can only clear the flag: the face must still cover some of the cropped input once converted
    // to the measured region.
    const sBTRegion measured = geometry_.AFWindow(window);
    if (!HasArea(measured) || !Overlap(measured, GetAdjustedPreISPCropInput())) faceFocus_.largeEnough = false;
  }
  // Comes after the size test, so largeEnough stays up to date even while following is switched
  // off.
  if (faceFocus_.index == kFEStatsNoWindow || !cropScaleSet_ || !faceFocus_.enabled || !faceFocus_.largeEnough) return;
  faceFocus_.thousandths = thousandths;
  faceFocus_.window = window;
}

void CFEStatTq6::ConfigAFWindow4FD(sMetaData& meta) {
  const bool hasWindow = faceFocus_.index != kFEStatsNoWindow;
  // Programs either the face or the saved window, whichever UpdateAFFD left.
  if (hasWindow) ConfigAFWindow(faceFocus_.index, faceFocus_.window);
  const sBTRegion programmed = hasWindow ? AFWindowProgrammed(faceFocus_.index) : sBTRegion{};
  const sCIspRectNormalized face = hasWindow ? faceFocus_.thousandths : sCIspRectNormalized{};
  header_->faceAfWindowIndex = faceFocus_.index;
  header_->faceAfWindowSize = geometry_.ScaledSize({0, 0, face.width, face.height});
  header_->faceAfCentre[0] = geometry_.x.Scaled(face.x);
  header_->faceAfCentre[1] = geometry_.y.Scaled(face.y);
  header_->faceAfWindowOrigin[0] = programmed.x0;
  header_->faceAfWindowOrigin[1] = programmed.y0;
  // With a scaled face size of zero the extent is cleared too, though the origin above still shows
  // the programmed window.
  header_->faceAfWindowExtent = header_->faceAfWindowSize.Word() ? SizeOf(programmed) : sFEStatsSize{};
  if (!hasWindow || !HasDenseGrid()) return;

  // The dense grid follows the face while it is in use. Afterwards it is updated without a region
  // only if the metadata or the header still shows one, so the flag must be read before it is
  // overwritten below.
  if (faceFocus_.InUse())
    DenseGridUpdate(kFaceRoi, programmed);
  else if (meta.denseGridFaceRoi || header_->denseRoiValid[kFaceRoi])
    DenseGridUpdate();
  meta.denseGridFaceRoi = faceFocus_.InUse();
}

void CFEStatTq6::ProcessAWBFDInput(const sMetaData& meta) {
  if (!FacesFetch(meta.chIndex)) return;
  const sROIInfo* face = MainFace();
  if (!face || !cropScaleSet_) {
    // An empty face makes ConfigAWBWindow4FD park both windows.
    faceWhiteBalance_.face = {};
    return;
  }
  const sFloatRect& rect = face->rawRect;
  // Written as a negated test so that a NaN, which fails every comparison, is rejected too. The
  // last good face then stays in place.
  if (!(rect.x <= 1 && rect.y <= 1 && rect.width <= 1 && rect.height <= 1)) {
    if (LogsErrors())
      FFW_ERROR("Invalid window from ROI service x %f y %f w %f h %f", double{rect.x}, double{rect.y},
                double{rect.width}, double{rect.height});
    return;
  }
  const sRectSize frame = SensorSize(channel_, meta);
  const Span x = Grown(rect.x, rect.width, frame.width, faceWhiteBalance_.scale);
  const Span y = Grown(rect.y, rect.height, frame.height, faceWhiteBalance_.scale);
  // Grown keeps both spans between 0 and the frame size, so the casts lose nothing.
  faceWhiteBalance_.face = {static_cast<std::uint32_t>(x.start), static_cast<std::uint32_t>(y.start),
                            static_cast<std::uint32_t>(x.length), static_cast<std::uint32_t>(y.length)};
}

void CFEStatTq6::ConfigAWBWindow4FD() {
  constexpr sBTRegion kIdleWindow = {0, 0, 100, 100};
  const sBTRect& face = faceWhiteBalance_.face;
  for (const auto& [index, tenths] : kSkinWindows) {
    if (HasArea(face)) {
      // A face of 200 by 100 at (300, 400) gives an 80 by 40 window at (360, 430) for 4 tenths.
      // Sides that round down to zero are not programmed.
      const std::uint32_t width = face.width * tenths / 10, height = face.height * tenths / 10;
      if (width && height)
        ConfigAWBWindow(index, {face.x + (face.width - width) / 2, face.y + (face.height - height) / 2, width, height});
    } else {
      driver_->AWBAECongfig(index, false);
      RegionWrite(*driver_, &CFEStatsDrvTq11::AWBAEWindowCongfig, kIdleWindow, index);
      header_->awbWindowSize[index] = {};
    }
  }
}

// Commands.

int CFEStat::AF4FDWindowSet(std::uint16_t index, std::uint16_t value, bool now) {
  if (index != kFEStatsNoWindow && !InRange("face window", index, kFEStatsAFWindows)) return kFailed;
  return Write<eCmd::AF4FDWindowSet>(now, [=](CFEStatTq6& f) {
    // This value is the 4.12 scale that Grown applies to the white-balance face; it plays no part
    // in focus.
    f.faceWhiteBalance_.scale = value;
    f.faceFocus_.index = index;
    // Saves the hardware window only while no face is in use. Otherwise the face's own window
    // would be saved as the one to return to.
    if (!f.faceFocus_.InUse() && index != kFEStatsNoWindow)
      f.faceFocus_.window = f.faceFocus_.saved = f.AFWindowRead(index);
  });
}

int CFEStat::AF4FDEnableSet(bool enable, bool now) {
  return Write<eCmd::AF4FDEnableSet>(now, [=](CFEStatTq6& f) {
    f.faceFocus_.enabled = enable;
    // Switching on waits for the next UpdateAFFD, while switching off restores the saved window in
    // the state at once.
    if (enable) return;
    f.faceFocus_.thousandths = {};
    f.faceFocus_.window = f.faceFocus_.saved;
  });
}

int CFEStat::AF4FDSourceSet(bool enable, std::uint64_t sourceChannel, bool now) {
  return Write<eCmd::AF4FDSourceSet>(now, [=](CFEStatTq6& f) {
    f.faceFocus_.sourceOverridden = enable;
    f.faceFocus_.source = sourceChannel;
  });
}

int CFEStat::AF4FDSourceGet(std::uint64_t* sourceChannel, bool) {
  // Returns the stored channel even if the override is off, so it can differ from what FaceSource
  // picks.
  return Immediate<eCmd::AF4FDSourceGet>([=](CFEStatTq6& f) { *sourceChannel = f.faceFocus_.source; });
}
