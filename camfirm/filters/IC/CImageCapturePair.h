#pragma once

#include "camfirm/bases/sAEMetaData.h"
#include "camfirm/filters/IC/CIcMachine.h"
#include "camfirm/filters/IC/CImageCaptureTq11Stub.h"
#include "camfirm/filters/IC/CImageCaptureWrapper.h"

class CImageSensor;
struct sConnectivity;

// The states and events of a pair's machines. The rear pair uses only some of them. The numbers appear in logs.
enum eMasterState : int {
  kMasterIdle = 0,
  kMasterAwaitSlaveStart = 1,
  kMasterSyncing = 4,
  kMasterAwaitSlaveFrameEnd = 5,
  kMasterSlaveFrameEnded = 6,
  kMasterRecovering = 7,
};

enum eSlaveState : int {
  kSlaveIdle = 0,
  kSlaveSyncing = 4,
  kSlaveAwaitFirstSync = 6,
  kSlaveFrameEndEarly = 7,
  kSlaveMasterDone = 8,
  kSlaveOutOfStep = 9,
};

enum eSyncEvent : int {
  kSyncCaptureRequest = 0,
  kSyncMasterFrameDone = 2,
  kSyncMasterFrameStart = 3,
  kSyncSlaveEndedFirst = 6,
  kSyncSlaveEndedInOrder = 7,
  kSyncMasterFrameEndUnsynced = 8,
  kSyncSlaveFirstFrameStart = 9,
  kSyncRestart = 10,
  kSyncSlaveFrameEnd = 12,
  kSyncSlaveFrameStart = 13,
  kSyncSlaveRestarted = 15,
  kSyncMasterDone = 16,
  kSyncMasterDoneLate = 17,
  kSyncSlaveFrameEndUnsynced = 18,
  kSyncMasterExit = 19,
  kSyncSlaveExit = 20,
  kSyncHardwareStart = 21,
  kSyncWatchdog = 22,
};

// Whose frames the slave's sensor takes. It is programmed anew to take another part.
enum class eSlavePart {
  Off,         // The camera is stopped.
  Joining,     // It starts with the master's next frame, and the pair waits for its first one.
  InStep,      // It takes its frames from the master's.
  Alone,       // It has its own frames, since the master is off.
  Recovering,  // Its frames had stopped. It starts in step again, and nobody waits for it.
};

// What the rear and the front pair have in common: two cameras, wired as the board's connectivity records say, whose
// sensors can run in step.
//
// Camera 0's sensor then drives the frame sync, and the pair starts camera 1's at a frame end of camera 0. The
// reference camera delivers every frame, and the other one frame in its interval. Exposure results wait in their
// cameras until the master's frame end, where the pair queues both cameras' updates together.
class CImageCapturePair : public CImageCaptureWrapper {
 public:
  void ChannelReset(std::uint64_t channel) override;  // Channels of other wrappers are ignored.

  // Replace a camera's driver by one for another unit. A unit that does not exist leaves the camera without one.
  virtual void SelectSifInterface(std::uint64_t index, std::uint32_t sensorInterface);
  virtual void SelectMIPIInterface(std::uint64_t index, std::uint32_t receiver);

  using CObject::Info;
  int Info() const override;
  bool CaptureFrameDueGet(std::uint64_t index) override;
  bool HasFrames(std::uint64_t index) const override;
  void ChannelStopped(std::uint64_t index) override;
  void DataProcessor(std::uint64_t input, std::uint64_t length, void* data) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

 protected:
  static constexpr std::uint32_t kMaster = 0;
  static constexpr std::uint32_t kSlave = 1;
  static constexpr std::uint32_t kSyncMarginLines = 3;  // A slave must be ready before the next sync pulse.

  enum eSyncMode : std::uint32_t { kSyncOff = 0, kSyncMatched = 1, kSyncOwnRate = 2, kSyncCapture = 3 };
  // The values of PAIR_PROPERTY_SYNC_CONTROL.
  enum eSyncControl : std::uint32_t { kControlCapture = 1, kControlStop = 2, kControlStart = 3, kControlOwnRate = 4 };

  // One camera's part in a series or a flash of both.
  struct CameraSequence {
    std::uint64_t framesToCapture = 0;  // These are delivered regardless of the interval.
    bool captureRequested = false;
    bool captureDue = false;
    bool flashDue = false;  // The main flash lights the next frame.
    CBufferRef heldAe;      // A result that came while the synchronisation was ending.
  };

  // One camera's part in the synchronisation, and the context of its slave machine.
  struct CameraSync : CameraSequence {
    CImageCapturePair* pair = nullptr;
    std::uint32_t index = 0;
    CIcMachine<eSlaveState, eSyncEvent> fsm;
    bool aeUpdateRequested = false;
    std::uint32_t ownFrameLength = 0;  // What exposure control has chosen, in lines. The other camera may need more.
    float frameTime = 0;               // Microseconds.
  };

  CImageCapturePair(const char* name, CObject* parent, int priority, std::uint64_t baseChannel, std::uint64_t cameras,
                    const sCFSMElem* masterTable, const sCFSMElem* slaveTable);

