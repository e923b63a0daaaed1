#include "camfirm/filters/IC/CImageCaptureTq11Stub.h"

#include <algorithm>
#include <iterator>

#include "camfirm/filters/IC/CImageCaptureWrapper.h"
#include "camfirm/filters/IC/CModulePower.h"

CImageCaptureTq11Stub::CImageCaptureTq11Stub(const char* name, CObject* parent, int priority, std::uint64_t channel,
                                             std::uint64_t sensorInterface, CImageCaptureWrapper* wrapper)
    : CImageCaptureTq11(name, parent, priority, channel, sensorInterface, false),
      wrapper_(wrapper),
      index_(wrapper->IndexOf(channel)) {
  commandHost_ = wrapper;
  lamps_ = &wrapper->Lamps();
  stream_.flags = 0;  // A camera of a pair does not restart on its own after a receiver error.
}

int CImageCaptureTq11Stub::Cmd(sCIOObjectCmd* command, int timeout) {
  CImageCaptureWrapper::CmdAddress(*command, index_);
  return wrapper_->Cmd(command, timeout);
}

int CImageCaptureTq11Stub::Cmd(sCIOObjectCmd* command, SemaphoreId semaphore) {
  CImageCaptureWrapper::CmdAddress(*command, index_);
  return wrapper_->Cmd(command, semaphore);
}

void CImageCaptureTq11Stub::CmdRepost(sCIOObjectCmd* command, const sCIOObjectCmd& next) {
  sCIOObjectCmd addressed = next;
  CImageCaptureWrapper::CmdAddress(addressed, index_);
  wrapper_->CmdRepost(command, addressed);
}

void CImageCaptureTq11Stub::CmdDeferringRequest() { wrapper_->CmdDeferringRequest(); }

void CImageCaptureTq11Stub::CmdAcknowledge() { wrapper_->CmdAcknowledge(); }

int CImageCaptureTq11Stub::BindInput(std::uint64_t, std::uint64_t port, std::uint64_t pin, CPipe* pipe) {
  return wrapper_->BindInput(index_, port, pin, pipe);
}

int CImageCaptureTq11Stub::BindOutput(std::uint64_t, std::uint64_t port, std::uint64_t pin, CPipe* pipe) {
  return wrapper_->BindOutput(index_, port, pin, pipe);
}

int CImageCaptureTq11Stub::BindBufferPool(std::uint64_t, std::uint64_t port, std::uint64_t pin, CBufferPool* pool) {
  return wrapper_->BindBufferPool(index_, port, pin, pool);
}

int CImageCaptureTq11Stub::ChannelStart(std::uint64_t) { return wrapper_->ChannelStart(index_); }

int CImageCaptureTq11Stub::ChannelStop(std::uint64_t, int timeout) { return wrapper_->ChannelStop(index_, timeout); }

// The pair has attached everything else.
void CImageCaptureTq11Stub::InstallDevices() { DmaInputInstall(); }

void CImageCaptureTq11Stub::AEUpdateSplitAndEnque(sAEMetaData* ae, bool force, sUpdateUnit* leadMeta,
                                                  std::uint32_t* flashExposure, sUpdateUnit* strobeMeta) {
  if (force || !wrapper_->QueuesExposures())
    CImageCaptureTq11::AEUpdateSplitAndEnque(ae, force, leadMeta, flashExposure, strobeMeta);
  else if (ae->updateFlags)
    pendingExposure_ = *ae;
}

bool CImageCaptureTq11Stub::IsInSession() const { return pair_.sessionActive && record_ && !IsStopping(); }

// A sensor that pauses is left alone.
bool CImageCaptureTq11Stub::IsReadyToStart() const {
  return IsInSession() && !Streams() && stream_.startTask.IsDone() && pause_.state == IcPauseState::kRunning;
}

// Its next frame is armed and has yet to begin. A stop waits for that frame, too, as does a pause that was asked for.
bool CImageCaptureTq11Stub::MayRestart() const {
  const bool needsFrame = IsInSession() || (fsm_.Get() == IC_STATE_STOPPING && !stream_.stalled);
  return needsFrame && stream_.startTask.IsDone() && pause_.state != IcPauseState::kPaused &&
         (!Streams() || frame_.preparedAtCount == frame_.count) && !CModulePower::IsOff(channel_, RAIL_SENSOR);
}

bool CImageCaptureTq11Stub::HasFrames() const { return CImageCaptureTq11::HasFrames() && wrapper_->HasFrames(index_); }

// Its sensor changes to the context for stills, and the frames of a series come only then.
bool CImageCaptureTq11Stub::AwaitsSeriesContext() const {
  if (context_.capture.bktCount == 0 || !Streams() || IsSilent() || Pauses()) return false;
  const bool changes = fsm_.Get() == IC_STATE_CONTEXT_SWITCH || fsm_.Get() == IC_STATE_WAIT_FRAME;
  return exposure_.captureRequest == IcExposureState::kCaptureWanted || (changes && contextsFsm_.Get() == kCtxFullRes);
}

