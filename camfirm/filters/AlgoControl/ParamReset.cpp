// What a channel starts with, and what it forgets when its stream stops.

#include <algorithm>

#include "camfirm/IspEngine/driver/CISPBESProcDrv.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/service/CTuningParamService.h"

using namespace algoctl;

namespace {

struct DepthInputSizes {
  std::uint32_t width;
  std::uint32_t height;
  std::uint32_t heightWide;
  sRectSize vision;
};

// The super-wide camera and the default case have fixed sizes. The wide camera's come from the
// board, and its vision size follows them.
DepthInputSizes DepthInputSizesOf(std::uint64_t channel) {
  if (channel == kSuperWideChannel) return {1224, 936, 720, {640, 480}};
  if (channel != kWideChannel) return {640, 480, 360, {640, 480}};
  const auto [width, height4x3, heightWide] = ThisBoard().depthInput;
  return {width, height4x3, heightWide, {width, height4x3}};
}

bool UsesStaticClut(std::uint64_t channel) {
  CSensorTuningParam* tuning = TuningOf(channel);
  return tuning && tuning->EnableStaticCLUT();
}

}  // namespace

// Returns null before the service exists and for channels beyond its range, so callers must check.
// UsesStaticClut then answers false.
CSensorTuningParam* algoctl::TuningOf(std::uint64_t channel) {
  const CTuningParamService* service = CTuningParamService::instance;
  return service && channel < kServiceChannels ? service->TuningParamsByChannel(channel) : nullptr;
}

void sCIspBracketingTuningInfo::Reset() {
  count = 0;
  for (BracketTuning& entry : entries) {
    // The knobs and strengths go back to their neutral values, which need not be 0, while the
    // switches and modes are cleared.
    entry.shKnob = entry.rnfKnob = entry.lceKnob = kKnobNeutral;
    entry.hrEnable = entry.chEn = 0;
    entry.reserved1 = entry.mbnrMode = 0;
    entry.mbnrStrengths = kNeutralMbnrStrengths;
  }
}

// A frame in work keeps its pass and step records and its engine request; a stopped channel has none.
void CAlgoControl::ParamReset(Channel& ch) {
  _ffwFree(ch.paramManual.pLTMData);
  ch.ForEachTopic([](auto& topic) { topic.Reset(); });
  // Set after the topics' own Reset, so that these values are the ones that remain.
  std::fill_n(ch.out.besScalerCrop.begin(), kOutputs, kDefaultCrop);
  ch.out.clrCrop[kVideo] = ch.out.clrCrop[kStill] = {};
  ch.colour.staticClutEnable = UsesStaticClut(ch.channel);

  const DepthInputSizes depth = DepthInputSizesOf(ch.channel);
  ch.vision.pdeOutWidth = depth.width;
  ch.vision.pdeOutHeight = depth.height;
  ch.vision.pdeOutHeightWide = depth.heightWide;
  ch.vision.visionSize = depth.vision;
  ch.vision.visMasterChannel = ch.channel == kWideChannel;

  ch.bracketingTuning.Reset();
  // Forgets what was applied, but keeps lastSentTag, which only the stream stop clears.
  for (FlowLink& link : ch.link) link.applied = {};
  StatsParamReset(ch);
  ch.awbReflowRecord.reset();
  ch.orderSync = false;
  ReplyRelease(eAlgoControlCmd::WaitOutputStreamChangeReady, ch);  // the change that it waits for is forgotten
}

void CAlgoControl::StatsParamReset(Channel& ch) {
  for (std::uint8_t instance = 0; instance < kStatInstances; ++instance) {
    ch.stat[instance].Reset();
    ch.stat[instance].af4fdSource = ch.channel;
    ResetDecimationSetting(ch, instance);
  }
}

void CAlgoControl::ResetDecimationSetting(Channel& ch, std::uint8_t instance) {
  static constexpr StatGeometry kDefaults{};
  StatInstance& stat = ch.stat[instance];
  // Assigns the base part alone, so the other members of the instance keep their values. The
  // window below then spans the input size that holds after this.
  static_cast<StatGeometry&>(stat) = kDefaults;
  stat.cropScaleWindow = {0, 0, stat.statInputWidth, stat.statInputHeight};
}

// Unlike ParamReset, this gives the topics their StreamStop instead of a full Reset, and drops the
// pass and step records.
void CAlgoControl::StreamStopParamReset(Channel& ch) {
  ch.ForEachTopic([](auto& topic) { topic.StreamStop(); });
  for (StatInstance& stat : ch.stat) stat.StreamStop();
  ch.gdc.tileGdc[GdcFields::kVideo] = ch.gdc.tileGdc[GdcFields::kStill] = false;
  ch.bracketingTuning.Reset();
  ch.mpInfo = {};
  ch.msInfo = {};
  ch.awbReflowRecord.reset();
  ch.sensorTones.reset();
  ch.counters = {};
  for (FlowLink& link : ch.link) {
    link.applied = {};
    // StaleStillFlush takes 0 to mean that nothing was sent. With an old tag of 500 left in the
    // wide channel's still link, a held still of a new stream with tag 5 would count as stale and
    // be flushed.
    link.lastSentTag = 0;
  }

  // The cameras remain a group, since the host formed it. Only who leads is found out anew.
  if (ch.pair.msControl) {
    // Members not named here, such as the sync master, the last channels and the mask of finished
    // stills, return to their defaults.
    group_ = {.msControlEnabled = group_.msControlEnabled,
              .msChannelMask = group_.msChannelMask,
              .slaveCount = group_.slaveCount};
    handOver_ = {};
  }
  syncOutputApplied_ = {};
  if (ch.drv.besProcDrv) ch.drv.besProcDrv->Reset();

  // Tags still queued would name frames of the stopped stream as the next to leave.
  if (ch.orderSync)
    for (CFifo* order : orderFifo_) order->Flush();
  // Comes last, so that it works on the group state as cleared above.
  PairingUpdate();
}

// Clears the DMA enable records of one flow only. The rest of its applied state stays, as does the
// other flow's.
void CAlgoControl::ResetDMAEnableState(Channel& ch, eAlgoControlFlowType type) {
  Applied& applied = ch.link[type].applied;
  applied.dmaEnableByFlow = {};
  applied.dmaEnableAuxByFlow = {};
  applied.statDmaEnableSent = {};
}
