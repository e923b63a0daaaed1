#pragma once

#include "camfirm/common/imageflow/CImageFlow.h"
#include "camfirm/common/imageflow/PoolMemory.h"
#include "camfirm/protocol/CameraChannels.h"

class CAICamProcKelbo1;
class CAlgoControlBESProc;
class CAlgoControlBayerProc;
class CAlgoControlNoiClrProc;
class CBlurM;
class CDcnAttnTq11;
class CFDDcnProcTq11;
class CImageCaptureTq11DualFront;
class CImageCaptureTq11DualPrime;
class CImageCaptureWrapper;
class CIspEngineAgentTq11;
class CIspEngineClientTq11;
class CKeypointTq11;
class CPDEProc;
class CVioProcTq11;
class CVisionResize;
class FOD;

// The pools that all channels share.
enum eCommonPool : std::uint8_t {
  BUFFPOOL_QL_META = 0,
  BUFFPOOL_DPC_STAT = 1,
  BUFFPOOL_RGBHIST = 2,
  BUFFPOOL_STATIC_DPC = 3,
  BUFFPOOL_THUMBNAIL = 5,
  BUFFPOOL_HUEMAP = 6,
  Tq11BUFFPOOL_PDE = 7,
  Tq11BUFFPOOL_DOWNSCALE_RAW = 8,
  Tq11BUFFPOOL_HPP = 9,
  Tq11BUFFPOOL_ALGO_BUF = 10,
  Tq11BUFFPOOL_IR_PDE = 11,
  Tq11BUFFPOOL_VISSDET_KEY = 12,
  Tq11BUFFPOOL_SBS_LOW = 13,
  Tq11BUFFPOOL_SBS_HIGH = 14,
  Tq11BUFFPOOL_AUXSCL_PYR_Y = 16,
  Tq11BUFFPOOL_AUXSCL_PYR_UV = 17,
  Tq11BUFFPOOL_PDE_INTERNAL = 18,
  Tq11BUFFPOOL_CLRBE_TILE = 19,
  kCommonPools,
};

enum ePreviewScaler : std::uint32_t { PREVIEW_SCALER_MAIN = 0, PREVIEW_SCALER_SCL1 = 1, PREVIEW_SCALER_YCC = 2 };

// The image flow of generation 11, for four channels: the rear pair 0 and 1 and the front pair 2 and 3. The firmware
// stops with an assertion when an object or a fixed-size memory cannot be created.
//
// The class is divided by topic. Each section below has a source file.
class CImageFlowTq11 : public CImageFlow {
 public:
  static constexpr std::uint64_t kChannels = 4;

  // Construction, the back end and the capture hardware: CImageFlowTq11.cpp.
  CImageFlowTq11(const char* name, CObject* parent, int priority, CBufferPoolDynamicManager* poolManager,
                 std::uint64_t channels);
  ~CImageFlowTq11() override;  // also undoes the set-ups that are still in force
  using CObject::Info;
  int Info() const override;
  int CreateProcessBackEnd() override;
  int DeleteProcessBackEnd() override;
  int SetupAE() override;
  int SetupAWB() override;
  int Start() override;
  int Stop() override;
  int SetupHardware(std::uint64_t channel) override;
  int WaitHardware(std::uint64_t channel) override;
  int TeardownHardware(std::uint64_t channel) override;
  int Reset(std::uint64_t channel) override;

