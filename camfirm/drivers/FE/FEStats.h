#pragma once

#include <cstddef>
#include <cstdint>

// The statistics buffer of one frame, shared with the hardware and the host. It starts with the header
// _FE_3A_Stats_Tq11; FEStatsLayOut places the areas behind it, and FEStatsSections finds them.

inline constexpr std::uint32_t kFEStatsAEAWBWindows = 8;
inline constexpr std::uint32_t kFEStatsFirstMeteringWindow = 4;  // From here on they are those that exposure meters by.
inline constexpr std::uint32_t kFEStatsAFWindows = 16;
inline constexpr std::uint32_t kFEStatsPixelFilters = 4;
inline constexpr std::uint32_t kFEStatsThumbnails = 6;
inline constexpr std::uint32_t kFEStatsDenseRois = 4;
inline constexpr std::uint32_t kFEStatsDenseColsMax = 64;
inline constexpr std::uint32_t kFEStatsDenseRowsMax = 128;
inline constexpr std::uint16_t kFEStatsNoWindow = 0xffff;

// Sizes in bytes.
inline constexpr std::uint32_t kFEStatsAlignment = 64;
inline constexpr std::uint32_t kFEStatsTileOffset = 16448;
inline constexpr std::uint32_t kFEStatsColourHistBytes = 16384;  // 64 x 64 bins of 32 bits
inline constexpr std::uint32_t kFEStatsHist0Bytes = 3072;        // three channels of 256 bins; histogram 0B alike
inline constexpr std::uint32_t kFEStatsHist1Bytes = 4096;        // four channels of 256 bins
inline constexpr std::uint32_t kFEStatsPackedWindowBytes = 4864;
inline constexpr std::uint32_t kFEStatsDenseTileBytes = 148;
inline constexpr std::uint32_t kFEStatsDenseAfBytes =
    kFEStatsDenseColsMax * kFEStatsDenseRowsMax * kFEStatsDenseTileBytes;

// A size in one word, width << 16 | height.
struct sFEStatsSize {
  std::uint16_t height;
  std::uint16_t width;

  static constexpr sFEStatsSize Of(std::uint32_t width, std::uint32_t height) {
    return {static_cast<std::uint16_t>(height), static_cast<std::uint16_t>(width)};
  }
  constexpr std::uint32_t Word() const { return std::uint32_t{width} << 16 | height; }
  bool operator==(const sFEStatsSize&) const = default;
};

// Sums and counts of the pixels that pass each pixel filter.
struct _TILE_Stat_Elem {
  std::uint32_t R[kFEStatsPixelFilters];
  std::uint32_t G[kFEStatsPixelFilters];
  std::uint32_t B[kFEStatsPixelFilters];
  std::uint32_t N[kFEStatsPixelFilters];
};
static_assert(sizeof(_TILE_Stat_Elem) == 64);

// The slot of an AE/AWB window.
struct _AEAWB_Stat_Elem {
  std::uint32_t R[kFEStatsPixelFilters];
  std::uint32_t G[kFEStatsPixelFilters];
  std::uint32_t B[kFEStatsPixelFilters];
  std::uint32_t N[kFEStatsPixelFilters];
  std::uint32_t wide[8];  // valid for the windows of aeawbWideMask
};
static_assert(sizeof(_AEAWB_Stat_Elem) == 96);

// The slot of an AF window: the sums of its focus filters. Each extension is valid for the windows of its mask.
struct _AF_Stat_Elem_Tq10 {
  static constexpr std::uint32_t kPackedExtCBytes = 32;  // the hardware writes one word more than the slot keeps

  std::uint32_t base[32];
  std::uint32_t extA[12];
  std::uint32_t extB[12];
  std::uint32_t extC[7];
};
static_assert(sizeof(_AF_Stat_Elem_Tq10) == 252);

// The same with only the low word of each sum.
struct _AF_Stat_Elem_8Bit_Tq10 {
  std::uint32_t base[16];
  std::uint32_t extA[6];
  std::uint32_t extB[6];
  std::uint32_t extC[7];
};
static_assert(sizeof(_AF_Stat_Elem_8Bit_Tq10) == 140);

