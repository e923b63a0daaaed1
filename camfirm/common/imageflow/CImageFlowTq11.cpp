#include "camfirm/common/imageflow/CImageFlowTq11.h"

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/imageflow/FlowNames.h"
#include "camfirm/common/imageflow/FlowPins.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDiscrete.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/Algorithm/3A/CAEVorteIR.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/filters/Flow/CVideoFlowTq11.h"
#include "camfirm/filters/IC/CImageCaptureTq11DualFront.h"
#include "camfirm/filters/IC/CImageCaptureTq11DualPrime.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/LensController/CLensControllerTq11.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureXWQ.h"
#include "camfirm/filters/Quorlith/CQuorlithTq9.h"
#include "camfirm/filters/Sink/CSyncSink.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

constexpr char kLogSource[] = "common/imageflow/CImageFlowTq11";

// Priorities relative to the flow's. The lower number is the more urgent.
constexpr int kCaptureOffset = -16;
constexpr int kLensControllerOffset = -14;
constexpr int kUserAgentOffset = 2;
constexpr int kExposureAndFocusOffset = 3;
constexpr int kFrameOffset = 4;        // the frame history and the flows
constexpr int kAlgoControlOffset = 5;  // also the key points
constexpr int kDepthOffset = 12;
constexpr int kWhiteBalanceOffset = 12;
constexpr int kOcclusionOffset = 76;
constexpr int kAttentionOffset = 79;
constexpr int kFaceNetworkOffset = 80;
// Absolute priorities.
constexpr int kOdometryPriority = 50;
constexpr int kPhaseDetectionPriority = 122;
constexpr int kDIDuvPriority = 123;

constexpr std::uint64_t kPairChannels = 2;
constexpr std::uint32_t kHistoryDepth = 16;
constexpr std::uint32_t kAlgoControlQueueDepth = 16;

std::uint64_t IndexInPair(std::uint64_t channel) { return channel % kPairChannels; }

void StartAll(std::initializer_list<CIOObject*> filters) {
  for (CIOObject* filter : filters)
    if (filter) filter->Start();
}

void StopAll(std::initializer_list<CIOObject*> filters) {
  for (CIOObject* filter : filters)
    if (filter) filter->Stop();
}

}  // namespace

CImageFlowTq11::CImageFlowTq11(const char* name, CObject* parent, int priority, CBufferPoolDynamicManager* poolManager,
                               std::uint64_t channels)
    : CImageFlow(name, parent, priority, poolManager, channels) {
  FFW_ASSERT(channels == kChannels);
  chDescrTq11 = new sChannelTq11[channels];
  FFW_ASSERT(chDescrTq11 != 0);

  hMotionCapture = new CMotionCaptureXWQ(ChildName(*this, "MotionCaptureXWQ"), this, priority, kMotionOutputs, false);
  FFW_ASSERT(hMotionCapture != 0);
  TracePoint(KTRACE_EVENT_MOTION_CREATED);
  hMotionCapture->Start();

  hLensController = new CLensControllerTq11(ChildName(*this, "Tq11LensController"), this,
                                            priority + kLensControllerOffset, kQueueDepth, kChannels);
  FFW_ASSERT(hLensController != NULL);

  hICDualPrime =
      new CImageCaptureTq11DualPrime("ICWrapperDualPrime", this, priority + kCaptureOffset, 0, kPairChannels);
  FFW_ASSERT(hICDualPrime != 0);
  WrapperStart(*hICDualPrime, 0);
  FFW_ASSERT(chDescr[0].hIC != 0);
  FFW_ASSERT(chDescr[1].hIC != 0);

  hICDualFront = new CImageCaptureTq11DualFront("ICWrapperDualFront", this, priority + kCaptureOffset,
                                                CIMAGEFLOW_FCAM_RGB, kPairChannels);
  FFW_ASSERT(hICDualFront != 0);
  WrapperStart(*hICDualFront, CIMAGEFLOW_FCAM_RGB);
  FFW_ASSERT(chDescr[CIMAGEFLOW_FCAM_RGB].hIC != 0);
  FFW_ASSERT(chDescr[CIMAGEFLOW_FCAM_IR].hIC != 0);
  TracePoint(KTRACE_EVENT_LensController_CREATED);

  const unsigned long size = 0, alignment = rawAlignment;
  for (std::uint32_t i = 0; i < kRawPools; ++i) {
    commonRawPool[i] = new CBufferPoolDiscrete(ChildName(*this, "CommonLocalRaw"), this, kCommonRawBuffers, 1, &size,
                                               &alignment, nullptr);
    FFW_ASSERT(commonRawPool[i] != 0);
  }
}

