// The host's direct control of a channel's statistics: tiles, colour conversions and histogram, pixel outputs, focus
// filters, and row and column sums.

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/filters/FESTAT/CFEStat.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr std::uint32_t kPixelAlignment = 64;
constexpr std::uint16_t kBufferInfoLength = 32;

struct BufferNeeds {
  std::uint32_t pool;
  std::uint32_t size;
  std::uint32_t alignment;
};

struct TileRegion {
  sCIspRectNormalized region;
  std::uint16_t columns;
  std::uint16_t rows;
};

using Conversion = std::array<std::array<std::int16_t, 9>, 3>;
using Gamma = std::array<std::uint16_t, kFEStatGammaEntries>;
using HorizontalFilters = std::array<std::int16_t, 16>;

struct ColorHistogram {
  std::uint32_t horizontalPan;
  std::uint32_t verticalPan;
  std::uint16_t horizontalZoom;
  std::uint16_t verticalZoom;
  std::uint16_t lumaThreshold[15];
  std::uint8_t binSelect[16];
};
constexpr std::uint16_t kColorHistogramLength = 70;  // without the padding
static_assert(kNoPayload + offsetof(ColorHistogram, binSelect) + 16 == kColorHistogramLength);

struct PixelOutput {
  sDSCPixelOutput format;
  std::uint32_t pool;
  std::uint32_t alignment;
};

struct PixelOutputQuery {
  std::uint32_t source;
  PixelOutput output;
};
static_assert(kPayloadOf<PixelOutputQuery> == 36);

// Of the channel's own filter, and of its partner's.
struct EdgeMaps {
  std::uint32_t source[2];
  PixelOutput output[2];
};
static_assert(kPayloadOf<EdgeMaps> == 60);

struct FocusFilter {
  eFEAF2DFitlerColorSpace space;
  std::uint16_t filter;
  std::int16_t coefficients[9];
};

struct HorizontalSumModes {
  std::uint16_t window;
  std::uint8_t mode[4];
};

}  // namespace

struct CDSControllerTq8::StatisticsHandlers {
  using Controller = CDSControllerTq8;

  static CFEStat& Filter(Controller& c, const CmdContext& command) { return *c.Extension(command.info).statistics; }

  static int BufferInfoGet(Controller& c, CmdContext& command) {
    c.OutputBufferInfoGet(command.info, command);
    return 0;
  }

  static int BufferNeedsGet(Controller& c, CmdContext& command) {
    if (!command.info.IsConfigured()) return command.WrongState();
    sCFEStatConfig config;
    const int result = Filter(c, command).ConfigGet(&config);
    command.SetValue<BufferNeeds>({PoolNumber(command.info.channel, POOL_STAT_PIXEL),
                                   static_cast<std::uint32_t>(config.size),
                                   static_cast<std::uint32_t>(config.alignment)});
    return result;
  }

  static int WindowCheck(CmdContext& command, const sCIspRectNormalized& window) {
    const int result = WindowParamsValidate(window);
    if (result != 0) command.Auxiliary(AUXILIARY_WRONG_STATE);
    return result;
  }

  static int TileRegionSet(Controller& c, CmdContext& command) {
    const auto request = command.Value<TileRegion>();
    if (const int result = WindowCheck(command, request.region)) return result;
    c.Extension(command.info).grid = {request.columns, request.rows, request.region};
    if (!command.info.IsConfigured()) return command.WrongState();
    sBTRect region;
    c.StatWindowMap(command.info, request.region, &region);
    const int result = Filter(c, command).ComponentRegionSet(CFESTAT_COMPONENT_TILES, &region, true);
    const TileLayout tiles = c.TilesOver(command.info, region);
    Filter(c, command).TileIntervalSet(tiles.width, tiles.height, true);
    return result;
  }

  // White balance learns of the conversion at once, and the statistics filter at the next start.
  static int ConversionSet(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    sDSCStatConfig& config = c.Extension(info).statConfig;
    const auto conversion = command.Value<Conversion>();
    std::memcpy(config.csc.coefficients, &conversion, sizeof config.csc.coefficients);
    config.csc.enable = false;
    config.cscPending = true;
    return info.awb ? info.awb->CSCConfigUpdate(info.channel, &config.csc) : 0;
  }