// Such a pulse lights no frame of its own.
bool CImageCaptureTq11Stub::FiresInsertedPulse() const {
  constexpr std::uint32_t kProbeModeInterleaved = 1;
  const ic::ProjectorTable& table = projector_.table;
  return record_ && record_->projectorProbeMode == kProbeModeInterleaved && table &&
         (table.Current().flags & IRProjectorControl::kInserted);
}

std::uint32_t CImageCaptureTq11Stub::PulseExposure() const {
  return ProjectorDecidesExposure() ? ExposureTicks(initial_.exposureUs) : 0;
}

void CImageCaptureTq11Stub::FrameTagRenew() {
  for (const CBufferRef* buffer : {&buffers_.previousMetadata, &buffers_.outputMetadata}) {
    if (auto* record = BufferRecord<sMetaData>(*buffer)) {
      record->syncTag = pair_.syncTag;
      record->prevMS = pair_.prevMS;
    }
  }
}

std::uint32_t CImageCaptureTq11Stub::FrameLengthDue() const {
  std::uint32_t lines = devices_.sensor->TotalVGet();
  sUpdateEntry entry;
  for (std::uint32_t i = 0; exposure_.mainQueue.UpdatePeek(entry, i); ++i)
    if (const auto* length = entry.Get<sFrameLengthUnit>()) lines = length->totalVSize;
  return lines;
}

std::uint16_t CImageCaptureTq11Stub::UpdateNumberDue() const {
  std::uint16_t number = record_->ae.sequenceNumber;
  sUpdateEntry entry;
  for (std::uint32_t i = 0; exposure_.mainQueue.UpdatePeek(entry, i); ++i)
    if (const auto* meta = entry.Get<sFrameMetaUnit>()) number = meta->sequenceNumber;
  return number;
}

// A repeating pattern has light of its own.
bool CImageCaptureTq11Stub::IsFloodDue() const {
  if (!record_ || exposure_.irQueue.UpdateQueueSize() != 0) return false;
  std::uint32_t type = record_->ae.strobe.type;
  sUpdateEntry entry;
  for (std::uint32_t i = 0; exposure_.mainQueue.UpdatePeek(entry, i); ++i)
    if (const auto* meta = entry.Get<sFrameMetaUnit>(); meta && (meta->updateFlags & kAEUpdateStrobe))
      type = meta->strobe.type;
  return type == STROBE_FLOOD;
}

// Updates may queue for several frames. Until a shorter frame length is written, a sensor that follows misses the start
// of each second frame, so that can't wait. To be too short for a while does no harm.
void CImageCaptureTq11Stub::FrameLengthLimit(std::uint32_t lines) {
  const CImageCaptureMultiQ& queue = exposure_.mainQueue;
  sUpdateEntry entry;
  for (std::uint32_t i = 0; queue.UpdatePeek(entry, i); ++i) {
    if (auto* length = entry.Get<sFrameLengthUnit>()) length->totalVSize = std::min(length->totalVSize, lines);
    if (auto* meta = entry.Get<sFrameMetaUnit>()) meta->vFrameSize = std::min(meta->vFrameSize, lines);
  }
  if (lines < devices_.sensor->TotalVGet() && queue.UpdatePeek(entry)) entry.Set(sFrameLengthUnit{lines});
}

void CImageCaptureTq11Stub::ExposureFit(sAEMetaData& ae) {
  AdjustExposure(&ae, true);
  AdjustAEGains(&ae);
  ae.exposureTime = ExposureMicroseconds(ae.exposure);
}

// The first bracket takes the place of a frame of the repeating pattern.
void CImageCaptureTq11Stub::IrBracketEnque(sAEMetaData& bracket) {
  sUpdateUnit lead;
  sUpdateUnit last;
  std::uint32_t exposure = 0;
  SplitAEIRLeadingBKT(&lead, &exposure, &last);
  const auto ifFilled = [](sUpdateUnit& unit) { return unit.id == kUpdateUnitFrameMeta ? &unit : nullptr; };
  AEUpdateSplitAndEnque(&bracket, true, ifFilled(lead), exposure ? &exposure : nullptr, ifFilled(last));
}

void CImageCaptureTq11Stub::HostEventAppend(const sHostCaptureEvent& event, std::uint32_t value) {
  const std::uint32_t size = std::size(hostMeta_.events);
  hostMeta_.events[(hostMeta_.eventStart + hostMeta_.eventCount) % size] = event;
  if (hostMeta_.eventCount < size)
    ++hostMeta_.eventCount;
  else
    hostMeta_.eventStart = (hostMeta_.eventStart + 1) % size;
  hostMeta_.eventValue = value;
}

void CImageCaptureTq11Stub::SensorBootAwait() {
  if (module_.boot.IsRunning()) ReplyDefer(eIcReply::SensorBoot);
}

