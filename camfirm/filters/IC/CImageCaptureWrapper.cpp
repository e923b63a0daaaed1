#include "camfirm/filters/IC/CImageCaptureWrapper.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "camfirm/bases/CaptureCommands.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/CDMADrv.h"
#include "camfirm/drivers/FE/CSensorInterface.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/drivers/MIPI/CMipiCsi2.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"
#include "camfirm/filters/IC/CImageCaptureTq11Stub.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureWrapper";

constexpr std::uint64_t kStackBytes = 16384;

// A camera's index replaces the channel at the start of a command. The few commands that have no channel carry it in
// the last word of their record, which they do not use.
std::uint32_t IndexOffset(std::int32_t code) {
  const bool hasChannel = code < ICCmd::StatusLEDBrightnessManSet::kCode || code > ICCmd::NVStorageInfoGet::kCode;
  return hasChannel ? 0 : sCIOObjectCmd::kPayloadMax - sizeof(std::uint64_t);
}

std::uint64_t CameraIndex(std::int32_t code, const void* payload) {
  std::uint64_t index;
  std::memcpy(&index, static_cast<const std::uint8_t*>(payload) + IndexOffset(code), sizeof index);
  return index;
}

// The wrapper's own commands. All others are for one camera.
template <std::int32_t code, typename Target>
struct PinBind {
  static constexpr std::int32_t kCode = code;
  std::uint64_t port{};
  std::uint64_t pin{};
  Target* target{};
};
using InputBind = PinBind<-75, CPipe>;
using BufferPoolBind = PinBind<-76, CBufferPool>;
using OutputBind = PinBind<-77, CPipe>;
using StartAwait = PlainCmd<-78>;
using SessionStatusGet = ValueCmd<-79, sCIspCmdMultiCamSessionStatus*>;

}  // namespace

CImageCaptureWrapper::CImageCaptureWrapper(const char* name, CObject* parent, int priority, std::uint64_t baseChannel,
                                           std::uint64_t cameras)
    : CMultiFilter(name, parent, priority, cameras, 0, 1, 0, kCICInputs, 0, 0),
      baseChannel_(baseChannel),
      cameraCount_(cameras) {
  FFW_ASSERT(cameras <= kCamerasMax);
  for (std::uint64_t i = 0; i < cameraCount_; ++i) {
    startDone_[i] = TriggerAcquire();
  }
}

CImageCaptureWrapper::~CImageCaptureWrapper() {
  for (std::uint64_t i = 0; i < cameraCount_; ++i)
    if (IsChannelStarted(i)) ChannelStop(i, kForEver);
  Stop();
  TearDown();
  for (std::uint64_t i = 0; i < cameraCount_; ++i) {
    TriggerReturn(startDone_[i]);
    delete std::exchange(cameras_[i], nullptr);
  }
}

int CImageCaptureWrapper::Run(bool) {
  InstallDevices();
  SemaphoreId triggers[kCamerasMax * IC_TRIGGER_COUNT];
  SemaphoreId* end = triggers;
  for (std::uint64_t i = 0; i < cameraCount_; ++i) {
    std::uint64_t count = 0;
    const SemaphoreId* own = CameraAt(i).TriggerSemaphoresGet(&count);
    end = std::copy_n(own, count, end);
  }
  if (Spawn(kStackBytes, end - triggers, triggers, true) != 0) return kFailed;
  for (std::uint64_t i = 0; i < cameraCount_; ++i) CameraAt(i).TriggersHandOver();
  Setup();
  Start();
  TracePoint(KTRACE_EVENT_IC_SETUP);
  return 0;
}

CImageCaptureTq11Stub& CImageCaptureWrapper::CameraAt(std::uint64_t index) const {
  FFW_ASSERT(Camera(index) != nullptr);
  return static_cast<CImageCaptureTq11Stub&>(*cameras_[index]);
}

