// The commands for modes, levels, colour, histograms and the focus filters.

#include <algorithm>
#include <array>

#include "camfirm/bases/FrameWait.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/BlackLevelRange.h"
#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/FESTAT/CFEStatTq6.h"
#include "camfirm/filters/FESTAT/Command.h"

using namespace festat;

namespace {

// Turns calls on the CFEStat interface into closures that act on the CFEStatTq6 filter, tagged
// with the eCmd value of the command. Setters go through Write, except for the bank mode and the
// output switches, and hold their arguments by value, so a closure does not reach back into the
// caller's memory when it runs. Getters go through Immediate and fill in the caller's pointer.
// Range checks come before the closure is made, so a rejected call returns kFailed and changes
// nothing. Some closures pass values to driver_, others only set fields that the programming of a
// later frame reads.
constexpr std::uint32_t kColourChannels = 4;
constexpr std::uint32_t kLinearisationEntries = 257;

// Holds one channel's settings as a plain value, so a closure can carry the whole set and write it
// to whichever of the three level blocks it serves.
struct GainOffsetClip {
  void WriteTo(CGOCDrv& block) const {
    block.GainSet(channel, gain);
    block.OffsetsSet(channel, offset, secondOffset);
    block.ClipsSet(channel, lowClip, highClip);
  }

  eColorChannel channel;
  // Offsets are unsigned, so a level to be subtracted travels as its two's complement: 64 becomes
  // 0xFFFFFFC0.
  std::uint16_t gain;
  std::uint32_t offset, secondOffset, lowClip, highClip;
};

// Takes the coefficients out of the caller's array while the call is still running; the array must
// hold at least count values. The result can be captured by value.
template <std::size_t count>
std::array<std::int16_t, count> Copy(const std::int16_t* coefficients) {
  std::array<std::int16_t, count> copy;
  std::copy_n(coefficients, count, copy.begin());
  return copy;
}

}  // namespace

// The filter.

int CFEStat::Reset(bool keepHardware) {
  return Write<eCmd::Reset>(kAlwaysApplied, [=](CFEStatTq6& f) {
    // With keepHardware the driver and stages_ stay as they are and only ResetPost runs. The two
    // are cleared together, so stages_ starts afresh exactly when the hardware does.
    if (!keepHardware) {
      f.driver_->Reset();
      f.stages_ = {};
    }
    f.ResetPost();
  });
}

int CFEStat::ModeSet(eStreamingMode mode, bool now) {
  return Write<eCmd::ModeSet>(now, [=](CFEStatTq6& f) {
    // Another mode leaves inputMode_ unchanged. The test runs inside the closure, so the return
    // value does not tell of it; ModeGet shows the mode in force.
    if (mode == STREAMING_DMA || mode == STREAMING_OTF) f.inputMode_ = mode;
  });
}

int CFEStat::ModeGet(eStreamingMode* mode) {
  return Immediate<eCmd::ModeGet>([=](CFEStatTq6& f) { *mode = f.inputMode_; });
}

int CFEStat::ConfigGet(sCFEStatConfig* config) {
  return Immediate<eCmd::ConfigGet>([=](CFEStatTq6& f) {
    // Has to come first: it lays the header out again and sets bufferSize_, and both are read
    // below.
    f.StatHdrBufferFill();
    const festat::Geometry& g = f.geometry_;
    // The growth is worked out for a region that covers the whole input, and is added to the size
    // of the present layout.
    const sFEStatsSize frame = g.ScaledSize({0, 0, g.x.input, g.y.input});
    *config = {.size = f.bufferSize_ + FEStatsGrowth(*f.header_, frame)};
  });
}

int CFEStat::RegisterBankOpModeSet(eBankOpMode mode) {
  return Immediate<eCmd::RegisterBankOpModeSet>([=](CFEStatTq6& f) { f.bankMode_ = mode; });
}

