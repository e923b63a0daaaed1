// The windows of exposure, white balance and focus, and their commands.

#include <algorithm>
#include <bit>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/FESTAT/CFEStatTq6.h"
#include "camfirm/filters/FESTAT/Command.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

using namespace festat;
using Driver = CFEStatsDrvTq11;

namespace {

constexpr std::uint32_t kThousand = 1000;
constexpr std::uint32_t kLastAFWindow = kFEStatsAFWindows - 1;
constexpr std::uint32_t kLastWindowRoi = 2;

sBTRegion CornersOf(const sBTRect& rect) { return {rect.x, rect.y, rect.x + rect.width, rect.y + rect.height}; }

}  // namespace

void CFEStatTq6::AEAWBWindowWrite(std::uint32_t index, const sBTRegion& window, sFEStatsSize& headerSize) {
  headerSize = SizeOf(window);
  RegionWrite(*driver_, &Driver::AWBAEWindowCongfig, window, index);
}

// A zoom places the requested windows anew, so a window that is switched off is no longer requested.
void CFEStatTq6::AEAWBWindowSwitch(int index, bool enable, sFEStatsSize& headerSize) {
  if (!enable) {
    requests_.aeawbWindows[index] = {};
    headerSize = {};
  }
  driver_->AWBAECongfig(index, enable);
}

void CFEStatTq6::ConfigAWBWindow(std::uint32_t index, const sBTRect& request) {
  const sBTRegion window = geometry_.AlignedAWBWindow(request);
  if (!HasArea(window)) return;
  AEAWBWindowWrite(index, window, header_->awbWindowSize[index]);
  driver_->AWBAECongfig(index, true);
}

void CFEStatTq6::ConfigAFWindow(std::uint32_t index, const sBTRect& request) {
  const sBTRegion window = geometry_.AFWindow(request);
  RegionWrite(*driver_, &Driver::AFWindowCongfig, window, index);
  header_->afWindowSize[index] = SizeOf(window);
  header_->afWindowX[index] = window.x0;
  header_->afWindowY[index] = window.y0;
}

void CFEStatTq6::AFWindowSwitch(std::uint32_t index, bool on) {
  if (!on) header_->afWindowSize[index] = {};
  driver_->AFCongfig(index, on);
  header_->afWindowOn[index] = on;
}

sBTRect CFEStatTq6::AFWindowRead(std::uint32_t index) const {
  sBTRect window;
  driver_->AFWindowGet(index, &window);
  return geometry_.ToInput(window);
}

sBTRegion CFEStatTq6::AFWindowProgrammed(std::uint32_t index) const {
  const sFEStatsSize size = header_->afWindowSize[index];
  return CornersOf({header_->afWindowX[index], header_->afWindowY[index], size.width, size.height});
}

sBTRegion CFEStatTq6::GetAdjustedPreISPCropInput() const {
  const sBTRect& request = requests_.regions[CFESTAT_COMPONENT_AF_TILES];
  return HasArea(request) ? geometry_.Region(request) : sBTRegion{};
}

// Lays the dense grid over the focus-tile region. Region of interest 0 is always its centre half; another one may be a
// window, down to which the grid then reaches.
void CFEStatTq6::DenseGridUpdate(std::uint32_t roi, const sBTRegion& window) {
  constexpr std::uint32_t kCentreAcross = 5, kCentreDown = 3, kWindowParts = 4;
  const sBTRegion region = GetAdjustedPreISPCropInput();
  if (!HasDenseGrid() || !HasArea(region)) return;
  const sBTRegion centre = CentreHalf(region);
  ConfigDenseAFTile(region, std::max(centre.y1, window.y1));
  MapAFRoi2DenseAFTileGrid(0, centre, kCentreAcross, kCentreDown);
  if (roi) MapAFRoi2DenseAFTileGrid(roi, window, kWindowParts, kWindowParts);
  for (std::uint32_t i = 0; i < kFEStatsDenseRois; ++i) header_->denseRoiValid[i] = i == 0 || i == roi;
}

