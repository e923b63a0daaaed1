#pragma once

#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/filters/FESTAT/CFEStat.h"
#include "camfirm/filters/FESTAT/FEStatState.h"
#include "camfirm/protocol/CameraChannels.h"

class CFEStatsDrvTq11;
struct _clkblk;
struct _sROIInfoNode;
struct sROIInfo;
namespace festat {
struct Command;
}

// The statistics filter's frame cycle, windows and command handlers. The constructor starts no task, so that a proxy
// can derive from this class; a running filter calls Initialization.
//
// Capture sends each frame's buffer list before it arms the frame. The filter runs the commands that have queued up,
// programs the unit, and lets capture go on. It then hands each category of statistics to its algorithm as the
// interrupts report it, and releases the frame after the last. With alternating register banks, the next frame is
// programmed while the current one is measured. A stop waits for the frames in work, for 250 ms at most.
class CFEStatTq6 : public CFEStat {
 public:
  using CFEStat::CFEStat;
  ~CFEStatTq6() override;

  using CObject::Info;
  int Info() const override;
  void DMAInfo() const override;

  int SetupExecute() override;
  int TearDownExecute() override;
  void Started() override;
  void Stopped() override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  void DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  int SignalProcessor(SemaphoreId semaphore) override;

 protected:
  friend class CFEStat;  // its commands carry their handlers
  using FrameSlot = festat::FrameSlot;

  void Initialization();
  void Shutdown();  // for the subclass's destructor, while its hooks still exist

  // What a generation adds or replaces.
  virtual void MetaDataProcess(const FrameSlot& frame);
  virtual void MetaDataProcessAFBayerYFilter(const sMetaData& meta);
  virtual void InterruptsMask();
  virtual void InterruptsUnmask();
  virtual void StatHdrBufferFill();
  virtual void StatInterruptSelect() {}
  virtual void AEStatsProcess() {}
  virtual void AFStatsProcess() {}
  virtual void AWBStatsProcess() {}
  virtual void ConfigDenseAFTile(const sBTRegion& /*region*/, std::uint32_t /*bottomLimit*/) {}
  virtual void MapAFRoi2DenseAFTileGrid(std::uint32_t /*roi*/, sBTRegion /*region*/, std::uint32_t /*across*/,
                                        std::uint32_t /*down*/) {}
  virtual void DecimationProcess(const FrameSlot&) {}
  virtual void SetDefaultPreISPCrop(const sBTRect&) {}
  virtual void InputProcessPDP(const sMetaData&, const sFrameExtraInfo&) {}
  virtual void UpdateHostMetaAFWindow(const FrameSlot&) {}
  virtual void ConfigRTDMAs(const FrameSlot&) {}

  // The frame cycle.
  bool HasDenseGrid() const { return IsInRearPair(channel_); }
  bool IsLinked() const;
  void FramePost(eCFEStatOutput output, CBuffer* hostMetaData);
  CBuffer* SharedStatistics() const;
  void HistogramCaptureEnd(int result);

  // Windows.
  void ConfigAFWindow(std::uint32_t index, const sBTRect& window);
  void ConfigAWBWindow(std::uint32_t index, const sBTRect& window);
  sBTRegion GetAdjustedPreISPCropInput() const;  // the region of the focus tiles; empty without one
  void DenseGridUpdate(std::uint32_t roi = 0, const sBTRegion& window = {});

  // The newest faces of a channel, and the main one among them or null.
  bool FacesFetch(std::uint64_t channel);
  const sROIInfo* MainFace() const;

  // Regions.
  void ComponentRegionWrite(eCFEStatComponent component, const sBTRegion& region);
  void ThumbnailWrite(const sBTRect& request, sRectSize step);
  void ShadingGridWrite();
  void FPNSConfigWrite();
  void GeometryReport();
  void GeometryChanged();
  void StatHdrTileOffsetUpdate();

  CFEStatsDrvTq11* driver_ = nullptr;
  std::uint32_t unit_ = ~0u;  // which of the two statistics units, and of their sets of interrupts
  SemaphoreId triggers_[festat::kTriggers] = {};
  _FE_3A_Stats_Tq11* header_ = nullptr;  // the live configuration; each frame's buffer gets a copy
  std::uint32_t bufferSize_ = 0;
  eBankOpMode bankMode_ = BANK_OP_SINGLE;

  FrameSlot current_;
  festat::Progress progress_;
  std::uint32_t frameCount_ = 0;
  bool roleChanged_ = false;  // `statMS` differs from the frame before
  struct {
    std::uint32_t* histogram = nullptr;
    int* result = nullptr;
    SemaphoreId done = 0;
  } histogramCapture_;

