// Sets a channel's statistics pipe up, and lays its windows over the part of the sensor that the current output shows.

#include <algorithm>
#include <array>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/controller/target/Tq8/ProxyComponents.h"
#include "camfirm/drivers/Algorithm/3A/CLTMCoreLTM51.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/Algorithm/3A/CToneCurve.h"
#include "camfirm/filters/FESTAT/CFEStat.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/filters/PDAF/CPDAF.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/CProcWindowService.h"

namespace {

// Programs the statistics hardware of a camera channel: black levels, thumbnails, tiles,
// histograms, and the metering and focus windows. FEStatPipeInit writes what follows from the
// sensor's configuration, and StatWindowsSet lays the windows over the shown part, which Shown
// derives from the current crop. On a zoom, StatisticsFollowZoom recomputes the geometry and hands
// it over in one call. SecondaryStatPipeConfig can run the first two on a pipe borrowed from the
// partner, so the pipe they write may belong to another channel than the settings they read.
// Further methods convert windows between pixels and thousandths of a picture.
constexpr std::uint32_t kPerMille = 1000;
// The mask clears the two low bits and everything from bit 23 up, so 1023 becomes 1020.
constexpr std::uint32_t kWindowMask = 0x7ffffc;  // Windows lie on multiples of 4 pixels.
constexpr std::uint32_t kMinWindow = 4;
constexpr std::uint16_t kThumbnails = 6;
constexpr sRectSize kFocusTiles = {32, 24};

// The linearisation of a lent statistics pipe changes nothing.
constexpr auto kLinearTable = [] {
  // The array starts uninitialised, so the loop must write all 257 entries. Entry 256 would be 256
  // << 8 = 65536, which no longer fits 16 bits, and is therefore capped at 65535.
  std::array<std::uint32_t, 257> table;
  for (std::uint32_t i = 0; i < table.size(); ++i) table[i] = std::min(i << 8, 0xffffu);
  return table;
}();

// Drops the upper bits and does not saturate: 65537 would become 1. Callers have to pass values
// that fit.
std::uint16_t Low16(std::uint32_t value) { return static_cast<std::uint16_t>(value); }
// A window with either side zero counts as not set by the host.
bool HasArea(const sCIspRectNormalized& window) { return window.width != 0 && window.height != 0; }
bool FitsThumbnails(std::uint32_t width, std::uint32_t height) {
  return width >= dsc::kMinFESSize.width && height >= dsc::kMinFESSize.height;
}

// A frame that the host sends back comes as it was cropped.
sBTRect Shown(const sDSCChannelInfo& info) {
  // The crop is a reference into the channel, so the result has to be computed anew after each
  // zoom.
  const sBTRect& crop = info.CurrentCrop();
  return info.reprocess.mode == 0 ? dsc::InWholeFrame(info, crop) : dsc::OnSensor(info, crop);
}

// Rounds position and size down separately, then lifts the size to at least one step of 4. A
// window {1023, 6, 3, 101} becomes {1020, 4, 4, 100}.
sBTRect AsWindow(const sBTRect& rect) {
  return {rect.x & kWindowMask, rect.y & kWindowMask, std::max(rect.width & kWindowMask, kMinWindow),
          std::max(rect.height & kWindowMask, kMinWindow)};
}

sRectSize ReferenceSize(const sDSCChannelInfo& info) {
  // Crop modes up to CROP_SCL1 double as indexes into the outputs, so those enumerators and the
  // output order must stay in step. Modes above it take the YCC crop's size.
  if (info.reprocess.cropMode > CROP_SCL1) return {info.ycc.crop.width, info.ycc.crop.height};
  return {info.output[info.reprocess.cropMode].width, info.output[info.reprocess.cropMode].height};
}

sCFEStatThumbnailConfig Thumbnail(std::uint16_t index, bool enable, std::uint32_t input) {
  return {index, enable, static_cast<eFEStatsThumbnailGenSel>(1), static_cast<eFEStatsThumbnailInputSel>(input)};
}

// The statistics work on the frame without its pedestal. The focus path gets it back.
void BlackLevelSetup(const sDSCConfiguration& configuration, CFEStat& statistics) {
  // Levels come at the sensor's bit depth, while the maths below runs on a 16-bit scale. The depth
  // therefore must not exceed 16.
  const std::uint32_t bits = RawPixelCountGet(static_cast<eFEPixelFormat>(configuration.pixelFormat));
  const std::uint32_t shift = 16 - bits, white = configuration.whiteLevel;
  const std::uint32_t offset = ShiftLeft<std::uint32_t>(configuration.blackLevel, shift);
  // White is widened to 16 bits by repeating its top bits at the bottom. With 10 bits, 1023
  // becomes 65472 | 63 = 65535. A black level of 64 gives an offset of 4096, and so a range of
  // 61440.
  const std::uint32_t range = (ShiftLeft(white, shift) | ShiftRight(white, bits - shift)) - offset + 1;
  // The gain stretches that range back to the full scale, with 4096 standing for 1. A range of
  // 61440 gives 69905 >> 4 = 4369, about 1.067. It fits 16 bits as long as the range is above
  // 4096.
  const std::uint32_t gain = Low16(static_cast<std::uint32_t>(Quotient(std::uint64_t{1} << 32, range) >> 4));
  for (const eColorChannel color : dsc::kColors) {
    statistics.BLCConfig(color, dsc::kUnitGain, configuration.blackLevel, 0, dsc::kStatLowClip, dsc::kStatHighClip,
                         white, bits);
    statistics.IBLCConfig(color, dsc::kUnitGain, 0, 0, 0, UINT16_MAX);
    // The focus path gets the reciprocal gain together with the offset, which undoes the stretch.
    // For a gain of 4369 that is 2^24 / 4369 = 3840, or 0.9375 of 4096.
    statistics.AFIBLCConfig(color, Low16(Quotient(1u << 24, gain)), 0, offset, 0, UINT16_MAX);
  }
  sCFEStatHist1Config histogram;
  // The scale comes out as 2 to the power of the bit depth: 10 bits mean a shift of 6, and 65536
  // >> 6 = 1024.
  std::ranges::fill(histogram.scale, ShiftRight(0x10000u, shift));
  statistics.Hist1ConfigSet(&histogram);
}

void ThumbnailsSet(const sBTRect& sensor, CFEStat& statistics) {
  // A sensor picture that is too small in either direction gets all six thumbnails switched off.
  // The region and the step are then left as they were.
  if (!FitsThumbnails(sensor.width, sensor.height)) {
    for (std::uint16_t i = 0; i < kThumbnails; ++i) {
      const sCFEStatThumbnailConfig off = Thumbnail(i, false, 2);
      statistics.ThumbnailConfigSet(&off, kApplyNow);
    }
    return;
  }
  std::uint16_t index = 0;
  // The position in this list is the thumbnail's index, so 0 to 3 take inputs 4, 5, 6 and 0.
  // Indexes 4 and 5 are not written on this path.
  for (const std::uint32_t input : {4, 5, 6, 0}) {
    const sCFEStatThumbnailConfig config = Thumbnail(index++, true, input);
    statistics.ThumbnailConfigSet(&config, kApplyNow);
  }
  // Region and step must come from the same block geometry. StatisticsFollowZoom repeats this
  // calculation, so a change here has to be made there too.
  const sLTMBlockGeometry blocks = CLTMCoreLTM51::GetLTMBlockSize(sensor.width, sensor.height);
  const sBTRect region = {0, 0, blocks.x.AreaSize(), blocks.y.AreaSize()};
  statistics.ComponentRegionSet(CFESTAT_COMPONENT_THUMBNAIL, &region, kApplyNow);
  statistics.ThumbnailDownsampleSet(Low16(blocks.x.ThumbnailStep()), Low16(blocks.y.ThumbnailStep()), kApplyNow);
}

// The region goes first, so a component that is being switched on already has its new area.
void ComponentSet(CFEStat& statistics, eCFEStatComponent component, const sBTRect& region, bool enable) {
  statistics.ComponentRegionSet(component, &region, kApplyNow);
  statistics.ComponentEnable(component, enable, kApplyNow);
}

// The last thumbnail stays off, and a picture that is too small has none.
void ColourThumbnailsSet(CAlgoControlNoiClrProc& colour, std::uint64_t channel, bool isLarge) {
  constexpr std::uint32_t kInputs[] = {2, 4, 5, 6, 0, 6};
  constexpr std::uint16_t kLast = std::size(kInputs) - 1;
  // With a small picture, all six entries are still written, switched off and with the first
  // input, 2. This clears what a larger picture may have left enabled.
  for (std::uint16_t index = 0; index <= kLast; ++index) {
    const sCLRProcHITHThumbnailConfig config = {index, isLarge && index != kLast, eCLRProcHITHThumbnailGenSel{1},
                                                eCLRProcHITHThumbnailInputSel{kInputs[isLarge ? index : 0]}};
    colour.ThumbnailConfigSet(channel, &config, kApplyNow);
  }
}

}  // namespace