void CImageFlowTq11::WrapperStart(CImageCaptureWrapper& wrapper, std::uint64_t firstChannel) {
  wrapper.Run(false);
  for (std::uint64_t index = 0; index < kPairChannels; ++index) {
    CImageCaptureTq6* camera = wrapper.Camera(index);
    chDescr[firstChannel + index].hIC = camera;
    if (camera) camera->LensControllerSet(hLensController);
  }
}

CImageFlowTq11::~CImageFlowTq11() {
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    if (chDescr[channel].pipe) {
      ChannelStop(channel);
      Unbind(channel);
      ChannelTearDown(channel);
    }
    DeInit(channel);
  }
  TearDown();
  DeleteProcessBackEnd();

  delete hICDualFront;
  delete hICDualPrime;
  for (std::uint32_t i = 0; i < kRawPools; ++i) {
    commonRawBuffer[i].Release();
    delete commonRawPool[i];
  }
  hMotionCapture->Stop();
  delete hMotionCapture;
  hLensController->Stop();
  delete hLensController;
  delete[] chDescrTq11;
}

int CImageFlowTq11::Info() const {
  const auto print = [this](const char* format, const CObject* object) {
    outputter_(format, object, object ? object->Name() : "-");
  };
  CImageFlow::Info();
  print("  RawProc = %p, [%s]\n", hRawProc);
  print("  NoiClrProc = %p, [%s]\n", hNoiClrProc);
  print("  BESProc = %p, [%s]\n", hBESProc);
  return 0;
}

CImageFlow::sFilter CImageFlowTq11::FilterGet(std::uint64_t channel, eFilterKind kind) const {
  switch (kind) {
    case FILTER_FESTAT:
      return chDescrTq11[channel].hFEStat;
    case FILTER_PDEPROC:
      return hPDEProc;
    case FILTER_BEFDPROC:
      return hDIDuvProc;
    case FILTER_USERAGENT:
      return hUserAgent;
    case FILTER_FOD:
      return hFOD;
    case FILTER_VISRESIZE:
      return chDescrTq11[channel].hVisionRes;
    case FILTER_FDDCN:
      return hFDDcnProc;
    case FILTER_ADDCN:
      return hADDcnProc;
    case FILTER_KEY:
      return hKeypoint;
    case FILTER_VIO:
      return hVioProc;
    case FILTER_BLURM:
      return chDescrTq11[channel].hBlurM;
    case FILTER_LENS:
      return hLensController;
    default:
      return CImageFlow::FilterGet(channel, kind);
  }
}

