#pragma once

#include <optional>

#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/ffw64_rtxc/ffw/CMsgQueue.h"
#include "camfirm/filters/AlgoControl/AlgoControlCmd.h"
#include "camfirm/filters/AlgoControl/params/FrameState.h"
#include "camfirm/filters/AlgoControl/params/NoiseParams.h"
#include "camfirm/filters/AlgoControl/params/OutputParams.h"
#include "camfirm/filters/AlgoControl/params/RawParams.h"
#include "camfirm/filters/AlgoControl/params/StatParams.h"
#include "camfirm/filters/AlgoControl/params/ToneParams.h"
#include "camfirm/filters/AlgoControl/params/VisionParams.h"
#include "camfirm/protocol/CameraChannels.h"

class CAlgoControl;
class CFlowBase;
class CIspEngineClientTq11;
class CLTM;
class CLuxAdaptiveController;
class CSensorTuningParam;
class CVisCtrlDrv;

class CISPAHFDDrv;
class CISPBEIFDrv;
class CISPBESProcDrv;
class CISPCLRProcDrv;
class CISPFEStatsDrv;
class CISPGOCDrv;
class CISPHueMapDrv;
class CISPLSCDrv;
class CISPMSProcDrvTq11;
class CISPNOIProcDrv;
class CISPPDPDrv;
class CISPRawProcDrv;
class CISPRawScaleDrv;
class CISPVisionDetKeyDrv;
class CISPVisionResDrv;
class CISPVisionStatsDrv;

namespace algoctl {

struct StillShading;

// The indices of sMetaData::fovRatios. Each is the field of view of the first camera over that of the second.
enum FovRatio { kWideFromTele, kTeleFromWide, kSuperWideFromWide, kWideFromSuperWide };

// Returns the slave's field of view over the master's, for two different rear cameras.
constexpr float FovZoomBetween(std::uint64_t master, std::uint64_t slave, const float ratios[4]) {
  const float toWide =
      master == kWideChannel ? 1.0f : ratios[master == kTeleChannel ? kWideFromTele : kWideFromSuperWide];
  return slave == kWideChannel ? toWide : toWide * ratios[slave == kTeleChannel ? kTeleFromWide : kSuperWideFromWide];
}

// Returns the tuning of the channel's sensor, or null.
CSensorTuningParam* TuningOf(std::uint64_t channel);

// The states and events of a channel's machine.
enum State : int { kStopped = 0, kReady = 1, kProcessing = 2, kWaitingForGo = 3, kWaitingForResource = 4 };
enum Event : int {
  kStart = 0,
  kStop = 1,
  kFrameReady = 2,
  kProcessingDone = 3,
  kGoReceived = 4,
  kStartOfPass = 7,
  kStartOfStep = 8,
  kResourceFree = 9,
  kNoResource = 10,
  kHoldForGo = 11,
};

constexpr std::uint8_t kMainScaler = 0;
constexpr std::uint8_t kAuxScaler = 1;

// What the component commands have set, where no block's set-up keeps it.
struct ComponentState {
  sBTRegion blcRegionCopy, dpcRegionCopy, rnfRegionCopy, lscRegionCopy, wbgRegionCopy, nfRegionCopy;
  sBTRegion ltmRegionCopy, histRegionCopy, bhistRegionCopy, globalHistRegionCopy;
};

// The block drivers and calculators of a channel. All are null until CreateHWDriver has run, and a
// driver comes with all its sub-blocks.
struct Drivers {
  // These belong to the channel.
  CISPRawProcDrv* rawProcDrv = nullptr;
  CISPMSProcDrvTq11* msProcDrv = nullptr;
  CISPNOIProcDrv* noiProcDrv = nullptr;
  CISPCLRProcDrv* clrProcDrv = nullptr;
  CISPBESProcDrv* besProcDrv = nullptr;
  CISPBEIFDrv* beifDrv = nullptr;
  CISPAHFDDrv* fdDrv = nullptr;
  CISPVisionStatsDrv* visStatsDrv = nullptr;
  std::array<CISPFEStatsDrv*, kStatInstances> feStatsDrv = {};

  // These are sub-blocks of the drivers above.
  std::array<CISPGOCDrv*, kRawScaleUnits> blcDrv = {};
  std::array<CISPRawScaleDrv*, kRawScaleUnits> rawScaleDrv = {};
  CISPGOCDrv* wbgDrv = nullptr;
  CISPLSCDrv* lscDrv = nullptr;
  CISPVisionResDrv* visResDrv = nullptr;
  CISPVisionResDrv* keyResDrv = nullptr;
  CISPVisionDetKeyDrv* keyDetectionDrv = nullptr;
  CISPHueMapDrv* hueMapDrv = nullptr;
  std::array<CISPGOCDrv*, kStatInstances> feStatBlcDrv = {};
  std::array<CISPGOCDrv*, kStatInstances> feStatIblcDrv = {};
  std::array<CISPGOCDrv*, kStatInstances> feStatAfIblcDrv = {};
  std::array<CISPLSCDrv*, kStatInstances> feStatLscDrv = {};
  std::array<CISPPDPDrv*, kStatInstances> feStatPdpDrv = {};
};

// The channel's connection with the video flow or the still flow.
struct FlowLink {
  CFlowBase* flow = nullptr;  // the still flow is optional
  bool running = false;
  std::uint32_t lastSentTag = 0;
  Applied applied;
};

// Since the stream began.
struct Counters {
  std::uint64_t stillReqCount = 0;
  std::uint64_t bufRecvdCount = 0;
  std::uint64_t frameDroppedCount = 0;
};

}  // namespace algoctl

