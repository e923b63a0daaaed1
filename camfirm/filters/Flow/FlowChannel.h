#pragma once

#include <cstdint>
#include <optional>

#include "camfirm/IspEngine/CIspEngineClient.h"
#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CTypedFifo.h"
#include "camfirm/filters/Flow/FlowRecords.h"

// The records that a flow keeps for its channels and jobs. Only the flow's task touches them.

#define FLOW_ERROR(format, ...) CLogger::Error("FLOW ERR: ", kLogSource, __LINE__, format __VA_OPT__(, ) __VA_ARGS__)

struct sFlowDmaManager;
struct sFlowSyncRecord;

enum eFlowBaseState : int {
  FLOWBASE_STATE_IDLE,
  FLOWBASE_STATE_STARTED,
  FLOWBASE_STATE_SETUP,
  FLOWBASE_STATE_RUNNING,
  FLOWBASE_STATE_STOPPING,
};

enum eFlowBaseEvent : int {
  FLOWBASE_EVENT_STARTED,
  FLOWBASE_EVENT_STOPPED,
  FLOWBASE_EVENT_SETUP,
  FLOWBASE_EVENT_START,
  FLOWBASE_EVENT_STOP_PENDING,
  FLOWBASE_EVENT_STOP,
  FLOWBASE_EVENT_EXIT,
  FLOWBASE_EVENT_JOBS_DRAINED,
  FLOWBASE_EVENT_STOP_TIMEOUT,
};

namespace flow {

inline constexpr std::uint64_t kQueueDepth = 8;
inline constexpr std::uint64_t kSyncRecordsMax = 12;

// The tag travels with an engine job and comes back with its job-done interrupt.
constexpr std::uint32_t JobTag(std::uint32_t flow, std::uint32_t channel, std::uint32_t frame, std::uint32_t pass,
                               std::uint32_t step) {
  return flow << 28 | (channel & 0xf) << 24 | (frame & 0xffff) << 8 | (pass & 0xf) << 4 | (step & 0xf);
}
constexpr std::uint32_t FlowOfTag(std::uint32_t tag) { return tag >> 28; }
constexpr std::uint32_t ChannelOfTag(std::uint32_t tag) { return tag >> 24 & 0xf; }

// The size of the pyramid's source after so many halvings, each rounded up.
constexpr sFlowSize Halved(const sFlowBasePyramidConfig& pyramid, std::uint32_t times) {
  const auto halved = [times](std::uint32_t length) {
    return static_cast<std::uint16_t>((length + (1u << times) - 1) >> times);
  };
  return {halved(pyramid.pyrWidth), halved(pyramid.pyrHeight)};
}

// Which image odometry receives.
struct Odometry {
  std::uint8_t level = 0;  // of the pyramid
  sFlowSize size;
};

}  // namespace flow

// A frame job as it was received. The generation's job record extends it.
struct sFlowFrameJob {
  bool IsAlternateFormat() const { return info.kind == sFrameExtraInfo::kKindStill; }
  bool KeepsSourceFromSink() const { return info.flags & sFrameExtraInfo::kRetain; }
  bool IsMultiScale() const { return info.flags & sFrameExtraInfo::kMultiScale; }
  bool WaitsForEmptyQueue() const { return info.flags & sFrameExtraInfo::kWaitForEmptyQueue; }

  std::uint32_t channel = 0;
  CBufferRef input[FlowSlot::kStillCount];
  sFrameExtraInfo info;
  bool isOutput = false;  // it is the last step of its frame's last pass
  sFlowSyncRecord* syncRec = nullptr;
};

// An engine sub-job that waits to be started.
struct sFlowJobDescriptor {
  static constexpr std::uint32_t kLinkedSource = 43;

  sFlowFrameJob* job;
  std::uint32_t engineCtx;
  std::uint32_t managerIndex;
  std::uint32_t tag;
  std::uint32_t dataSrc;
  std::uint32_t reportedSrc;  // kLinkedSource when the frame has several sub-jobs
  bool lastOfFrame;
  bool waitPrev;
};

// One frame of a pair for depth processing.
struct sFlowSyncRecord {
  enum eState { kNew, kFilling, kDropped, kComplete, kCancelled };

