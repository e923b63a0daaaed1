#pragma once

#include <cstdint>
#include <span>

#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"
#include "camfirm/ffw64_rtxc/ffw/CTypedPool.h"
#include "camfirm/filters/Quorlith/QuorlithRecords.h"

class CChannelCmd;
enum eBankOpMode : std::uint32_t;
struct ChQuorlithDescr;
struct sCIspBracketingTuningInfo;
struct sFrameDescriptor;
struct sFrameExtraInfo;
struct sGeneralProcessDescr;
struct sMetaData;
struct sQuorlithOldFrame;

// The pins and pools of each channel.
enum eCQuorlithInput : std::uint64_t {
  CQUORLITH_INPUT_FRAME = 0,
  CQUORLITH_INPUT_GENERAL_PROCESS = 1,
  CQUORLITH_INPUT_LTM = 2,
  CQUORLITH_INPUT_TONECURVE = 3,
  CQUORLITH_INPUT_VISION_RESIZE = 4,
  CQUORLITH_INPUT_VISION_RESIZE_IR = 5,
  CQUORLITH_INPUTS
};
enum eCQuorlithOutput : std::uint64_t {
  CQUORLITH_OUTPUT_FRAME = 0,
  CQUORLITH_OUTPUT_SINK = 1,
  CQUORLITH_OUTPUT_LTM = 2,
  CQUORLITH_OUTPUT_TONECURVE = 3,
  CQUORLITH_OUTPUT_BES_STRIP_PROCESS = 4,
  CQUORLITH_OUTPUT_PDE = 5,
  CQUORLITH_OUTPUT_VISION_RESIZE = 6,
  CQUORLITH_OUTPUT_SECONDARY_IMAGE = 7,
  CQUORLITH_OUTPUTS
};
enum eCQuorlithPool : std::uint64_t {
  CQUORLITH_POOL_HOST_META = 0,
  CQUORLITH_POOL_META = 1,
  CQUORLITH_POOL_HUE_MAP = 2,
  CQUORLITH_POOLS
};

// The frame history, between capture and algorithm control. It passes every frame on at once as the preview, and keeps
// the latest ones of each channel, so that a still can show the moment before it was asked for. It also feeds frames
// from the host back into processing, and relays results between other filters.
//
// The public operations are commands to the filter's task, and wait until they are done. Only the low 16 bits of a
// channel count; a command for a channel above 3 is logged and has no effect.
class CQuorlith : public CMultiFilter {
 public:
  static constexpr std::uint64_t kChannels = 4;
  static constexpr std::uint32_t kSessions = 10;
  static constexpr std::uint32_t kGroupsMax = 3;
  // The histories of all channels share `framePoolSize` frames.
  CQuorlith(const char* name, CObject* parent, int priority, std::uint64_t framePoolSize);
  ~CQuorlith() override;
  using CObject::Info;
  int Info() const override;

