#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "camfirm/bases/CaptureParams.h"
#include "camfirm/common/imageflow/FlowGraph.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/ffw/CObjectTree.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"
#include "camfirm/protocol/CameraChannels.h"

class CAEVorte;
class CAFVorte;
class CAWBVorte;
class CAlgoControl;
class CAlgoControlFEStat;
class CBufferPoolDynamicManager;
class CDPCVorte;
class CDepthHistProc;
class CFEStat;
class CFilter;
class CFlowBase;
class CICBase;
class CLSC;
class CLTM;
class CLensController;
class CMotionCaptureBase;
class CMultiFilter;
class CPDAF;
class CQuorlith;
class CSyncSink;
class CToneCurve;
struct sCIspCmdMultiCamSessionStatus;

enum eImageFlowChannel : std::uint64_t { CIMAGEFLOW_FCAM_RGB = kFrontChannel, CIMAGEFLOW_FCAM_IR = kInfraredChannel };

// The pipes through which the controller feeds a channel.
enum eCImageFlowInput : std::uint32_t {
  FLOW_INPUT_REPROCESS = 0,
  FLOW_INPUT_OFFLINE_FD = 1,
  FLOW_INPUT_STRIP_PROCESS = 2,
  FLOW_INPUT_GENERAL_PROCESS = 3,
  FLOW_INPUT_USER_AGENT = 4,
  FLOW_INPUT_OFFLINE_FD_DCN = 5
};

enum eImageFlowStreamingMode : std::uint32_t {
  FLOW_STREAMING_SINGLE = 0,
  FLOW_STREAMING_DUAL = 1,
  FLOW_STREAMING_ALTERNATE = 2,
  FLOW_STREAMING_BACK_END = 3,  // the front end is bypassed, and the back end computes the statistics
};

enum eImageFlowConnectionType : std::uint32_t {
  FLOW_CONNECTION_NONE = 0,
  FLOW_CONNECTION_OTHER_HDR = 1,  // the other channel's statistics filter writes this channel's "Stat2HDR"
  FLOW_CONNECTION_OTHER_AWB = 2,  // this channel's white balance also reads the other channel's statistics
  FLOW_CONNECTION_DEFAULT = 3,
};

enum eLocalRawPool : std::uint32_t { RAW_POOL_SHARED = 0, RAW_POOL_OWN = 1, RAW_POOL_UNSELECTED = 0xffffffff };

// The index of a host-fed pool among its channel's pools in the pool manager.
using CImageFlowDynamicPooID = std::uint32_t;

// Owns, for every camera channel, the graph of filters, pipes and pools through which its frames travel.
//
// The flow has no task, and no lock guards a channel: the controller calls one operation at a time for it, though two
// channel pairs may be set up side by side. A channel passes through
//
//   SetupHardware, Init, WaitHardware, ChannelSetup, Bind, (ChannelStart, ChannelStop)...,
//   Unbind, ChannelTearDown, TeardownHardware, DeInit
//
// between CreateProcessBackEnd, Setup, SetupAE and SetupAWB and their counterparts. Binding operations return the
// result of their last bind; they skip filters that the channel lacks, and bind an empty slot as nothing. This class
// holds the control loops, which every generation has.
class CImageFlow : public CObject {
 public:
  static constexpr std::uint32_t rawAlignment = 64;
  static constexpr std::uint32_t rawCompAlignment = 128;
  static constexpr std::uint32_t fdAlignment = 8;
  static constexpr std::uint32_t ahfdSize = 0x463080;  // bytes reserved for each face-detection map

  CImageFlow(const char* name, CObject* parent, int priority, CBufferPoolDynamicManager* poolManager,
             std::uint64_t channels);
  ~CImageFlow() override;
  using CObject::Info;
  int Info() const override;

  // The filters that serve a channel, or null. Exposure, focus and white balance serve several channels.
  CICBase* ICGet(std::uint64_t channel) const { return chDescr[channel].hIC; }
  CAEVorte* AEGet(std::uint64_t channel) const { return chDescr[channel].hAE; }
  CAFVorte* AFGet(std::uint64_t channel) const { return chDescr[channel].hAF; }
  CAWBVorte* AWBGet(std::uint64_t channel) const { return chDescr[channel].hAWB; }
  CLSC* LSCGet(std::uint64_t channel) const { return chDescr[channel].hLSC; }
  CLTM* LTMGet(std::uint64_t channel) const { return chDescr[channel].hLTM; }
  CToneCurve* ToneCurveGet(std::uint64_t channel) const { return chDescr[channel].hGammaCurve; }
  CDPCVorte* DpcGet(std::uint64_t channel) const { return chDescr[channel].hDpc; }
  CDepthHistProc* DepthHistProcGet(std::uint64_t channel) const { return chDescr[channel].hDepthHist; }
  virtual CAlgoControlFEStat* AlgoControlFEStatGet(std::uint64_t channel) const = 0;
  virtual CFEStat* FEStatGet(std::uint64_t channel) const = 0;

