#pragma once

#include "camfirm/bases/sAWBMetaData.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/filters/AlgoControl/AlgoControlTypes.h"
#include "camfirm/filters/AlgoControl/PassesAndSteps.h"
#include "camfirm/filters/AlgoControl/params/StatParams.h"
#include "camfirm/filters/AlgoControl/params/VisionParams.h"
#include "camfirm/filters/Flow/FlowRecords.h"

class CIspHWRegConfigTq11;

namespace algoctl {

// The DMA channels that a frame may need beside its main input and outputs.
enum Dma : std::uint8_t {
  kDmaStaticDefects0 = 0,
  kDmaDynamicDefects0,
  kDmaFocusOutputA0,
  kDmaFocusOutputB0,
  kDmaStaticDefects1,
  kDmaDynamicDefects1,
  kDmaFocusOutputA1,
  kDmaFocusOutputB1,
  kDmaShading = 8,
  kDmaThumbnail,
  kDmaLocalHistogram,
  kDmaLtmGrid,
  kDmaVisionImage = 12,
  kDmaVisionResponse,
  kDmaHighlightRecovery,
  kDmaBayerOutput,
  kDmaHppGrid = 16,
  kDmaDepthFromScaler,
  kDmaWarpMesh,
  kDmaKeyPoints,
  kDmaPdcRawOutput = 20,  // raw output 4
  kDmaPrescaleRawOutput,  // raw output 3
  kDmaRsmInput,
  kDmaRsmSecondary,
  kDmaMsMbnr = 24,
  kDmaNoiseInput,
  kDmaSubBandMerge,
  kDmaColourOutput,
  kDmaHueMap = 28,
  kDmaPyramidLuma = 29,    // the first of four levels
  kDmaPyramidChroma = 35,  // likewise
  kDmaSwitches = 42,
};
constexpr int kPyramidDmaLevels = 4;
using DmaSwitches = std::array<bool, kDmaSwitches>;
using FaceDmaSwitches = std::array<bool, kFaceMaps>;

// The bits of processingDestMask: the blocks that a frame runs through.
enum Destination : std::uint32_t {
  kDestRscl0 = 1 << 0,
  kDestRscl1 = 1 << 1,
  kDestBayer = 1 << 2,
  kDestRsm = 1 << 3,
  kDestNoise = 1 << 4,
  kDestColour = 1 << 5 | 1 << 6,
  kDestScaler = 1 << 7,
  kDestVisionPipe = 1 << 8,
  kDestKeyPoints = 1 << 9,
  kDestHueMap = 1 << 10,
  kDestSubBand0 = 1 << 11,
  kDestSubBand1 = 1 << 12,
  kDestNormal = 1 << 15,  // marks the ordinary masks; no block belongs to it

  kDestPipe = kDestRscl0 | kDestBayer | kDestRsm | kDestNoise | kDestColour,
  kDestAll = kDestNormal | kDestPipe | kDestScaler,
};

// How much of the pipe a camera runs.
enum ProcMode : std::uint32_t { kProcFull, kProcRawOnly, kProcNone };
constexpr bool IsIdle(std::uint32_t mode) { return mode == kProcRawOnly || mode == kProcNone; }

// The results of other filters that a pass can wait for.
enum PassData : std::uint32_t { kDataLtm = 1, kDataAwb = 2, kDataToneCurve = 8 };

constexpr std::uint16_t kNoRequest = 0xFFFF;

// The passes of the still in work, and the engine request of the job in work.
struct MultiPassInfo {
  bool TakesBalanceOf(std::uint32_t number) const { return number >= awbFrame && number <= frame; }

  CIspHWRegConfigTq11* engineRequest = nullptr;
  std::uint16_t requestIndex = kNoRequest;
  eMultiPassMode mode{};
  std::uint16_t passId = 0;
  std::uint32_t frame = kNoFrame;
  std::uint32_t awbFrame = kNoFrame;                          // the first of the frames whose white balance it can take
  std::uint32_t altFrame = kNoFrame;                          // a white-balance record is accepted under this tag too
  std::uint32_t dataExp = 0;                                  // the PassData that the coming pass waits for
  std::uint32_t dataAct = 0;                                  // the PassData that has arrived
  std::array<std::uint32_t, kPassesMax> dataDependency = {};  // what each pass of this frame waits for
  bool going = false;
  // The still's own tones. The preview keeps its own.
  CBufferRef ltmBufMultiPass;
  CBufferRef toneCurveOfFlash;
};

struct MultiStepInfo {
  eMultiStepMode mode{};
  std::uint32_t step = 0;
  std::uint32_t frame = kNoFrame;
  bool going = false;
};

// Which consumers get the statistics of a frame. The numbers are the slots of the pipeline decimation.
struct StatsRun {
  bool statsRunSlot5 = true;        // exposure
  bool statsRunSlot7 = true;        // white balance
  bool statsRunSlot6 = true;        // focus
  bool statsRunSlot20 = true;       // lens shading
  bool statsRunSlot11 = true;       // the tone curve
  bool statsRunSlot11Copy = false;  // the tone curve, with the host metadata
};

// The format of the input image.
struct FlowFrameInfo {
  std::uint32_t dmaFormat = 3;  // an eDMAPixelFormat
  std::uint32_t packType = 1;   // an eFEPixelPackType
  bool compressed = false;
  std::uint32_t compandType = 0;
  std::uint32_t formatWord = 0;  // lines times 256 of a compressed image, or 0
};

// What StartOfFrameInit and the processing order decide for the frame in work.
struct FrameFields {
  struct Kept {
    bool stillInProgress = false;
    bool lastWasStill = false;
    bool multiPassActive = false;
    bool multiStepActive = false;
    bool cropReportHold = false;  // the frame came from the host
    std::uint32_t processingScope = 0;
    bool dualRsclSplit = false;
    bool sbsActive = false;      // the RGB domain runs at half size
    bool subBandActive = false;  // and the sub-bands are filtered
    bool pyramidEn = false;
    bool gdcOn = false;
    bool gdcTwoPass = false;
    bool flashPass = false;  // the frame takes the white balance of the preflash
    bool feStatSetupDone = false;
    std::uint32_t frameNumber = 0;
    FlowFrameInfo flowFrameInfo;
  };
  struct Settings {
    std::array<std::uint64_t, 2> metaDataRequired = {};  // a bit for each section; video, still
  };
  struct Run {
    // Most blocks take new settings only in some frames.
    bool AreSettingsDue() const { return statsRunSlot18; }

