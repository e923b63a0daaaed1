#pragma once

#include <cstdint>

#include "camfirm/bases/CaptureParams.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/ffw64_rtxc/ffw/CFilter.h"
#include "camfirm/filters/FESTAT/CFEStatRecords.h"

class CFEStatTq6;
namespace festat {
enum class eCmd : std::int32_t;
struct Table;
}  // namespace festat
namespace PDAF {
struct Sensor;
}

enum eCFEStatOutput : std::uint64_t {
  CFESTAT_OUTPUT_AE = 0,
  CFESTAT_OUTPUT_AF = 1,
  CFESTAT_OUTPUT_AWB = 2,
  CFESTAT_OUTPUT_HDR = 3,
  CFESTAT_OUTPUT_LTM = 4,  // nothing writes it in this generation
  CFESTAT_OUTPUT_LSC = 5,
  CFESTAT_OUTPUT_FOD = 6,
  CFESTAT_OUTPUTS
};
enum eCFEStatPool : std::uint64_t { CFESTAT_POOL_STATISTICS = 0, CFESTAT_POOL_RAW_OUTPUT = 1, CFESTAT_POOLS };

// The configuration interface of a channel's front-end statistics filter. Every operation is a command to the filter's
// task, and returns once the task has accepted it. Reads are answered at once. Writes take effect at once while the
// filter is stopped, and at the next frame boundary while it streams. Windows and regions are in input pixels.
// Tables and records are copied before the call returns. A write fails only for an index or a count that is out of
// range; on an object without a task it does nothing.
class CFEStat : public CFilter {
 public:
  CFEStat(const char* name, CObject* parent, int priority, std::uint64_t queueDepth, std::uint64_t channel,
          std::uint64_t inputs, std::uint64_t outputs, std::uint64_t pools);

  int Reset(bool keepHardware);
  virtual void DMAInfo() const {}
  virtual int ModeSet(eStreamingMode mode, bool now);
  virtual int ModeGet(eStreamingMode* mode);
  // The two pixel thresholds have no effect.
  virtual int AEPixelThresholdSet(std::uint32_t low, std::uint32_t high, bool now);
  virtual int AEWindowSet(int index, const sBTRect* window, bool now);
  virtual int AEWindowGet(int index, sBTRect* window);
  virtual int AEWindowEnable(int index, bool enable, bool now);
  virtual int AFPixelThresholdSet(std::uint32_t low, std::uint32_t high, bool now);
  virtual int AFWindowSet(int index, const sBTRect* window, bool now);
  virtual int AFWindowGet(int index, sBTRect* window);
  virtual int AFWindowEnable(int index, bool enable, bool now);
  virtual int AFWindowsSet(const sCFEStatAFWindowsSet* windows, bool now);
  virtual int AWBWindowSet(int index, const sBTRect* window, bool now);
  virtual int AWBWindowGet(int index, sBTRect* window);
  virtual int AWBWindowEnable(int index, bool enable, bool now);

  virtual int DPRConfig(eFEStatsChannel channel, std::uint8_t threshold, std::uint16_t value, bool now);
  virtual int ComponentRegionSet(eCFEStatComponent component, const sBTRect* region, bool now);
  virtual int ComponentRegionGet(eCFEStatComponent component, sBTRect* region);
  virtual int ComponentEnable(eCFEStatComponent component, bool enable, bool now);
  virtual int AWBAEPixelFilterSel(std::uint32_t window, const sCFEStatPixelFilterSelect* select, bool now);
  virtual int TilePixelFilterSel(const sCFEStatPixelFilterSelect* select, bool now);
  virtual int TileIntervalSet(std::uint16_t width, std::uint16_t height, bool now);
  virtual int ConfigGet(sCFEStatConfig* config);
  virtual int LSCConfig(const sCLSCConfig* config, bool now);
  virtual int PixelFilterConfig(const sCFEStatPixelFilterConfig* config);

  virtual int BLCConfig(eColorChannel channel, std::uint16_t gain, std::uint32_t black, std::uint32_t secondBlack,
                        std::uint32_t lowClip, std::uint32_t highClip, std::uint32_t white, std::uint32_t bitDepth);
  virtual int IBLCConfig(eColorChannel channel, std::uint16_t gain, std::uint32_t offset, std::uint32_t secondOffset,
                         std::uint32_t lowClip, std::uint32_t highClip);
  virtual int AFIBLCConfig(eColorChannel channel, std::uint16_t gain, std::uint32_t offset, std::uint32_t secondOffset,
                           std::uint32_t lowClip, std::uint32_t highClip);
  virtual int CSCConfigSet(const sFEStatCSCConfig* config);
  virtual int CSCConfigGet(sFEStatCSCConfig* config);
  virtual int CSC2ConfigSet(const sFEStatCSC2Config* config);
  virtual int CSC2ConfigGet(sFEStatCSC2Config* config);
  virtual int ColorHistConfigSet(const sFEStatColorHistConfig* config);
  virtual int ColorHistConfigGet(sFEStatColorHistConfig* config);
  virtual int CSCGammaSet(const std::uint16_t* table, std::uint16_t count);
  virtual int Hist0ConfigSet(const sCFEStatHist0Config* config);
  virtual int Hist0ConfigGet(sCFEStatHist0Config* config);
  virtual int Hist1ConfigSet(const sCFEStatHist1Config* config);
  virtual int Hist1ConfigGet(sCFEStatHist1Config* config);
  virtual int StatPixelOutputConfig(eFEStatsPixelOutputDest destination, eFEStatsPixelOutputSrc source);
  virtual int InputSizeConfig(std::uint32_t width, std::uint32_t height);
  // Waits for the next frame with a colour histogram and copies its kFEStatsColourHistBytes. Fails if the filter is not
  // streaming, or stops before that.
  virtual int ColorHistCapture(std::uint32_t* histogram);