// Settings come from the channel, but the writes go to the pipe passed in. SecondaryStatPipeConfig
// relies on this to prepare the partner's pipe with this channel's settings.
int CDSControllerTq8::FEStatPipeInit(std::uint64_t channel, std::uint32_t, CFEStat* statistics) {
  const sDSCChannelInfo& info = Channel(channel);
  // The array must hold one filter per metering window plus one more, which the tiles use.
  const sCFEStatPixelFilterSelect* pixelFilters = GetPixelFilterSeletionConfig(channel, PIXEL_FILTER_USAGE_DEFAULT);
  for (std::uint32_t i = 0; i < sDSCStatistics::kMeteringWindows; ++i)
    statistics->AWBAEPixelFilterSel(i, &pixelFilters[i], kApplyNow);
  statistics->TilePixelFilterSel(&pixelFilters[sDSCStatistics::kMeteringWindows], kApplyNow);

  const sBTRect& sensor = info.configuration.sensor;
  // The area is cut to multiples of 4, so a width of 4035 counts as 4032. The black level
  // components below need multiples of 2.
  const sBTRect decimated = {0, 0, RoundDown(sensor.width, 4), RoundDown(sensor.height, 4)};
  statistics->ComponentRegionSet(CFESTAT_COMPONENT_SDEC, &decimated, kApplyNow);
  statistics->DecimationConfig(info.statistics.decimation[0], info.statistics.decimation[1]);
  for (const eCFEStatComponent component : {CFESTAT_COMPONENT_BLC, CFESTAT_COMPONENT_IBLC})
    ComponentSet(*statistics, component, {0, 0, RoundDown(sensor.width, 2), RoundDown(sensor.height, 2)}, true);
  statistics->AFCountValidPixEnableSet(false);

  sCICHwInfo hardware;
  info.capture->HwInfoGet(channel, &hardware, false);
  // The levels describe a sensor's raw data, so they are written when the capture block reports
  // that a sensor is present.
  if (hardware.hasSensor) BlackLevelSetup(info.configuration, *statistics);

  // The bounds and the luma limit span the full 16-bit range, so no value falls outside them.
  static constexpr sCFEStatPixelFilterConfig kPassAll = {.condition = static_cast<eFEStatsPFCondSel>(1),
                                                         .bounds = {0, 0xffff, 0, 0xffff},
                                                         .line = {0, 0, 0, -1},
                                                         .lumaMax = 0xffff,
                                                         .enable = true};
  statistics->PixelFilterConfig(&kPassAll);

  // Above 120 frames per second, the control loops get only every fourth frame's statistics.
  const std::uint16_t rate = info.configuration.frameRate;
  // Exactly 120 frames per second is not fast: the period stays 1, though the first output flag
  // below is already off, because that one needs a rate under 120.
  const bool fast = rate > k120FramesPerSecond;
  const std::uint8_t period = fast ? 4 : 1, second = fast ? 2 : 0, third = fast ? 3 : 0;
  // Behind the flag, the values form four pairs that each end with the period. In the fast case
  // the pairs start with 0, 0, 2 and 3, otherwise all with 0.
  const sCFEStatsOutConfig outputs = {
      {rate < k120FramesPerSecond, 0, period, 0, period, second, period, third, period}};
  return statistics->OutputStatsConfig(&outputs, kApplyNow);
}