  // The filters that serve all channels, or null.
  CSyncSink* SinkGet() const { return hSink; }
  CPDAF* PDAFGet() const { return hPDAF; }
  CQuorlith* QuorlithGet() const { return hQuorlith; }
  CFlowBase* VideoFlowGet() const { return mpVideoFlow; }
  CFlowBase* StillFlowGet() const { return mpStillFlow; }
  CAlgoControl* AlgoControlGet() const { return mpAlgoControl; }
  virtual CMotionCaptureBase* MotionCaptureGet() const = 0;
  virtual CLensController* LensControllerGet() const = 0;
  virtual void MotionCaputreInputInfoGet(CBufferPool** pool, CPipe** pipe);  // does nothing unless both are given

  // The whole flow.
  virtual int CreateProcessBackEnd() { return 0; }
  virtual int DeleteProcessBackEnd() { return 0; }
  virtual int Setup() = 0;
  virtual int SetupAE() = 0;
  virtual int SetupAWB() = 0;
  virtual int TearDown() = 0;
  virtual int Start() = 0;
  virtual int Stop() = 0;

  // A channel's sensor. GetSensorInfo() asks the capture filter; the two queries answer from what it last learnt.
  int GetSensorInfo(std::uint64_t channel);
  bool SensorAvailableGet(std::uint64_t channel) const { return chDescr[channel].sensor.present; }
  bool PDAFAvailableGet(std::uint64_t channel) const { return chDescr[channel].sensor.hasFocus; }
  virtual int SetupHardware(std::uint64_t channel) = 0;  // brings the sensor up in the background
  virtual int WaitHardware(std::uint64_t channel) = 0;
  virtual int TeardownHardware(std::uint64_t channel) = 0;

  // A channel's own filters, and then its pipes and pools.
  virtual int Init(std::uint64_t channel) = 0;
  virtual int DeInit(std::uint64_t channel) = 0;
  virtual int ChannelSetup(std::uint64_t channel, std::uint32_t depth) = 0;
  virtual int ChannelTearDown(std::uint64_t channel) = 0;
  virtual int Reset(std::uint64_t channel);

  // Binding. A host-fed pool is only entered in the channel's table, for the next Bind(); null removes it.
  virtual int BindDynamicBufferPool(std::uint64_t channel, CImageFlowDynamicPooID id, CBufferPool* pool);
  virtual int BindInput(std::uint64_t channel, eCImageFlowInput input, CPipe* pipe);
  int BindNotificationChannel(std::uint64_t channel, CPipe* pipe);
  virtual int Bind(std::uint64_t channel) = 0;
  virtual int Unbind(std::uint64_t channel) = 0;
  virtual int Bind3AControlLoop(std::uint64_t channel);
  int Unbind3AControlLoop(std::uint64_t channel);
  virtual int BindSink(std::uint64_t channel) = 0;
  virtual int UnbindSink(std::uint64_t channel) = 0;
  virtual int BindToneCurve(std::uint64_t /*channel*/) { return 0; }
  virtual int UnbindToneCurve(std::uint64_t /*channel*/) { return 0; }
  virtual int BindLTM(std::uint64_t /*channel*/) { return 0; }
  virtual int UnbindLTM(std::uint64_t /*channel*/) { return 0; }
  virtual int BindDpc(std::uint64_t /*channel*/) { return 0; }
  virtual int UnbindDpc(std::uint64_t /*channel*/) { return 0; }
  virtual int BindVio(std::uint64_t /*channel*/) { return 0; }
  virtual int UnbindVio(std::uint64_t /*channel*/) { return 0; }
  virtual int BindVFlowOutputVio(std::uint64_t /*channel*/) { return 0; }
  virtual int UnbindVFlowOutputVio(std::uint64_t /*channel*/) { return 0; }
  virtual int BindICMotionCapture(std::uint64_t /*channel*/) { return 0; }