  static int ConversionGet(Controller& c, CmdContext& command) {
    sFEStatCSCConfig config;
    const int result = Filter(c, command).CSCConfigGet(&config);
    command.SetValue<Conversion>(std::bit_cast<Conversion>(config.coefficients));
    return result;
  }

  static int SecondConversionSet(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    sFEStatCSC2Config& config = c.Extension(info).statConfig.csc2;
    config = command.Value<sFEStatCSC2Config>();
    Filter(c, command).CSC2ConfigSet(&config);
    return info.awb ? info.awb->CSC2ConfigUpdate(info.channel, &config) : 0;
  }

  static int SecondConversionGet(Controller& c, CmdContext& command) {
    sFEStatCSC2Config config;
    const int result = Filter(c, command).CSC2ConfigGet(&config);
    command.SetValue<sFEStatCSC2Config>(config);
    return result;
  }

  template <typename From, typename To>
  static void HistogramCopy(const From& from, To& to) {
    to.horizontalPan = from.horizontalPan;
    to.verticalPan = from.verticalPan;
    to.horizontalZoom = from.horizontalZoom;
    to.verticalZoom = from.verticalZoom;
    std::ranges::copy(from.lumaThreshold, to.lumaThreshold);
    std::ranges::copy(from.binSelect, to.binSelect);
  }

  struct HistogramRecord {
    sCIspControllerCmdHdrCh header;
    ColorHistogram histogram;
  };

  static int HistogramSet(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    sDSCStatConfig& config = c.Extension(info).statConfig;
    HistogramCopy(command.Read<HistogramRecord>().histogram, config.colorHist);
    config.colorHistPending = true;
    Filter(c, command).ColorHistConfigSet(&config.colorHist);
    return info.awb ? info.awb->ColorHistConfigUpdate(info.channel, &config.colorHist) : 0;
  }

  static int HistogramGet(Controller& c, CmdContext& command) {
    sFEStatColorHistConfig config;
    const int result = Filter(c, command).ColorHistConfigGet(&config);
    auto record = command.Read<HistogramRecord>();
    HistogramCopy(config, record.histogram);
    command.Write(record);
    return result;
  }

  // The bins go straight into the record.
  static int HistogramCapture(Controller& c, CmdContext& command) {
    if (command.info.flow.inStandby) return kFailed;  // It takes a frame, and none comes.
    void* bins = command.At(kNoPayload, kFEStatsColourHistBytes);
    return Filter(c, command).ColorHistCapture(static_cast<std::uint32_t*>(bins));
  }

  static int GammaSet(Controller& c, CmdContext& command) {
    sDSCStatConfig& config = c.Extension(command.info).statConfig;
    std::ranges::copy(command.Value<Gamma>(), config.gamma);
    config.gammaPending = true;
    return Filter(c, command).CSCGammaSet(config.gamma, kFEStatGammaEntries);
  }

  static int PixelOutputSelect(CFEStat& filter, std::uint32_t source) {
    return filter.StatPixelOutputConfig(eFEStatsPixelOutputDest{0},
                                        eFEStatsPixelOutputSrc{StatPixelOutputSrcConvert(source)});
  }

  static PixelOutput PixelOutputOf(Controller& c, const sDSCChannelInfo& info, std::uint32_t source,
                                   std::uint64_t poolChannel) {
    PixelOutput output = {{}, PoolNumber(poolChannel, POOL_STAT_PIXEL), kPixelAlignment};
    c.StatPixelOutputWidthRatioGet(info, source, &output.format);
    return output;
  }

  static int PixelSourceSet(Controller& c, CmdContext& command) {
    const auto source = command.Value<std::uint32_t>();
    c.Extension(command.info).pixelOutput = StatPixelOutputSrcConvert(source);
    return PixelOutputSelect(Filter(c, command), source);
  }

  static int PixelOutputGet(Controller& c, CmdContext& command) {
    const auto source = command.Value<std::uint32_t>();
    command.SetValue<PixelOutputQuery>({source, PixelOutputOf(c, command.info, source, command.info.channel)});
    return 0;
  }