// Replaces only the switches; the pixel source beside them in outputConfig_ belongs to
// StatPixelOutputConfig. The second argument is ignored.
int CFEStat::OutputStatsConfig(const sCFEStatsOutConfig* config, bool) {
  return Immediate<eCmd::OutputStatsConfig>([=](CFEStatTq6& f) { f.outputConfig_.switches = *config; });
}

// The destination is ignored. RawOutputProgram reads the stored source for each frame, unless a
// reprocessed frame carries a valid request of its own.
int CFEStat::StatPixelOutputConfig(eFEStatsPixelOutputDest, eFEStatsPixelOutputSrc source) {
  return Write<eCmd::StatPixelOutputConfig>(kAlwaysApplied,
                                            [=](CFEStatTq6& f) { f.outputConfig_.pixelSource = source; });
}

// The closure is empty, so the command changes no field and no register here. MemoryInputStart
// starts the source of a frame that comes from memory.
int CFEStat::StatInDMAGo(bool now) {
  return Write<eCmd::StatInDMAGo>(now, [](CFEStatTq6&) {});
}

// Takes effect in UpdateLocalHistogram, which copies the histogram to the host's metadata only
// while this flag is set.
int CFEStat::LocalHistMetaDataEnable(bool enable) {
  return Write<eCmd::LocalHistMetaDataEnable>(kAlwaysApplied, [=](CFEStatTq6& f) { f.localHistToHost_ = enable; });
}

int CFEStat::PDPInfoSet(const PDAF::Sensor& sensor) {
  return Write<eCmd::PDPInfoSet>(kAlwaysApplied, [sensor](CFEStatTq6& f) { f.phaseSensor_ = sensor; });
}

int CFEStat::RawAvgModeEnable(bool enable) {
  return Write<eCmd::RawAvgModeEnable>(kAlwaysApplied, [=](CFEStatTq6& f) { f.rawAverage_ = enable; });
}

// The raw stages.

int CFEStat::DPRConfig(eFEStatsChannel channel, std::uint8_t threshold, std::uint16_t value, bool now) {
  return Write<eCmd::DPRConfig>(now, [=](CFEStatTq6& f) { f.driver_->DPRThresholdSet(channel, threshold, value); });
}

int CFEStat::SlinMemSet(const std::uint32_t* table, std::uint16_t count, std::uint16_t start) {
  // The limit is exclusive, hence the + 1: the end may equal 257 but not pass it. Start 200 with
  // 57 entries is accepted, with 58 it is refused. The sum is an int, so two 16-bit values cannot
  // wrap round and slip through.
  if (!InRange("linearisation entry", start + count, kLinearisationEntries + 1)) return kFailed;
  // The size is in bytes, four to an entry, while the driver call below takes the number of
  // entries.
  const Table entries = {table, static_cast<std::uint32_t>(count * sizeof *table)};
  // Works on the copy handed to the closure and not on table, which belongs to the caller and may
  // be gone by then.
  return Write<eCmd::SlinMemSet>(kAlwaysApplied, entries, [=](CFEStatTq6& f, void* copy) {
    f.driver_->SLinMemAccess(FE_STATS_ALL_CHANNELS, static_cast<std::uint32_t*>(copy), start, count, true);
  });
}

int CFEStat::DecimationClipPreserveSet(bool enable) {
  return Write<eCmd::DecimationClipPreserveSet>(kAlwaysApplied,
                                                [=](CFEStatTq6& f) { f.driver_->DecimationClipPreserveSet(enable); });
}