  // The routing of statistics. With dual statistics a channel also uses the other rear channel's statistics filter.
  virtual int BindFEStatPrimary(std::uint64_t channel) = 0;
  virtual int BindFEStatSecondary(std::uint64_t channel, bool dual, bool dualAF) = 0;
  virtual int DualStatBindingReset(std::uint64_t channel) = 0;
  virtual int MakeFlowConnection(std::uint64_t channel, eImageFlowConnectionType type, bool frontEndBypass,
                                 bool backEndPath) = 0;
  virtual int RestoreDefautFlowConnection(std::uint64_t channel, eImageFlowConnectionType type) = 0;
  virtual int StatAlgoControlEnable(std::uint64_t /*channel*/, bool /*enable*/) { return 0; }

  // Face detection. Bit 0 of a mask is the classic detector, bit 1 the depth outputs for the networks. ConfigKelbo()
  // replaces the classic detector by the DIDuv networks (mode 1) or restores it (mode 0).
  virtual std::uint32_t FDBufferOutputSize() = 0;
  virtual int FDEnable(std::uint64_t channel, std::uint32_t mask) = 0;
  virtual int FDDisable(std::uint64_t channel, std::uint32_t mask) = 0;
  virtual int FDStart(std::uint64_t channel, std::uint32_t mask) = 0;
  virtual int FDStop(std::uint64_t channel, std::uint32_t mask) = 0;
  virtual int ConfigKelbo(std::uint32_t /*mode*/, std::uint64_t /*channel*/) { return 0; }

  // Streaming, and memory-to-memory processing without a sensor.
  virtual int StreamingModeSet(std::uint64_t channel, eImageFlowStreamingMode mode, bool dual,
                               bool statsFromAlgoControl) = 0;
  eImageFlowStreamingMode StreamingModeGet(std::uint64_t channel) const { return chDescr[channel].streamingMode; }
  virtual int ChannelStart(std::uint64_t channel, eStreamingMode mode) = 0;
  virtual int ChannelStop(std::uint64_t channel) = 0;
  virtual int GeneralProcessStart(std::uint64_t channel) = 0;
  virtual int GeneralProcessStop(std::uint64_t channel) = 0;
  virtual int MultiCamSesionStatusGet(sCIspCmdMultiCamSessionStatus* /*status*/) { return 0; }

  // Memory that a channel gets on request, once it is set up.
  virtual int StatsBufferMalloc(std::uint64_t channel) = 0;
  virtual void LocalRawPoolSelect(std::uint64_t channel, eLocalRawPool pool) = 0;
  virtual int ImageCaptureLocalRawOutEnable(std::uint64_t channel, std::uint32_t stride, std::uint32_t width,
                                            std::uint32_t lines, std::uint32_t count, bool compressed, bool still) = 0;
  virtual int ImageCaptureLocalRawOutDisable(std::uint64_t channel) = 0;
  virtual int ImageCaptureNonImageEnable(std::uint64_t channel) = 0;
  virtual int ImageCaptureNonImageDisable(std::uint64_t channel) = 0;
  void EnableCommonHRBuffer(std::uint64_t channel, bool enable) { chDescr[channel].commonHRBuffer = enable; }
  virtual void ThumbnailBufCountSet(std::uint64_t channel, std::uint32_t count) = 0;
  virtual int AllocateBufForSifr(std::uint64_t channel, std::uint32_t width, std::uint32_t height) = 0;
  virtual int ReleaseBufForSifr(std::uint64_t channel) = 0;
  virtual int AllocateBufForSplitPD(std::uint64_t channel, std::uint32_t bytes, std::uint32_t count);  // not supported
  virtual int RequestMBNRBuffers(std::uint64_t /*channel*/, std::uint32_t /*width*/, std::uint32_t /*height*/) {
    return 0;
  }
  virtual int RequestAuxsclPYRBuffers(std::uint64_t /*channel*/, std::uint32_t /*width*/, std::uint32_t /*height*/,
                                      bool /*wantUV*/, std::uint32_t /*levels*/, eCIspOutputFormats,
                                      std::uint32_t /*option*/) {
    return 0;
  }
  virtual int RequestClrBeTileBuffers(std::uint64_t /*channel*/, std::uint32_t /*width*/, std::uint32_t /*height*/,
                                      std::uint32_t /*offset*/, eCIspOutputFormats) {
    return 0;
  }
  virtual void* CTFBufferMalloc(std::uint64_t /*channel*/, std::uint32_t /*size*/, std::uint32_t /*stride*/) {
    return nullptr;
  }
  virtual int CTFBufferFree(std::uint64_t /*channel*/) { return 0; }
  virtual void AllocatePDEBuffers() {}
  virtual void AllocateFDMapPool() {}
  virtual void FreeFDMapPool() {}
  virtual std::uint32_t GetDepthMetaDataBufferSize(std::uint64_t channel);

