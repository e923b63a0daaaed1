/*
 * Holds the table of each channel's filters and the wiring that all flows share: a channel's
 * common pipes and pools, and the links that carry exposure, focus, white balance, shading and
 * depth results back to the capture filter. FilterGet() turns a filter kind into the object behind
 * it, and constant tables of slots and links say what is bound and removed. ChannelSetupCommon()
 * and BindDynamicBufferPool() fill a channel's slots, which must happen before Connect() binds
 * pins to them.
 */
#include "camfirm/common/imageflow/CImageFlow.h"

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CPDAFResult.h"
#include "camfirm/bases/DefectRecords.h"
#include "camfirm/bases/ToneCurveRecords.h"
#include "camfirm/bases/sAEMetaData.h"
#include "camfirm/bases/sAFMetaData.h"
#include "camfirm/bases/sAWBMetaData.h"
#include "camfirm/bases/sLTMMetaDataBuffer.h"
#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/imageflow/FlowWiring.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/filters/Algorithm/3A/CDepthHistProc.h"
#include "camfirm/filters/DPC/CDPCVorte.h"
#include "camfirm/filters/Sink/CSyncSink.h"

namespace {

using namespace wiring;

constexpr char kLogSource[] = "common/imageflow/CImageFlow";

constexpr std::uint32_t kDepthHistogramBytes = 256;
constexpr std::uint32_t kDepthMetadataBytes = 1480;
constexpr std::uint8_t kExtraWhiteBalanceResults = 4;
constexpr std::uint8_t kToneMappingResults = 12;

// The tear-down's list of what ChannelSetupCommon() creates. A pool that is added there needs its
// slot here, too, or it would outlive the channel.
constexpr sFlowSlot kCommonPoolSlots[] = {
    {FILTER_IC, CIC_POOL_LOCAL_RAW},
    {FILTER_IC, CIC_POOL_META},
    {FILTER_AE, 0},
    {FILTER_AWB, 0},
    {FILTER_AF, 0},
    {FILTER_LSC, 0},
    {FILTER_DEPTHHIST, 0},
    {FILTER_TONECURVE, 0},
    {FILTER_LTM, 0},
    {FILTER_DPC, 0},
    {FILTER_PDAF, 0},
};

// Serves both binding and unbinding, so that a link added here is also cleared again. The texts
// name pipes: "LSCOut" stands once as the output of the shading filter and once as an input of the
// capture filter, and both must be spelled alike to meet in one pipe.
constexpr sFlowLink kControlLoop[] = {
    In(FILTER_IC, CIC_INPUT_AE, "AE2IC"),
    In(FILTER_IC, CIC_INPUT_AF, "AF2IC"),
    In(FILTER_IC, CIC_INPUT_AWB, "AWB2IC"),
    In(FILTER_IC, CIC_INPUT_LSC, "LSCOut"),
    In(FILTER_IC, CIC_INPUT_DEPTH_HIST, "DHPOut"),
    Pools(FILTER_IC, kCICPools),
    Outputs(FILTER_IC, kCICOutputs),

    Pools(FILTER_LSC, CLSC2::kPools),
    Out("LSCOut"),
    In(FILTER_LSC, CLSC2::INPUT_CAPTURE, "ICLSCOut"),

    Pools(FILTER_DEPTHHIST, 1),
    Out("DHPOut"),
    In(FILTER_DEPTHHIST, 0, "ICDHPOut"),

    Pools(FILTER_PDAF, CPDAF::kPools),
    Outputs(FILTER_PDAF, CPDAF::kOutputs),
    In(FILTER_PDAF, CPDAF::INPUT_PIXELS, "ICPDAFFPCAFE"),

    Pools(FILTER_AE, CAEBase::kPools),
    Pools(FILTER_AF, CAFBase::kPools),
    Pools(FILTER_AWB, CAWBBase::kPools),
    In(FILTER_AF, CAFBase::INPUT_PDAF, "ICPDAFToCAF"),
    Outputs(FILTER_AE, CAEBase::kOutputs),
    Outputs(FILTER_AF, CAFBase::kOutputs),
    Outputs(FILTER_AWB, kCAWBOutputs),
};

// Other operations bind further inputs of these filters.
constexpr sFlowLink kControlLoopInputs[] = {
    NoInputs(FILTER_IC, kCICInputs),         NoInputs(FILTER_PDAF, CPDAF::kInputs),
    NoInputs(FILTER_AE, CAEBase::kInputs),   NoInputs(FILTER_AF, CAFBase::kInputs),
    NoInputs(FILTER_AWB, CAWBBase::kInputs),
};

// Chip 5 and chips 9 to 12 get the size of the settings record; chip 8, for example, yields 0.
std::uint32_t DefectSettingsBytes() {
  const std::uint32_t chip = ChipIDGet();
  return chip == 5 || (chip >= 9 && chip <= 12) ? sizeof(sDPCTq8Output) : 0;
}

const char* NameOf(const CObject* object) { return object ? object->Name() : "-"; }

}  // namespace