  void InstallDevices() override;
  virtual const char* CameraName(std::uint64_t index, const sConnectivity& connectivity) const = 0;

  // Returns false if the camera is to get the property too, with the value as this leaves it.
  virtual bool PropertyWrite(std::uint32_t index, std::uint32_t id, std::uint32_t& value);
  virtual void SyncControl(std::uint32_t control);
  virtual void SyncStop();
  virtual void StepEnd() = 0;  // A camera is about to stop.
  virtual bool HasSlaveBegun() const;
  virtual void FSMMasterSyncProcessFrame() = 0;

  // Turn a member function of a pair into an action of the master machine, or of a slave machine.
  template <class Pair, auto Member>
  static int MasterAction(void* pair) {
    (static_cast<Pair*>(static_cast<CImageCapturePair*>(pair))->*Member)();
    return 0;
  }
  template <class Pair, auto Member>
  static int SlaveAction(void* context) {
    CameraSync& sync = *static_cast<CameraSync*>(context);
    (static_cast<Pair*>(sync.pair)->*Member)(sync);
    return 0;
  }
  void FSMMasterHWSyncTrigger();
  void FSMMasterCaptureFrame();
  void FSMMasterSyncingRising();
  void FSMMasterSyncExit();
  void FSMSlaveHWSyncTrigger(CameraSync& sync);
  void FSMSlaveFirstSyncingRising(CameraSync& sync) { FSMSlaveSyncingRising(sync); }
  void FSMSlaveSyncingRising(CameraSync& sync);
  void FSMSlaveSyncProcessFrame(CameraSync& sync);
  void FSMSlaveSyncExit(CameraSync& sync);

  CImageSensor* SensorOf(std::uint32_t index) const;
  bool Streams(std::uint32_t index) const;
  bool IsInSession(std::uint32_t index) const;
  bool IsSlaveReadyToStart() const { return Streams(kMaster) && CameraAt(kSlave).IsReadyToStart(); }
  bool AwaitsSlaveStart() const;
  bool SlaveFollows() const { return slavePart_ != eSlavePart::Off && slavePart_ != eSlavePart::Alone; }
  void SlavePartRenew(bool isLost = false);  // Called after each event. `isLost`: the slave's frames have stopped.
  void LeadRenew();                          // The same.
  virtual void LeadBegin() {}                // The host has chosen the camera that leads now.
  void SequenceEnd(std::uint32_t index);
  sAEMetaData& PendingExposure(std::uint32_t index) const;
  sAEMetaDataExt* PendingBrackets() const { return BufferRecord<sAEMetaDataExt>(pendingBracketing_); }
  static const EITUpdateParams* BracketListOf(const sAEMetaDataExt& request, std::uint64_t channel);

  void SyncStart(std::uint16_t defaultInterval);
  void SkipIntervalSet(std::uint32_t index, std::uint16_t interval);
  void SkipIntervalRestore(std::uint32_t index, std::uint16_t defaultInterval);
  bool AeResultIntercept(std::uint32_t index, CBuffer* result);  // Returns true if the camera is not to get it now.
  void CaptureRequestsCount();
  void CaptureDueUpdate(std::uint32_t leader);
  std::uint32_t Delivers(std::uint32_t index) const;  // Returns 1 if the camera delivers the next frame, else 0.
  std::uint32_t SyncWord(std::uint32_t cameras) const;
  void FlashShare(std::uint32_t from, bool lit);
  void FlashShareEnd(std::uint32_t index);
  void ExposureEnque(std::uint32_t index, sAEMetaData& ae);
  void BracketWorkPrepare(const sAEMetaData& request, std::uint32_t slave);
  void PendingUpdatesDrop();
  bool SlaveWaitsForMaster(std::uint32_t index) const;
  void FrameTimeoutReport(std::uint32_t index) const;

  CIcMachine<eMasterState, eSyncEvent> master_;
  CameraSync sync_[2];
  std::uint32_t reference_ = 0;  // The camera that the host has chosen to lead.
  // The one whose exposure leads, and whose frames are the preview. Only LeadRenew writes it.
  std::uint32_t lead_ = 0;
  eSlavePart slavePart_ = eSlavePart::Off;  // Only SlavePartRenew writes it.
  std::uint64_t framesPerRequest_ = 0;
  bool longExposure_ = false;
  std::uint32_t bracketingCamera_ = kMaster;  // Its exposure control has made the pending series.

  // Scratch records for a bracket entry of the slave and of the leader.
  sAEMetaData slaveWork_ = {};
  sAEMetaData leaderWork_ = {};

 private:
  void CameraInstall(std::uint64_t index);
  bool PropertyRead(std::uint32_t id, std::uint32_t& value) const;
  int CommandServe(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data);
  int CaptureStop(std::uint64_t index);
  void SlaveRestart();
  void CaptureCountdown(CameraSync& sync);
  void SyncLeave(CameraSync& sync);

  cameraInterface interfaces_[kCamerasMax];
};