// The header, which is also its producer's live configuration. Coordinates are in pixels of the statistics input,
// after crop, scaling and decimation. Offsets count from the start of the header.
struct _FE_3A_Stats_Tq11 {
  using PerRoi = std::uint32_t[kFEStatsDenseRois];
  using SubCols = std::uint32_t[kFEStatsDenseRois][kFEStatsDenseColsMax];
  using SubRows = std::uint32_t[kFEStatsDenseRois][kFEStatsDenseRowsMax];

  std::uint32_t totalSize;
  sFEStatsSize aeWindowSize[kFEStatsAEAWBWindows];  // AE and AWB share the hardware's windows
  sFEStatsSize awbWindowSize[kFEStatsAEAWBWindows];
  sFEStatsSize afWindowSize[kFEStatsAFWindows];
  std::uint8_t aeWindowOn[kFEStatsAEAWBWindows];
  std::uint8_t awbWindowOn[kFEStatsAEAWBWindows];
  std::uint8_t afWindowOn[kFEStatsAFWindows];
  std::uint8_t aePresent;  // at least one such window has a size and is on
  std::uint8_t afPresent;
  std::uint8_t awbPresent;
  std::uint8_t reserved167;
  std::uint16_t rowSumOn;
  std::uint16_t rowSumSize;  // bytes, equal to the height of the row-sum region
  std::uint16_t colourHistOn;
  std::uint16_t hist0On;
  std::uint32_t reserved176;
  std::uint16_t hist1On;
  std::uint8_t decimationShiftX;
  std::uint8_t decimationShiftY;
  std::uint32_t reserved184;

  std::uint16_t tileRegionWidth;  // of all tiles together
  std::uint16_t tileRegionHeight;
  std::uint16_t tileCols;
  std::uint16_t tileRows;
  std::uint16_t tileRegionX;
  std::uint16_t tileRegionY;
  std::uint16_t statsInputWidth;
  std::uint16_t statsInputHeight;

  sFEStatsSize thumbnailRegion;
  std::uint16_t thumbnailX;
  std::uint16_t thumbnailY;
  std::uint16_t thumbnailOn[kFEStatsThumbnails];
  std::uint16_t thumbnailStepX;
  std::uint16_t thumbnailStepY;
  std::uint32_t thumbnailChannels;  // how many thumbnails are on

  sFEStatsSize localHistRegion;
  std::uint16_t localHistOn;
  std::uint16_t localHistBins;
  std::uint16_t localHistBlockWidth;
  std::uint16_t localHistBlockHeight;
  sFEStatsSize fpnsRegion;  // of the fixed-pattern-noise statistics
  std::uint16_t fpnsOn;

  std::uint16_t faceAfWindowIndex;  // or kFEStatsNoWindow
  sFEStatsSize faceAfWindowSize;
  std::uint16_t floatWindowIndex;
  std::uint16_t reserved258;
  sFEStatsSize floatWindowSize;
  std::uint16_t aeawbWideMask;  // in this and the next three, bit i stands for window i
  std::uint16_t afExtAMask;     // these three tell which extensions a window's record has
  std::uint16_t afExtBMask;
  std::uint16_t afExtCMask;
  std::uint16_t faceAfCentre[2];  // x, y
  std::uint16_t faceAfWindowOrigin[2];
  sFEStatsSize faceAfWindowExtent;
  std::uint8_t reserved284[236];

  std::uint16_t afTileX;
  std::uint16_t afTileY;
  std::uint16_t afTileWidth;
  std::uint16_t afTileHeight;
  std::uint16_t afTileCols;  // 0: no AF tile statistics
  std::uint16_t afTileRows;
  std::uint32_t reserved532;
  std::uint32_t afTileOutSelect;