// Everything that algorithm control knows about one camera channel. Only the filter's task touches it.
//
// A queue entry owns one reference to each buffer of its frame. It sits in inputQueue or stillQueue, then becomes
// currentEntry; between the passes or steps of a frame it stays in passStillEntry or passVideoEntry. Each job gets an
// output record with references of its own. The record takes over the job's engine request from mpInfo, and waits in
// sentQueue until the flow returns the job's statistics.
struct sAlgoControlChDescr : ffwAllocated {
  using sEntry = CMsgQueue::sEntry;

  ~sAlgoControlChDescr() { _ffwFree(paramManual.pLTMData); }

  algoctl::State State() const { return static_cast<algoctl::State>(CFSM::instance->Get(fsm)); }
  // Runs the transition at once, or after the current one when called from an action.
  void Post(algoctl::Event event) { CFSM::instance->PostCallback(fsm, event, nullptr); }

  bool IsConnected() const { return ispEngineClient && link[algoctl::kVideo].flow; }
  CMsgQueue& Queue(bool still) const { return still ? *stillQueue : *inputQueue; }
  sEntry*& PassEntry(bool still) { return still ? passStillEntry : passVideoEntry; }
  // The still that is between two passes, or else the first one that waits.
  const sEntry* NextStill() const { return passStillEntry ? passStillEntry : stillQueue->PeekByIndex(0); }
  // The flow that takes a frame of that kind. A channel without a still flow sends its stills to the video flow.
  eAlgoControlFlowType FlowTypeFor(bool still) const { return algoctl::PathOf(still && link[algoctl::kStill].flow); }
  // The warp reads the colour block's output back in compressed tiles. In the video flow the host may get that output
  // instead, and then it decides whether it is compressed.
  bool CanWarp(bool still) const {
    return FlowTypeFor(still) == algoctl::kStill || !out.yccEnable || out.clrOutputCompressed;
  }
  bool Warps(bool still) const {
    using algoctl::GdcFields;
    return gdc.tileGdc[still ? GdcFields::kStill : GdcFields::kVideo] && CanWarp(still);
  }

  CAlgoControl* owner = nullptr;
  std::uint64_t channel = 0;
  bool started = false;
  CFSM::Machine* fsm = nullptr;
  CIspEngineClientTq11* ispEngineClient = nullptr;
  std::uint64_t requestsOut = 0;  // a bit for each engine request that the channel has yet to return
  algoctl::PerFlow<algoctl::FlowLink> link;
  const CLTM* toneMapper = nullptr;

  CMsgQueue* inputQueue = nullptr;
  CMsgQueue* stillQueue = nullptr;
  CMsgQueue* sentQueue = nullptr;
  sEntry* currentEntry = nullptr;
  sEntry* passStillEntry = nullptr;
  sEntry* passVideoEntry = nullptr;
  algoctl::MultiPassInfo mpInfo;
  algoctl::MultiStepInfo msInfo;
  std::optional<sAWBMetaData> awbReflowRecord;  // the newest, kept for the stills that it was computed for
  algoctl::Counters counters;
  bool orderSync = false;  // the channel's frames leave in the order of the pair's tags
  bool goPending = false;  // ReProcessingGo has come before its frame
  struct Tones {
    algoctl::LtmFields::Results local;
    CBufferRef curve;
  };
  std::optional<Tones> sensorTones;  // set aside while the host's stored frames have the flow
  struct {
    eAlgoControlCmd code = {};
    SemaphoreId done = 0;   // 0: nobody waits
  } awaited;                // the command whose caller waits for a frame
  bool manualStep = false;  // steps after the first wait for stepGoCount
  std::uint32_t stepGoCount = 0;

  algoctl::Drivers drv;
  CLuxAdaptiveController* luxController = nullptr;
  CVisCtrlDrv* visCtrlDrv = nullptr;
  algoctl::StillShading* stillShading = nullptr;  // owned

  // The parameter record.
  algoctl::Topic<algoctl::FrameFields> frame;
  algoctl::Topic<algoctl::PairFields> pair;
  algoctl::Topic<algoctl::SizeFields> sizes;
  algoctl::Topic<algoctl::RawFields> raw;
  algoctl::Topic<algoctl::DefectFields> defects;
  algoctl::Topic<algoctl::ShadingFields> shading;
  algoctl::Topic<algoctl::NoiseFields> noise;
  algoctl::Topic<algoctl::LtmFields> ltm;
  algoctl::Topic<algoctl::HithFields> hith;
  algoctl::Topic<algoctl::ColourFields> colour;
  algoctl::Topic<algoctl::OutputFields> out;
  algoctl::Topic<algoctl::GdcFields> gdc;
  algoctl::Topic<algoctl::FaceFields> faces;
  algoctl::Topic<algoctl::VisionFields> vision;
  algoctl::Topic<algoctl::ManualFields> paramManual;
  std::array<algoctl::StatInstance, algoctl::kStatInstances> stat;
  sCIspBracketingTuningInfo bracketingTuning;
  algoctl::HdrScoreParams hdrScoreParams;
  algoctl::ComponentState components;

  // Calls `visit` for every topic but the statistics.
  void ForEachTopic(auto visit) {
    [&](auto&... topics) { (visit(topics), ...); }(frame, pair, sizes, raw, defects, shading, noise, ltm, hith, colour,
                                                   out, gdc, faces, vision, paramManual);
  }
};