int CImageFlowTq11::CreateProcessBackEnd() {
  hQuorlith =
      new CQuorlithTq9(ChildName(*this, "Quorlith"), this, priority_ + kFrameOffset, kHistoryDepth, kHistoryDepth);
  FFW_ASSERT(hQuorlith != 0);
  TracePoint(KTRACE_EVENT_TM_CREATED);

  hPDAF = new CPDAF(ChildName(*this, "PDAF"), this, kPhaseDetectionPriority, kChannels);
  FFW_ASSERT(hPDAF != nullptr);
  hPDAF->rpcSetupChanged();
  TracePoint(KTRACE_EVENT_PDAF_CREATED);

  mpVideoFlow = new CVideoFlowTq11(ChildName(*this, "VFlow"), this, priority_ + kFrameOffset, channels_, channels_);
  FFW_ASSERT(mpVideoFlow);
  TracePoint(KTRACE_EVENT_VIDEOFLOW_CREATED);

  mpStillFlow = new CVideoFlowTq11(ChildName(*this, "SFlow"), this, priority_ + kFrameOffset, channels_, channels_);
  FFW_ASSERT(mpStillFlow);
  TracePoint(KTRACE_EVENT_STILLFLOW_CREATED);

  hUserAgent = new CIspEngineAgentTq11(ChildName(*this, "UserAgent"), this, priority_ + kUserAgentOffset, kQueueDepth,
                                       kChannels);
  FFW_ASSERT(hUserAgent);
  TracePoint(KTRACE_EVENT_USERAGENT_CREATED);

  DetectionFiltersCreate();

  hAFDualPrime = new CAFVorte(ChildName(*this, "AFDualPrime"), this, priority_ + kExposureAndFocusOffset, 0, kChannels);

  mpAlgoControl =
      new CAlgoControlTq11("AlgoCtrl", this, priority_ + kAlgoControlOffset, kAlgoControlQueueDepth, channels_);
  FFW_ASSERT(mpAlgoControl);
  TracePoint(KTRACE_EVENT_ALGOCTRL_CREATED);

  hRawProc =
      new CAlgoControlBayerProc(ChildName(*this, "AlgoCtrlBayerProc"), this, channels_, ALGOCONTROL_MAPPING_SHARED);
  hNoiClrProc =
      new CAlgoControlNoiClrProc(ChildName(*this, "AlgoCtrlNoiClrProc"), this, channels_, ALGOCONTROL_MAPPING_SHARED);
  hBESProc = new CAlgoControlBESProc(ChildName(*this, "AlgoCtrlBESProc"), this, channels_, ALGOCONTROL_MAPPING_SHARED);
  FFW_ASSERT(hAFDualPrime && hRawProc && hNoiClrProc && hBESProc);
  hRawProc->InitHandle(0, mpAlgoControl, nullptr);
  hNoiClrProc->InitHandle(0, mpAlgoControl, nullptr);
  hBESProc->InitHandle(0, mpAlgoControl, nullptr);
  TracePoint(KTRACE_EVENT_BACKEND_INITED);
  return 0;
}

void CImageFlowTq11::DetectionFiltersCreate() {
  hKeypoint = new CKeypointTq11(ChildName(*this, "Key"), this, priority_ + kAlgoControlOffset, kQueueDepth, kChannels);
  FFW_ASSERT(hKeypoint != NULL);
  TracePoint(KTRACE_EVENT_KEY_CREATED);

  hFDDcnProc =
      new CFDDcnProcTq11(ChildName(*this, "FDDcn"), this, priority_ + kFaceNetworkOffset, kQueueDepth, kChannels);
  FFW_ASSERT(hFDDcnProc != NULL);
  TracePoint(KTRACE_EVENT_FDDCN_CREATED);

  hADDcnProc = new CDcnAttnTq11(ChildName(*this, "ADDcn"), this, priority_ + kAttentionOffset, kQueueDepth, kChannels);
  FFW_ASSERT(hADDcnProc != NULL);
  TracePoint(KTRACE_EVENT_ADDCN_CREATED);

  hDIDuvProc = new CAICamProcKelbo1(ChildName(*this, "DIDuv"), this, kDIDuvPriority, kQueueDepth, kChannels);
  FFW_ASSERT(hDIDuvProc != NULL);
  TracePoint(KTRACE_EVENT_DIDUV_CREATED);

  hVioProc = new CVioProcTq11(ChildName(*this, "Vio"), this, kOdometryPriority, kQueueDepth, kChannels);
  FFW_ASSERT(hVioProc != NULL);
  TracePoint(KTRACE_EVENT_VIO_CREATED);

  hPDEProc = new CPDEProc("PDE", this, priority_ + kDepthOffset, 0);
  FFW_ASSERT(hPDEProc != 0);
  TracePoint(KTRACE_EVENT_PDE_CREATED);

  hFOD = new FOD("FOD", this, priority_ + kOcclusionOffset, kChannels);
  FFW_ASSERT(hFOD != 0);
  TracePoint(KTRACE_EVENT_FOD_CREATED);
}

