#pragma once

#include <cstdint>
#include <span>

#include "camfirm/bases/sZoomParam.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"
#include "camfirm/filters/IC/FlashLamps.h"

class CDMADrv;
class CImageCaptureTq11Stub;
class CImageCaptureTq6;
class CLPDPTq11;
class CMipiCsi2;
class CSMBusController;
class CSensorInterface;
struct sCIspCmdMultiCamSessionStatus;
namespace ICCmd {
struct MultiCamZoomUpdate;
}

// The drivers through which one camera reaches its sensor and memory.
struct cameraInterface {
  CSMBusController* bus = nullptr;
  CMipiCsi2* mipi = nullptr;
  CLPDPTq11* lpdp = nullptr;
  CSensorInterface* sensorInterface = nullptr;
  CDMADrv* dmaOut = nullptr;
  CDMADrv* thumbnailDma = nullptr;
  CDMADrv* dmaIn = nullptr;
};

// Runs several capture filters in one task, so that they can be kept in step without locks. The cameras have no task of
// their own: their commands, buffers and triggers all pass through this object.
//
// A camera has a channel in the system and an index in its wrapper. Operations take the index unless they say
// otherwise; an index without a camera is a programming error.
class CImageCaptureWrapper : public CMultiFilter {
 public:
  static constexpr std::uint64_t kCamerasMax = 4;

  CImageCaptureWrapper(const char* name, CObject* parent, int priority, std::uint64_t baseChannel,
                       std::uint64_t cameras);
  ~CImageCaptureWrapper() override;

  // Creates the cameras and looks for their sensors, in the caller's task, and then starts the wrapper's task.
  virtual int Run(bool);
  CImageCaptureTq6* Camera(std::uint64_t index) const { return index < cameraCount_ ? cameras_[index] : nullptr; }

  // Sets a camera up in the background. The wait ends when its devices are discovered and its sensor has booted.
  virtual int ChannelStartAsync(std::uint64_t index);
  virtual int WaitForAsyncStartDone(std::uint64_t index);
  virtual void ChannelReset(std::uint64_t /*channel in the system*/) {}

  int BindInput(std::uint64_t index, std::uint64_t port, std::uint64_t pin, CPipe* pipe) override;
  int BindOutput(std::uint64_t index, std::uint64_t port, std::uint64_t pin, CPipe* pipe) override;
  int BindBufferPool(std::uint64_t index, std::uint64_t port, std::uint64_t pin, CBufferPool* pool) override;
  // Appends an entry for each camera that is in a session, as far as the record has room.
  int CmdSessionStatusGet(sCIspCmdMultiCamSessionStatus* status);

  // For the cameras.
  static void CmdAddress(sCIOObjectCmd& command, std::uint64_t index);  // Marks a command as one for that camera.
  virtual bool CaptureFrameDueGet(std::uint64_t /*index*/) { return false; }
  virtual bool HasFrames(std::uint64_t /*index*/) const { return true; }      // False while nothing drives its sensor.
  virtual bool HoldsUpdates(std::uint64_t /*index*/) const { return false; }  // They wait for another camera.
  bool IsSynchronised() const { return syncMode_ != 0; }
  // True while the wrapper's work for each frame queues the cameras' exposures, instead of each camera its own.
  virtual bool QueuesExposures() const { return IsSynchronised(); }
  FlashLamps& Lamps() { return lamps_; }
  std::uint64_t IndexOf(std::uint64_t channel) const { return channel - baseChannel_; }

  void ChannelStarted(std::uint64_t index) override;
  void ChannelStopped(std::uint64_t index) override;
  void BufferProcessor(std::uint64_t input, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  void DataProcessor(std::uint64_t input, std::uint64_t length, void* data) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  int SignalProcessor(SemaphoreId semaphore) override;

 protected:
  virtual void InstallDevices() = 0;  // Fills `cameras_`.
  virtual void AllChannelsReady() {}
  static void CameraInterfaceSelect(CImageCaptureTq6& camera, const cameraInterface& drivers);
  void ApplySynchronizedZoom();
  CImageCaptureTq11Stub& CameraAt(std::uint64_t index) const;

  const std::uint64_t baseChannel_;
  const std::uint64_t cameraCount_;
  CImageCaptureTq6* cameras_[kCamerasMax] = {};
  FlashLamps lamps_{cameras_};

  std::uint32_t syncState_ = 0;  // Counts synchronised frames.
  std::uint32_t syncMode_ = 0;   // Not 0 while the sensors are synchronised by hardware.
  CBufferRef pendingBracketing_;

  struct PendingZoom {
    bool pending = false;
    sZoomParam zoom = {};
  };
  PendingZoom pendingZoom_[kCamerasMax];  // Held until the leading camera's next frame start.

 private:
  void StartWait(std::uint64_t index);
  void SessionOffsetSet(CImageCaptureTq11Stub& camera) const;
  void SessionStatusAppend(sCIspCmdMultiCamSessionStatus& status) const;
  void ZoomUpdate(const ICCmd::MultiCamZoomUpdate& command);

  SemaphoreId startDone_[kCamerasMax] = {};
  sCIOObjectCmd startCommands_[kCamerasMax];  // They outlive ChannelStartAsync.
};