  // The dense AF grid, and the regions of interest that are mapped onto it. Tiles are numbered from 1.
  PerRoi denseRoiValid;
  std::uint32_t denseX0;
  std::uint32_t denseY0;
  std::uint32_t denseX1;
  std::uint32_t denseY1;
  std::uint32_t denseTileWidth;
  std::uint32_t denseTileHeight;
  std::uint32_t denseCols;
  std::uint32_t denseRows;
  PerRoi roiSubCols;
  PerRoi roiSubRows;
  PerRoi roiStartCol;
  PerRoi roiStartRow;
  PerRoi roiEndCol;
  PerRoi roiEndRow;
  PerRoi roiTileCols;
  PerRoi roiTileRows;
  PerRoi roiTileCols2;  // the same again
  PerRoi roiTileRows2;
  PerRoi roiSubCount;
  SubCols subTopLeftCol;
  SubRows subTopLeftRow;
  SubCols subTopRightCol;
  SubRows subTopRightRow;
  SubCols subBottomLeftCol;
  SubRows subBottomLeftRow;
  SubCols subBottomRightCol;
  SubRows subBottomRightRow;
  SubCols subWidth;
  SubRows subHeight;

  std::uint32_t scaleX;  // 16.16
  std::uint32_t scaleY;
  std::uint32_t afWindowX[kFEStatsAFWindows];
  std::uint32_t afWindowY[kFEStatsAFWindows];
  std::uint8_t reserved16260[12];

  std::uint32_t miscOffset;
  std::uint32_t miscSize;
  std::uint8_t reserved16280[8];
  std::uint32_t tileOffset;
  std::uint32_t tileSize;
  std::uint8_t reserved16296[8];
  std::uint32_t thumbnailOffset;
  std::uint32_t thumbnailSize;
  std::uint8_t reserved16312[8];
  std::uint32_t localHistOffset;
  std::uint32_t localHistSize;
  std::uint8_t reserved16328[8];
  std::uint32_t endOffset;  // also the offset of the fixed-pattern-noise statistics
  std::uint32_t fpnsSize;   // 0 in this generation
  std::uint8_t reserved16344[8];
  std::uint32_t denseAfOffset;
  std::uint32_t denseAfSize;
  std::uint32_t miscDmaSize;  // what the hardware writes from miscOffset on

  std::uint8_t afFilterSetIndex[6];
  std::uint16_t colSumOn;
  std::uint16_t colSumSize;  // bytes, equal to the width of the row-sum region
  std::uint16_t reserved16374;
  std::uint16_t hist0BOn;
  std::uint16_t reserved16378;
  std::uint32_t reserved16380;
  std::uint8_t reserved16384[8];
};
static_assert(sizeof(_FE_3A_Stats_Tq11) == 16392);
static_assert(offsetof(_FE_3A_Stats_Tq11, aePresent) == 164 && offsetof(_FE_3A_Stats_Tq11, tileRegionWidth) == 188 &&
              offsetof(_FE_3A_Stats_Tq11, thumbnailStepX) == 224 && offsetof(_FE_3A_Stats_Tq11, aeawbWideMask) == 264 &&
              offsetof(_FE_3A_Stats_Tq11, afTileX) == 520 && offsetof(_FE_3A_Stats_Tq11, subTopLeftCol) == 764 &&
              offsetof(_FE_3A_Stats_Tq11, scaleX) == 16124 && offsetof(_FE_3A_Stats_Tq11, miscOffset) == 16272 &&
              offsetof(_FE_3A_Stats_Tq11, endOffset) == 16336 && offsetof(_FE_3A_Stats_Tq11, miscDmaSize) == 16360 &&
              offsetof(_FE_3A_Stats_Tq11, hist0BOn) == 16376);

// Bytes of one window's record as the hardware packs it.
std::uint32_t FEStatsPackedAEAWBSize(const _FE_3A_Stats_Tq11& header, std::uint32_t window);
std::uint32_t FEStatsPackedAFSize(const _FE_3A_Stats_Tq11& header, std::uint32_t window);

// Recomputes miscSize and miscDmaSize from the sections and windows that are on.
void FEStatsMiscSizesUpdate(_FE_3A_Stats_Tq11& header);

// Places every area from the header's configuration, except for the dense AF tiles, and sets totalSize.
void FEStatsLayOut(_FE_3A_Stats_Tq11& header);

