#pragma once

#include <cstdint>

#include "camfirm/bases/MultiPass.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

class CBuffer;
class CIspEngineClientTq11;

// The records with which algorithm control configures a flow, and those in which the flow reports back. Buffers named
// in a record stay the sender's: the flow takes references of its own.

// The kind of engine job that a channel runs for each frame.
enum eFlowBasePplMode : std::uint32_t {
  FLOWBASE_PPL_RAW2YUV = 0,
  FLOWBASE_PPL_YUV2YUV = 1,            // RAW2YUV and this one follow the engine source of each frame
  FLOWBASE_PPL_RAW2YUV_ALTERNATE = 2,  // writes into the alternate output pools
  FLOWBASE_PPL_NO_ENGINE = 3,
  FLOWBASE_PPL_YUV_REPLAY = 4,
  FLOWBASE_PPL_BIT_EXACT_COPY = 5,
  FLOWBASE_PPL_SIF2BES_BIT_EXACT = 6,
};

// The images that a job can write for the host.
enum eFlowBaseOutStrmSelect : std::uint32_t {
  FLOWBASE_OUT_STRM_BES = 0,  // the back-end scaler's streams
  FLOWBASE_OUT_STRM_BAYER = 1,
  FLOWBASE_OUT_STRM_CLRPROC = 2,
  FLOWBASE_OUT_STRM_RSCL_PRESCALE = 3,
  FLOWBASE_OUT_STRM_RSCL = 4,
};
inline constexpr std::uint32_t kFlowOutStrmSelects = 5;
inline constexpr std::uint32_t kFlowOutStrmsMax = 3;  // of one selection

// Bits of `dstEn`: the processing blocks that a job's source is routed to. A job without any does no engine work.
enum eFlowBaseDst : std::uint32_t {
  FLOWBASE_DST_RSCL0 = 1u << 0,
  FLOWBASE_DST_RSCL1 = 1u << 1,
  FLOWBASE_DST_BAYER = 1u << 2,
  FLOWBASE_DST_RSM = 1u << 3,
  FLOWBASE_DST_NOI = 1u << 4,
  FLOWBASE_DST_CLR = 1u << 5,
  FLOWBASE_DST_AUX = 1u << 6,  // the auxiliary scaler
  FLOWBASE_DST_BES = 1u << 7,
  FLOWBASE_DST_STATS0 = 1u << 8,
  FLOWBASE_DST_STATS1 = 1u << 9,
  FLOWBASE_DST_BEIF = 1u << 10,  // face detection
  FLOWBASE_DST_VISPIPE0 = 1u << 11,
  FLOWBASE_DST_VISPIPE1 = 1u << 12,
  FLOWBASE_DST_VISSDET = 1u << 13,
  FLOWBASE_DST_VISSDET1 = 1u << 14,
  FLOWBASE_DST_HUE_MAP = 1u << 15,
  FLOWBASE_DST_MS0 = 1u << 16,  // the two halves of multi-scale noise reduction
  FLOWBASE_DST_MS1 = 1u << 17,
};

// The DMA-enable masks that CFlowBase::EnableDma addresses. FlowDmaBits.h names their bits.
enum eFlowBaseDmaGroup : std::uint32_t {
  FLOWBASE_DMA_RAW_INPUT = 0,
  FLOWBASE_DMA_RSCL = 1,
  FLOWBASE_DMA_STAT = 2,
  FLOWBASE_DMA_BAYER = 3,
  FLOWBASE_DMA_RSM = 4,
  FLOWBASE_DMA_NOI = 5,
  FLOWBASE_DMA_CLR = 6,
  FLOWBASE_DMA_BES = 7,
  FLOWBASE_DMA_VIS = 8,
  FLOWBASE_DMA_HUE_MAP = 10,
  FLOWBASE_DMA_FD = 12,
};
inline constexpr std::uint32_t kFlowDmaGroups = 13;