CImageFlow::CImageFlow(const char* name, CObject* parent, int priority, CBufferPoolDynamicManager* poolManager,
                       std::uint64_t channels)
    : CObject(name, parent), channels_(channels), priority_(priority) {
  char sinkName[kNameBytes];
  hSink = new CSyncSink(NameAppend(sinkName, "Sink"), this, priority, channels, 1, CSyncSink::kPins, poolManager);
  // Zeroed memory makes every filter pointer null and every flag false, which FilterGet() and
  // Reset() rely on for filters that a channel lacks.
  chDescr = static_cast<sChannel*>(_ffwCalloc(channels, sizeof(sChannel)));
  FFW_ASSERT(hSink && chDescr && mutex);
}

CImageFlow::~CImageFlow() {
  delete hQuorlith;
  delete hSink;
  _ffwFree(chDescr);
}

int CImageFlow::Info() const {
  // Supplies the two arguments that each of these formats takes, the pointer and the name, with
  // "-" for a missing filter.
  const auto print = [this](const char* format, const CObject* object) { outputter_(format, object, NameOf(object)); };
  CObject::Info();
  outputter_("  Channels = %d\n", static_cast<int>(channels_));
  print("  SINK = %p, [%s]\n", hSink);
  for (std::uint64_t channel = 0; chDescr && channel < channels_; ++channel) {
    outputter_("  Channel %d:\n", static_cast<int>(channel));
    print("    IC = %p, [%s]\n", ICGet(channel));
    print("    AE = %p, [%s]\n", AEGet(channel));
    print("    AF = %p, [%s]\n", AFGet(channel));
    print("    AWB = %p, [%s]\n", AWBGet(channel));
  }
  return 0;
}

// Some filters are looked up in the channel's entry, others are members of the flow and thus the
// same for every channel. The pointer's type selects the form of sFilter, and so the way in which
// pins are addressed. A kind without a case gives an empty filter, not an error.
CImageFlow::sFilter CImageFlow::FilterGet(std::uint64_t channel, eFilterKind kind) const {
  const sChannel& entry = chDescr[channel];
  switch (kind) {
    case FILTER_IC:
      return entry.hIC;
    case FILTER_AE:
      return entry.hAE;
    case FILTER_AF:
      return entry.hAF;
    case FILTER_AWB:
      return entry.hAWB;
    case FILTER_LSC:
      return entry.hLSC;
    case FILTER_QUORLITH:
      return hQuorlith;
    case FILTER_TONECURVE:
      return entry.hGammaCurve;
    case FILTER_DPC:
      return entry.hDpc;
    case FILTER_LTM:
      return entry.hLTM;
    case FILTER_PDAF:
      return hPDAF;
    case FILTER_DEPTHHIST:
      return entry.hDepthHist;
    case FILTER_VIDEOFLOW:
      return mpVideoFlow;
    case FILTER_STILLFLOW:
      return mpStillFlow;
    case FILTER_ALGOCONTROL:
      return mpAlgoControl;
    case FILTER_SINK:
      return hSink;
    default:
      return {};
  }
}

void CImageFlow::MotionCaputreInputInfoGet(CBufferPool** pool, CPipe** pipe) {
  if (!pool || !pipe) return;
  *pool = nullptr;
  *pipe = nullptr;
}