// The levels are widened to 16 bits, and the gain stretches what lies between black and white over that range.
int CFEStat::BLCConfig(eColorChannel channel, std::uint16_t gain, std::uint32_t black, std::uint32_t secondBlack,
                       std::uint32_t lowClip, std::uint32_t highClip, std::uint32_t white, std::uint32_t bitDepth) {
  // The channel indexes the arrays in levels_, so it must be checked before the closure uses it.
  // The depth may equal BlackLevelRange::kBits, in which case there is nothing left to widen.
  if (!InRange("colour channel", channel, kColourChannels) ||
      !InRange("bit depth", bitDepth, BlackLevelRange::kBits + 1))
    return kFailed;
  return Write<eCmd::BLCConfig>(kAlwaysApplied, [=](CFEStatTq6& f) {
    const BlackLevelRange range(black, secondBlack, white, bitDepth);
    Levels& levels = f.levels_;
    // The widened levels are kept in the filter as well as written to the block, and the offsets
    // below are taken from these stored values, so the two agree.
    levels.black[channel] = range.black;
    levels.secondBlack[channel] = range.secondBlack;
    const std::uint16_t stretched = range.Stretched(gain);
    // The levels are negated because the block takes offsets: a widened black of 4096 is written
    // as 0xFFFFF000. The clips pass through as given, without widening.
    GainOffsetClip{channel, stretched, -levels.black[channel], -levels.secondBlack[channel], lowClip, highClip}.WriteTo(
        *f.driver_->BLCDrvGet());
  });
}

// Unlike BLCConfig, writes gain and offsets exactly as given: no widening, no negation, no
// stretch, and levels_ is left alone. A caller that wants to subtract a level has to pass the
// negated value.
int CFEStat::IBLCConfig(eColorChannel channel, std::uint16_t gain, std::uint32_t offset, std::uint32_t secondOffset,
                        std::uint32_t lowClip, std::uint32_t highClip) {
  if (!InRange("colour channel", channel, kColourChannels)) return kFailed;
  const GainOffsetClip setting = {channel, gain, offset, secondOffset, lowClip, highClip};
  return Write<eCmd::IBLCConfig>(kAlwaysApplied, [=](CFEStatTq6& f) { setting.WriteTo(*f.driver_->IBLCDrvGet()); });
}

int CFEStat::AFIBLCConfig(eColorChannel channel, std::uint16_t gain, std::uint32_t offset, std::uint32_t secondOffset,
                          std::uint32_t lowClip, std::uint32_t highClip) {
  // Follows the same rules as IBLCConfig and differs only in the block it writes to.
  if (!InRange("colour channel", channel, kColourChannels)) return kFailed;
  const GainOffsetClip setting = {channel, gain, offset, secondOffset, lowClip, highClip};
  return Write<eCmd::AFIBLCConfig>(kAlwaysApplied, [=](CFEStatTq6& f) { setting.WriteTo(*f.driver_->AFIBLCDrvGet()); });
}

// Colour spaces and pixel filters.

int CFEStat::CSCConfigSet(const sFEStatCSCConfig* config) {
  return Write<eCmd::CSCConfigSet>(kAlwaysApplied, [copy = *config](CFEStatTq6& f) {
    f.driver_->CSCSet(&copy);
    // Reads the matrix back after CSCSet, so colourBase_ holds the coefficients the driver now
    // has. Before the set it would record the previous matrix.
    f.driver_->CCMCoefficientsGet(f.colourBase_.ccm);
  });
}

int CFEStat::CSCConfigGet(sFEStatCSCConfig* config) {
  return Immediate<eCmd::CSCConfigGet>([=](CFEStatTq6& f) { f.driver_->CSCGet(config); });
}

int CFEStat::CSC2ConfigSet(const sFEStatCSC2Config* config) {
  return Write<eCmd::CSC2ConfigSet>(kAlwaysApplied, [copy = *config](CFEStatTq6& f) {
    f.driver_->CSC2Set(&copy);
    // As in CSCConfigSet, the read-back must follow the set.
    f.driver_->csc2CoefficientsGet(f.colourBase_.csc2);
  });
}

int CFEStat::CSC2ConfigGet(sFEStatCSC2Config* config) {
  return Immediate<eCmd::CSC2ConfigGet>([=](CFEStatTq6& f) { f.driver_->CSC2Get(config); });
}

