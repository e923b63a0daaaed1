#pragma once

#include <cstdint>
#include <span>

#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"
#include "camfirm/ffw64_rtxc/ffw/CTypedFifo.h"
#include "camfirm/ffw64_rtxc/ffw/CTypedPool.h"
#include "camfirm/filters/Flow/FlowRecords.h"

class CChannelCmd;
enum class eAispInterruptSource : std::uint32_t;
struct sChannelInfoBase;
struct sFlowFrameJob;
struct sFlowJobDescriptor;
struct sFlowStillSync;
struct sFlowSyncRecord;
struct sFrameExtraInfo;
struct _clkblk;
namespace FlowCmd {
struct CTFStart;
struct DmaEnable;
struct MultiPassMultiStep;
struct OutStreams;
struct OutStreamSelect;
struct StatsBuffer;
}  // namespace FlowCmd

// The pins of each channel.
enum eFlowBaseInput : std::uint64_t {
  FLOWBASE_INPUT_FRAME = 0,
  FLOWBASE_INPUT_JOB_ACK = 1,  // the flow posts its own acknowledgements into the pipe that is bound here
  FLOWBASE_INPUT_SYNC = 2,     // the still flow's synchronised output
};
enum eFlowBaseOutput : std::uint64_t {
  FLOWBASE_OUTPUT_FRAME = 0,
  FLOWBASE_OUTPUT_ALG_DATA = 1,
  FLOWBASE_OUTPUT_SYNC_BUF = 2,
  FLOWBASE_OUTPUT_RSCL_PRESCALE = 3,
};

// A flow turns each frame job from algorithm control into a job of the ISP engine, and delivers the job's outputs when
// the engine is done. This class has what does not depend on the hardware generation: commands, the input queues and
// their drop policy, the acknowledgement path, and the synchronised output of frame pairs.
//
// A channel is set up, started, stopped and exited, in this order. The public operations are commands to the flow's
// task; any other task may call them, and waits until they are done. A command with a channel or an index out of range
// is logged and ignored.
class CFlowBase : public CMultiFilter {
 public:
  static constexpr std::uint64_t kChannelsMax = 8;

  CFlowBase(const char* name, CObject* parent, int priority, std::uint64_t channels, std::uint64_t outChannels,
            std::uint64_t inputPins, std::uint64_t outputPins, std::uint64_t pools);
  ~CFlowBase() override;
  int DbgLevelSet(int level) override;
  using CObject::Info;
  int Info() const override;
  using CIOObject::Cmd;
  int Cmd(sCIOObjectCmd* command, int timeout) override;

  // Returns kFailed, and the channel cannot be started, if the record is invalid or the engine lacks DMA managers.
  virtual int SetupFlow(const sFlowBaseSetupInfo* info, std::uint64_t channel);
  virtual int StartFlow(const sFlowBaseStartInfo* info, std::uint64_t channel);
  // Waits up to three seconds for the jobs in the engine, and drops the frames that have not started.
  int StopFlow(std::uint64_t channel);
  int ExitFlow(std::uint64_t channel);