  virtual int AF4FDWindowSet(std::uint16_t index, std::uint16_t value, bool now);
  virtual int AF4FDEnableSet(bool enable, bool now);
  virtual int AFFloatingWindowSet(std::uint16_t windowMask, bool now);
  virtual int CropScaleWindowSet(std::uint16_t width, std::uint16_t height, const sBTRect* window, bool now);
  // A two-dimensional filter has nine coefficients; the four horizontal filters have four each.
  virtual int AF2DFilterCoefSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t* coefficients);
  virtual int AF2DFilterCoefGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t* coefficients);
  virtual int StatInDMAGo(bool now);
  virtual int AFHorzFiltCoefSet(const std::int16_t* coefficients);
  virtual int AFHorzFiltEnableSet(bool filter0, bool filter1, bool filter2, bool filter3);
  virtual int AFHorzFiltSumModeSet(std::uint16_t window, bool filter0, bool filter1, bool filter2, bool filter3);
  virtual int AFHorzFiltThdSet(std::uint16_t filter0, std::uint16_t filter1, std::uint16_t filter2,
                               std::uint16_t filter3);

  virtual int ThumbnailConfigSet(const sCFEStatThumbnailConfig* config, bool now);
  virtual int ThumbnailDownsampleSet(std::uint16_t stepX, std::uint16_t stepY, bool now);
  virtual int LocalhistConfigSet(const sCFEStatLocalhistConfig* config, bool now);
  virtual int AFWindow4BracketCaptureSet(int index, const sBTRect* window, bool now);
  virtual int AFWindow4BracketCaptureConfigured(bool now);
  virtual int FPNSConfigSet(const sCFEStatFPNSConfig* config, bool now);
  virtual int FPNSSizeSet(const sBTRect* region, const sCFEStatFPNSSize* size, bool now);
  virtual int RegisterBankOpModeSet(eBankOpMode mode);
  virtual int LocalHistMetaDataEnable(bool enable);
  virtual int SlinMemSet(const std::uint32_t* table, std::uint16_t count, std::uint16_t start);
  virtual int OutputStatsConfig(const sCFEStatsOutConfig* config, bool now);
  virtual int DecimationConfig(std::uint8_t shiftX, std::uint8_t shiftY);
  virtual int DecimationClipPreserveSet(bool enable);

  virtual int AFBayerYSumModeSet(std::uint16_t windowMask, std::uint8_t mode, std::uint8_t value);
  virtual int AFSumEnableSet(bool enable);
  virtual int AFSum2EnableSet(bool enable);
  virtual int AFCountValidPixEnableSet(bool enable);
  virtual int AFCamYSumModeSet(std::uint16_t windowMask, std::uint8_t mode, std::uint8_t value);
  virtual int AFCamYOutputFunctionSet(std::uint8_t function0, std::uint8_t function1, std::uint8_t function2,
                                      std::uint8_t function3);
  virtual int AFBayerYOutputFunctionSet(std::uint8_t function0, std::uint8_t function1, std::uint8_t function2,
                                        std::uint8_t function3, std::uint8_t function4, std::uint8_t function5);
  virtual int PDPInfoSet(const PDAF::Sensor& sensor);
  // Changes everything that depends on the zoom in one command.
  virtual int StatZoomUpdate(std::uint16_t width, std::uint16_t height, const sBTRect* cropScale,
                             std::uint16_t tileWidth, std::uint16_t tileHeight, const sBTRect* tiles,
                             const sBTRect* afTiles, const sBTRect* histogram, const sBTRect* thumbnail,
                             std::uint16_t thumbnailStepX, std::uint16_t thumbnailStepY);
  virtual int RawAvgModeEnable(bool enable);
  virtual int AF4FDSourceSet(bool enable, std::uint64_t sourceChannel, bool now);
  virtual int AF4FDSourceGet(std::uint64_t* sourceChannel, bool now);
  // The scales are 16.16; a maximum of 0 means no limit.
  virtual int PreScaleSet(std::uint32_t scaleX, std::uint32_t scaleY, std::uint16_t maxWidth, std::uint16_t maxHeight);
  virtual int TileSetup(std::uint16_t tileWidth, std::uint16_t tileHeight, const sBTRect* region, bool now);
  virtual int AFTileSetup(const sBTRect* region, bool now);

 protected:
  const std::uint64_t channel_;
  const std::uint64_t queueDepth_;  // commands that may wait for a frame boundary

 private:
  // Both have the filter's task call `handler(filter)`; see Command.h.
  template <festat::eCmd code, typename Handler>
  int Write(bool now, const Handler& handler);
  template <festat::eCmd code, typename Handler>
  int Write(bool now, festat::Table table, const Handler& handler);
  template <festat::eCmd code, typename Handler>
  int Immediate(const Handler& handler);
  bool InRange(const char* what, std::uint64_t index, std::uint64_t count) const;  // logs an index that is not
};