inline constexpr std::uint32_t kFlowPassesMax = 4;
inline constexpr std::uint32_t kFlowNoDataSource = 255;
inline constexpr std::uint16_t kFlowNoContext = 0xffff;

// In pixels.
struct sFlowSize {
  std::uint16_t width = 0;
  std::uint16_t height = 0;
};
struct sFlowWindow {
  std::uint16_t x = 0;
  std::uint16_t y = 0;
  std::uint16_t width = 0;
  std::uint16_t height = 0;

  bool operator==(const sFlowWindow&) const = default;
};

// A part of a buffer, in bytes.
struct sFlowArea {
  std::uint32_t offset = 0;
  std::uint32_t size = 0;
};

// The part of a buffer that 16-bit samples fill. The colour block's statistics ports count samples, not bytes.
struct sFlowSamples {
  sFlowArea Area() const { return {offset, count * std::uint32_t{sizeof(std::uint16_t)}}; }

  std::uint32_t offset = 0;  // bytes
  std::uint16_t count = 0;
};

// The source image of a channel's jobs.
struct sFlowBaseInputConfig {
  std::uint16_t inX = 0;
  std::uint16_t inY = 0;
  std::uint16_t width = 0;
  std::uint16_t height = 0;
  eDMAPixelFormat dmaFmt{};
  eFEPixelPackType packType{};
  std::uint32_t dataSrc = kFlowNoDataSource;  // overrides the engine source of the job kind
  std::uint32_t rawInfoWord = 0;              // not read by the flow
  bool compressed = false;
  bool dualRscl = false;  // both rescalers read the image, each its own window
  sFlowWindow dualRsclRect[2] = {};
  std::uint16_t clrWidth = 0;  // the frame size of the ClrProc output
  std::uint16_t clrHeight = 0;

  bool operator==(const sFlowBaseInputConfig&) const = default;
};

struct sFlowBaseOutStrmConfig {
  std::uint16_t x = 0;
  std::uint16_t y = 0;
  std::uint16_t width = 0;
  std::uint16_t height = 0;
  eDMAPixelFormat dmaFmt{};
  eFEPixelPackType pType{};
  std::uint8_t extraLines = 0;  // included in the height
  bool toSink : 1 = false;
  std::uint8_t strmId : 2 = 0;  // 0 takes its buffers from the main pool, any other from the second
  std::uint8_t scaler : 2 = 0;  // 0 is the main scaler
  bool compressed : 1 = false;
};

struct sFlowBaseSetupInfo {
  static constexpr std::uint32_t kStreamsMax = 2;

  sFlowBaseInputConfig inputConfig;
  eFlowBaseOutStrmSelect outSel{};  // what `outStrm` configures
  eFlowBasePplMode pplMode{};
  std::uint8_t maxP = 1;  // passes of `mpMode`
  std::uint8_t outStrmCount = 0;
  eMultiPassMode mpMode{};
  SemaphoreId frameArrivedSem = 0;  // signalled for every frame job received; 0 for none
  CIspEngineClientTq11* engineClient = nullptr;
  std::uint32_t dstEn = 0;
  sFlowBaseOutStrmConfig outStrm[kStreamsMax];
};

// A window of a two-dimensional table that a block reads by DMA.
struct sFlowGridTable {
  CBuffer* buffer = nullptr;  // null: the table is absent
  std::uint64_t address = 0;  // inside the buffer
  std::uint32_t size = 0;     // bytes
  std::uint32_t stride = 0;   // bytes
  sFlowWindow window;
};

// A table that starts at the beginning of its buffer.
struct sFlowLinearTable {
  CBuffer* buffer = nullptr;  // null: the table is absent
  std::uint32_t size = 0;     // bytes
};