CDSControllerTq8::TileLayout CDSControllerTq8::TilesOver(const sDSCChannelInfo& info, sBTRect region) const {
  const sDSCStatGrid& grid = Extension(info).grid;
  // Tiles are whole multiples of 4 pixels, and the returned region shrinks to what they cover.
  // With 64 columns over 4000 pixels, a tile is 60 wide and the region 3840. The rest at the right
  // and bottom gets no tiles.
  const std::uint16_t width = Low16(RoundDown(Quotient(region.width, grid.columns), 4));
  const std::uint16_t height = Low16(RoundDown(Quotient(region.height, grid.rows), 4));
  return {width, height, {region.x, region.y, std::uint32_t{width} * grid.columns, std::uint32_t{height} * grid.rows}};
}

int CDSControllerTq8::StatisticsFollowZoom(const sDSCChannelInfo& info, const sBTRect& crop) {
  const sBTRect& sensor = info.configuration.sensor;
  // The crop is passed in, because it counts in the front-end scaler's output and must first be
  // mapped to the whole frame. The result is what the windows below are laid over.
  const sBTRect shown = dsc::InWholeFrame(info, crop);
  const sBTRect span = dsc::PartOf(shown, Extension(info).grid.region);
  // Rounding the start down to 4 can move it outward a little. The size is limited to the sensor's
  // before it is split into tiles.
  const TileLayout tiles = TilesOver(info, {RoundDown(span.x, 4), RoundDown(span.y, 4),
                                            std::min(span.width, sensor.width), std::min(span.height, sensor.height)});
  // The size must divide evenly into 32 columns and 24 rows, so 2000 x 1500 becomes 1984 x 1488.
  // The modulo leaves widths below 2097152 as they are.
  const sBTRect focusTiles = {RoundDown(shown.x, 4), RoundDown(shown.y, 4),
                              RoundDown(shown.width % (1u << 21), kFocusTiles.width),
                              RoundDown(shown.height, kFocusTiles.height)};
  // Thumbnails depend on the sensor's size and not on the crop, so these values stay the same at
  // any zoom.
  const sLTMBlockGeometry blocks = CLTMCoreLTM51::GetLTMBlockSize(sensor.width, sensor.height);
  const sBTRect thumbnail = {0, 0, blocks.x.AreaSize(), blocks.y.AreaSize()};
  const sRectSize reference = ReferenceSize(info);
  return Extension(info).statistics->StatZoomUpdate(
      Low16(reference.width), Low16(reference.height), &shown, tiles.width, tiles.height, &tiles.region, &focusTiles,
      &shown, &thumbnail, Low16(blocks.x.ThumbnailStep()), Low16(blocks.y.ThumbnailStep()));
}