void CFEStatTq6::UpdateAFWindow(const sBTRect& window, std::uint32_t index) {
  requests_.afWindows[index] = window;
  ConfigAFWindow(index, window);
  if (index == 0) DenseGridUpdate();
  if (index == kLastAFWindow && HasArea(window) && HasArea(AFWindowProgrammed(index)))
    DenseGridUpdate(kLastWindowRoi, AFWindowProgrammed(index));
  if (index == faceFocus_.index) {
    const bool onFace = faceFocus_.InUse();
    faceFocus_.saved = AFWindowRead(index);
    if (!onFace) faceFocus_.window = faceFocus_.saved;
  }
  if (index == floating_.index) floating_.window = AFWindowRead(index);
}

// The windows that the filter moves by itself, for each frame.
void CFEStatTq6::WindowsProgram(const FrameSlot& frame) {
  sMetaData& meta = frame.Meta();
  if (bracket_.configured) ConfigAFWindow4BracketCapture(meta);
  if (bracket_.configured && meta.ae.bktValid) return;

  sBTRect floating = floating_.window;
  const bool fromFrame = IsLinked() || (meta.af.cafEnabledReport && meta.af.pdafEnabledReport);
  if (const CProcWindowService* service = CProcWindowService::instance; service && fromFrame) {
    const sRectSize size = *service->ProcWindowOutputSizeGet(channel_, PROC_SIZE_SENSOR, meta.frameNumber);
    const sBTRect& part = meta.af.focusWindowReport;
    floating = {size.width * part.x / kThousand, size.height * part.y / kThousand, size.width * part.width / kThousand,
                size.height * part.height / kThousand};
  }
  ConfigAF4Floating(floating);
  UpdateAFFD(meta);
  ConfigAFWindow4FD(meta);
  const CROIService* overlay = CROIService::instance;
  if (overlay && overlay->displayControl.enable & Bit(sROIDisplayControl::kFirstDisplayBit + DISPLAY_FOCUS_WINDOWS))
    DrawAFWindows(meta);
}

void CFEStatTq6::ConfigAF4Floating(const sBTRect& window) {
  header_->floatWindowIndex = floating_.index;
  header_->floatWindowSize = {};
  if (floating_.index == kFEStatsNoWindow) return;
  ConfigAFWindow(floating_.index, window);
  header_->floatWindowSize = geometry_.ScaledSize(window);
  AFWindowSwitch(floating_.index, HasArea(window));
}

// A bracket sequence borrows all focus windows from its first frame to the frame after its last. A pause may cut it
// short, and the next frame is then outside it.
void CFEStatTq6::ConfigAFWindow4BracketCapture(const sMetaData& meta) {
  const auto program = [this](std::uint32_t index, const sBTRect& window, bool on) {
    ConfigAFWindow(index, window);
    AFWindowSwitch(index, on);
  };

  if (meta.ae.bktValid && !bracket_.haveSaved) {
    for (std::uint32_t i = 0; i < kFEStatsAFWindows; ++i) {
      bracket_.saved.window[i] = AFWindowRead(i);
      bracket_.saved.enable[i] = header_->afWindowOn[i];
    }
    bracket_.haveSaved = true;
  }
  const bool cutOff = !meta.ae.bktValid && bracket_.haveSaved;
  if (bracket_.restorePending || cutOff) {
    for (std::uint32_t i = 0; i < kFEStatsAFWindows; ++i)
      program(i, bracket_.saved.window[i], bracket_.saved.enable[i]);
    bracket_ = {};
  } else if (meta.ae.bktValid) {
    for (std::uint32_t i = 0; i < kFEStatsAFWindows; ++i)
      program(i, bracket_.windows[i], bracket_.windows[i] != sBTRect{});
    bracket_.restorePending = meta.ae.bktLast;
  }
}