  CMotionCaptureBase* MotionCaptureGet() const override { return hMotionCapture; }
  CLensController* LensControllerGet() const override { return hLensController; }
  CAlgoControlFEStat* AlgoControlFEStatGet(std::uint64_t channel) const override {
    return chDescrTq11[channel].hAlgoCtrlFEStat;
  }
  CFEStat* FEStatGet(std::uint64_t channel) const override { return chDescrTq11[channel].hFEStat; }
  CVisionResize* VisionResizeGet(std::uint64_t channel) const { return chDescrTq11[channel].hVisionRes; }
  CImageCaptureWrapper* WrapperGet(std::uint64_t channel) const;  // null above channel 3
  CAlgoControlBayerProc* BayerProcGet() const { return hRawProc; }
  CAlgoControlNoiClrProc* NoiClrProcGet() const { return hNoiClrProc; }
  CAlgoControlBESProc* BESProcGet() const { return hBESProc; }
  CIspEngineAgentTq11* UserAgentGet() const { return hUserAgent; }
  CKeypointTq11* KeypointGet() const { return hKeypoint; }
  CFDDcnProcTq11* FDDcnProcGet() const { return hFDDcnProc; }
  CDcnAttnTq11* ADDcnProcGet() const { return hADDcnProc; }
  CAICamProcKelbo1* DIDuvProcGet() const { return hDIDuvProc; }
  CVioProcTq11* VioProcGet() const { return hVioProc; }
  CPDEProc* PDEProcGet() const { return hPDEProc; }
  CBlurM* BlurMGet(std::uint64_t channel) const { return chDescrTq11[channel].hBlurM; }  // null without one
  FOD* FODGet() const { return hFOD; }

  // The flow-wide pools, the routing of motion samples, and a channel's own filters: CImageFlowTq11Common.cpp.
  int Setup() override;
  int TearDown() override;
  int Init(std::uint64_t channel) override;
  int DeInit(std::uint64_t channel) override;
  void MotionCaputreInputInfoGet(CBufferPool** pool, CPipe** pipe) override;
  CBufferPool* CommonPoolGet(eCommonPool pool) const { return buffPools[pool]; }

  // A channel's pipes and pools: CImageFlowTq11Channel.cpp.
  // Fails if a pool got no memory or the statistics filter does not answer; the channel must be torn down all the same.
  int ChannelSetup(std::uint64_t channel, std::uint32_t depth) override;
  int ChannelTearDown(std::uint64_t channel) override;  // stops the channel first

  // Binding and routing: CImageFlowTq11Binding.cpp.
  int BindDynamicBufferPool(std::uint64_t channel, CImageFlowDynamicPooID id, CBufferPool* pool) override;
  int BindInput(std::uint64_t channel, eCImageFlowInput input, CPipe* pipe) override;
  int Bind(std::uint64_t channel) override;
  int Unbind(
      std::uint64_t channel) override;  // afterwards no filter of any channel refers to the channel's pipes and pools
  int Bind3AControlLoop(std::uint64_t channel) override;
  int BindSink(std::uint64_t channel) override;
  int UnbindSink(std::uint64_t channel) override;
  int BindToneCurve(std::uint64_t channel) override;
  int UnbindToneCurve(std::uint64_t channel) override;
  int BindLTM(std::uint64_t channel) override;
  int UnbindLTM(std::uint64_t channel) override;
  int BindDpc(std::uint64_t channel) override;
  int UnbindDpc(std::uint64_t channel) override;
  int BindVio(std::uint64_t channel) override;
  int UnbindVio(std::uint64_t channel) override;
  int BindVFlowOutputVio(
      std::uint64_t channel) override;  // these two do nothing unless odometry is enabled on the channel
  int UnbindVFlowOutputVio(std::uint64_t channel) override;
  int BindICMotionCapture(std::uint64_t channel) override;
  int BindFEStatPrimary(std::uint64_t channel) override;
  int BindFEStatSecondary(std::uint64_t channel, bool dual, bool dualAF) override;
  int DualStatBindingReset(std::uint64_t channel) override;
  int MakeFlowConnection(std::uint64_t channel, eImageFlowConnectionType type, bool frontEndBypass,
                         bool backEndPath) override;
  int RestoreDefautFlowConnection(std::uint64_t channel, eImageFlowConnectionType type) override;
  int BindDiDuv(std::uint64_t channel);
  int UnbindDiDuv(std::uint64_t channel);
  int ConfigKelbo(std::uint32_t mode, std::uint64_t channel) override;
  std::uint32_t FDBufferOutputSize() override;
  int FDEnable(std::uint64_t channel, std::uint32_t mask) override;
  int FDDisable(std::uint64_t channel, std::uint32_t mask) override;
  int FDStart(std::uint64_t, std::uint32_t) override { return 0; }
  int FDStop(std::uint64_t, std::uint32_t) override { return 0; }