  // These apply to the frame jobs that arrive afterwards. `frame` receives the number of the next output frame.
  virtual int UpdateAlgData(const sFlowBaseAlgDataInfo* info, std::uint64_t unused, std::uint32_t* frame,
                            std::uint64_t channel);
  int UpdateInputConfig(const sFlowBaseInputConfig* config, std::uint64_t channel);
  int EnableDma(std::uint32_t group, std::uint32_t bit, bool enable, std::uint64_t channel);
  virtual int StatsBufferConfig(const sFlowBaseStatsBufferInfo* info, std::uint32_t instance, std::uint64_t channel);
  virtual int FDProcBufferConfig(const sFlowBaseFDProcBufferInfo* info, std::uint64_t channel);
  int ConfigOutStreamSelect(eFlowBaseOutStrmSelect select, std::uint32_t pass, std::uint64_t channel, bool enable,
                            bool toSink);
  int ConfigOutStream(eFlowBaseOutStrmSelect select, const sFlowBaseOutStrmConfig* configs, std::uint32_t count,
                      std::uint64_t channel);
  // The two flags switch the temporal filter on for the first and the second plane of its references.
  virtual int StartCTF(eDMAPixelFormat format, eFEPixelPackType pack, bool first, bool second, std::uint16_t width,
                       std::uint16_t height, std::uint64_t channel);
  virtual int StopCTF(std::uint64_t channel, bool unused);
  virtual int EnableBEIF(bool enable, std::uint64_t channel);
  virtual int EnableOptionalPipeDst(std::uint32_t dstEn, std::uint64_t channel);
  virtual int SetVisProcDmaDstConfig(const sFlowBaseVisProcDmaDstConfigInfo* info, std::uint64_t channel);
  virtual int SetHueMapDmaDstConfig(const sFlowBaseHueMapDmaDstConfigInfo* info, std::uint64_t channel);
  // A change of either mode clears the output selections of all passes.
  int ConfigureMultiPassMultiStep(eMultiPassMode passMode, std::uint32_t passes, eMultiStepMode stepMode,
                                  std::uint32_t steps, std::uint64_t channel);
  int SetMsMBNRM$Config(const sMsMbnrM$ConfigInfo* info, std::uint64_t channel);
  int SetPyramidConfig(const sFlowBasePyramidConfig* config, std::uint64_t channel);
  // The factor is 6.10 fixed point.
  int SetVIODownScaleFactor(std::uint16_t factor, std::uint64_t channel);
  int EnableTileGDC(bool enable, bool twoPass, std::uint64_t channel);
  int SetStripConfig(const sFlowBaseStripConfigInfo* info, std::uint64_t channel);

