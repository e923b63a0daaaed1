// Which blocks are set up for a frame, and in which order.

#include <optional>
#include <utility>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/service/CPipelineDecimationService.h"
#include "camfirm/service/CTuningParamService.h"

using namespace algoctl;

namespace {

// The groups of blocks, in the order of the pipe.
struct Groups {
  bool frontRaw = true;
  bool noiseRaw = true;
  bool rgb = true;
  bool ycc = true;
  bool backEnd = true;
};

// A frame that enters in the middle of the pipe needs no set-up of the blocks before that place.
Groups GroupsOfScope(std::uint32_t processingScope) {
  constexpr std::uint32_t kRawScopes = 0x16, kRgbScopes = 0x17, kYccScopes = 0x1F;  // bit n: source RsmInput + n
  constexpr std::uint32_t kScopes = 8;
  const std::uint32_t scope = processingScope - Number(eDataSource::RsmInput);
  if (scope >= kScopes) return {};
  const auto in = [&](std::uint32_t scopes) { return (scopes >> scope & 1) != 0; };
  return {in(kRawScopes), in(kRawScopes), in(kRgbScopes), in(kYccScopes)};
}

void LimitToProcMode(Groups& groups, sAlgoControlChDescr& ch, std::uint32_t mode) {
  if (!IsIdle(mode)) return;
  groups = {groups.frontRaw && mode == kProcRawOnly, false, false, false, false};
  ch.frame.subBandActive = false;
  if (!ch.frame.stillInProgress) ch.frame.gdcOn = false;
}

void LimitToPass(Groups& groups, const Frame& frame) {
  const MultiPassInfo& passes = frame.ch.mpInfo;
  bool& subBands = frame.ch.frame.subBandActive;
  if (kStartAtPassZero.Get(frame.meta.passStepModes) && passes.passId == 0) {
    groups.rgb = groups.ycc = groups.backEnd = subBands = false;
  } else if (passes.mode == MULTI_PASS_HELD_OUTPUT) {
    if (passes.passId == 2) groups.frontRaw = groups.rgb = groups.ycc = groups.backEnd = false;
    subBands = subBands && passes.passId == 1;
  } else if (passes.mode == MULTI_PASS_FLASH) {
    groups.backEnd = passes.passId != 1 && passes.passId != 2;
    subBands = subBands && passes.passId == 3;
  }
}

// Also switches the sub-bands and the warp off where the frame does not reach them.
Groups GroupsChoose(const Frame& frame) {
  sAlgoControlChDescr& ch = frame.ch;
  Groups groups = GroupsOfScope(ch.frame.processingScope);
  if (frame.IsYuvFromHost()) ch.frame.gdcOn = false;
  if (ch.frame.multiPassActive) {
    LimitToPass(groups, frame);
  } else if (ch.frame.stillInProgress || !frame.FollowsMaster()) {
    LimitToProcMode(groups, ch, frame.OwnProcMode());
  } else {
    LimitToProcMode(groups, ch, ch.pair.slaveCamProcMode);
    if (ch.pair.slaveRefresh[0] || ch.pair.slaveRefresh[1])
      groups.frontRaw = groups.noiseRaw = groups.rgb = groups.ycc = true;
  }
  return groups;
}

// The grid goes with its buffer, so the next frame that is tone-mapped has to choose one again.
void ToneMappingForget(Topic<LtmFields>& ltm) {
  ltm.ltmMetaBuffer.Reset();
  ltm.ltmGridBuffer = nullptr;
  ltm.ltmGridPtr = 0;
  ltm.ltmConfigured = false;
}

// A stored frame of the host's is of another scene. The first one has the tones that were recorded with it, and a
// stream that has only paused for it goes on with its own.
void TonesFollow(const Frame& frame) {
  sAlgoControlChDescr& ch = frame.ch;
  if (HasOwnSettings(frame) || IsReplayed(frame) == ch.sensorTones.has_value()) return;
  if (IsReplayed(frame)) ch.sensorTones.emplace();
  std::swap<LtmFields::Results>(ch.ltm, ch.sensorTones->local);
  std::swap(ch.colour.toneCurveBuffer, ch.sensorTones->curve);
  if (!IsReplayed(frame)) ch.sensorTones.reset();
  ch.ltm.ltmBufferNew = ch.colour.toneCurveUpdated = true;
}

bool IsReportingPass(const MultiPassInfo& passes) {
  return passes.mode == MULTI_PASS_HELD_OUTPUT ? passes.passId == 1 : IsLastPass(passes.mode, passes.passId);
}

// Asks the pipeline decimation which consumers get this frame's statistics. The first frame goes to all of them.
void StatisticsDecimate(const Frame& frame) {
  using Slots = CPipelineDecimationService;
  auto& state = frame.ch.frame;
  const sMetaData& meta = frame.meta;
  if (!Slots::instance || !CTuningParamService::instance || state.cropReportHold || meta.frameNumber == 0) return;
  const auto due = [&](std::uint32_t slot) { return IsSlotDue(slot, meta, meta.decimationStep); };

  const bool live = !frame.IsStill() && frame.extra.kind != sFrameExtraInfo::kKindHostSettings;
  CSensorTuningParam* tuning = TuningOf(frame.ch.channel);
  if (live && tuning && tuning->UseAlgoCtrlDecimation(meta.configIndex)) state.statsRunSlot18 = due(kSlotBlockSettings);
  StatsRun& run = state.statsRun;
  run.statsRunSlot5 = due(Slots::kExposureStats);
  run.statsRunSlot7 = due(Slots::kWhiteBalanceStats);
  // A flash asks focus for its search in a single frame.
  run.statsRunSlot6 = due(Slots::kFocusStats) || meta.flash.preflashActive;
  run.statsRunSlot20 = due(Slots::kLensShading);
  if (meta.prevMS) run.statsRunSlot11 = run.statsRunSlot11Copy = due(kSlotToneCurve);
}

}  // namespace

