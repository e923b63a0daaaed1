// The black levels, the focus filters and the phase-pixel block, for each frame.

#include <algorithm>
#include <cmath>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"
#include "camfirm/filters/FESTAT/CFEStatTq11.h"
#include "camfirm/filters/FESTAT/FocusKernels.h"
#include "camfirm/filters/FESTAT/FocusTuning.h"
#include "camfirm/service/CLensService.h"

using namespace festat;

namespace {

// Gives the position in steps of 1/128, rounded down: 1.5 becomes 384, then 192. The halving comes
// before the 16-bit limit, so 300 becomes 76800, then 38400, and ends at 32767.
std::int16_t LensShift(float position) {
  return Saturate<std::int16_t>(Saturate<std::int32_t>(std::floor(position * 256)) >> 1);
}

}  // namespace

void CFEStatTq11::MetaDataProcess(const FrameSlot& frame) {
  CFEStatTq6::MetaDataProcess(frame);
  const sMetaData& meta = frame.Meta();
  FocusTuningApply(*driver_, *header_, meta);
  // The offsets are negative because they take the black level away: a level of 64 with a channel
  // average of 2 gives -66.
  for (eColorChannel c : {COLOR_GR, COLOR_R, COLOR_B, COLOR_GB})
    driver_->BLCDrvGet()->OffsetsSet(c, -(levels_.black[c] + meta.blackLevelPerChannel.average[c]),
                                     -levels_.secondBlack[c]);
  // Comes last, so that no earlier step of this set-up can switch it on again.
  if (rawAverage_) driver_->SlinEnable(false);
}

void CFEStatTq11::MetaDataProcessAFBayerYFilter(const sMetaData& meta) {
  CFEStatTq6::MetaDataProcessAFBayerYFilter(meta);
  for (std::uint16_t filter : {0, 1}) driver_->SetAF2DFilterCoef(FE_AF_CAMERA_LUMA, filter, kGradientKernels[filter]);
}

void CFEStatTq11::InputProcessPDP(const sMetaData& meta, const sFrameExtraInfo& info) {
  constexpr std::uint8_t kUncroppedCapture = 2;
  const bool uncropped = info.captureMode == kUncroppedCapture;
  // Frames with statsUseSlin set get a black level of 0 here.
  const auto black = static_cast<std::int16_t>(meta.statsUseSlin ? 0 : meta.blackLevel);
  CPDPDrvTq11& block = *driver_->PDPDrvGet();
  if (meta.pdpParams) {
    // Expresses the raw origin relative to the part that is read: an origin of 100, an input
    // rectangle at 40 and a zoom crop at 20 give 40.
    block.PDPSetParams(*meta.pdpParams, uncropped ? 0 : meta.rawOriginX - meta.inputRect.x - meta.zoomCrop.x,
                       uncropped ? 0 : meta.rawOriginY - meta.inputRect.y - meta.zoomCrop.y);
    block.PDPSetBlackLevel(black);
  } else if (phaseSensor_.descr) {
    const PDAF::Sensor& sensor = phaseSensor_;
    const sBTRect crop = meta.frontEndStatistics || uncropped
                             ? sBTRect{0, 0, meta.activeRect.width, meta.activeRect.height}
                             : meta.inputRect;
    // An axis counts double only when it is scaled to exactly one half during front-end
    // statistics; any other scale gives 1.
    const auto step = [&](const Axis& axis) { return meta.frontEndStatistics && axis.scale == kUnitScale / 2 ? 2 : 1; };
    PDAF::ISP::PDP::Input input;
    // Converts to sensor pixels: with an offset of 16, binning by 2, an active area at 8 and a
    // crop at 4, x is 16 + 2 * 12 = 40.
    input.x = sensor.x + sensor.binX * (meta.activeRect.x + crop.x);
    input.y = sensor.y + sensor.binY * (meta.activeRect.y + crop.y);
    input.width = sensor.binX * crop.width;
    input.height = sensor.binY * crop.height;
    input.binX = sensor.binX * step(geometry_.x);
    input.binY = sensor.binY * step(geometry_.y);
    input.weighted = step(geometry_.x) > 1 || step(geometry_.y) > 1;
    input.offset = black;
    input.enable = input.forceBinned = input.oisComp = true;
    // Without the service, for a channel beyond its range or after a failed query, the shifts keep
    // the defaults of Input.
    const CLensService* lenses = CLensService::instance;
    if (_sLenPositionXY lens;
        lenses && meta.chIndex < kServiceChannels && lenses->GetLatestLenXY(meta.chIndex, &lens) == 0) {
      input.oisX = LensShift(lens.x);
      input.oisY = LensShift(lens.y);
    }
    block.PDPSet(sensor, input);
  }
  // The block is bypassed only when neither parameters nor a sensor description exist, the case in
  // which nothing was programmed above.
  block.PDPBypass(!meta.pdpParams && !phaseSensor_.descr);
}

void CFEStatTq11::UpdateHostMetaAFWindow(const FrameSlot& frame) {
  auto* section = frame.Host().Get<sCIspMetaDataSharedAF>();
  if (!section) return;
  const Axis &x = geometry_.x, &y = geometry_.y;
  for (std::uint32_t i = 0; i < kFEStatsAFWindows; ++i) {
    const sFEStatsSize size = header_->afWindowSize[i];
    // The header holds scaled windows, so they are converted back to input pixels for the host.
    const sBTRect window = {x.Unscaled(header_->afWindowX[i]), y.Unscaled(header_->afWindowY[i]),
                            x.Unscaled(size.width), y.Unscaled(size.height)};
    // Only a held frame renews the latched copy; other frames report the windows of the last held
    // one beside their own.
    if (frame.Meta().afStatsHold) latchedWindows_[i] = window;
    section->windows[i] = window;
    section->latchedWindows[i] = latchedWindows_[i];
  }
}