  // Starting and stopping a channel: CImageFlowTq11Streaming.cpp.
  int StreamingModeSet(std::uint64_t channel, eImageFlowStreamingMode mode, bool dual,
                       bool statsFromAlgoControl) override;
  int StatAlgoControlEnable(std::uint64_t channel, bool enable) override;
  // Both return the result of setting the capture's mode. Out of standby a channel only needs that.
  int ChannelStart(std::uint64_t channel, eStreamingMode mode) override;
  int ChannelResume(std::uint64_t channel, eStreamingMode mode);
  int ChannelPause(std::uint64_t channel);
  // Does nothing to a channel that does not run. Waits without limit for the buffers whose memory it frees.
  int ChannelStop(std::uint64_t channel) override;
  int GeneralProcessStart(std::uint64_t channel) override;
  int GeneralProcessStop(std::uint64_t channel) override;
  int MultiCamSesionStatusGet(sCIspCmdMultiCamSessionStatus* status) override;
  int StatsBufferMalloc(std::uint64_t channel) override;
  bool ChannelStreams(std::uint64_t channel) const;
  int ImageCaptureNonImageEnable(std::uint64_t) override { return 1; }
  int ImageCaptureNonImageDisable(std::uint64_t) override { return 1; }
  std::uint64_t PreviewOutputStrideGet(std::uint64_t channel, ePreviewScaler scaler) const;  // 0 without such a pool
  std::uint64_t AuxSclPYRYOutputStrideGet(std::uint32_t level) const;

  // Memory on request: CImageFlowTq11Buffers.cpp. What is still in use when it is to be freed stays until the next
  // release.
  void LocalRawPoolSelect(std::uint64_t channel, eLocalRawPool pool) override;
  // Fails if the pool would have to change while it is in use.
  int ImageCaptureLocalRawOutEnable(std::uint64_t channel, std::uint32_t stride, std::uint32_t width,
                                    std::uint32_t lines, std::uint32_t count, bool compressed, bool still) override;
  int ImageCaptureLocalRawOutDisable(std::uint64_t channel) override;
  void ThumbnailBufCountSet(std::uint64_t channel, std::uint32_t count) override;
  int AllocateBufForSifr(std::uint64_t channel, std::uint32_t width,
                         std::uint32_t height) override;  // fails while the channel's own are in use
  int ReleaseBufForSifr(std::uint64_t channel) override;
  // These three fail if the host refuses memory. Their buffers stay until the last channel that asked has stopped.
  int RequestMBNRBuffers(std::uint64_t channel, std::uint32_t width, std::uint32_t height) override;
  int RequestAuxsclPYRBuffers(std::uint64_t channel, std::uint32_t width, std::uint32_t height, bool wantUV,
                              std::uint32_t levels, eCIspOutputFormats format, std::uint32_t option) override;
  int RequestClrBeTileBuffers(std::uint64_t channel, std::uint32_t width, std::uint32_t height, std::uint32_t offset,
                              eCIspOutputFormats format) override;
  // Whether another channel has such buffers, too. They keep their shape as long as it does.
  bool SharesPyramids(std::uint64_t channel) const {
    return descrCommon->pyramidUsers & ~(std::uint64_t{1} << channel);
  }
  bool SharesTiles(std::uint64_t channel) const { return descrCommon->tileUsers & ~(std::uint64_t{1} << channel); }
  int ReleaseMBNRBuffers();
  int ReleaseAuxsclPYRBuffers();
  void* CTFBufferMalloc(std::uint64_t channel, std::uint32_t size,
                        std::uint32_t stride) override;  // returns the second buffer
  int CTFBufferFree(std::uint64_t channel) override;     // waits for both buffers
  void AllocatePDEBuffers() override;
  void AllocateFDMapPool() override;
  void FreeFDMapPool() override;