int CFEStat::CSCGammaSet(const std::uint16_t* table, std::uint16_t count) {
  // A full table of kFEStatGammaEntries passes, since the limit is exclusive. A shorter one is
  // accepted too, and its count goes on to the driver.
  if (!InRange("gamma entry", count, kFEStatGammaEntries + 1)) return kFailed;
  const Table entries = {table, static_cast<std::uint32_t>(count * sizeof *table)};
  return Write<eCmd::CSCGammaSet>(kAlwaysApplied, entries, [=](CFEStatTq6& f, void* copy) {
    f.driver_->SetCSCGamma(static_cast<const std::uint16_t*>(copy), count);
  });
}

int CFEStat::PixelFilterConfig(const sCFEStatPixelFilterConfig* config) {
  constexpr std::uint32_t kFilters = 8;
  // Filters 0 to 7 are accepted. The index is read from the caller's structure here, and the
  // closure then uses its own copy of the structure for all three driver calls.
  if (!InRange("pixel filter", config->index, kFilters)) return kFailed;
  return Write<eCmd::PixelFilterConfig>(kAlwaysApplied, [c = *config](CFEStatTq6& f) {
    f.driver_->PixelFilterConfig(c.index, c.color, c.condition, c.enable);
    f.driver_->PixelFilterLumaMinMaxConfig(c.index, c.lumaMin, c.lumaMax);
    f.driver_->PixelFilterWinConfig(c.index, c.bounds[0], c.bounds[1], c.bounds[2], c.bounds[3], c.line[0], c.line[1],
                                    c.line[2], c.line[3]);
  });
}

int CFEStat::AWBAEPixelFilterSel(std::uint32_t window, const sCFEStatPixelFilterSelect* select, bool now) {
  if (!InRange("AWB window", window, kFEStatsAEAWBWindows)) return kFailed;
  return Write<eCmd::AWBAEPixelFilterSel>(now, [window, s = *select](CFEStatTq6& f) {
    f.driver_->AWBAEPixelFilterSel(window, s.select[0], s.select[1], s.select[2], s.select[3]);
  });
}

// Unlike AWBAEPixelFilterSel there is no window to choose, so nothing needs a range check.
int CFEStat::TilePixelFilterSel(const sCFEStatPixelFilterSelect* select, bool now) {
  return Write<eCmd::TilePixelFilterSel>(now, [s = *select](CFEStatTq6& f) {
    f.driver_->TilePixelFilterSel(s.select[0], s.select[1], s.select[2], s.select[3]);
  });
}

// Histograms.

int CFEStat::ColorHistConfigSet(const sFEStatColorHistConfig* config) {
  return Write<eCmd::ColorHistConfigSet>(kAlwaysApplied,
                                         [copy = *config](CFEStatTq6& f) { f.driver_->SetColorHistConfig(&copy); });
}

int CFEStat::ColorHistConfigGet(sFEStatColorHistConfig* config) {
  return Immediate<eCmd::ColorHistConfigGet>([=](CFEStatTq6& f) { f.driver_->GetColorHistConfig(config); });
}

// Waits for a frame.
int CFEStat::ColorHistCapture(std::uint32_t* histogram) {
  // Starts as failed, so a refused capture returns the right answer without anyone writing to it.
  int result = kFailed;
  const CPooledSemaphore done;
  Immediate<eCmd::ColorHistCapture>([histogram, &result, &done](CFEStatTq6& f) {
    // Refuses when no frame will deliver a histogram or when another capture is pending, as there
    // is room for only one. The signal releases the caller at once instead of letting it wait for
    // the timeout.
    if (!f.IsStreaming() || !f.header_->colourHistOn || f.histogramCapture_.histogram) return KS_signal(done);
    // Hands over pointers to this call's result and semaphore, so the capture must be over before
    // the function returns.
    f.histogramCapture_ = {histogram, &result, done};
  });
  // On a timeout the pending capture is ended here, because histogramCapture_ would otherwise go
  // on pointing at result, a local of this call.
  if (KS_waitt(done, kFrameWaitTicks) != RC_GOOD)
    Immediate<eCmd::ColorHistCapture>([](CFEStatTq6& f) { f.HistogramCaptureEnd(kFailed); });
  return result;
}