// A window that sticks out of the input would never finish.
void CFEStatTq6::ValidateFloatingWindow() {
  const auto validate = [this](std::uint32_t count, auto isEnabled, auto read, auto write) {
    for (std::uint32_t i = 0; i < count; ++i) {
      if (!(driver_->*isEnabled)(i)) continue;
      sBTRect window;
      (driver_->*read)(i, &window);
      if (const sBTRect inside = geometry_.InsideInput(window); inside != window)
        RegionWrite(*driver_, write, CornersOf(inside), i);
    }
  };
  validate(kFEStatsAEAWBWindows, &Driver::IsAWBAEWindowEnable, &Driver::AWBAEWindowGet, &Driver::AWBAEWindowCongfig);
  validate(kFEStatsAFWindows, &Driver::IsAFWindowEnable, &Driver::AFWindowGet, &Driver::AFWindowCongfig);
}

void CFEStatTq6::DrawAFWindows(const sMetaData& meta) {
  enum eColour : std::int32_t { kLast = 1, kUnused = 3, kFirst = 4, kOther = 5 };
  static constexpr struct {
    eProcWindowDomain domain;
    eProcWindowSize size;
  } kDisplays[] = {
      {PROC_DOMAIN_MAIN, PROC_SIZE_MAIN}, {PROC_DOMAIN_SCL1, PROC_SIZE_SCL1}, {PROC_DOMAIN_YCC, PROC_SIZE_YCC}};

  const CProcWindowService* service = CProcWindowService::instance;
  if (!service) return;
  const auto& display = kDisplays[std::min<std::size_t>(meta.previewScaler, std::size(kDisplays) - 1)];
  const sRectSize size = *service->ProcWindowOutputSizeGet(channel_, display.size, meta.frameNumber);
  const auto fraction = [](std::uint32_t pixels, std::uint32_t whole) {
    return static_cast<float>(Quotient(pixels * kThousand, whole)) / kThousand;
  };

  sROIDisplayNode node;
  node.timeCode = IspTimeStampGet(channel_);  // The frame ends later, and nothing is drawn from the future.
  node.frameNumber = meta.frameNumber;
  node.count = kFEStatsAFWindows;
  for (std::uint32_t i = 0; i < kFEStatsAFWindows; ++i) {
    if (sBTRect window = AFWindowRead(i); HasArea(window)) {
      service->MapAbsoluteRect(channel_, PROC_DOMAIN_SENSOR, display.domain, &window, &window, meta.frameNumber, false);
      node.entries[i].rect = {fraction(window.x, size.width), fraction(window.y, size.height),
                              fraction(window.width, size.width), fraction(window.height, size.height)};
    }
    const bool unused = !header_->afWindowOn[i] || meta.af.slaveWindowId == static_cast<std::int32_t>(i);
    node.entries[i].colour = unused ? kUnused : i == 0 ? kFirst : i == kLastAFWindow ? kLast : kOther;
  }
  CROIService::instance->DisplaySetNode(channel_, DISPLAY_FOCUS_WINDOWS, node);
}

// Commands.

int CFEStat::AEWindowSet(int index, const sBTRect* window, bool now) {
  if (!InRange("AE window", index, kFEStatsAEAWBWindows)) return kFailed;
  return Write<eCmd::AEWindowSet>(now, [index, request = *window](CFEStatTq6& f) {
    f.requests_.aeawbWindows[index] = request;
    f.AEAWBWindowWrite(index, f.geometry_.AEWindow(request), f.header_->aeWindowSize[index]);
  });
}

int CFEStat::AWBWindowSet(int index, const sBTRect* window, bool now) {
  if (!InRange("AWB window", index, kFEStatsAEAWBWindows)) return kFailed;
  return Write<eCmd::AWBWindowSet>(now, [index, request = *window](CFEStatTq6& f) {
    f.requests_.aeawbWindows[index] = request;
    f.AEAWBWindowWrite(index, f.geometry_.AWBWindow(request), f.header_->awbWindowSize[index]);
  });
}