int CDSControllerTq8::StatWindowsSet(std::uint64_t channel, CFEStat* statistics) {
  const sDSCChannelInfo& info = Channel(channel);
  const sDSCStatistics& settings = info.statistics;
  const sBTRect& sensor = info.configuration.sensor;
  // Computed once, so that tiles, focus tiles, histograms and white balance windows agree on one
  // area.
  const sBTRect shown = Shown(info);
  const sRectSize reference = ReferenceSize(info);
  statistics->InputSizeConfig(sensor.width, sensor.height);
  statistics->CropScaleWindowSet(Low16(reference.width), Low16(reference.height), &shown, kApplyNow);
  // Lens shading covers the full sensor whatever the crop, and stays off until it has been
  // configured.
  ComponentSet(*statistics, CFESTAT_COMPONENT_LSC, {0, 0, sensor.width, sensor.height}, info.lensShading.configured);

  ThumbnailsSet(sensor, *statistics);
  // A zoomed picture keeps the statistics of the whole one, to which the stream may return.
  const sRectSize whole = info.fes.WholeSize();
  // The flag serves as a shift count: with side-by-side pictures, a value of 1 halves both
  // directions before the size check.
  const bool isLarge = FitsThumbnails(whole.width >> info.fes.sideBySide, whole.height >> info.fes.sideBySide);
  ColourThumbnailsSet(*noiseColorProc_, channel, isLarge);
  // Unlike the other writes in this method, this one passes the opposite of kApplyNow. The entries
  // above have already been switched off at once.
  if (!isLarge) noiseColorProc_->ComponentEnable(channel, dsc::kColorThumbnail, false, !kApplyNow);
  info.capture->PropertyWrite(channel, IC_PROPERTY_STATISTICS_BYPASS, 1);
  statistics->ComponentEnable(CFESTAT_COMPONENT_DPR, false, kApplyNow);

  // The tiles cover the grid's own part of the shown area. TilesOver keeps the start and rounds
  // the size.
  const TileLayout tiles = TilesOver(info, dsc::PartOf(shown, Extension(info).grid.region));
  statistics->TileSetup(tiles.width, tiles.height, &tiles.region, kApplyNow);
  statistics->ComponentEnable(CFESTAT_COMPONENT_TILES, true, kApplyNow);
  statistics->AFTileSetup(&shown, kApplyNow);
  statistics->ComponentEnable(CFESTAT_COMPONENT_AF_TILES, true, kApplyNow);

  // Without row sums, the component gets an empty region as well as being disabled, so no old area
  // stays behind.
  ComponentSet(*statistics, CFESTAT_COMPONENT_LUMA_SUMS, settings.rowSums ? shown : sBTRect{}, settings.rowSums);
  ComponentSet(*statistics, CFESTAT_COMPONENT_COLOR_HIST, shown, true);
  // Window 1 is left out and keeps its state.
  for (const int window : {0, 2, 3}) {
    statistics->AWBWindowSet(window, &shown, kApplyNow);
    statistics->AWBWindowEnable(window, true, kApplyNow);
  }
  ComponentSet(*statistics, CFESTAT_COMPONENT_HIST0, shown, true);
  ComponentSet(*statistics, CFESTAT_COMPONENT_HIST1, shown, Extension(info).component6);
  statistics->ComponentEnable(CFESTAT_COMPONENT_SLIN, false, kApplyNow);
  HostWindowsSet(info, *statistics);

  // Either setting is enough to ask for the local histogram, but a small picture rules it out. The
  // callee checks the settings again, together with the inhibit flag.
  if ((settings.localHistogram || settings.localHistogramAlways) && isLarge) {
    LocalHistogramWindowSet(channel, statistics);
  } else {
    statistics->ComponentEnable(CFESTAT_COMPONENT_LOCAL_HIST, false, kApplyNow);
    noiseColorProc_->ComponentEnable(channel, dsc::kColorLocalHistogram, false, kApplyNow);
  }
  return 0;
}

