#pragma once

#include <cstdint>

#include "camfirm/bases/sAFMetaData.h"
#include "camfirm/drivers/FOCUS/SoftLanding.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/service/LensRecords.h"
#include "interproc/HostMetaData.h"

class CAutoFocusDevice;
class CISPTimer;
class CLensCtrlDrv;
struct sMetaData;
struct sMotionDataMeta;

// A move that waits for the first frame that it does not blur.
struct sLCTimeSensitiveUpdate : sTimeSensitiveUpdate {
  std::uint64_t timeCode = 0;
  std::uint32_t settleUs = 0;
  std::uint32_t lineMarginUs = 0;  // until the exposure of the focus window begins
};

// Moves the focus lens of a camera whose capture filter does not do so itself. A hardware timer paces the steps of a
// move, and the frames' metadata tell from which frame on the new position holds. The lens is parked when the stream
// stops, and brought back when the next one starts.
//
// All of it runs in the lens controller's task, which waits while the lens parks. Operations return 0, or 1 and the
// reason in the log. A camera without a free timer gets each move in one step.
class CLensCtrlAfDrv : public CObject {
 public:
  // `stepSignal` is signalled when a step's time is over; then StepElapsed is due.
  CLensCtrlAfDrv(const char* name, CObject* parent, std::uint32_t channel, CLensCtrlDrv* lensCtrlDrv,
                 SemaphoreId stepSignal);
  ~CLensCtrlAfDrv() override;

  int Start();
  int FocusStart(CBuffer* metadata);  // with the stream's first frame
  bool IsFocusStarted() const { return afStarted_; }
  int PrepareToStop();
  int Stop();

  int AfControl(const sAFMetaData* control);
  int FocusPositionSet(std::uint32_t requestId, std::uint16_t position);
  int FocusGravityZOverride(bool enable, std::int16_t gravityZ);  // in 1/256 g
  int MotionDataProcess(const sMotionDataMeta* motion);
  void StepElapsed() { Post(eFocusEvent::Timer); }
  void VBlankProcessingSet(bool inVBlank, std::uint64_t time);  // false: a frame starts

  // For each frame, in this order. The driver keeps a reference on `metadata` until the next frame.
  int UpdateInternalMetaData(const CBuffer* frame, CBuffer* metadata);
  int UpdateHostMetaData(HostMetaData host) const;
  int CopyHostMetaData(HostMetaData copy, HostMetaData host) const;

  using CObject::Info;
  int Info() const override;
  std::uint64_t SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c, std::uint64_t d) override;

  // Switches that the lens controller's properties write.
  bool earlyCompletion = true;  // a move is complete when its time is over, even if it was given more frames
  bool fineStepEnable = true;
  bool reportLogicalPosition = false;
  bool multiStepRequest = false;  // the next result of auto-focus must not move the lens

 private:
  static constexpr std::uint32_t kUpdatesMax = 8;
  static const sCFSMElem icFSMDefinitionFocus[];

  template <auto Member>
  static int Action(void* driver) {
    (static_cast<CLensCtrlAfDrv*>(driver)->*Member)();
    return 0;
  }
  template <auto Member>
  static int Entry(void* driver, int) {
    return Action<Member>(driver);
  }

  void FocusRunTimeInit();
  void UpdatesDrop();
  void MetaDataRelease();
  void MetaDataStart(CBuffer* buffer, sMetaData* record);
  int FocusPositionUpdate(std::uint16_t target);
  int UpdateSubmit(const sLCTimeSensitiveUpdate& update);  // refuses it while eight others wait
  void ProcessAFSensitiveUpdate(sLCTimeSensitiveUpdate update);
  std::uint32_t BlurredFrames(sLCTimeSensitiveUpdate& update) const;
  bool SettlesInTime(const sLCTimeSensitiveUpdate& update) const;
  void UpdateAFDelayedList();
  void MoveReport(const sLCTimeSensitiveUpdate& update);
  void HelpPrint() const;

  // The moves: CLensCtrlAfMoves.cpp. StartMoveToPosition returns the time until the first step has settled in
  // microseconds, or 0 while the lens parks.
  std::uint32_t StartMoveToPosition(std::uint16_t target, bool park);
  sSoftLanding::Conditions MoveConditions() const;
  bool IsInStandby() const;
  eFocusState State() const;
  void Post(eFocusEvent event);
  void TimerEventAfter(std::uint64_t nanoseconds);
  bool IsParkOverdue() const;
  void NextStepRequest();
  void PositionReport(_sLenPositionZ::eKind kind, std::uint16_t from, std::uint16_t to, std::uint32_t delayUs) const;
  void StepTimerReturn();
  static void TimerISRCallBack(std::uint64_t periods, void* driver);
  void FSMFocusMovement2Next();
  void FSMFocusMovementDone();
  void FSMFocusMovement2ParkDone();
  void FSMFocusStandby2Inf();

  CLensCtrlDrv& lensCtrlDrv_;
  CAutoFocusDevice& focus_;
  const std::uint32_t channel_;
  const SemaphoreId stepSignal_;
  CFSM::Machine* focusFsm_;
  CISPTimer* stepTimer_ = nullptr;

  sSoftLanding move_;
  bool parkMove_ = false;
  std::uint32_t parkWaits_ = 0;
  std::uint16_t stopPosition_ = 0;  // where the lens stood when the stream stopped

  bool afStarted_ = false;
  bool multiStepActive_ = false;
  sLCTimeSensitiveUpdate delayed_[kUpdatesMax];  // oldest first
  std::uint32_t delayedCount_ = 0;
  std::uint16_t settleFramesLeft_ = 0;
  // The host's latest request, and the one whose position the lens has reached.
  std::uint32_t pendingPosition_ = sAFMetaData::kNoRequest;
  std::uint32_t reportedPosition_ = sAFMetaData::kNoRequest;

  CBufferRef metaDataBuffer_;
  sMetaData* metaData_ = nullptr;

  // Time codes.
  std::uint64_t frameStartTime_ = 0;
  std::uint64_t metaDataTime_ = 0;
  std::uint64_t updateTime_ = 0;
  std::uint32_t usPerFrame_ = 0;
  bool inVBlank_ = false;
};