 protected:
  sFilter FilterGet(std::uint64_t channel, eFilterKind kind) const override;

 private:
  static constexpr int kStopTicks = 1500;
  static constexpr std::uint32_t kQueueDepth = 96;                // of the filters that queue their commands
  static constexpr std::uint64_t kMotionOutputs = 2 * kChannels;  // to each capture filter, then to the lens controller
  static constexpr std::uint8_t kCommonRawBuffers = 48;
  static constexpr std::uint8_t kFocusPixelBuffers = 7;
  static constexpr std::uint8_t kFDMaps = 5;
  enum eRawPool : std::uint8_t { RAW_POOL_COMMON_DUAL_PRIME, RAW_POOL_COMMON_DUAL_PRIME_STILL, kRawPools };

  struct sChannelTq11 : ffwAllocated {
    CFEStat* hFEStat = nullptr;
    CVisionResize* hVisionRes = nullptr;
    CAlgoControlFEStat* hAlgoCtrlFEStat = nullptr;
    CIspEngineClientTq11* pIspEngClient = nullptr;
    CBlurM* hBlurM = nullptr;

    bool dualStatistics = false;
    bool dualFocus = false;
    bool rests = false;  // in standby
    eImageFlowConnectionType connection = FLOW_CONNECTION_NONE;
    eLocalRawPool rawPool = RAW_POOL_UNSELECTED;
    std::uint32_t rawBuffers = 0;  // how many it has asked for

    CPoolBuffers icRawBufferOut;
    CPoolBuffers icStillRawBufferOut;
    CPoolBuffers ctfBuffers;
    CPoolArea statsOutputBuffer;
    CPoolArea hithOutputBuffer;
    CPoolArea hithOutputBufferStill;
    CPoolArea thumbnailBuffer;
    CPoolArea hueMapBuffer;
  };

  struct sCommon : ffwAllocated {
    CBufferPool* motionCapturePool = nullptr;
    CPipe* motionCaptureOutuPipe[kMotionOutputs] = {};
    CBufferPool* motionCaptureInPool = nullptr;
    CPipe* motionCaptureInPipe = nullptr;

    CPoolArea visSDetKeyBuffer;
    CPoolArea pdeBuffer;
    CPoolArea pdeGmsInternalBuffer;
    CPoolArea downScaleRawBuffer;
    CPoolArea irBuffer;
    CPoolArea thumbnailBuffer;
    CPoolArea hueMapBuffer;
    std::uint32_t thumbnailCount = 0;

    // Each family has a mask with a bit for every channel that uses it.
    CPoolBuffers mbnrLow;
    CPoolBuffers mbnrHigh;
    std::uint64_t mbnrUsers = 0;
    CPoolBuffers pyramidY;
    CPoolBuffers pyramidUV;
    std::uint64_t pyramidUsers = 0;
    CPoolBuffers tiles;
    std::uint64_t tileUsers = 0;
  };

  static std::uint64_t OtherChannel(std::uint64_t channel) {
    return channel == kWideChannel ? kTeleChannel : kWideChannel;
  }

  void WrapperStart(CImageCaptureWrapper& wrapper, std::uint64_t firstChannel);
  void DetectionFiltersCreate();

  void MotionRoutingCreate();
  void MotionRoutingDelete();
  void CommonPoolsCreate();
  void CommonPoolsDelete();
  void AddressesPublish(std::uint64_t channel) const;

  void BlurMeasureCreate(std::uint64_t channel);
  void CommonPoolsEnter(std::uint64_t channel);
  void SharedPoolsJoin(std::uint64_t channel);
  void SharedPoolsLeave();
  void ChannelMemoryRelease(std::uint64_t channel);