void CDSControllerTq8::HostWindowsSet(const sDSCChannelInfo& info, CFEStat& statistics) {
  const sDSCStatistics& settings = info.statistics;
  for (int i = 0; i < int{sDSCStatistics::kFocusWindows}; ++i) {
    // The host's enable flag alone is not enough: a window without area stays disabled and is not
    // mapped.
    const bool enable = HasArea(settings.focusWindow[i]) && settings.focusEnable[i];
    sBTRect window;
    if (enable) MapNormalizedRawRect2Stat(info, settings.focusWindow[i], &window);
    statistics.AFWindowSet(i, &window, kApplyNow);
    statistics.AFWindowEnable(i, enable, kApplyNow);
  }
  // Windows below kHostExposureWindow are not the host's and are not touched here.
  for (int i = sDSCStatistics::kHostExposureWindow; i < int{sDSCStatistics::kMeteringWindows}; ++i) {
    const bool enable = HasArea(settings.exposureWindow[i]);
    sBTRect window;
    if (enable) MapNormalizedRawRect2Stat(info, settings.exposureWindow[i], &window);
    statistics.AEWindowSet(i, &window, kApplyNow);
    statistics.AEWindowEnable(i, enable, kApplyNow);
  }
  if (settings.fixedPatternEnabled) FixedPatternWindowSet(info, statistics);
}

int CDSControllerTq8::FixedPatternWindowSet(const sDSCChannelInfo& info, CFEStat& statistics) {
  const sDSCStatistics& settings = info.statistics;
  // With an empty window nothing is written, and that counts as success.
  if (!HasArea(settings.fixedPatternWindow)) return 0;
  sBTRect window;
  // Unlike the focus and exposure windows, this one is relative to the shown area and not to the
  // whole sensor.
  StatWindowMap(info, settings.fixedPatternWindow, &window);
  const sCFEStatFPNSSize size = {.rows = {Low16(window.height), Low16(window.height)}};
  return statistics.FPNSSizeSet(&window, &size, kApplyNow);
}