  bool IsFinished() const { return state != kNew && state != kFilling; }
  bool IsStill() const { return info.kind == sFrameExtraInfo::kKindStill; }
  const sMetaData& Meta() const { return *BufferRecord<sMetaData>(buffers[FlowSyncSlot::kMetaData]); }

  sFlowFrameJob* job = nullptr;  // that still has to finish the record
  std::uint32_t channel = 0;
  eState state = kNew;
  std::uint32_t pairIndex = 0;
  CBufferRef buffers[FlowSyncSlot::kCount];  // the metadata from the start
  sFrameExtraInfo info;
};

// One frame of a pair from the still flow.
struct sFlowStillSync {
  static constexpr bool IsStill() { return true; }

  std::uint32_t channel = 0;
  bool cancelled = false;
  CBufferRef buffers[FlowSyncSlot::kCount];
  sFrameExtraInfo info;
};

struct sChannelInfoBase : ffwAllocated {
  eFlowBaseState State() const { return static_cast<eFlowBaseState>(CFSM::instance->Get(fsm)); }
  void Post(eFlowBaseEvent event) { CFSM::instance->PostCallback(fsm, event, nullptr); }
  void ContextSet(std::uint32_t pass, std::uint16_t context) { lastContext = engineContext[pass] = context; }
  std::uint64_t JobsInEngine() const { return pplInfoQ.Count() + pplInfoQ2.Count(); }

  std::uint32_t channel = 0;
  CFSM::Machine* fsm = nullptr;

  // From the set-up.
  eFlowBasePplMode pplMode{};
  CIspEngineClientTq11* engineClient = nullptr;
  std::uint32_t dataSrc = kFlowNoDataSource;
  std::optional<CIspEngineClient::JobEndHandles> jobEnds;  // while the engine reports them to the flow
  SemaphoreId frameArrivedSem = 0;

  // What the next frame job gets.
  sFlowBaseInputConfig inputConfig;
  eMultiPassMode mpMode{};
  eMultiStepMode msMode{};
  std::uint8_t maxP[kMultiPassModes] = {1, 1, 1, 1, 1};
  std::uint8_t maxS[kMultiStepModes] = {1, 1, 1, 1, 1, 1};
  std::uint32_t dstEn = 0;
  std::uint8_t numBesStrm = 0;
  std::uint8_t outSel[kFlowPassesMax] = {};  // bit n: the pass writes output selection n
  std::uint16_t engineContext[kFlowPassesMax] = {kFlowNoContext, kFlowNoContext, kFlowNoContext, kFlowNoContext};
  std::uint16_t lastContext = 0;
  sMsMbnrM$ConfigInfo msMbnrConfig;
  sFlowBasePyramidConfig pyramidConfig;
  std::uint16_t vioScale = 0;  // 6.10
  flow::Odometry vio;
  bool tileGdc = false;
  bool propertyFlags[2] = {};

  CTypedFifo<sFlowFrameJob> inFrameQ{flow::kQueueDepth};
  CTypedFifo<sFlowJobDescriptor> ispJobQ{2 * flow::kQueueDepth};
  CTypedFifo<sFlowFrameJob> pplInfoQ{flow::kQueueDepth};   // in the engine, in the order of their start
  CTypedFifo<sFlowFrameJob> pplInfoQ2{flow::kQueueDepth};  // done, and held for a later step or pass
  CTypedFifo<sFlowDmaManager> dmaMgrQ{flow::kQueueDepth};

  std::uint16_t maxQueuedFrames = 0;
  std::uint16_t maxBacklog = 0;
  std::uint16_t queuedFrames = 0;   // output jobs that were received and have neither left nor been dropped
  std::uint32_t seqNum = 0;         // output jobs received
  std::uint32_t jobPendingCnt = 0;  // sub-jobs that were started and are not accounted as done
  std::uint32_t jobDoneCnt = 0;
  std::uint32_t frameDropped = 0;
  std::uint32_t dropsInWindow = 0;
  std::uint32_t dropGrace = 0;  // drops among so many first frames are not reported
  std::uint16_t oppMissed = 0;  // frames that had to wait for a buffer
  bool lastDropped = false;
};