  festat::Geometry geometry_;
  festat::ProgrammedGeometry programmed_;
  std::uint8_t pendingShiftX_ = 0;
  std::uint8_t pendingShiftY_ = 0;
  std::array<std::uint8_t, 2> tunedShifts_ = {};  // what the sensor's tuning wanted for the frame before
  bool shiftsChosen_ = false;                     // The controller has chosen since.
  sBTRect cropScale_;
  festat::Requests requests_;
  festat::Levels levels_;
  festat::Outputs outputConfig_;
  PDAF::Sensor phaseSensor_;
  bool rawAverage_ = false;

 private:
  enum eState : int;
  enum eEvent : int;
  struct Queues;
  struct Redirection;

  // The state machine.
  static const sCFSMElem statsFSMDefinition[];
  template <void (CFEStatTq6::*function)()>
  static int Action(void* filter);
  template <void (CFEStatTq6::*function)()>
  static int Entry(void* filter, int selfTransitions);
  void Post(eEvent event);
  void ResetPost();
  int State() const;
  bool IsStreaming() const;
  void Ready();
  void WaitForStats();
  void EventReset();
  void EventHwReset();
  void EventStart();
  void EventStopInReady();
  void EventStopping();
  void EventStop();
  void EventInputQueue();
  void InputProcess();
  void InputProcessNext();
  template <festat::eCategory category>
  void EventStatCollectedStopping();
  void LTMStatsProcess();
  void HDRStatsProcess();
  void TransfersStop();
  void EventAllStatCollected();
  void ProcessCompleted();
  void ProcessCompletedToNext();
  void FramesAbandon();
  void StopTimeout();

  // The queues.
  void EventCmd();
  void EventCmdStopped();
  bool CommandProcess();  // tells whether any command ran
  void CommandFree(festat::Command* command);
  void FlushCommandQueues();
  void InputsDrop();
  bool InputTake(FrameSlot& slot);

  // The programming of a frame.
  eDataSource MemorySource() const { return RawInputSource(unit_); }
  void BankSelect(const FrameSlot& frame);
  void InputProcessCommon(FrameSlot& frame);
  void HostSectionsFill(const FrameSlot& frame);
  void StatisticsAddressChoose(FrameSlot& frame);
  Redirection RawOutputProgram(FrameSlot& frame, sRectSize size);
  void SectionTransfersProgram(const FrameSlot& frame, const Redirection& redirection);
  void MemoryInputProgram(const FrameSlot& frame);
  void MemoryInputStart(const FrameSlot& frame);
  void ShadingProgram(const FrameSlot& frame);
  void ShadingWrite(const sCLSCConfig& config);
  void Route(const FrameSlot& frame);
  void MeasurementBegin();
  void OutputPrepare();
  void UpdateLocalHistogram();
  bool LinearisationProgram(const sMetaData& meta, bool bypass);

  // Windows.
  void WindowsProgram(const FrameSlot& frame);
  void AEAWBWindowWrite(std::uint32_t index, const sBTRegion& window, sFEStatsSize& headerSize);
  void AEAWBWindowSwitch(int index, bool enable, sFEStatsSize& headerSize);
  void AFWindowSwitch(std::uint32_t index, bool on);
  sBTRect AFWindowRead(std::uint32_t index) const;  // in input pixels
  sBTRegion AFWindowProgrammed(std::uint32_t index) const;
  void UpdateAFWindow(const sBTRect& window, std::uint32_t index);
  void ConfigAF4Floating(const sBTRect& window);
  void ConfigAFWindow4BracketCapture(const sMetaData& meta);
  void ValidateFloatingWindow();
  void DrawAFWindows(const sMetaData& meta);

  // Faces.
  std::uint64_t FaceSource() const;
  void UpdateAFFD(const sMetaData& meta);
  void ConfigAFWindow4FD(sMetaData& meta);
  void ProcessAWBFDInput(const sMetaData& meta);
  void ConfigAWBWindow4FD();

  // Handlers that several commands share.
  void CmdComponentEnable(eCFEStatComponent component, bool on);
  void CmdComponentRegionSet(eCFEStatComponent component, const sBTRect& request);
  void CmdTileIntervalSet(sRectSize tile);
  void CmdCropScaleWindowSet(const sBTRect& window);

  Queues* queues_ = nullptr;
  CFSM::Machine* fsm_ = nullptr;
  _clkblk* stopTimer_ = nullptr;
  _sROIInfoNode* faces_ = nullptr;         // room for a look-up
  festat::Command* newCommand_ = nullptr;  // the one that the state machine is being offered
  FrameSlot next_;
  eStreamingMode inputMode_ = STREAMING_OTF;
  bool firstFrame_ = true;
  bool afterStop_ = true;
  bool wasStatisticsMaster_ = false;
  bool cropScaleSet_ = false;
  bool localHistToHost_ = false;

  festat::FaceFocus faceFocus_;
  festat::FaceWhiteBalance faceWhiteBalance_;
  festat::FloatingWindow floating_;
  festat::BracketWindows bracket_;
  festat::Stages stages_;
  festat::ColourBase colourBase_;
  festat::FocusBase focusBase_;
};