int CDSControllerTq8::LocalHistogramWindowSet(std::uint64_t channel, CFEStat* statistics) {
  constexpr std::uint32_t kColumns = 8, kRows = 6, kUnit = 8;
  const sDSCChannelInfo& info = Channel(channel);
  const sDSCStatistics& settings = info.statistics;
  // The inhibit flag blocks the ordinary request but not localHistogramAlways. When nothing asks
  // for the histogram, the method returns 0 and leaves the component as it is.
  if (!(settings.localHistogram && !Extension(info).localHistogramInhibited) && !settings.localHistogramAlways)
    return 0;
  const sBTRect crop = info.CurrentCrop();
  // Blocks are multiples of 8 pixels. A crop of 1920 x 1080 gives 240 x 176, since 1080 / 6 = 180
  // is rounded down.
  const sCFEStatLocalhistConfig config = {static_cast<eFEStatsLocalHistInputSel>(2),
                                          Low16(RoundDown(crop.width / kColumns, kUnit)),
                                          Low16(RoundDown(crop.height / kRows, kUnit))};
  // Block sizes count pixels before decimation, but the region counts them after it. With shifts
  // of 1, those blocks cover 960 x 528.
  const auto [shiftX, shiftY] = settings.decimation;
  const sBTRect region = {crop.x >> shiftX, crop.y >> shiftY, config.blockWidth * kColumns >> shiftX,
                          config.blockHeight * kRows >> shiftY};
  statistics->LocalhistConfigSet(&config, kApplyNow);
  statistics->ComponentRegionSet(CFESTAT_COMPONENT_LOCAL_HIST, &region, kApplyNow);
  return statistics->ComponentEnable(CFESTAT_COMPONENT_LOCAL_HIST, true, kApplyNow);
}

int CDSControllerTq8::SecondaryStatPipeConfig(sDSCChannelInfo& info) {
  const std::uint64_t channel = info.channel;
  CFEStat* own = Extension(info).statistics;
  FEStatPipeInit(channel, info.configuration.selected, own);
  // The flag sits with the pipe's owner. If the partner has been using this channel's pipe, the
  // shared binding is undone and the pipe becomes this channel's primary again before anything new
  // is bound.
  if (info.statistics.lentToPartner) {
    flow_->DualStatBindingReset(channel);
    flow_->BindFEStatPrimary(channel);
    info.statistics.lentToPartner = false;
  }
  if (!info.statistics.secondaryFocusInFlow)
    return flow_->BindFEStatSecondary(channel, /*dual=*/false, /*dualAF=*/false);

  CFEStat* borrowed = Extension(Partner(info)).statistics;
  if (!borrowed) return kFailed;  // The partner is not set up.
  flow_->BindFEStatSecondary(channel, true, info.statistics.secondaryFocus);
  // Both calls get this channel's number but the partner's pipe, so the borrowed pipe sees the
  // same picture as the own one.
  FEStatPipeInit(channel, info.configuration.selected, borrowed);
  StatWindowsSet(channel, borrowed);
  Partner(info).statistics.lentToPartner = true;
  // The borrowed pipe takes over the mode of the own one. If that mode cannot be read, the
  // borrowed pipe is left in its mode and the error is kept.
  eStreamingMode mode = STREAMING_STANDBY;
  int result = own->ModeGet(&mode);
  if (result == 0) result = borrowed->ModeSet(mode, kApplyNow);
  return info.statistics.secondaryFocus ? borrowed->SlinMemSet(kLinearTable.data(), kLinearTable.size(), 0) : result;
}

void CDSControllerTq8::StatWindowMap(const sDSCChannelInfo& info, const sCIspRectNormalized& in, sBTRect* out) {
  const sBTRect shown = Shown(info);
  sBTRect part = dsc::PartOf(shown, in);
  // The part is cut at the right and bottom edges of the shown area. If that area spans 100 to
  // 1100 and the part starts at 1000, a width of 200 becomes 100. The subtraction is unsigned, so
  // the part must start inside the area.
  part.width = std::min(part.width, shown.x + shown.width - part.x);
  part.height = std::min(part.height, shown.y + shown.height - part.y);
  *out = AsWindow(part);
}