int CImageFlowTq11::DeleteProcessBackEnd() {
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    chDescr[channel].hAE = nullptr;
    chDescr[channel].hAF = nullptr;
    chDescr[channel].hAWB = nullptr;
  }
  Delete(mpStillFlow);
  Delete(mpVideoFlow);
  Delete(mpAlgoControl);
  Delete(hAFDualPrime);
  Delete(hAEFCAMIR);
  Delete(hAEFCAMRGB);
  Delete(hAEBCAM);
  Delete(hAWBFCAMRGB);
  Delete(hAWBBCAM);
  Delete(hUserAgent);
  Delete(hFDDcnProc);
  Delete(hADDcnProc);
  Delete(hKeypoint);
  Delete(hDIDuvProc);
  Delete(hVioProc);
  Delete(hBESProc);
  Delete(hNoiClrProc);
  Delete(hRawProc);
  Delete(hPDAF);
  Delete(hPDEProc);
  Delete(hFOD);
  Delete(hQuorlith);
  return 0;
}

int CImageFlowTq11::SetupAE() {
  TracePoint(KTRACE_EVENT_IMAGEFLOW_SETUPAESTART);
  const int priority = priority_ + kExposureAndFocusOffset;
  hAEFCAMIR = new CAEVorteIR(ChildName(*this, "AEIR", CIMAGEFLOW_FCAM_IR), this, priority, CIMAGEFLOW_FCAM_IR,
                             AE_USECASE_FRONT_IR);
  FFW_ASSERT(hAEFCAMIR != 0);
  hAEFCAMRGB = new CAEVorte(ChildName(*this, "AE", CIMAGEFLOW_FCAM_RGB), this, priority, AE_USECASE_FRONT_RGB);
  FFW_ASSERT(hAEFCAMRGB != 0);
  hAEBCAM = new CAEVorte(ChildName(*this, "AE", 0), this, priority, AE_USECASE_REAR_PAIR);
  FFW_ASSERT(hAEBCAM != 0);
  chDescr[0].hAE = chDescr[1].hAE = hAEBCAM;
  chDescr[CIMAGEFLOW_FCAM_RGB].hAE = hAEFCAMRGB;
  chDescr[CIMAGEFLOW_FCAM_IR].hAE = hAEFCAMIR;
  TracePoint(KTRACE_EVENT_IMAGEFLOW_SETUPAEEND);
  return 0;
}

int CImageFlowTq11::SetupAWB() {
  TracePoint(KTRACE_EVENT_IMAGEFLOW_SETUPAWBSTART);
  const int priority = priority_ + kWhiteBalanceOffset;
  hAWBFCAMRGB = new CAWBVorte(ChildName(*this, "AWB", CIMAGEFLOW_FCAM_RGB), this, priority, AWB_USECASE_FRONT_RGB);
  FFW_ASSERT(hAWBFCAMRGB != 0);
  hAWBBCAM = new CAWBVorte(ChildName(*this, "AWB", 0), this, priority, AWB_USECASE_REAR_PAIR);
  FFW_ASSERT(hAWBBCAM != 0);
  chDescr[0].hAWB = chDescr[1].hAWB = hAWBBCAM;
  chDescr[CIMAGEFLOW_FCAM_RGB].hAWB = hAWBFCAMRGB;
  TracePoint(KTRACE_EVENT_IMAGEFLOW_SETUPAWBEND);
  return 0;
}