int CFEStat::Hist0ConfigSet(const sCFEStatHist0Config* config) {
  return Write<eCmd::Hist0ConfigSet>(kAlwaysApplied, [copy = *config](CFEStatTq6& f) {
    // Scale and offset are parallel arrays, one pair to a histogram channel, and the loop takes
    // its length from the structure itself.
    for (std::uint32_t i = 0; i < std::size(copy.scale); ++i)
      f.driver_->HistogramScaleOffsetSet(i, copy.scale[i], copy.offset[i]);
    f.driver_->HistogramConfig(copy.color);
  });
}

int CFEStat::Hist0ConfigGet(sCFEStatHist0Config* config) {
  // Mirrors Hist0ConfigSet from the driver's side: the values come from the driver, not from a
  // stored copy of the configuration.
  return Immediate<eCmd::Hist0ConfigGet>([=](CFEStatTq6& f) {
    for (std::uint32_t i = 0; i < std::size(config->scale); ++i)
      f.driver_->HistogramScaleOffsetGet(i, &config->scale[i], &config->offset[i]);
    f.driver_->HistogramConfigGet(&config->color);
  });
}

// Has scales and offsets only; the colour choice exists just for histogram 0.
int CFEStat::Hist1ConfigSet(const sCFEStatHist1Config* config) {
  return Write<eCmd::Hist1ConfigSet>(kAlwaysApplied, [copy = *config](CFEStatTq6& f) {
    for (std::uint32_t i = 0; i < std::size(copy.scale); ++i)
      f.driver_->Histogram1ScaleOffsetSet(i, copy.scale[i], copy.offset[i]);
  });
}

int CFEStat::Hist1ConfigGet(sCFEStatHist1Config* config) {
  return Immediate<eCmd::Hist1ConfigGet>([=](CFEStatTq6& f) {
    for (std::uint32_t i = 0; i < std::size(config->scale); ++i)
      f.driver_->Histogram1ScaleOffsetGet(i, &config->scale[i], &config->offset[i]);
  });
}

// Focus filters.

int CFEStat::AF2DFilterCoefSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t* coefficients) {
  // The caller must supply nine coefficients; they are copied during the call.
  return Write<eCmd::AF2DFilterCoefSet>(kAlwaysApplied, [=, kernel = Copy<9>(coefficients)](CFEStatTq6& f) {
    f.driver_->SetAF2DFilterCoef(space, filter, kernel.data());
  });
}

int CFEStat::AF2DFilterCoefGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t* coefficients) {
  return Immediate<eCmd::AF2DFilterCoefGet>(
      [=](CFEStatTq6& f) { f.driver_->GetAF2DFilterCoef(space, filter, coefficients); });
}

int CFEStat::AFHorzFiltCoefSet(const std::int16_t* coefficients) {
  return Write<eCmd::AFHorzFiltCoefSet>(kAlwaysApplied, [taps = Copy<16>(coefficients)](CFEStatTq6& f) {
    // The 16 taps, 32 bytes, go to focusBase_ first and the driver is programmed from there, so
    // the stored base and the registers hold the same filter.
    std::memcpy(f.focusBase_.horizontal, taps.data(), sizeof taps);
    f.driver_->AFHorzFiltCoefSet(f.focusBase_.horizontal);
  });
}

// Sets all four switches together, so a filter that should stay on has to be passed as true again.
int CFEStat::AFHorzFiltEnableSet(bool filter0, bool filter1, bool filter2, bool filter3) {
  return Write<eCmd::AFHorzFiltEnableSet>(
      kAlwaysApplied, [=](CFEStatTq6& f) { f.driver_->AFHorzFiltEnableSet(filter0, filter1, filter2, filter3); });
}