// The number must not fall back, or auto-exposure would wait for the newer one.
void CImageCaptureTq11Stub::ExposureCarryOver() {
  UpdaetAEParameters(&pendingExposure_, &record_->ae);
  pendingExposure_.sequenceNumber = static_cast<std::uint16_t>(exposure_.lastUpdateCounter);
}

void CImageCaptureTq11Stub::UpdaetAEParameters(sAEMetaData* destination, const sAEMetaData* source) {
  destination->exposure = source->exposure;
  destination->exposureTime = source->exposureTime;
  destination->vFrameSize = source->vFrameSize;
  destination->analogGain = source->analogGain;
  destination->sensorDigitalGain = source->sensorDigitalGain;
  destination->ispGain = source->ispGain;
  destination->rangeGain = source->rangeGain;
  destination->binningFactor = source->binningFactor;
  destination->hdrExposureRatio = source->hdrExposureRatio;
  destination->evMinusGain = source->evMinusGain;
}

void CImageCaptureTq11Stub::CaptureDataStartExecute(std::uint32_t linkOffset, bool restart) {
  CImageCaptureTq11::CaptureDataStartExecute(linkOffset, restart);
  UpdaetAEParameters(&pendingExposure_, &record_->ae);
  pendingExposure_.updateFlags = 0;
}

void CImageCaptureTq11Stub::StartStreamingSlave(std::uint32_t frameLength, std::uint32_t exposure, std::uint16_t gain) {
  SlaveSettingsRecord(frameLength, exposure, gain);
  UpdaetAEParameters(&pendingExposure_, &record_->ae);
  StartDeviceStreaming(frameLength, exposure, gain);
  StreamingBegin();
}

// A sensor takes another part in the synchronisation only when it has stopped and is programmed anew. The frame that is
// armed for it, its buffers and the lens stay as they are, and so does the exposure.
void CImageCaptureTq11Stub::SensorRenew() {
  const sCImageSensorConfig& mode = SensorMode();
  stream_.streaming = false;  // There is no frame whose end its registers would have to be written at.
  FrameTimerStop();
  SensorPrepare();
  ReceiverPrepare(mode);
  devices_.sensor->OutputSizeSet(mode.outputWidth, mode.outputHeight);
  if (UsesMipi()) MipiLinkStart(mode, stream_.startLinkOffset);
  SensorSettingsRenew();
}

// In step, the pair says which frames are waited for.
bool CImageCaptureTq11Stub::IsFrameWanted() const {
  return !wrapper_->QueuesExposures() && CImageCaptureTq11::IsFrameWanted();
}

bool CImageCaptureTq11Stub::HoldsUpdates() const { return wrapper_->HoldsUpdates(index_); }

const sAEMetaData* CImageCaptureTq11Stub::UpdateAwaitingPair() const {
  return wrapper_->QueuesExposures() && pendingExposure_.updateFlags ? &pendingExposure_ : nullptr;
}

// A camera that does not lead its pair delivers one frame in `skipInterval`, and any frame that the pair asks for.
void CImageCaptureTq11Stub::NewFrameProcessing(eStreamingMode mode) {
  pair_.frameDue = wrapper_->CaptureFrameDueGet(index_);
  const bool delivers = pair_.frameDue || (pair_.skipPhase == 0 && pair_.skipInterval != 0);
  CImageCaptureTq11::NewFrameProcessing(delivers ? mode : STREAMING_STANDBY);
  if (pair_.frameDue || IsFrameWanted()) pair_.skipPhase = 0;

  if (wrapper_->IsSynchronised()) ReadOutWindowProgram();
  devices_.sensor->UpdateQuietTime();
  if (++pair_.skipPhase >= pair_.skipInterval) pair_.skipPhase = 0;
}

// A synchronised sensor cannot leave a frame out, so it reads only a few lines of one that is not delivered.
void CImageCaptureTq11Stub::ReadOutWindowProgram() {
  constexpr std::uint16_t kSkippedFrameLines = 8;
  CImageSensor& sensor = *devices_.sensor;
  std::uint16_t offsetX, offsetY, cropX, cropY;
  sensor.ReadOutOffsetGet(&offsetX, &offsetY, CImageSensor::kCurrentConfig);
  sensor.SensorDigitalCropGet(&cropX, &cropY);
  if (pair_.skipPhase != 0) {
    devices_.sensorInterface->Enable(false, CSensorInterface::kSingleBank);
    sensor.ReadOutSizeSet(true, 0, stream_.outputSize.width - 1, offsetY, offsetY + kSkippedFrameLines - 1, false);
    return;
  }
  const sBTRect& window = geometry_.sifrWindow;
  const std::uint32_t x = window.x + offsetX;
  const std::uint32_t y = window.y + offsetY;
  sensor.ReadOutSizeSet(true, x - cropX, x + window.width - 1, y - cropY, y + window.height - 1, false);
}
