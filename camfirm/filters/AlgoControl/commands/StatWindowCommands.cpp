// The windows of exposure, white balance and focus, among them those that follow a face, float, or serve a bracketed
// capture.

#include <bit>

#include "camfirm/filters/AlgoControl/Geometry.h"
#include "camfirm/filters/AlgoControl/commands/StatCommand.h"

using namespace algoctl;

namespace {

// The unsigned parameter lets one comparison cover both ends: an index of -1 arrives as 4294967295
// and is refused like one that is too large.
bool IsAeAwbWindow(std::uint32_t index) { return index < kFEStatsAEAWBWindows; }
bool IsAfWindow(std::uint32_t index) { return index < kFEStatsAFWindows; }

// Reads the shared hardware window and scales it back, so exposure and white balance get the same
// answer for the same index. What decimation rounded off stays lost. A bad index leaves `*window`
// as it was.
void AeAwbWindowGet(const StatUnit& unit, int index, sBTRect* window) {
  if (!IsAeAwbWindow(index)) return;
  unit.drv.AWBAEWindowGet(index, window);
  *window = FullResolution(unit.stat, *window);
}

// Exposure and white balance share the hardware's windows, but each has its own entries in the header.
void AeAwbWindowEnable(const StatUnit& unit, int index, bool enable, sFEStatsSize* sizes, std::uint8_t* enables) {
  // Switching off also clears the stored rectangle and the reported size. Switching on restores
  // neither, so a window that has been off should be set again.
  if (!enable) {
    unit.stat.aeAwbWindow[index] = {};  // A zoom would place it anew.
    sizes[index] = {};
  }
  unit.drv.AWBAECongfig(index, enable);
  enables[index] = enable;
}

}  // namespace

int CAlgoControl::AEPixelThresholdSet(std::uint64_t channel, std::uint8_t instance, std::uint32_t, std::uint32_t,
                                      bool) {
  return StatExecute(eAlgoControlCmd::AEPixelThresholdSet, channel, instance, [](StatInstance&) {

  });
}

// Exposure and white balance store their rectangles in the same array, so this replaces what
// AWBWindowSet stored for the index, and the other way round. The sizes in the header remain
// separate.
int CAlgoControl::AEWindowSet(std::uint64_t channel, std::uint8_t instance, int index, const sBTRect* window, bool) {
  return StatExecute(eAlgoControlCmd::AEWindowSet, channel, instance, [&](const StatUnit& unit) {
    if (!IsAeAwbWindow(index)) return;
    unit.stat.aeAwbWindow[index] = *window;
    const auto [x, y, width, height] = AeWindowPlace(unit.stat, *window);
    unit.header.aeWindowSize[index] = sFEStatsSize::Of(width, height);
    // The driver wants two corners, while AeWindowPlace returns an origin and a size: x 10 with
    // width 50 is passed as 10 and 60.
    unit.drv.AWBAEWindowCongfig(index, x, y, x + width, y + height);
  });
}

int CAlgoControl::AEWindowGet(std::uint64_t channel, std::uint8_t instance, int index, sBTRect* window) {
  return StatExecute(eAlgoControlCmd::AEWindowGet, channel, instance,
                     [&](const StatUnit& unit) { AeAwbWindowGet(unit, index, window); });
}

int CAlgoControl::AEWindowEnable(std::uint64_t channel, std::uint8_t instance, int index, bool enable, bool) {
  return StatExecute(eAlgoControlCmd::AEWindowEnable, channel, instance, [&](const StatUnit& unit) {
    if (IsAeAwbWindow(index)) AeAwbWindowEnable(unit, index, enable, unit.header.aeWindowSize, unit.header.aeWindowOn);
  });
}

int CAlgoControl::AFPixelThresholdSet(std::uint64_t channel, std::uint8_t instance, std::uint32_t, std::uint32_t,
                                      bool) {
  return StatExecute(eAlgoControlCmd::AFPixelThresholdSet, channel, instance, [](StatInstance&) {

  });
}

int CAlgoControl::AFWindowSet(std::uint64_t channel, std::uint8_t instance, int index, const sBTRect* window, bool) {
  return StatExecute(eAlgoControlCmd::AFWindowSet, channel, instance, [&](const StatUnit& unit) {
    if (IsAfWindow(index)) UpdateAFWindow(unit, index, *window);
  });
}

// The window is returned as AfWindow gives it, without the conversion that AeAwbWindowGet makes.
int CAlgoControl::AFWindowGet(std::uint64_t channel, std::uint8_t instance, int index, sBTRect* window) {
  return StatExecute(eAlgoControlCmd::AFWindowGet, channel, instance, [&](const StatUnit& unit) {
    if (IsAfWindow(index)) *window = unit.AfWindow(index);
  });
}

int CAlgoControl::AFWindowEnable(std::uint64_t channel, std::uint8_t instance, int index, bool enable, bool) {
  return StatExecute(eAlgoControlCmd::AFWindowEnable, channel, instance, [&](const StatUnit& unit) {
    if (IsAfWindow(index)) unit.AfWindowEnable(index, enable);
  });
}

// Sets every focus window, including those that are to be off, so each entry of `windows` has to
// hold a usable rectangle.
int CAlgoControl::AFWindowsSet(std::uint64_t channel, std::uint8_t instance, const sCFEStatAFWindowsSet* windows,
                               bool) {
  return StatExecute(eAlgoControlCmd::AFWindowsSet, channel, instance, [&](const StatUnit& unit) {
    for (std::uint16_t index = 0; index < kFEStatsAFWindows; ++index) {
      // Each window is placed before it is switched, so that it is not turned on at its old
      // position.
      UpdateAFWindow(unit, index, windows->window[index]);
      unit.AfWindowEnable(index, windows->enable[index]);
    }
  });
}