  // What is in a channel's tables, or null.
  CPipe* PipeGet(std::uint64_t channel, sFlowSlot slot) const;
  CBufferPool* PoolGet(std::uint64_t channel, sFlowSlot slot) const;

 protected:
  // A pin that is bound to a pipe or pool of another channel.
  struct sLoan {
    bool active;
    std::uint64_t lender;
    sFlowLink link;
  };

  struct sChannel {
    eImageFlowStreamingMode streamingMode;
    sCICSensorInfo sensor;
    std::uint32_t depth;
    CICBase* hIC;
    CAEVorte* hAE;
    CAFVorte* hAF;
    CAWBVorte* hAWB;
    CLSC* hLSC;
    CLTM* hLTM;
    CToneCurve* hGammaCurve;
    CDPCVorte* hDpc;
    CDepthHistProc* hDepthHist;
    sPoolTable* pool;  // both exist while the channel is set up
    sPipeTable* pipe;
    sLoan loans[5];  // as many as there are pins that can be bound across channels
    bool initialised;
    bool streaming;
    bool generalProcess;
    bool statsFromAlgoControl;
    bool fdEnabled;
    bool diduvBound;
    bool fdAllowed;
    bool commonHRBuffer;  // the thumbnails and hue maps come from the flow-wide pools
  };

  // A filter, by the form in which its pins are addressed.
  struct sFilter {
    sFilter() = default;
    sFilter(CMultiFilter* filter) : multi(filter) {}
    sFilter(CFilter* filter) : single(filter) {}
    sFilter(CSyncSink* filter) : sink(filter) {}
    CObject* Object() const;  // null if the channel lacks the filter

    CMultiFilter* multi = nullptr;
    CFilter* single = nullptr;
    CSyncSink* sink = nullptr;
  };
  virtual sFilter FilterGet(std::uint64_t channel, eFilterKind kind) const;

  // The generation's set-up has allocated the channel's tables. Its tear-down frees them.
  int ChannelSetupCommon(std::uint64_t channel, std::uint32_t depth, bool bigLTMPool);
  void ChannelTearDownCommon(std::uint64_t channel);
  void PipesCreate(std::uint64_t channel, std::span<const sPipeSpec> pipes);
  void PipesDelete(std::uint64_t channel);
  int PoolCreate(std::uint64_t channel, const sPoolSpec& pool);  // fails if the heap is exhausted
  void PoolDelete(std::uint64_t channel, sFlowSlot slot);        // waits until its buffers are back
  void PoolEnter(std::uint64_t channel, sFlowSlot slot, CBufferPool* pool);

  // Binds the channel's filters to its own pipes and pools, or to those of the lender. Disconnect() clears the pins.
  int Connect(std::uint64_t channel, std::span<const sFlowLink> links);
  int Connect(std::uint64_t channel, const sFlowLink& link) { return Connect(channel, link, channel); }
  int Connect(std::uint64_t channel, const sFlowLink& link, std::uint64_t lender);
  int Disconnect(std::uint64_t channel, std::span<const sFlowLink> links);
  void LoansRecall(std::uint64_t lender);  // clears the other channels' pins that refer to the lender's pipes and pools

  bool IsIRCamera(std::uint64_t channel) const;

  template <typename T>
  static void Delete(T*& object) {
    CObjectTree::Delete(object);
  }

  const std::uint64_t channels_;
  const int priority_;           // the filters' priorities are relative to it
  std::uint64_t startedCnt = 0;  // channels that stream
  std::uint32_t channelSetupCnt = 0;
  std::uint32_t fdActiveCnt = 0;  // channels with classic face detection
  // Taken by set-ups that run side by side: for engine clients, shared pools and channelSetupCnt.
  const CPooledLock mutex;

  CSyncSink* hSink;
  CPDAF* hPDAF = nullptr;
  CQuorlith* hQuorlith = nullptr;
  CFlowBase* mpVideoFlow = nullptr;
  CFlowBase* mpStillFlow = nullptr;
  CAlgoControl* mpAlgoControl = nullptr;
  sChannel* chDescr;

 private:
  int PinBind(std::uint64_t channel, const sFilter& filter, const sFlowLink& link, std::uint8_t offset,
              std::uint64_t lender) const;
  void LoanNote(std::uint64_t channel, const sFlowLink& link, std::uint64_t lender);
};