// Records who is the master of the group, and notices when this channel's role changes.
void CAlgoControl::RoleUpdate(const Frame& frame) {
  const sMetaData& meta = frame.meta;
  auto& pair = frame.ch.pair;
  if (group_.msControlEnabled && IsInSync(meta) && pair.msControl) {
    if (meta.prevMS) {
      group_.syncMasterSeen = true;
      group_.syncMasterChannel = frame.ch.channel;
    }
    if (meta.statMS) group_.syncStatChannel = frame.ch.channel;
  }

  const bool master = meta.prevMS != 0;
  const bool changed = std::exchange(pair.msSyncMaster, master) != master && meta.frameNumber != 0;
  pair.forceDestUpdate = changed;
  if (changed) {
    handOver_.msHeldBuffer.Reset();
    pair.msRoleChangedLatch = true;
    frame.ch.colour.toneCurveUpdated = true;
  }

  if (!pair.msControl) {
    pair.msBlend = PairFields::kBlendDone;
    return;
  }
  if (changed) pair.msBlendStart = meta.frameNumber;
  if (changed || pair.msBlend < PairFields::kBlendDone)
    pair.msBlend = std::min((meta.frameNumber - pair.msBlendStart + 1) * pair.msBlendStep, PairFields::kBlendDone);
}

void CAlgoControl::ChannelProcessInit(const Frame& frame) {
  Channel& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  ch.frame.dmaEnableCurrent[kDmaBayerOutput] = false;
  ch.vision.pdeFromScaler = ch.vision.visEnables[0] = ch.vision.visUseBeifSource = ch.vision.pdeGdcTableValid = false;

  RoleUpdate(frame);
  TonesFollow(frame);

  StatsRun& run = ch.frame.statsRun;
  ch.frame.statsRunSlot18 = true;
  run = {.statsRunSlot11 = ch.pair.msSyncMaster};
  StatisticsDecimate(frame);
  if (ch.pair.msControl && !meta.statMS) run.statsRunSlot7 = false;
  if (meta.ae.bktValid && meta.ae.bktLast) run.statsRunSlot5 = true;  // exposure waits for the end of its bracket
  ch.frame.statsAny = run.statsRunSlot5 || run.statsRunSlot7 || run.statsRunSlot6 || run.statsRunSlot20;
}

void CAlgoControlTq11::ChannelProcess(const Frame& frame) {
  Channel& ch = frame.ch;
  ch.frame.subBandActive = frame.extra.flags & kFlagNoiseReduction && ch.frame.sbsActive;
  MiscSetup(frame);
  const Groups groups = GroupsChoose(frame);

  FEStatSetup(frame);
  ch.frame.feStatSetupDone = true;
  ImageSizeSetup(frame);

  if (groups.frontRaw) {
    FrontRawSetup(frame);
  } else if (frame.meta.IsFromIRCamera() && WantsRawPath(frame.meta)) {
    RsclCropMergeSetup(frame);
    PDPSetup(frame);
  }
  if (groups.noiseRaw) NoiseRawSetup(frame);
  if (groups.rgb) RgbSetup(frame);
  if (groups.ycc)
    YccSetup(frame);
  else if (PassModeOf(frame.meta) != MULTI_PASS_HELD_OUTPUT)
    ToneMappingForget(ch.ltm);
  if (groups.backEnd) {
    VisionSetup(frame);
    BESSetup(frame);
    FDSetup(frame);
  }
  KeyPointSetup(frame, groups.backEnd);
  MainProcessingDestSetup(frame);

  if (ch.frame.multiPassActive && !IsReportingPass(ch.mpInfo)) return;
  UpdateHostMetaData(frame);
  UpdateProcWindow(frame);
}

void CAlgoControlTq11::FrontRawSetup(const Frame& frame) {
  RsclCropMergeSetup(frame);
  BLCSetup(frame);
  PDPSetup(frame);
  PDCSetup(frame);
  FHSSetup(frame);
}

void CAlgoControlTq11::NoiseRawSetup(const Frame& frame) {
  RNFSetup(frame);
  RVFSetup(frame);
  HRDSetup(frame);
  LSCSetup(frame);
  WBGSetup(frame);
  HRSetup(frame);
}

void CAlgoControlTq11::RgbSetup(const Frame& frame) {
  DemosaicSetup(frame);
  FSCLSetup(frame);
  MBNRSetup(frame);
}

void CAlgoControlTq11::YccSetup(const Frame& frame) {
  CTFSetup(frame);
  NFSetup(frame);
  CCMSetup(frame);
  LTMSetup(frame);
  GOCSetup(frame);
  LCESetup(frame);
  ToneCurveSetup(frame);
  YSHSetup(frame);
  ColorRangeSetup(frame);
  SBMSetup(frame);
}