// The tables that a job reads, and the sizes of the statistics that it writes. Arrays of two are by rescaler.
struct sFlowBaseTableSet {
  sFlowGridTable bayerTable0;   // lens shading
  sFlowGridTable clrTable0;     // local tone mapping
  sFlowGridTable bayerTable1;   // the hue map of highlight recovery
  sFlowGridTable clrTable1;     // the HPP gain grid; only its buffer and window are read
  sFlowLinearTable rscl0Table;  // static defects
  sFlowLinearTable rscl1Table;
  sFlowLinearTable besTable;  // the warp mesh
  std::uint32_t fpcSize[2] = {};
  std::uint32_t afeSize[2] = {};
  std::uint32_t dpcStatSize = 0;
  sFlowSamples hithThumbnail;  // inside the HITH buffer
  sFlowSamples hithLocalHist;
  bool fpcToHost = false;  // the first FPC strip is written into a host buffer and goes to the sink
};

struct sFlowBaseAlgDataInfo {
  std::uint16_t context = 0;  // the index of the frame's engine request
  std::uint16_t pass = 0;     // jobs of this pass run in that context
  std::uint16_t step = 0;     // not read by the flow
  sFlowBaseTableSet tables;
  std::uint32_t frame = 0;  // an update is ignored unless this is 0
};
using sFlowBaseStartInfo = sFlowBaseAlgDataInfo;

// One instance of the back end's statistics unit.
struct sFlowBaseStatsBufferInfo {
  // The areas of the statistics buffer, in the order of their DMAs.
  enum eArea : std::uint32_t { kMisc, kTiles, kThumbnail, kLocalHist, kFpns, kAfTiles, kAreas };

  sFlowGridTable shading;
  sFlowArea area[kAreas];
};

// The maps that face detection's DMAs 3 to 9 write into one buffer.
struct sFlowBaseFDProcBufferInfo {
  static constexpr std::uint32_t kMaps = 7;

  sFlowArea map[kMaps];
  std::uint16_t stride[kMaps] = {};
};

struct sFlowBaseVisProcDmaDstConfigInfo {
  struct Output {
    eDMAPixelFormat format{};
    sFlowSize size;
  };

  Output image;
  bool rawResize = false;   // the image comes from the alternate pool, unpacked
  bool fromScaler = false;  // the main scaler writes the image, in place of the vision pipe
  Output keyPoints;
  Output responseMap;
};

struct sFlowBaseHueMapDmaDstConfigInfo {
  eDMAPixelFormat format{};
  eFEPixelPackType pack{};
  sFlowSize size;  // the width in bytes
};

struct sFlowBasePyramidConfig {
  eDMAPixelFormat pyrFormat{};  // of the pyramid's source
  eFEPixelPackType pyrPack{};
  std::uint16_t pyrWidth = 0;  // of the source; level 0 has half this size
  std::uint16_t pyrHeight = 0;
  bool pyrEnable = false;
  bool pyrChroma = false;
  std::uint8_t pyrLevels = 0;
};

// The two strips of a two-pass warp. The flow of this generation ignores them.
struct sFlowBaseStripConfigInfo {
  struct Strip {
    std::uint32_t inputOffset = 0;  // all in pixels
    std::uint32_t inputWidth = 0;
    std::uint32_t outputOffset = 0;
    std::uint32_t outputWidth = 0;
    std::uint32_t overlap = 0;
  };

  std::uint32_t count = 0;
  Strip strip[2];
};

// The line buffers of multi-scale noise reduction. Entry 0 of the arrays is the RSM plane, entries 1 to 4 are the
// pyramid's levels, and entry 5 is its low-pass top.
struct sMsMbnrM$ConfigInfo {
  static constexpr std::uint32_t kLevels = 5;
  static constexpr std::uint32_t kTop = 5;

  bool enables[kLevels] = {};
  std::uint8_t topLevel = 0;
  std::uint16_t lines[kLevels + 1] = {};    // kept in memory at one time
  std::uint32_t strides[kLevels + 1] = {};  // bytes
  std::uint16_t heights[kLevels] = {};
  std::uint16_t widths[kLevels] = {};
  std::uint16_t topHalfHeight = 0;
};
