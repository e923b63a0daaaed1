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

  // For the pair.
  bool IsStarted() const { return record_ != nullptr; }  // until its stop has ended
  bool IsInSession() const;                              // until it is asked to stop
  bool Streams() const { return record_ && devices_.sensor && devices_.sensor->IsStreaming(); }
  bool IsReadyToStart() const;
  bool MayRestart() const;  // No frame would be lost.
  bool HasArmedFrameBegun() const { return frame_.preparedAtCount >= 0 && frame_.number > frame_.preparedAtCount; }
  bool IsSilent() const { return stream_.stalled; }
  void Rearm() { SensorInterfaceGo(static_cast<int>(port_)); }  // for the frame that its sensor has broken off
  void AEUpdateSplitAndEnque(sAEMetaData* ae, bool force, sUpdateUnit* leadMeta, std::uint32_t* flashExposure,
                             sUpdateUnit* strobeMeta) override;
  void StartStreamingSlave(std::uint32_t frameLength, std::uint32_t exposure, std::uint16_t gain) override;
  bool IsFrameOverdue() const {  // once the frame timer has expired
    return timers_.framePurpose == eFrameTimer::Frame || timers_.framePurpose == eFrameTimer::Stop;
  }

 protected:
  friend class CImageCapturePair;

  void InstallDevices() override;
  void CaptureDataStartExecute(std::uint32_t linkOffset, bool restart) override;
  void NewFrameProcessing(eStreamingMode mode) override;
  bool HasFrames() const override;
  bool IsFrameWanted() const override;
  void SensorRenew();
  static void UpdaetAEParameters(sAEMetaData* destination, const sAEMetaData* source);

  // While the pair is synchronised, exposure results wait here until the pair has matched them. Empty without flags.
  sAEMetaData pendingExposure_ = {};

 private:
  void ReadOutWindowProgram();

  CImageCaptureWrapper* const wrapper_;
  const std::uint64_t index_;
};
