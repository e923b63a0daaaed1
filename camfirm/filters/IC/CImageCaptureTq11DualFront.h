#pragma once

#include "camfirm/filters/IC/CImageCapturePair.h"
#include "camfirm/filters/IC/UpdateUnit.h"

struct _clkblk;

// The front pair: the colour and the infrared camera. While they run in step, the infrared camera keeps its own
// exposure and takes only its frame period from the colour camera. A watchdog restarts it if its frames stop.
class CImageCaptureTq11DualFront : public CImageCapturePair {
 public:
  CImageCaptureTq11DualFront(const char* name, CObject* parent, int priority, std::uint64_t baseChannel,
                             std::uint64_t cameras);
  ~CImageCaptureTq11DualFront() override;

  void BufferProcessor(std::uint64_t input, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  int SignalProcessor(SemaphoreId semaphore) override;
  // A camera that stops ends this work, but not the mode, in which both start again.
  bool QueuesExposures() const override {
    return IsSynchronised() && master_.IsActive() && slavePart_ != eSlavePart::Alone;
  }

 protected:
  const char* CameraName(std::uint64_t index, const sConnectivity&) const override {
    return index == 0 ? "FrontRGB" : "FrontIR";
  }
  bool PropertyWrite(std::uint32_t index, std::uint32_t id, std::uint32_t& value) override;
  void SyncControl(std::uint32_t control) override;
  void SyncStop() override;
  void StepEnd() override;
  // Its first frame passes, so the pair waits for the one that is armed then.
  bool HasSlaveBegun() const override {
    return CImageCapturePair::HasSlaveBegun() && CameraAt(kSlave).HasArmedFrameBegun();
  }
  void FSMMasterSyncProcessFrame() override;

 private:
  static const sCFSMElem MasterFSMDefinition[];
  static const sCFSMElem SlaveFSMDefinition[];

  void TriggerSyncStart();
  bool SlaveSeriesTake(std::uint32_t index, CBuffer* result);
  void SlaveLightRest();
  int SignalRoute(SemaphoreId semaphore);
  void FSMMasterErrHandleRestart();
  void FSMMasterOvertakesSlave();
  void FSMSlaveErrorHandling(CameraSync&) {}

  int UnsyncedSignal(std::uint32_t index, SemaphoreId semaphore);
  int OnMasterFrameEnd();
  int OnMasterFrameDone();
  void MasterFrameFinish();
  int OnSlaveFrameEnd();
  int CameraSignal(std::uint32_t index, int trigger);
  void FrameStamp(std::uint32_t index);
  void MasterTagRenew();
  void WatchdogStart();
  void WatchdogTimerStart();
  void WatchdogStop();

  std::uint32_t MasterSlaveSynchronousUpdate();
  void SlaveStart();
  void SlaveUpdate();
  void OwnFrameLengthTake(const sAEMetaData& result);
  bool OwnResultTake(sAEMetaData& update, std::uint32_t masterLines) const;
  std::uint32_t SlaveFrameLength(std::uint32_t masterLines) const;
  void PreviewRestore(sAEMetaData& update, std::uint16_t bracketFlags) const;
  const EITUpdateParams* IrBracketsOf(const sAEMetaDataExt& request) const;
  void PulseExposureSet(sAEMetaData& update) const;
  void ProcessBracketingRequest(const sAEMetaDataExt& request);

  _clkblk* watchdog_ = nullptr;
  int masterFrameAtWatchdog_ = 0;  // The colour camera's frame count when the watchdog was last told of a frame.
};