    std::uint32_t camProcMode = kProcFull;
    bool statsRunSlot18 = true;  // see AreSettingsDue
    bool statsAny = true;
    StatsRun statsRun;

    DmaSwitches dmaEnableCurrent = {};
    FaceDmaSwitches dmaEnableAux = {};
    PerFlow<std::uint32_t> processingDestMask = {kDestAll, kDestAll};

    bool flowResetRequest = false;
    bool flushPending = false;            // a caller waits for a change of the outputs
    std::uint32_t flushFrame = kNoFrame;  // the frame with which that change took effect
  };
};

// What the master of a camera group has measured, for the host metadata of the others.
struct MasterFacts {
  std::uint32_t aeStable = 0;
  std::uint32_t targetSceneBrightness = 0;
  std::uint32_t gainAtCap = 0;
  std::uint16_t awbStable = 0;
  std::uint16_t cct = 0;
  std::uint8_t rgbColorSpace = 0;
};

// The channel's part in a group of cameras.
struct PairFields {
  static constexpr std::uint32_t kBlendDone = 1024;

  struct Kept {
    sBTRect groupWindow;  // what the channel shows while it is the master, in the sensor's pixels
    MasterFacts masterFacts;
    std::array<sBTRect, 3> groupCrops =
        {};  // of the last frame: the active rectangle, the input and the front scaler's crop
  };
  struct Settings {
    bool msControl = false;
    std::uint32_t msBlendStep = 17;
    std::array<std::uint64_t, 2> refreshTime = {};  // when each slaveRefresh flag was last set, as a time code
  };
  struct Run {
    bool msSyncMaster = true;
    bool forceDestUpdate = false;
    bool msRoleChangedLatch = false;
    std::uint32_t msBlend = kBlendDone;  // ramps up after a change of roles
    std::uint32_t msBlendStart = 0;
    std::array<bool, 2> slaveRefresh = {};  // an idle slave runs its pipe for this frame
    bool ltmRunFromMaster = true;
    bool fodResultPending = false;
    std::uint32_t slaveCamProcModeRequest = kProcFull;
    std::uint32_t slaveCamProcMode = kProcFull;  // for this frame
  };
};

// What a flow was last told. A request sends only what differs from it.
struct Applied {
  std::uint32_t processingDestMaskApplied = 0;
  eMultiPassMode passModeApplied{};
  eMultiStepMode stepModeApplied{};
  DmaSwitches dmaEnableByFlow = {};
  FaceDmaSwitches dmaEnableAuxByFlow = {};
  std::array<StatDmaSwitches, kStatInstances> statDmaEnableSent = {};

  // The video flow only.
  std::array<bool, kStatInstances> statEnableSent = {};
  bool fdRanThisFrameApplied = false;
  bool resizesRawApplied = false;
  sFlowBaseInputConfig inputApplied;
  Size16 mainOutputApplied;
  std::array<bool, 2> compressedApplied = {};  // by scaler
  sBTRect colourCropApplied;
  std::uint32_t slaveCamProcModeApplied = kProcFull;
  Size16 ltmInputSizeApplied;  // of the temporal filter's reference buffers

  // The still flow only.
  Size16 stillInputSizeApplied;
  sRect16 stillOutValidRectApplied;
  sBTRect stillCropRectApplied1;
  sBTRect stillCropRectApplied4;
};

// The terms of the HDR score.
struct HdrScoreParams {
  static constexpr std::size_t kTermsMax = 16;

  float bias = 0;
  std::int16_t count = 0;
  std::array<std::int16_t, kTermsMax> kind = {};
  std::array<std::int16_t, kTermsMax> bin = {};
  std::array<float, kTermsMax> weight = {};
  float exponent = 0;
};

}  // namespace algoctl
