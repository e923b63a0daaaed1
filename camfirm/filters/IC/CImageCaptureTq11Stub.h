#pragma once

#include "camfirm/bases/sAEMetaData.h"
#include "camfirm/filters/IC/CImageCaptureTq11.h"

class CImageCaptureWrapper;

// A camera of a pair. It has no task: whatever is sent to it goes to its wrapper, whose task calls its handlers.
class CImageCaptureTq11Stub : public CImageCaptureTq11 {
 public:
  CImageCaptureTq11Stub(const char* name, CObject* parent, int priority, std::uint64_t channel,
                        std::uint64_t sensorInterface, CImageCaptureWrapper* wrapper);

  int Start() override { return 0; }  // The wrapper's channel start and stop drive the camera.
  int Stop() override { return 0; }
  int Cmd(sCIOObjectCmd* command, int timeout) override;
  int Cmd(sCIOObjectCmd* command, SemaphoreId semaphore) override;
  void CmdRepost(sCIOObjectCmd* command, const sCIOObjectCmd& next) override;
  void CmdDeferringRequest() override;
  void CmdAcknowledge() override;

  // The channel is ignored: a camera has only its own.
  int BindInput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe) override;
  int BindOutput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe) override;
  int BindBufferPool(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CBufferPool* pool) override;
  int ChannelStart(std::uint64_t channel) override;
  int ChannelStop(std::uint64_t channel, int timeout) override;

  // What the pair asks the camera.
  using CImageCaptureTq11::AEUpdatesPending;
  bool IsStarted() const { return record_ != nullptr; }  // until its stop has ended
  bool IsInSession() const;                              // until it is asked to stop
  bool Streams() const { return record_ && devices_.sensor && devices_.sensor->IsStreaming(); }
  bool IsReadyToStart() const;
  bool MayRestart() const;  // No frame would be lost.
  bool IsSilent() const { return stream_.stalled; }
  bool HasUpdates() const { return exposure_.mainQueue.UpdateQueueSize() != 0; }
  bool Pauses() const { return Mode() == STREAMING_STANDBY || pause_.state == IcPauseState::kPaused; }
  bool IsPausing() const { return pause_.state != IcPauseState::kRunning; }  // from the request of a pause
  bool AwaitsFrame() const { return pause_.awaitsFrame; }                    // after a pause
  bool AwaitsSeriesContext() const;
  bool HasImage() const { return static_cast<bool>(buffers_.raw); }
  bool HasArmedFrameBegun() const { return frame_.preparedAtCount >= 0 && frame_.number > frame_.preparedAtCount; }
  bool IsFrameOverdue() const {  // once the frame timer has expired
    return timers_.framePurpose == eFrameTimer::Frame || timers_.framePurpose == eFrameTimer::Stop;
  }
  bool FiresInsertedPulse() const;
  std::uint32_t PulseExposure() const;  // Ticks; 0 unless the projector decides it.
  std::uint64_t Channel() const { return channel_; }
  const IcFrameState& Frame() const { return frame_; }
  const IcTimes& Times() const { return times_; }
  const IcStreamState& Stream() const { return stream_; }
  using CImageCaptureTq11::ExposureMicroseconds;
  using CImageCaptureTq11::ExposureTicks;
  using CImageCaptureTq11::FrameTimeoutMs;
  using CImageCaptureTq11::IsMainFlashNext;
  using CImageCaptureTq11::IsReplaying;
  using CImageCaptureTq11::IsStopping;
  using CImageCaptureTq11::Mode;
  using CImageCaptureTq11::SensorMode;
  using CImageCaptureTq11::SensorModeGet;
  using CImageCaptureTq11::Trigger;
  using CImageCaptureTq11::TriggerOf;

  // What the pair writes.
  IcPairState& PairState() { return pair_; }
  const IcPairState& PairState() const { return pair_; }
  sAEMetaData& PendingExposure() { return pendingExposure_; }
  using CImageCaptureTq11::FlashStatus;
  using CImageCaptureTq11::FrameRecord;

  // What it orders.
  using CImageCaptureTq11::StartStreaming;
  void StartStreamingSlave(std::uint32_t frameLength, std::uint32_t exposure, std::uint16_t gain) override;
  using CImageCaptureTq11::StartStreamingSlaveVUpdate;
  void SensorRenew();
  void ExposureCarryOver();                                     // The pair's next update goes on from the last frame.
  void Rearm() { SensorInterfaceGo(static_cast<int>(port_)); }  // for the frame that its sensor has broken off
  void PortSet(std::uint64_t port) { port_ = port; }
  void FrameTagRenew();                   // Writes the pair's tag into the records of the frames in work.
  std::uint32_t FrameLengthDue() const;   // Lines, once the queued updates are in force.
  std::uint16_t UpdateNumberDue() const;  // The number that its frames report then.
  bool IsFloodDue() const;                // Tells whether exposure's light is on then.
  void FrameLengthLimit(std::uint32_t lines);
  void ExposureFit(sAEMetaData& ae);  // Fits it to the sensor.
  void SeriesEnque(sAEMetaDataExt& series) { AeControl(channel_, &series, true); }
  void IrBracketEnque(sAEMetaData& bracket);
  void HostEventAppend(const sHostCaptureEvent& event, std::uint32_t value);
  void AEUpdateSplitAndEnque(sAEMetaData* ae, bool force, sUpdateUnit* leadMeta, std::uint32_t* flashExposure,
                             sUpdateUnit* strobeMeta) override;
  using CImageCaptureTq11::AEUpdateRepeatingIRVsize;
  using CImageCaptureTq11::FocusMoveFrameEnque;
  using CImageCaptureTq11::FrameAwait;
  using CImageCaptureTq11::MainFlashFrameSet;
  using CImageCaptureTq11::ProcessZoomUpdate;
  using CImageCaptureTq11::SignalFlashAFDone;
  void SensorBootAwait();  // Holds back the reply to the current command.
  void TriggersHandOver() { ownsTriggers_ = false; }

 protected:
  void InstallDevices() override;
  void CaptureDataStartExecute(std::uint32_t linkOffset, bool restart) override;
  void NewFrameProcessing(eStreamingMode mode) override;
  bool HasFrames() const override;
  bool IsFrameWanted() const override;
  bool HoldsUpdates() const override;
  const sAEMetaData* UpdateAwaitingPair() const override;
  static void UpdaetAEParameters(sAEMetaData* destination, const sAEMetaData* source);

  // While the pair is synchronised, exposure results wait here until the pair has matched them. Empty without flags.
  sAEMetaData pendingExposure_ = {};

 private:
  void ReadOutWindowProgram();

  CImageCaptureWrapper* const wrapper_;
  const std::uint64_t index_;
};