  // The switch is the whole flow's. While any channel runs, switching off only cancels this channel's pending pairs.
  int EnableSyncOutput(bool enable, std::uint64_t channel);
  virtual int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);

  // Has the flow look again for frame jobs that can start. It does not wait.
  void Trigger() const { KS_signal(trigger_); }

  // The engine's handler for the end of a job. It does not block, and returns 1 for a job of another flow.
  static int IspEngineCallback(void* flow, std::uint32_t bits, eAispInterruptSource source, std::uint32_t job,
                               std::uint32_t tag);

  void Started() override;
  void Stopped() override;
  void ChannelStarted(std::uint64_t channel) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t infoLength,
                       void* info) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  int SignalProcessor(SemaphoreId semaphore) override;

 protected:
  enum class ePrepared { Idle = 0, Dropped = 2, Deferred = 3 };

  // The generation's part. A frame job belongs to the generation class, which takes it from a pool that cannot run out.
  virtual sFlowFrameJob* GetPplInfo(const sFrameExtraInfo& info, std::uint64_t channel) = 0;
  virtual ePrepared PrepareIspEngJob(std::uint64_t channel) = 0;
  virtual void ProcessIspEngJobDone(std::uint32_t tag, bool aborted) = 0;
  virtual void DropFrame(sFlowFrameJob& frame) = 0;  // which is in no queue any more
  virtual void DumpHWRegisters(std::uint64_t channel, std::uint32_t offset, std::uint32_t count, std::uint16_t context,
                               bool direct) = 0;
  virtual void DumpHWLutTables(std::uint64_t channel, std::uint32_t context, std::uint32_t table,
                               std::uint32_t count) = 0;
  virtual void ExtraSignalProcessor(SemaphoreId semaphore);
  virtual void ExtraCmdProcessor(std::int32_t code, const CChannelCmd& command);

  virtual int CmdSetupFlow(std::uint64_t channel, const sFlowBaseSetupInfo& info) = 0;
  virtual void CmdExitFlow(std::uint64_t channel) = 0;
  virtual void CmdStartFlow(std::uint64_t channel, const sFlowBaseStartInfo& info) = 0;
  virtual void CmdStopFlow(std::uint64_t channel) = 0;
  virtual void CmdUpdateAlgData(std::uint64_t channel, const sFlowBaseAlgDataInfo& info) = 0;
  virtual void CmdEnableDma(std::uint64_t channel, const FlowCmd::DmaEnable& dma) = 0;
  virtual void CmdStatsBufferConfig(std::uint64_t channel, const FlowCmd::StatsBuffer& stats) = 0;
  virtual void CmdConfigOutStrm(std::uint64_t channel, const FlowCmd::OutStreams& streams) = 0;
  virtual void CmdConfigOutStreamSelect(std::uint64_t channel, const FlowCmd::OutStreamSelect& select) = 0;
  virtual void CmdStartCTF(std::uint64_t channel, const FlowCmd::CTFStart& ctf) = 0;
  virtual void CmdStopCTF(std::uint64_t channel) = 0;
  virtual void CmdEnableOptionalPipeDst(std::uint64_t channel, std::uint32_t dstEn);
  virtual void CmdEnableBEIF(std::uint64_t channel, bool enable);
  virtual void CmdSetVIODownScaleFactor(std::uint64_t channel, std::uint16_t factor);

  // The generation's constructor gives every channel its record, and its destructor takes them back.
  void InitChannelInfoBase(std::uint64_t channel, sChannelInfoBase* record);
  void UnInitChannelInfoBase(std::uint64_t channel);
  std::span<sChannelInfoBase* const> Channels() const { return {channelInfo_, inputPins_.channels}; }
  CPipe* ChannelOutput(std::uint64_t channel, std::uint64_t pin) const;
  // Logs the refusal of a command when `valid` is false, and returns `valid`.
  bool Accepts(bool valid, const char* what, std::uint64_t channel) const;

  void SendIspEngJobDoneAck(std::uint32_t tag, bool aborted = false);
  bool IsReadyToPrepare(sChannelInfoBase& channel);
  void DropOldestFrame(sChannelInfoBase& channel);
  std::uint64_t JobsInEngine() const;  // of all channels, with those that are held
  void SignalIfFramesWait();
  static bool ShouldOutputPreivewStrm(std::uint64_t channel, std::uint32_t frameNumber, float rate);

  // Gives the job a sync record, unless too many are waiting.
  void GetSyncBuffer(sFlowFrameJob& job, const sFrameExtraInfo& info);
  // Ends a job's part in its sync record, which is complete or else dropped, and delivers what is ready.
  void SyncRecordFinish(sFlowFrameJob& job, bool complete);
  void StillSyncGiveUp(const sFlowFrameJob& waiting);
  void LoneStillReport(const sFlowFrameJob& job);
  virtual void CheckSyncBufferQ();
  void StopOutputSync(std::uint64_t channel);

  const std::uint32_t flowIndex_;
  int dbgLevels_[3];  // the second gates the generation's command errors; the others are only stored
  std::uint16_t dropReportLevel_;
  std::uint64_t currentChannel_ = 0;  // it has output the latest frame, and is served last
  std::uint8_t runningMask_ = 0;
  bool syncOutEnabled_ = false;
  SemaphoreId trigger_;  // signalled while frame jobs wait
  CTypedPool<sFlowJobDescriptor> descriptorPool_;
  CTypedFifo<sFlowSyncRecord> syncRecQ_;
  CTypedFifo<sFlowStillSync> stillSyncQ_;

 private:
  void CmdPropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);
  void CmdMultiPassMultiStep(sChannelInfoBase& channel, const FlowCmd::MultiPassMultiStep& modes);
  void DebugLevelsSet(std::uint32_t value);
  void DropsReport(sChannelInfoBase& channel, std::uint32_t frameNumber, const CBuffer* metaData);
  void FrameReceive(sChannelInfoBase& channel, std::span<CBuffer*> buffers, const sFrameExtraInfo& info);
  void RetryIfDeferred(ePrepared result);
  void RetryLater();  // has the flow look again in about a frame's time
  void StillSyncReceive(std::uint64_t channel, std::span<CBuffer*> buffers, const sFrameExtraInfo& info);
  bool PreviewSyncProceed();
  bool StillSyncProceed();
  sFlowSyncRecord* CompletePartnerOf(const sFlowSyncRecord& still) const;
  bool DepthTakes(std::uint32_t channel) const;
  void SyncRecordDeliver(const sFlowSyncRecord& record, bool taken = true);
  void StillPairDeliver();

  static std::uint32_t msFlowCnt;

  sChannelInfoBase* channelInfo_[kChannelsMax] = {};
  CTypedPool<sFlowSyncRecord> syncRecPool_;
  CTypedPool<sFlowStillSync> stillSyncPool_;
  std::uint32_t syncPairIndex_ = 0;
  bool syncSkipNext_ = false;  // the first frame of the current pair was lost
  ResourceId cmdLock_;
  _clkblk* retryTimer_;
};