  // The second map comes from the partner's filter, which then looks at this channel's frames.
  static int EdgeMapsConfigure(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    sDSCChannelInfo& partner = c.Partner(info);
    auto maps = command.Value<EdgeMaps>();
    const bool both = maps.source[0] || maps.source[1];
    if (both && !c.IsSetUp(partner.channel)) return kFailed;
    info.statistics.secondaryFocus = both;
    maps.output[0] = PixelOutputOf(c, info, maps.source[0], info.channel);
    command.SetValue<EdgeMaps>(maps);
    if (const int result = PixelOutputSelect(Filter(c, command), maps.source[0]); result != 0 || !both) return result;

    c.StatPixelOutputBufferConfigure(info, info, maps.source[0]);
    maps.output[1] = PixelOutputOf(c, info, maps.source[1], partner.channel);
    command.SetValue<EdgeMaps>(maps);
    if (const int result = PixelOutputSelect(*c.Extension(partner).statistics, maps.source[1])) return result;
    c.StatPixelOutputBufferConfigure(partner, c.Partner(partner), maps.source[1]);
    return 0;
  }

  static int FocusFilterSet(Controller& c, CmdContext& command) {
    const auto request = command.Value<FocusFilter>();
    if (request.space > FE_AF_BAYER_LUMA) return 0;
    return Filter(c, command).AF2DFilterCoefSet(request.space, request.filter, request.coefficients);
  }

  static int FocusFilterGet(Controller& c, CmdContext& command) {
    auto record = command.Value<FocusFilter>();
    if (record.space > FE_AF_BAYER_LUMA) return 0;
    const int result = Filter(c, command).AF2DFilterCoefGet(record.space, record.filter, record.coefficients);
    command.SetValue<FocusFilter>(record);
    return result;
  }

  static int HorizontalFiltersSet(Controller& c, CmdContext& command) {
    return Filter(c, command).AFHorzFiltCoefSet(command.Value<HorizontalFilters>().data());
  }

  static int HorizontalFiltersEnable(Controller& c, CmdContext& command) {
    const auto on = command.Value<std::array<std::uint8_t, 4>>();
    return Filter(c, command).AFHorzFiltEnableSet(on[0], on[1], on[2], on[3]);
  }

  static int HorizontalSumModesSet(Controller& c, CmdContext& command) {
    const auto [window, mode] = command.Value<HorizontalSumModes>();
    return Filter(c, command).AFHorzFiltSumModeSet(window, mode[0], mode[1], mode[2], mode[3]);
  }

  static int HorizontalThresholdsSet(Controller& c, CmdContext& command) {
    const auto threshold = command.Value<std::array<std::uint16_t, 4>>();
    return Filter(c, command).AFHorzFiltThdSet(threshold[0], threshold[1], threshold[2], threshold[3]);
  }

  static int RawAverageEnable(Controller& c, CmdContext& command) {
    return Filter(c, command).RawAvgModeEnable(command.Flag());
  }

  static int SumWindowSet(Controller& c, CmdContext& command) {
    const auto window = command.Value<sCIspRectNormalized>();
    if (const int result = WindowCheck(command, window)) return result;
    command.info.statistics.fixedPatternWindow = window;
    if (!command.info.IsConfigured()) return command.WrongState();
    return c.FixedPatternWindowSet(command.info, Filter(c, command));
  }

  // An unknown mode leaves the sums on or off.
  static int SumsEnable(Controller& c, CmdContext& command) {
    constexpr std::uint8_t kOff = 0, kFirstMode = 1, kSecondMode = 2;
    const auto mode = command.Value<std::uint8_t>();
    bool& enabled = command.info.statistics.fixedPatternEnabled;
    if (mode <= kSecondMode) enabled = mode != kOff;
    const sCFEStatFPNSConfig config = {.mode = mode == kFirstMode ? kFirstMode : kSecondMode,
                                       .channelEnable = {1, 1, 1, 1}};
    if (enabled) Filter(c, command).FPNSConfigSet(&config, true);
    return Filter(c, command).ComponentEnable(CFESTAT_COMPONENT_FPNS, enabled, true);
  }