int CImageFlow::GetSensorInfo(std::uint64_t channel) {
  // The answer is stored in the channel's entry, where SensorAvailableGet() and PDAFAvailableGet()
  // read it. The capture filter must exist by now.
  return chDescr[channel].hIC->SensorInfoGet(channel, &chDescr[channel].sensor);
}

bool CImageFlow::IsIRCamera(std::uint64_t channel) const {
  sCICHwInfo hardware;
  // A failed query counts as "not infrared", and the record is then not looked at.
  return chDescr[channel].hIC->HwInfoGet(channel, &hardware, false) == 0 && hardware.IsIRCamera();
}

int CImageFlow::ChannelSetupCommon(std::uint64_t channel, std::uint32_t depth, bool bigLTMPool) {
  sChannel& entry = chDescr[channel];
  entry.depth = depth;
  // Clears what an earlier use of the channel may have left. The streaming mode, the sensor and
  // the loans are not touched.
  entry.streaming = entry.generalProcess = entry.fdEnabled = entry.diduvBound = entry.commonHRBuffer = false;
  entry.fdAllowed = true;
  PipesCreate(channel, kCommonPipes);

  // The front colour camera brackets together with the IR camera, and needs the same, longer exposure result.
  sCICHwInfo hardware;
  // If the query fails, the plain exposure result is chosen.
  const bool controlsProjector = entry.hIC->HwInfoGet(channel, &hardware, false) == 0 && hardware.hasSensor &&
                                 (channel == CIMAGEFLOW_FCAM_RGB || hardware.IsIRCamera());
  const std::uint32_t exposureBytes = controlsProjector ? sizeof(sAEMetaDataIR) : sizeof(sAEMetaDataExt);
  // With a depth of 8 there are 12 white balance results. The counts have eight bits, so that
  // depth plus 4 must stay below 256.
  const auto whiteBalanceResults = static_cast<std::uint8_t>(depth + kExtraWhiteBalanceResults);
  // The flag counts as 0 or 1: a big pool has one more buffer, here and for the tone maps, which
  // go from 12 to 13.
  const auto toneCurves = static_cast<std::uint8_t>(depth + bigLTMPool);
  const auto toneMaps = static_cast<std::uint8_t>(kToneMappingResults + bigLTMPool);
  using enum sPoolSpec::eName;
  const sPoolSpec pools[] = {
      {"LocalRaw", {FILTER_IC, CIC_POOL_LOCAL_RAW}, OwnerWord, FILTER_IC, 16, 0, 64, nullptr, 0, sPoolSpec::Discrete},
      {"ICMeta", {FILTER_IC, CIC_POOL_META}, OwnerWord, FILTER_IC, 30, sizeof(sMetaData), 64},
      {"AEFLASHDATA", {FILTER_AE, 0}, OwnerZeroWord, FILTER_AE, kChannelDepth, exposureBytes, 8},
      {"AWBMETADATA1", {FILTER_AWB, 0}, OwnerZeroWord, FILTER_AWB, whiteBalanceResults, sizeof(sAWBMetaData), 8},
      {"AFMETADATA", {FILTER_AF, 0}, OwnerZeroWord, FILTER_AF, kChannelDepth, sizeof(sAFMetaData), 8},
      {"LSCPool", {FILTER_LSC, 0}, OwnerZeroWord, FILTER_LSC, 7, sizeof(sLensShadingMeta), 8},
      {"DHPPool", {FILTER_DEPTHHIST, 0}, Word, FILTER_NONE, 1, kDepthHistogramBytes, 8},
      {"ToneCurvePool",
       {FILTER_TONECURVE, 0},
       OwnerChannelWord,
       FILTER_TONECURVE,
       toneCurves,
       sizeof(sToneCurveOutput),
       8},
      {"ltmPool", {FILTER_LTM, 0}, OwnerChannelWord, FILTER_LTM, toneMaps, sizeof(sLTMMetaDataBuffer), 64},
      {"DpcPool", {FILTER_DPC, 0}, OwnerChannelWord, FILTER_DPC, kChannelDepth, DefectSettingsBytes(), 64},
      {"PDAFMetadata", {FILTER_PDAF, 0}, OwnerZeroWord, FILTER_PDAF, kChannelDepth, sizeof(CPDAFResult), 8},
  };
  // Compares only the numbers of entries. A wrong slot in either list would still compile.
  static_assert(std::size(pools) == std::size(kCommonPoolSlots));
  int result = 0;
  // Goes on after a failure, so that the other pools are still attempted. The codes are merged by
  // OR, and only zero or nonzero can be told from the result.
  for (const sPoolSpec& pool : pools) result |= PoolCreate(channel, pool);
  return result | Connect(channel, NoOut(FILTER_PDAF, CPDAF::OUTPUT_SPARE));
}