void CImageCaptureWrapper::CameraInterfaceSelect(CImageCaptureTq6& camera, const cameraInterface& drivers) {
  camera.AttachDevice(DEVICE_BUS, drivers.bus);
  camera.AttachDevice(DEVICE_SENSOR_INTERFACE, drivers.sensorInterface);
  camera.AttachDevice(DEVICE_LPDP, drivers.lpdp);
  camera.AttachDevice(DEVICE_MIPI, drivers.mipi);
  camera.AttachDevice(DEVICE_DMA_IN, drivers.dmaIn);
  camera.AttachDevice(DEVICE_DMA_OUT, drivers.dmaOut);
  camera.AttachDevice(DEVICE_THUMBNAIL_DMA, drivers.thumbnailDma);
}

// For other tasks

void CImageCaptureWrapper::CmdAddress(sCIOObjectCmd& command, std::uint64_t index) {
  command.Set(IndexOffset(command.code), index);
}

int CImageCaptureWrapper::BindInput(std::uint64_t index, std::uint64_t port, std::uint64_t pin, CPipe* pipe) {
  return pin < kCICInputs ? CChannelCmd::Send(*this, index, InputBind{port, pin, pipe}) : kFailed;
}

int CImageCaptureWrapper::BindOutput(std::uint64_t index, std::uint64_t port, std::uint64_t pin, CPipe* pipe) {
  return CChannelCmd::Send(*this, index, OutputBind{port, pin, pipe});
}

int CImageCaptureWrapper::BindBufferPool(std::uint64_t index, std::uint64_t port, std::uint64_t pin,
                                         CBufferPool* pool) {
  return CChannelCmd::Send(*this, index, BufferPoolBind{port, pin, pool});
}

int CImageCaptureWrapper::ChannelStartAsync(std::uint64_t index) {
  if (!Camera(index)) return kFailed;
  CmdRepost(&startCommands_[index], FrameworkRecord(kChannelStart, {index, PinIndexGet(index, 0, 0), kCICInputs}));
  return 0;
}

int CImageCaptureWrapper::WaitForAsyncStartDone(std::uint64_t index) {
  return CChannelCmd::Send(*this, index, StartAwait{});
}

int CImageCaptureWrapper::CmdSessionStatusGet(sCIspCmdMultiCamSessionStatus* status) {
  return CChannelCmd::Send(*this, 0, SessionStatusGet{status});
}

// In the wrapper's task

int CImageCaptureWrapper::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity,
                                       void* data) {
  const std::uint64_t index = CameraIndex(code, data);
  CImageCaptureTq11Stub& camera = CameraAt(index);
  const CChannelCmd command(data);
  switch (code) {
    case InputBind::kCode: {
      const auto [port, pin, pipe] = command.Get<InputBind>();
      return Sources(PinIndexGet(index, port, pin), pipe);
    }
    case BufferPoolBind::kCode:
      return camera.BufferPool(command.Get<BufferPoolBind>().pin, command.Get<BufferPoolBind>().target);
    case OutputBind::kCode:
      return camera.Consumers(command.Get<OutputBind>().pin, command.Get<OutputBind>().target);
    case StartAwait::kCode:
      StartWait(index);
      return 0;
    case SessionStatusGet::kCode:
      SessionStatusAppend(*command.Get<SessionStatusGet>().value);
      return 0;
    case ICCmd::MultiCamZoomUpdate::kCode:
      ZoomUpdate(command.Get<ICCmd::MultiCamZoomUpdate>());
      return 0;
    default:
      return camera.CmdProcessor(code, length, replyCapacity, data);
  }
}

// The start was ahead of this command in the same mailbox, so its signal is there already or will never come.
void CImageCaptureWrapper::StartWait(std::uint64_t index) {
  KS_waitt(startDone_[index], 0);
  CameraAt(index).SensorBootAwait();
}