int CFEStat::AFHorzFiltSumModeSet(std::uint16_t window, bool filter0, bool filter1, bool filter2, bool filter3) {
  return Write<eCmd::AFHorzFiltSumModeSet>(kAlwaysApplied, [=](CFEStatTq6& f) {
    f.driver_->AFHorzFiltSumModeSet(window, filter0, filter1, filter2, filter3);
  });
}

// One threshold for each of the four filters, written together; there is no way to change one and
// leave the rest.
int CFEStat::AFHorzFiltThdSet(std::uint16_t filter0, std::uint16_t filter1, std::uint16_t filter2,
                              std::uint16_t filter3) {
  return Write<eCmd::AFHorzFiltThdSet>(
      kAlwaysApplied, [=](CFEStatTq6& f) { f.driver_->AFHorzFiltThdSet(filter0, filter1, filter2, filter3); });
}

int CFEStat::AFBayerYSumModeSet(std::uint16_t windowMask, std::uint8_t mode, std::uint8_t value) {
  return Write<eCmd::AFBayerYSumModeSet>(kAlwaysApplied, [=](CFEStatTq6& f) {
    // Each set bit picks one window: a mask of 0b0101 gives windows 0 and 2 the same mode and
    // value, and the others keep theirs. Bits from kFEStatsAFWindows upwards are ignored.
    for (std::uint16_t i = 0; i < kFEStatsAFWindows; ++i)
      if (windowMask & Bit(i)) f.driver_->AFBayerYSumModeSet(i, mode, value);
  });
}

int CFEStat::AFCamYSumModeSet(std::uint16_t windowMask, std::uint8_t mode, std::uint8_t value) {
  return Write<eCmd::AFCamYSumModeSet>(kAlwaysApplied, [=](CFEStatTq6& f) {
    // Reads the mask as AFBayerYSumModeSet does.
    for (std::uint16_t i = 0; i < kFEStatsAFWindows; ++i)
      if (windowMask & Bit(i)) f.driver_->AFCamYSumModeSet(i, mode, value);
  });
}

int CFEStat::AFSumEnableSet(bool enable) {
  return Write<eCmd::AFSumEnableSet>(kAlwaysApplied, [=](CFEStatTq6& f) { f.driver_->AFSumEnableSet(enable); });
}

int CFEStat::AFSum2EnableSet(bool enable) {
  return Write<eCmd::AFSum2EnableSet>(kAlwaysApplied, [=](CFEStatTq6& f) { f.driver_->AFSum2EnableSet(enable); });
}

int CFEStat::AFCountValidPixEnableSet(bool enable) {
  return Write<eCmd::AFCountValidPixEnableSet>(kAlwaysApplied,
                                               [=](CFEStatTq6& f) { f.driver_->AFCountValidPixEnableSet(enable); });
}

int CFEStat::AFCamYOutputFunctionSet(std::uint8_t function0, std::uint8_t function1, std::uint8_t function2,
                                     std::uint8_t function3) {
  return Write<eCmd::AFCamYOutputFunctionSet>(kAlwaysApplied, [=](CFEStatTq6& f) {
    f.driver_->AFCamYOutputFunctionSet(function0, function1, function2, function3);
  });
}

// Takes six functions where the camera Y version takes four, and replaces the whole set in one
// driver call.
int CFEStat::AFBayerYOutputFunctionSet(std::uint8_t function0, std::uint8_t function1, std::uint8_t function2,
                                       std::uint8_t function3, std::uint8_t function4, std::uint8_t function5) {
  return Write<eCmd::AFBayerYOutputFunctionSet>(kAlwaysApplied, [=](CFEStatTq6& f) {
    f.driver_->AFBayerYOutputFunctionSet(function0, function1, function2, function3, function4, function5);
  });
}