int CImageFlowTq11::Start() {
  for (std::uint64_t channel = 0; channel < channels_; ++channel) ICGet(channel)->Start();
  StartAll({hAEBCAM,    hAEFCAMRGB,    hAEFCAMIR,   hAWBFCAMRGB, hAWBBCAM,  hAFDualPrime, hSink,
            hPDAF,      mpAlgoControl, mpVideoFlow, mpStillFlow, hQuorlith, hPDEProc,     hKeypoint,
            hFDDcnProc, hADDcnProc,    hDIDuvProc,  hVioProc,    hFOD,      hUserAgent,   hLensController});
  return 0;
}

int CImageFlowTq11::Stop() {
  for (std::uint64_t channel = 0; channel < channels_; ++channel) ICGet(channel)->Stop();
  // A picture of the host's may still be in work. A flow that has stopped doesn't hear that the engine has finished.
  for (std::uint64_t channel = 0; channel < channels_; ++channel) BackEndChannelStop(channel);
  StopAll({hAEBCAM,     hAEFCAMRGB,    hAEFCAMIR,  hAWBBCAM, hAWBFCAMRGB, hAFDualPrime, mpVideoFlow,
           mpStillFlow, mpAlgoControl, hPDAF,      hSink,    hQuorlith,   hPDEProc,     hKeypoint,
           hFDDcnProc,  hADDcnProc,    hDIDuvProc, hVioProc, hFOD,        hUserAgent});
  FamiliesLeave(~std::uint64_t{0});
  return 0;
}

CImageCaptureWrapper* CImageFlowTq11::WrapperGet(std::uint64_t channel) const {
  if (channel < CIMAGEFLOW_FCAM_RGB) return hICDualPrime;
  return channel < kChannels ? hICDualFront : nullptr;
}

int CImageFlowTq11::SetupHardware(std::uint64_t channel) {
  CImageCaptureWrapper* wrapper = WrapperGet(channel);
  if (!wrapper) return 0;
  GetSensorInfo(channel);
  if (channel == CIMAGEFLOW_FCAM_RGB && CPowerSupply::instance) {
    CPowerSupply::instance->TurnOnPower(CIMAGEFLOW_FCAM_RGB, RAIL_ALL);
    CPowerSupply::instance->WaitHWReady();
  }
  wrapper->ChannelStartAsync(IndexInPair(channel));
  return 0;
}

int CImageFlowTq11::WaitHardware(std::uint64_t channel) {
  CImageCaptureWrapper* wrapper = WrapperGet(channel);
  if (!wrapper) return 0;
  wrapper->WaitForAsyncStartDone(IndexInPair(channel));
  if (channel == CIMAGEFLOW_FCAM_IR) return 0;
  const CImageCaptureTq6& camera = *wrapper->Camera(IndexInPair(channel));
  const IcDevices& devices = camera.Devices();
  if (devices.focus)
    hLensController->SetupLensDeviceByChannel(channel, devices.focus, devices.ois, devices.sensor,
                                              camera.FocusMachineGet());
  if (channel == kTeleChannel) hLensController->NVMDataExchange();
  return 0;
}

int CImageFlowTq11::TeardownHardware(std::uint64_t channel) {
  if (CImageCaptureWrapper* wrapper = WrapperGet(channel)) wrapper->ChannelStop(IndexInPair(channel), kStopTicks);
  return 0;
}

int CImageFlowTq11::Reset(std::uint64_t channel) {
  if (chDescr[channel].generalProcess && !chDescr[channel].streaming) ChannelsStop(channel, {FILTER_QUORLITH});
  const int result = CImageFlow::Reset(channel);
  if (CImageCaptureWrapper* wrapper = WrapperGet(channel)) wrapper->ChannelReset(channel);
  return result;
}