// Called once the camera's first frame has begun. Frames that begin together count as the same one, whichever camera's
// interrupt came first.
void CImageCaptureWrapper::SessionOffsetSet(CImageCaptureTq11Stub& camera) const {
  const CInterruptLock lock;
  camera.PairState().session.frameCount = camera.Frame().count;
  for (std::uint64_t i = 0; i < cameraCount_; ++i) {
    const CImageCaptureTq11Stub* other = &CameraAt(i);
    if (other == &camera || !other->PairState().sessionActive || other->Frame().count < 0) continue;
    const auto ticksAfter = static_cast<std::int64_t>(camera.Times().frameStart - other->Times().frameStart);
    const float framesAfter = Quotient(static_cast<float>(ticksAfter), static_cast<float>(camera.Frame().periodTicks));
    const std::int64_t othersNumber = std::int64_t{other->PairState().session.frameOffset} + other->Frame().count;
    camera.PairState().session.frameOffset =
        Saturate<std::uint32_t>(othersNumber + RoundAway(framesAfter) - camera.Frame().count);
  }
}

void CImageCaptureWrapper::SessionStatusAppend(sCIspCmdMultiCamSessionStatus& status) const {
  const CInterruptLock lock;
  for (std::uint64_t i = 0; i < cameraCount_; ++i) {
    const CImageCaptureTq11Stub* camera = &CameraAt(i);
    if (!camera->PairState().sessionActive || status.count == std::size(status.sessions)) continue;
    sCIspMultiCamSession& session = status.sessions[status.count++] = camera->PairState().session;
    if (session.frameCount >= 0) session.frameCount = camera->Frame().count;
  }
}

// Synchronised cameras must change their zoom on the same frame, so their records wait for a frame start.
void CImageCaptureWrapper::ZoomUpdate(const ICCmd::MultiCamZoomUpdate& command) {
  for (const sMultiCamZoomCmdParam& entry : std::span(command.entries, command.count)) {
    const std::uint64_t index = entry.channel - baseChannel_;
    if (!Camera(index)) continue;
    if (!IsSynchronised() || entry.zoom.fullUpdate)
      CameraAt(index).ProcessZoomUpdate(&entry.zoom);
    else
      pendingZoom_[index] = {true, entry.zoom};
  }
}

void CImageCaptureWrapper::ApplySynchronizedZoom() {
  for (std::uint64_t i = 0; i < cameraCount_; ++i)
    if (std::exchange(pendingZoom_[i].pending, false)) CameraAt(i).ProcessZoomUpdate(&pendingZoom_[i].zoom);
}

void CImageCaptureWrapper::ChannelStarted(std::uint64_t index) {
  TracePoint(KTRACE_EVENT_ICWRAPPER_CH_STARTED);
  CameraAt(index).SetupExecute();
  CameraAt(index).Started();
  KS_signal(startDone_[index]);
  for (std::uint64_t i = 0; i < cameraCount_; ++i)
    if (!IsChannelStarted(i)) return;
  AllChannelsReady();
}

void CImageCaptureWrapper::ChannelStopped(std::uint64_t index) {
  CameraAt(index).Stopped();
  CameraAt(index).TearDownExecute();
}

void CImageCaptureWrapper::BufferProcessor(std::uint64_t input, std::uint64_t count, CBuffer** buffers,
                                           std::uint64_t contextLength, void* context) {
  CameraAt(PinChannelGet(input)).BufferProcessor(input % kCICInputs, count, buffers, contextLength, context);
}

void CImageCaptureWrapper::DataProcessor(std::uint64_t input, std::uint64_t length, void* data) {
  CameraAt(PinChannelGet(input)).DataProcessor(input % kCICInputs, length, data);
}

int CImageCaptureWrapper::SignalProcessor(SemaphoreId semaphore) {
  int result = 0;
  for (std::uint64_t i = 0; i < cameraCount_; ++i) {
    CImageCaptureTq11Stub* camera = &CameraAt(i);
    result = camera->SignalProcessor(semaphore);
    if (result != 0) continue;
    if (semaphore == camera->Trigger(IC_TRIGGER_RISING_VSYNC) && camera->PairState().session.frameCount < 0)
      SessionOffsetSet(*camera);
    break;
  }
  return result;
}