// Completes FEStatsLayOut for generation 11: the rear channels get room for the dense AF tiles, the others lose their
// AF tiles. Returns the size that a buffer must have, which may exceed totalSize.
std::uint32_t FEStatsLayOutTq11(_FE_3A_Stats_Tq11& header, std::uint64_t channel);

// How much larger a stream's buffers may have to become after they were allocated: its regions change with the zoom, so
// that they can get more tiles and cover all of `frame`, and the local histogram is switched on and off.
std::uint32_t FEStatsGrowth(const _FE_3A_Stats_Tq11& header, sFEStatsSize frame);

// Offsets of the sections within the miscellaneous area, counted from the header. A section that is off has offset 0.
struct sFEStatsMiscOffsets {
  std::uint32_t rowSums;
  std::uint32_t colSums;
  std::uint32_t colourHist;
  std::uint32_t hist0;
  std::uint32_t hist0B;
  std::uint32_t hist1;
  std::uint32_t packedWindows;  // the window records as the hardware writes them, without gaps
  std::uint32_t aeawbWindows;
  std::uint32_t afWindows;
};
sFEStatsMiscOffsets FEStatsMiscOffsets(const _FE_3A_Stats_Tq11& header);

// The areas of a frame's buffer. Those that are off or empty are null.
struct sFEStatsSections {
  _TILE_Stat_Elem* tiles;  // row by row
  std::uint32_t* rowSums;
  std::uint32_t* colSums;
  std::uint32_t* colourHist;
  std::uint32_t* hist0;  // starts with the luminance histogram
  std::uint32_t* hist0B;
  std::uint32_t* hist1;
  std::uint8_t* packedWindows;
  _AEAWB_Stat_Elem* aeawbWindows;  // slot i holds window i
  _AF_Stat_Elem_Tq10* afWindows;
  std::uint16_t* thumbnail;
  std::uint16_t* localHist;
  std::uint8_t* denseAf;
};
// `header` must be the one at the start of a statistics buffer, not its producer's live one.
sFEStatsSections FEStatsSections(const _FE_3A_Stats_Tq11* header);
// The same for a copy of the header, which is not where the buffer starts.
sFEStatsSections FEStatsSections(const _FE_3A_Stats_Tq11& copy, const void* buffer);

// The buffer of the colour-processing block's thumbnails and histograms (HITH).
struct sHITHStatHeader {
  struct Area {
    std::uint64_t address;
    std::uint32_t offset;  // from the start of the header
    std::uint32_t size;
  };

  sFEStatsSize thumbnailSize;
  std::uint16_t thumbnailOn[kFEStatsThumbnails];
  std::uint16_t thumbnailDownsampleX;
  std::uint16_t thumbnailDownsampleY;
  std::uint32_t thumbnailCount;
  sFEStatsSize localHistWindow;
  std::uint16_t localHistOn;
  std::uint16_t localHistBins;
  std::uint16_t localHistConfig[4];
  std::uint16_t localHistCols;
  std::uint16_t localHistRows;
  std::uint8_t localHistShift;
  std::uint8_t reserved45;
  std::uint16_t globalHistOn;
  sFEStatsSize rgbSize;
  std::uint32_t reserved52;
  Area thumbnail;
  Area localHist;
  Area globalHist;
  std::uint8_t reserved104[24];
};
struct sHITHStatBuffer {
  static constexpr std::uint16_t kLocalHistCols = 8;
  static constexpr std::uint16_t kLocalHistRows = 6;
  static constexpr std::uint16_t kLocalHistBins = 64;

  sHITHStatHeader header;
  std::uint16_t thumbnail[4608];
  std::uint16_t localHist[kLocalHistRows][kLocalHistCols][kLocalHistBins];
  std::uint32_t globalHist[1024];
};
static_assert(offsetof(sHITHStatHeader, globalHistOn) == 46 && offsetof(sHITHStatHeader, thumbnail) == 56);
static_assert(sizeof(sHITHStatBuffer) == 19584 && offsetof(sHITHStatBuffer, thumbnail) == 128 &&
              offsetof(sHITHStatBuffer, localHist) == 9344 && offsetof(sHITHStatBuffer, globalHist) == 15488);