// Keeps the caller's rectangle for later, then applies the crop, and only then the decimation.
int CAlgoControl::AWBWindowSet(std::uint64_t channel, std::uint8_t instance, int index, const sBTRect* window, bool) {
  return StatExecute(eAlgoControlCmd::AWBWindowSet, channel, instance, [&](const StatUnit& unit) {
    if (!IsAeAwbWindow(index)) return;
    const StatInstance& stat = unit.stat;
    unit.stat.aeAwbWindow[index] = *window;
    const sBTRect rect = AdjustWindowForPreISPCrop(stat, *window);
    const auto [x0, y0, x1, y1] = CornersOf(rect);
    unit.header.awbWindowSize[index] = DecimatedSize(stat, rect);
    // The corners are shifted, not the origin and size, so that windows which share an edge still
    // share it. With hShift 1, corners 5 and 10 become 2 and 5, a width of 3, where shifting the
    // width of 5 would give 2.
    unit.drv.AWBAEWindowCongfig(index, x0 >> stat.hShift, y0 >> stat.vShift, x1 >> stat.hShift, y1 >> stat.vShift);
  });
}

int CAlgoControl::AWBWindowGet(std::uint64_t channel, std::uint8_t instance, int index, sBTRect* window) {
  return StatExecute(eAlgoControlCmd::AWBWindowGet, channel, instance,
                     [&](const StatUnit& unit) { AeAwbWindowGet(unit, index, window); });
}

int CAlgoControl::AWBWindowEnable(std::uint64_t channel, std::uint8_t instance, int index, bool enable, bool) {
  return StatExecute(eAlgoControlCmd::AWBWindowEnable, channel, instance, [&](const StatUnit& unit) {
    if (IsAeAwbWindow(index))
      AeAwbWindowEnable(unit, index, enable, unit.header.awbWindowSize, unit.header.awbWindowOn);
  });
}

int CAlgoControl::AF4FDWindowSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t index, std::uint16_t value,
                                 bool) {
  return StatExecute(eAlgoControlCmd::AF4FDWindowSet, channel, instance, [&](const StatUnit& unit) {
    // kFEStatsNoWindow is let through as well, as the way to select no window. Other indices out
    // of range change nothing.
    if (!IsAfWindow(index) && index != kFEStatsNoWindow) return;
    StatInstance& stat = unit.stat;
    stat.af4fdWindowIndex = index;
    stat.af4fdParam = value;
    // Takes the present window as the one to return to. While a face window is in force this is
    // skipped, since the saved copy would otherwise be overwritten with the face window and the
    // original lost.
    if (IsAfWindow(index) && !stat.IsFaceWindowInForce())
      stat.af4fdSavedWindow = stat.af4fdWindow = unit.AfWindow(index);
  });
}

int CAlgoControl::AF4FDEnableSet(std::uint64_t channel, std::uint8_t instance, bool enable, bool) {
  return StatExecute(eAlgoControlCmd::AF4FDEnableSet, channel, instance, [&](StatInstance& stat) {
    // The flag collects changes and is not cleared here. If the setting goes from off to on and
    // back to off, the flag stays raised although the final value equals the first.
    stat.af4fdEnableChanged |= std::exchange(stat.af4fdEnable, enable) != enable;
  });
}

// The source channel is recorded even when `enable` is false, and AF4FDSourceGet returns it
// without regard to the selection.
int CAlgoControl::AF4FDSourceSet(std::uint64_t channel, std::uint8_t instance, bool enable, std::uint64_t sourceChannel,
                                 bool) {
  return StatExecute(eAlgoControlCmd::AF4FDSourceSet, channel, instance, [&](StatInstance& stat) {
    stat.af4fdSourceSelect = enable;
    stat.af4fdSource = sourceChannel;
  });
}

int CAlgoControl::AF4FDSourceGet(std::uint64_t channel, std::uint8_t instance, std::uint64_t* sourceChannel, bool) {
  return StatExecute(eAlgoControlCmd::AF4FDSourceGet, channel, instance,
                     [&](StatInstance& stat) { *sourceChannel = stat.af4fdSource; });
}

int CAlgoControl::AFFloatingWindowSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t windowMask, bool) {
  return StatExecute(eAlgoControlCmd::AFFloatingWindowSet, channel, instance, [&](const StatUnit& unit) {
    // The lowest set bit chooses the window, and higher ones are ignored: a mask of 6 gives index
    // 1. Zero needs its own case, since countr_zero would return 16 for it.
    unit.stat.floatingWindowIndex = windowMask ? std::countr_zero(windowMask) : kFEStatsNoWindow;
    // Copies the window as it is now. With an empty mask the earlier copy stays, but the index
    // says that it is not in use.
    if (windowMask) unit.stat.floatingWindow = unit.AfWindow(unit.stat.floatingWindowIndex);
  });
}

// Only stores the rectangle for later. AFWindow4BracketCaptureConfigured is a separate command, to
// be sent once the windows have been given.
int CAlgoControl::AFWindow4BracketCaptureSet(std::uint64_t channel, std::uint8_t instance, int index,
                                             const sBTRect* window, bool) {
  return StatExecute(eAlgoControlCmd::AFWindow4BracketCaptureSet, channel, instance, [&](StatInstance& stat) {
    if (IsAfWindow(index)) stat.bracketAFWindow[index] = *window;
  });
}

int CAlgoControl::AFWindow4BracketCaptureConfigured(std::uint64_t channel, std::uint8_t instance, bool) {
  return StatExecute(eAlgoControlCmd::AFWindow4BracketCaptureConfigured, channel, instance,
                     [&](StatInstance& stat) { stat.bracketAFConfigured = true; });
}