void CDSControllerTq8::MapNormalizedRawRect2Stat(const sDSCChannelInfo& info, const sCIspRectNormalized& in,
                                                 sBTRect* out) {
  // The statistics filter takes sensor pixels, and applies the pre-scaling itself.
  *out = AsWindow(dsc::PartOf({0, 0, info.configuration.sensor.width, info.configuration.sensor.height}, in));
}

// Limits the size to the shown area first, so a window larger than the picture is reported as 1000
// thousandths and no more.
void CDSControllerTq8::StatWindow2User(const sDSCChannelInfo& info, const sBTRect& in, sCIspRectNormalized* out) {
  const sBTRect shown = Shown(info);
  MeteringWindow2User(info, {in.x, in.y, std::min(in.width, shown.width), std::min(in.height, shown.height)}, out);
}

void CDSControllerTq8::MeteringWindow2User(const sDSCChannelInfo& info, const sBTRect& in, sCIspRectNormalized* out) {
  const sBTRect shown = Shown(info);
  // The comparison comes before the subtraction, because the values are unsigned and a window
  // starting left of the shown area would wrap round. It gets 0 instead. With an area from 400 and
  // 2000 wide, a start of 900 gives 500 * 1000 / 2000 = 250.
  const auto origin = [](std::uint32_t start, std::uint32_t shownStart, std::uint32_t length) {
    return Low16(start > shownStart ? Quotient((start - shownStart) * kPerMille, length) : 0);
  };
  *out = {origin(in.x, shown.x, shown.width), origin(in.y, shown.y, shown.height),
          Low16(Quotient(in.width * kPerMille, shown.width)), Low16(Quotient(in.height * kPerMille, shown.height))};
}

std::uint32_t CDSControllerTq8::GroupOrDefaultMask(std::uint64_t channel) const {
  // An empty mask means that the session names no group, and the board's rear cameras stand in.
  const std::uint32_t mask = session_.GroupMask(channel);
  return mask != 0 ? mask : ThisBoard().rearGroup;
}

// The reference is the camera with the widest view in the group: channel 4, then 0, then 1.
void CDSControllerTq8::MapRefCamNormalizedRect2TargetCam(std::uint64_t channel, const sCIspRectNormalized& in,
                                                         sCIspRectNormalized* out) {
  const std::uint32_t mask = GroupOrDefaultMask(channel);
  // The first ratio lies between the wide and the tele camera, the second between the super-wide
  // and the wide one. Their product spans tele to super-wide.
  const float first = Channel(channel).multiCam.fieldOfView[0] / float{kZoom1x};
  const float second = Channel(channel).multiCam.fieldOfView[1] / float{kZoom1x};
  float ratio;
  // If both ratios are 2 and the super-wide camera is in the group, tele gets 1/4, wide 1/2, and
  // any other channel 1. With the wide camera as reference, tele gets 1/2 and super-wide 2.
  if (mask >> kSuperWideChannel & 1)
    ratio = channel == kTeleChannel   ? Quotient(1.0f, first * second)
            : channel == kWideChannel ? Quotient(1.0f, second)
                                      : 1;
  else if (mask >> kWideChannel & 1)
    ratio = channel == kTeleChannel ? Quotient(1.0f, first) : channel == kSuperWideChannel ? second : 1;
  else
    ratio = channel == kWideChannel ? first : channel == kSuperWideChannel ? first * second : 1;
  CProcWindowService::MapRawNormalizedRect(ratio, &in, out);
}

bool CDSControllerTq8::PhaseDetects(const sDSCChannelInfo& info) const {
  return pdaf_ && pdaf_->isEnabled(info.channel);
}

bool CDSControllerTq8::HasTimeToWait(const sDSCChannelInfo& info) {
  // Rates carry 8 fractional bits, so the limit is 30464. At 60 frames per second the value is
  // 15360 and there is time; at 120 it is 30720 and there is none.
  constexpr std::uint16_t kTooFast = 119 << 8;
  return info.configuration.frameRate < kTooFast;
}