void CImageFlow::ChannelTearDownCommon(std::uint64_t channel) {
  // PoolDelete() waits for outstanding buffers, so a filter that still holds one would block the
  // tear-down in the loop below.
  PipesDelete(channel);
  for (const sFlowSlot slot : kCommonPoolSlots) PoolDelete(channel, slot);
}

int CImageFlow::Reset(std::uint64_t channel) {
  const sChannel& entry = chDescr[channel];
  // Processing is stopped first, so that the filters are not reset in the middle of a job. Their
  // results are ignored, and the reset reports success in any case.
  if (entry.generalProcess) GeneralProcessStop(channel);
  if (entry.hAE) entry.hAE->Reset(channel, kApplyNow);
  if (hQuorlith) hQuorlith->Reset(channel);
  if (mpAlgoControl) mpAlgoControl->Reset(channel);
  if (entry.hLTM) entry.hLTM->Reset(kApplyNow);
  if (entry.hAWB) entry.hAWB->Reset(channel, kApplyNow);
  return 0;
}

int CImageFlow::BindDynamicBufferPool(std::uint64_t channel, CImageFlowDynamicPooID id, CBufferPool* pool) {
  // Ids other than these three are accepted without effect. Id 8 enters the same pool in two
  // slots, one for each filter that uses it.
  constexpr CImageFlowDynamicPooID kMetadata = 0, kRaw = 3, kFullResMetadata = 8;
  if (id == kMetadata) PoolEnter(channel, {FILTER_IC, CIC_POOL_HOST_META}, pool);
  if (id == kRaw) PoolEnter(channel, {FILTER_IC, CIC_POOL_RAW}, pool);
  if (id == kFullResMetadata) {
    PoolEnter(channel, {FILTER_QUORLITH, CQUORLITH_POOL_HOST_META}, pool);
    PoolEnter(channel, {FILTER_IC, CIC_POOL_FULL_RES_META}, pool);
  }
  return 0;
}

int CImageFlow::BindInput(std::uint64_t channel, eCImageFlowInput input, CPipe* pipe) {
  // Other inputs are reported as bound although nothing happens; a flow that has them must
  // override this.
  return input == FLOW_INPUT_REPROCESS ? ICGet(channel)->BindInput(channel, 0, CIC_INPUT_REPROCESS, pipe) : 0;
}

int CImageFlow::BindNotificationChannel(std::uint64_t channel, CPipe* pipe) {
  return ICGet(channel)->BindOutput(channel, 0, CIC_OUTPUT_NOTIFICATION, pipe);
}

int CImageFlow::Bind3AControlLoop(std::uint64_t channel) { return Connect(channel, kControlLoop); }

int CImageFlow::Unbind3AControlLoop(std::uint64_t channel) {
  // Clears whole ranges of inputs, including those that Bind3AControlLoop() does not set. Binding
  // the loop again therefore does not restore them; the operations that bound them must be
  // repeated. The result of this step is dropped, and only that of Disconnect() is returned.
  Connect(channel, kControlLoopInputs);
  return Disconnect(channel, kControlLoop);
}

// Fails for any arguments, so that a caller cannot take the request for granted.
int CImageFlow::AllocateBufForSplitPD(std::uint64_t, std::uint32_t, std::uint32_t) { return kFailed; }

std::uint32_t CImageFlow::GetDepthMetaDataBufferSize(std::uint64_t) { return kDepthMetadataBytes; }