  int Reset(std::uint64_t channel);
  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);
  // Leaves `value` alone for a property that cannot be read.
  int PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value);
  int RegisterBankOpModeSet(std::uint64_t channel, eBankOpMode mode);
  std::uint64_t DepthMax() const { return framePoolSize_; }
  // Empties the history. A channel stop sets the depth back to 0.
  int DepthSet(std::uint64_t channel, std::uint16_t depth, std::uint16_t selection);
  int FlushCapturedFrames(std::uint64_t channel);
  int SuspendQueue(std::uint64_t channel, std::uint16_t suspend);
  // The time stamps of the oldest and the newest frame in the history, or 0.
  int PTSRangeGet(std::uint64_t channel, std::uint64_t* first, std::uint64_t* last);
  int LockLTM(std::uint64_t channel, bool lock);
  int CmdReleaseInternalBuffers(std::uint64_t channel);

  // Returns 1 when the request is refused. With bit 31 of the channel set, bits 16 to 30 name the group's channels that
  // take part.
  int SnapShot(std::uint64_t channel, const sQuorlithSnapShot* request);
  int CaptureConfig(std::uint64_t channel, eQuorlithCaptureMode mode);
  int BracketingTuningSet(std::uint64_t channel, const sCIspBracketingTuningInfo* tuning);

  // Returns kFailed when all sessions are taken.
  int GeneralProcessSessionStart(eGeneralProcessingType type, std::uint16_t* session);
  // Returns kFailed for a number that no session can have; `active` is set in any case.
  int GeneralProcessSessionStop(std::uint16_t session, std::uint16_t* active);

  // Groups of synchronised channels.
  int MSControlEnable(std::uint32_t channelMask);
  // When enabling, `masks` has the channels of `count` groups, and `groups` the group of each of the four channels.
  int MultiCamSessionsCreate(bool enable, std::uint32_t count, const std::uint32_t* masks, const std::uint8_t* groups);
  int FlushMasterSlaveSyncFrames(std::uint64_t channel);
  int SlaveCameraProcessingConfig(std::uint64_t channel, eQuorlithSlaveCamProcMode mode);
  int PDEEnable(std::uint64_t channel, bool enable, bool unused);
  int EnqueueFrameEnable(std::uint64_t channel, bool enable, bool unused);

  void Stopped() override;
  void ChannelStarted(std::uint64_t channel) override;
  void ChannelStopped(std::uint64_t channel) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

  virtual void CurrTMSyncInfo() {}

 protected:
  // The buffers of a received message, which stay the caller's. A frame's are indexed by ICOutSlot.
  using Buffers = std::span<CBuffer* const>;
  enum class eStore { HandBack, Append, KeepBest };

  virtual void ParamReset(std::uint64_t channel);
  // Returns null, and logs, for a channel that does not exist.
  ChQuorlithDescr* ChannelOf(const CChannelCmd& command);
  std::uint64_t OutputOf(const ChQuorlithDescr& channel, eCQuorlithOutput output) const;
  CBufferPool* PoolOf(const ChQuorlithDescr& channel, eCQuorlithPool pool) const;

  // Intake and storing.
  void FrameIntake(ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info);
  // Captures or stores a frame that is in no set, and shows it.
  void FrameForward(ChQuorlithDescr& channel, const sMetaData& meta, Buffers buffers, const sFrameExtraInfo& info);
  // For a frame that is a still itself and in no set.
  bool LoneCapture(ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info);
  void FrameNote(ChQuorlithDescr& channel, const sMetaData& meta, Buffers buffers);  // what every frame needs first
  void HueMapRenew(ChQuorlithDescr& channel, const sMetaData& meta, Buffers buffers);
  void CaptureTriggered(ChQuorlithDescr& channel);
  // Makes a frame of the buffers. HandBack returns it unstored, for the caller to release; the other two return it if
  // it is now in the history. `old` receives the image and host metadata of the frame that is not kept.
  sFrameDescriptor* PutFrameInQuorlith(ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info,
                                       sQuorlithOldFrame& old, eStore store);
  void ReleaseOneFrame(sFrameDescriptor* frame);
  void FlushQuorlith(ChQuorlithDescr& channel);
  void ReleaseInternalBuffers(ChQuorlithDescr& channel);
  // Sends a frame of `channel` as the preview, on the outputs of `output`.
  void OutputPreviewFrame(ChQuorlithDescr& channel, Buffers buffers, sFrameExtraInfo info, const sQuorlithOldFrame& old,
                          const ChQuorlithDescr& output);

  // The frames of a history that one step of a request means: `count` of them up to `last`, or else the first `count`.
  struct FrameRun {
    int last;
    int count;
    int reference;  // The others get this frame's tone mapping and colours, if there is a bracketing mode.
    std::uint32_t bracketingMode;
    eCIspCaptureFrameType type;
  };

  // Still capture. A frame stays its caller's, and a request's status is 0 or QuorlithCmd::kRefused.
  int CmdSnapShot(ChQuorlithDescr& channel, const sQuorlithSnapShot& request);
  int RequestServe(ChQuorlithDescr& channel, const sQuorlithSnapShot& request);
  // Whether a frame that is a still itself is wanted of its camera.
  virtual bool IsAsked(const sMetaData&) const { return true; }
  virtual void FrameSkipped(ChQuorlithDescr&) {}  // A frame before the run has left the history.
  virtual void FrameSelected(ChQuorlithDescr& channel, sFrameDescriptor& frame, eCIspCaptureFrameType type);
  void LoneStillOutput(ChQuorlithDescr& channel, sFrameDescriptor& frame, eCIspCaptureFrameType type);
  // Sends the frame once or twice on the outputs of `output`.
  void CaptureProcess(ChQuorlithDescr& channel, sFrameDescriptor& frame, eCIspCaptureFrameType type,
                      const ChQuorlithDescr& output);
  void CmdCaptureConfig(ChQuorlithDescr& channel, eQuorlithCaptureMode mode);
  static void CaptureParamsTake(ChQuorlithDescr& channel, const sQuorlithSnapShot& request);
  void ResetCaptureParams(ChQuorlithDescr& channel);

  // Returns null where there is no engine for state machines.
  static CFSM::Machine* MachineCreate(const sCFSMElem* definition, const char* name, void* context);

  const std::uint64_t framePoolSize_;
  ChQuorlithDescr* channels_[kChannels] = {};
  std::uint32_t stillChannelMask_ = 0;  // the channels that have yet to send their part of a group's flash or series

 private:
  struct Session {
    eGeneralProcessingType type;
    bool active;
  };

  void CmdPropertyWrite(ChQuorlithDescr& channel, std::uint32_t id, std::uint32_t value);
  void CmdDepthSet(ChQuorlithDescr& channel, std::uint16_t depth, eQuorlithSelection selection);
  void ChannelCmdProcess(ChQuorlithDescr& channel, std::int32_t code, const CChannelCmd& command);

  sFrameDescriptor* FrameMake(ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info);
  void StoredHostMetaDataMake(ChQuorlithDescr& channel, Buffers buffers, sFrameDescriptor& frame);
  void FrameRetire(sFrameDescriptor* frame, sQuorlithOldFrame& old);
  void BuffersLeave(ChQuorlithDescr& channel, const sFrameDescriptor& newest);
  void PreviewDropsCount(ChQuorlithDescr& channel, const sMetaData& meta, bool posted);
  void VisionResizeRelay(const ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info);
  void DepthRelay(const ChQuorlithDescr& channel, Buffers buffers);

  int RequestListServe(ChQuorlithDescr& channel, const sQuorlithSnapShot& request);
  int PickQuorlithFrame(const ChQuorlithDescr& channel, std::uint64_t time) const;  // an index, or -1
  void FramesProcess(ChQuorlithDescr& channel, const FrameRun& run);
  // Returns kFailed if a buffer is missing or the pipe is full.
  int StillOutput(ChQuorlithDescr& channel, sFrameDescriptor& frame, sMultiPassProcessing& passes,
                  eCIspCaptureFrameType type, const ChQuorlithDescr& output);
  void StillRecordPrepare(ChQuorlithDescr& channel, sMetaData& still, sMultiPassProcessing& passes);
  void SetMultiPassPerBracket(ChQuorlithDescr& channel, const sMetaData& still, sMultiPassProcessing& passes) const;
  CBufferRef StillHostMetaDataMake(const ChQuorlithDescr& channel, const sFrameDescriptor& frame,
                                   const sMetaData& still);

  // A machine that sends one frame pass by pass. Nothing starts it: algorithm control runs the passes itself.
  static int FSMChMultiPassInit(void* context, int);
  static int FSMChMultiPassOutput(void* context, int);
  static void MultiPassAbort(ChQuorlithDescr& channel);
  static const sCFSMElem multiPassChFSMDefinition[];

  Session* SessionOf(std::uint16_t number);
  void CmdSessionStart(const CChannelCmd& command);
  void CmdSessionStop(const CChannelCmd& command);
  void GeneralProcessing(ChQuorlithDescr& channel, Buffers buffers);
  void HostFrameSend(ChQuorlithDescr& channel, eGeneralProcessingType type, sGeneralProcessDescr& request,
                     Buffers buffers);
  bool HostFramePost(const ChQuorlithDescr& channel, eGeneralProcessingType type, Buffers buffers, CBuffer* metaData,
                     const sFrameExtraInfo& info);
  void CacheSetting(ChQuorlithDescr& channel, std::uint32_t frameNumber);
  void ClearCachedSetting(ChQuorlithDescr& channel);

  CTypedPool<sFrameDescriptor> framePool_;
  Session sessions_[kSessions] = {};
};