  int BindFE(std::uint64_t channel);
  int UnbindFE(std::uint64_t channel);
  int BindVision(std::uint64_t channel);
  int UnbindVision(std::uint64_t channel);
  int BindLensController(std::uint64_t channel);
  int UnbindLensController(std::uint64_t channel);
  int StatisticsRoute(std::uint64_t channel, bool fromBackEnd);

  void StatisticsStart(std::uint64_t channel);
  void ControlLoopsStop(std::uint64_t channel);
  void ProcessingStop(std::uint64_t channel);
  void BackEndChannelStop(std::uint64_t channel);
  void ChannelsStart(std::uint64_t channel, std::initializer_list<eFilterKind> filters);
  void ChannelsStop(std::uint64_t channel, std::initializer_list<eFilterKind> filters);
  bool OtherChannelStreams(std::uint64_t channel) const;
  struct sFocusPixelMemory;
  int FocusPixelMemoryAllocate(std::uint64_t channel, const sFocusPixelMemory& kind, CPoolArea& memory,
                               CBufferPool* pool);
  int FPCBufferMalloc(std::uint64_t channel);
  int AFEBufferMalloc(std::uint64_t channel);
  int FPCBufferFree(std::uint64_t channel);
  int AFEBufferFree(std::uint64_t channel);
  int HITHBufferMalloc(std::uint64_t channel);
  int HITHBufferFree(std::uint64_t channel);
  bool StatisticsMemoryGrow(std::uint64_t channel);
  int StatsBufferFree(std::uint64_t channel);
  // All of them. Returns false if some is missing; what there is stays.
  bool StreamMemoryAllocate(std::uint64_t channel);
  void StreamMemoryFree(std::uint64_t channel);

  std::uint32_t CommonRawBuffersOfOthers(std::uint64_t channel) const;
  bool FamilyIsShared(std::uint64_t users, std::uint64_t channel) const;
  int FamilyFill(CPoolBuffers& buffers, eCommonPool pool, const sBufferShape& shape, bool shared, const char* tag,
                 const char* failure);
  void FamiliesLeave(std::uint64_t channelMask);

  // From construction on.
  sChannelTq11* chDescrTq11 = nullptr;
  CMotionCaptureBase* hMotionCapture = nullptr;
  CLensController* hLensController = nullptr;
  CImageCaptureTq11DualPrime* hICDualPrime = nullptr;
  CImageCaptureTq11DualFront* hICDualFront = nullptr;
  CBufferPool* commonRawPool[kRawPools] = {};
  CPoolBuffers commonRawBuffer[kRawPools];

  // The back end.
  CIspEngineAgentTq11* hUserAgent = nullptr;
  CKeypointTq11* hKeypoint = nullptr;
  CFDDcnProcTq11* hFDDcnProc = nullptr;
  CDcnAttnTq11* hADDcnProc = nullptr;
  CAICamProcKelbo1* hDIDuvProc = nullptr;
  CVioProcTq11* hVioProc = nullptr;
  CPDEProc* hPDEProc = nullptr;
  FOD* hFOD = nullptr;
  CAlgoControlBayerProc* hRawProc = nullptr;
  CAlgoControlNoiClrProc* hNoiClrProc = nullptr;
  CAlgoControlBESProc* hBESProc = nullptr;
  CAFVorte* hAFDualPrime = nullptr;
  CAEVorte* hAEBCAM = nullptr;
  CAEVorte* hAEFCAMRGB = nullptr;
  CAEVorte* hAEFCAMIR = nullptr;
  CAWBVorte* hAWBBCAM = nullptr;
  CAWBVorte* hAWBFCAMRGB = nullptr;

  // From Setup() on.
  sCommon* descrCommon = nullptr;
  CBufferPool* buffPools[kCommonPools] = {};

  // While any channel is set up.
  CBufferPool* icFPCBufferPool = nullptr;
  CBufferPool* icAFEBufferPool = nullptr;
  CBufferPool* fdMapPool = nullptr;
  CPoolArea icFPCBufferMem;
  CPoolArea icAFEBufferMem;
  CPoolArea pFDMapMem;
};