int CFEStat::AEWindowGet(int index, sBTRect* window) {
  if (!InRange("AE window", index, kFEStatsAEAWBWindows)) return kFailed;
  return Immediate<eCmd::AEWindowGet>([=](CFEStatTq6& f) {
    f.driver_->AWBAEWindowGet(index, window);
    *window = f.geometry_.ToInput(*window);
  });
}

int CFEStat::AWBWindowGet(int index, sBTRect* window) { return CFEStat::AEWindowGet(index, window); }

int CFEStat::AEWindowEnable(int index, bool enable, bool now) {
  if (!InRange("AE window", index, kFEStatsAEAWBWindows)) return kFailed;
  return Write<eCmd::AEWindowEnable>(now, [=](CFEStatTq6& f) {
    f.AEAWBWindowSwitch(index, enable, f.header_->aeWindowSize[index]);
    f.header_->aeWindowOn[index] = enable;
  });
}

int CFEStat::AWBWindowEnable(int index, bool enable, bool now) {
  if (!InRange("AWB window", index, kFEStatsAEAWBWindows)) return kFailed;
  return Write<eCmd::AWBWindowEnable>(now, [=](CFEStatTq6& f) {
    f.AEAWBWindowSwitch(index, enable, f.header_->awbWindowSize[index]);
    f.header_->awbWindowOn[index] = enable;
  });
}

int CFEStat::AFWindowSet(int index, const sBTRect* window, bool now) {
  if (!InRange("AF window", index, kFEStatsAFWindows)) return kFailed;
  return Write<eCmd::AFWindowSet>(now, [index, request = *window](CFEStatTq6& f) { f.UpdateAFWindow(request, index); });
}

int CFEStat::AFWindowGet(int index, sBTRect* window) {
  if (!InRange("AF window", index, kFEStatsAFWindows)) return kFailed;
  return Immediate<eCmd::AFWindowGet>([=](CFEStatTq6& f) { *window = f.AFWindowRead(index); });
}

int CFEStat::AFWindowEnable(int index, bool enable, bool now) {
  if (!InRange("AF window", index, kFEStatsAFWindows)) return kFailed;
  return Write<eCmd::AFWindowEnable>(now, [=](CFEStatTq6& f) { f.AFWindowSwitch(index, enable); });
}

int CFEStat::AFWindowsSet(const sCFEStatAFWindowsSet* windows, bool now) {
  return Write<eCmd::AFWindowsSet>(now, {windows, sizeof *windows}, [](CFEStatTq6& f, void* copy) {
    const auto& set = *static_cast<const sCFEStatAFWindowsSet*>(copy);
    for (std::uint32_t i = 0; i < kFEStatsAFWindows; ++i) {
      f.UpdateAFWindow(set.window[i], i);
      f.AFWindowSwitch(i, set.enable[i]);
    }
  });
}

int CFEStat::AFFloatingWindowSet(std::uint16_t windowMask, bool now) {
  return Write<eCmd::AFFloatingWindowSet>(now, [=](CFEStatTq6& f) {
    f.floating_.index = windowMask ? std::countr_zero(windowMask) : kFEStatsNoWindow;
    if (windowMask) f.floating_.window = f.AFWindowRead(f.floating_.index);
  });
}

int CFEStat::AFWindow4BracketCaptureSet(int index, const sBTRect* window, bool now) {
  if (!InRange("bracket window", index, kFEStatsAFWindows)) return kFailed;
  return Write<eCmd::AFWindow4BracketCaptureSet>(
      now, [index, request = *window](CFEStatTq6& f) { f.bracket_.windows[index] = request; });
}

int CFEStat::AFWindow4BracketCaptureConfigured(bool now) {
  return Write<eCmd::AFWindow4BracketCaptureConfigured>(now, [](CFEStatTq6& f) { f.bracket_.configured = true; });
}

int CFEStat::AEPixelThresholdSet(std::uint32_t, std::uint32_t, bool) { return 0; }
int CFEStat::AFPixelThresholdSet(std::uint32_t, std::uint32_t, bool) { return 0; }