  static int LocalHistogramEnable(Controller&, CmdContext& command) {
    command.info.statistics.localHistogram = command.Flag();
    return 0;
  }
};

CmdResult CDSControllerTq8::StatisticsCommands(CmdContext& command) {
  using H = StatisticsHandlers;
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_VORTE_BUFFER_INFO_SET_GET, kBufferInfoLength, H::BufferInfoGet},
      {CISP_CMD_VORTE_CH_FESTAT_CONFIG_GET, kPayloadOf<BufferNeeds>, H::BufferNeedsGet},
      {CISP_CMD_VORTE_CH_TILE_REGION_SET, kPayloadOf<TileRegion>, H::TileRegionSet},
      {CISP_CMD_VORTE_CH_CSC_CONFIG_SET, kPayloadOf<Conversion>, H::ConversionSet},
      {CISP_CMD_VORTE_CH_CSC_CONFIG_GET, kPayloadOf<Conversion>, H::ConversionGet},
      {CISP_CMD_VORTE_CH_CSC2_CONFIG_SET, kPayloadOf<sFEStatCSC2Config>, H::SecondConversionSet},
      {CISP_CMD_VORTE_CH_CSC2_CONFIG_GET, kPayloadOf<sFEStatCSC2Config>, H::SecondConversionGet},
      {CISP_CMD_VORTE_CH_COLOR_HIST_CONFIG_SET, kColorHistogramLength, H::HistogramSet},
      {CISP_CMD_VORTE_CH_COLOR_HIST_CONFIG_GET, kColorHistogramLength, H::HistogramGet},
      {CISP_CMD_VORTE_CH_COLOR_HIST_CAPTURE, kNoPayload + kFEStatsColourHistBytes, H::HistogramCapture},
      {CISP_CMD_VORTE_CH_CSC_GAMMA_SET, kPayloadOf<Gamma>, H::GammaSet},
      {CISP_CMD_VORTE_CH_STATPIXELDMAOUTPUT_SOURCE_SET, kPayloadOf<std::uint32_t>, H::PixelSourceSet},
      {CISP_CMD_VORTE_CH_STATPIXELDMAOUTPUT_INFO_GET, kPayloadOf<PixelOutputQuery>, H::PixelOutputGet},
      {CISP_CMD_VORTE_CH_EDGE_MAP_CONFIGURE, kPayloadOf<EdgeMaps>, H::EdgeMapsConfigure},
      {CISP_CMD_VORTE_CH_AFFILTER_COEFF_SET, kPayloadOf<FocusFilter>, H::FocusFilterSet},
      {CISP_CMD_VORTE_CH_AFFILTER_COEFF_GET, kPayloadOf<FocusFilter>, H::FocusFilterGet},
      {CISP_CMD_VORTE_CH_AFHORZFILT_COEFF_SET, kPayloadOf<HorizontalFilters>, H::HorizontalFiltersSet},
      {CISP_CMD_VORTE_CH_AFHORZFILT_ENABLE_SET, kPayloadOf<std::uint8_t[4]>, H::HorizontalFiltersEnable},
      {CISP_CMD_VORTE_CH_AFHORZFILT_SUMMODE_SET, kPayloadOf<HorizontalSumModes>, H::HorizontalSumModesSet},
      {CISP_CMD_VORTE_CH_AFHORZFILT_THD_SET, kPayloadOf<std::uint16_t[4]>, H::HorizontalThresholdsSet},
      {CISP_CMD_VORTE_CH_RAW_AVERAGE_ENABLE, kFlagPayload, H::RawAverageEnable},
      {CISP_CMD_VORTE_CH_ROW_COL_SUM_WINDOW_PARAM_SET, kPayloadOf<sCIspRectNormalized>, H::SumWindowSet},
      {CISP_CMD_VORTE_CH_ROW_COL_SUM_ENABLE, kPayloadOf<std::uint8_t>, H::SumsEnable},
      {CISP_CMD_VORTE_CH_LOCAL_HISTOGRAM_ENABLE, kFlagPayload, H::LocalHistogramEnable},
  };
  return RunCommandIf(IsReady(command.info), kCommands, *this, command);
}
