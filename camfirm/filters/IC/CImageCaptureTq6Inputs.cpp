// What the algorithms send back.

#include <algorithm>
#include <cstring>

#include "camfirm/bases/ExposureMessages.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sLTMMetaDataBuffer.h"
#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/drivers/LensCtrlDrv/MotionSample.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/IcTime.h"
#include "camfirm/service/sMotionDataMeta.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6";

}  // namespace

void CImageCaptureTq6::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers,
                                       std::uint64_t contextLength, void* context) {
  const auto buffer = [&](std::uint64_t index) { return index < count ? buffers[index] : nullptr; };
  CBuffer* first = buffer(0);
  void* payload = first ? reinterpret_cast<void*>(first->address[0]) : nullptr;
  switch (pin % kCICInputs) {
    case CIC_INPUT_AE:
      ManualExposureEnd();
      if (payload) AeControl(channel_, payload, false);
      break;
    case CIC_INPUT_AF:
      if (payload) AfControl(channel_, payload);
      flashFsm_.PostIfActive(eFlashEvent::AFResult);
      break;
    case CIC_INPUT_AWB:
      AwbResultTake(first, buffer(1));
      break;
    case CIC_INPUT_REPROCESS:
      if (!first || !Pool(CIC_POOL_META)) break;
      if (!buffers_.outputMetadata) MetaBufferGet();
      if (stream_.streaming)
        RawImageProcessInPause(first, buffer(1), buffer(2));
      else
        RawImageProcess(first, buffers_.outputMetadata, buffer(1), buffer(2));
      MetaBufferGet();
      break;
    case CIC_INPUT_LSC:
      LscResultTake(first);
      break;
    case CIC_INPUT_LTM:
      buffers_.ltm = CBufferRef::Share(first);
      if (const auto* ltm = BufferRecord<sLTMMetaDataBuffer>(first)) frame_.ltmCounter = ltm->meta.sequence;
      break;
    case CIC_INPUT_SIDE_BUFFER:
      buffers_.sideBuffer = CBufferRef::Share(first);
      break;
    case CIC_INPUT_MOTION:
      MotionSampleTake(first);
      break;
    case CIC_INPUT_DEPTH_HIST:
      if (stream_.streaming) CLogger::Log("IC %s DHP buffer received: %p\n", Name(), first);
      break;
  }
  CICBase::BufferProcessor(pin, count, buffers, contextLength, context);
}

// A still that is being captured keeps its white balance.
void CImageCaptureTq6::AwbResultTake(CBuffer* result, CBuffer* hrLtmSetting) {
  const auto* awb = BufferRecord<sAWBMetaData>(result);
  if (!awb || !record_) return;
  // That of the main flash comes too late for its last frame, and would discolour the next. The still gets it from
  // algorithm control.
  if (awb->flashFrame && flash_.countdown <= 1) return;
  if (!record_->ae.bktValid && !record_->ae.bktStartsNext) {
    record_->awb = *awb;
    record_->awbMatched = 0;
  }
  std::ranges::copy(awb->gains, record_->wbGains);
  if (hrLtmSetting) buffers_.hrLtmSetting = CBufferRef::Share(hrLtmSetting);
  if (awb->flashSequenceDone) flashFsm_.Post(eFlashEvent::AWBResult);
  if (!IsMemoryInput() && devices_.sensor) devices_.sensor->UpdateHdrWB(awb->gains[0], awb->gains[3]);
}

// A message without a buffer asks for the current record to be passed on once more.
void CImageCaptureTq6::LscResultTake(CBuffer* result) {
  if (!stream_.streaming && fsm_.Get() == IC_STATE_IDLE) return;
  if (result) buffers_.lsc = CBufferRef::Share(result);
  const auto* shading = BufferRecord<sLensShadingMeta>(buffers_.lsc);
  if (!shading) return;
  frame_.lscCounter = shading->settingCounter;
  frame_.lscPending = true;
  if (record_) RecordShadingGainsFill(*record_);
}

void CImageCaptureTq6::MotionSampleTake(CBuffer* sample) {
  const auto* motion = BufferRecord<sMotionDataMeta>(sample);
  auto* section = HostMetaDataOf(buffers_.hostMetadata).Get<sCIspMetaDataSharedMotion>();
  if (!motion || !section || !hostMeta_.sections[kHostMetaMotion].enabled) return;
  errors_.motionPacket = section->packetErrors = motion->errors;
  const std::uint16_t count = section->count;
  if (count >= sCIspMetaDataSharedMotion::kSamplesMax) return;
  MotionMetaDataUpdate(motion, &section->samples[count]);
  section->count = count + 1;
}

void CImageCaptureTq6::DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) {
  std::array<std::uint32_t, 4> words = {};
  std::memcpy(words.data(), data, std::min(length, sizeof words));
  if (pin % kCICInputs == CIC_INPUT_AE) AeWordsTake(words);
  if (pin % kCICInputs == CIC_INPUT_PDE) PDESafetyUpdate(words[0], words[1], std::uint64_t{words[3]} << 32 | words[2]);
}

void CImageCaptureTq6::AeWordsTake(const std::array<std::uint32_t, 4>& words) {
  const std::uint32_t value = words[0] & ~kExposureMessageBits;
  switch (words[0] & kExposureMessageBits) {
    case EXPOSURE_MESSAGE_STREAMING:
      StreamPauseCommand(value != 0);
      break;
    case EXPOSURE_MESSAGE_PATTERN_END:
      AEUpdateCancelRepeatingIR();
      break;
    case EXPOSURE_MESSAGE_LIGHT_END:
      AeLightEnd();
      break;
    case EXPOSURE_MESSAGE_FIRST_SETTINGS:
      initial_.analogGain = projector_.initialGain = static_cast<std::uint16_t>(words[0]);
      projector_.initialStrobeType = words[0] >> 16 & 0xff;
      initial_.exposureUs = projector_.initialExposureUs = static_cast<std::uint16_t>(words[1]);
      initial_.frameRate = projector_.initialFrameRate = static_cast<std::uint16_t>(words[1] >> 16);
      initial_.projectorPattern = static_cast<std::int32_t>(words[2]);
      initial_.projectorModeCode = words[3] ? 6 : 3;
      break;
    case EXPOSURE_MESSAGE_SESSION:
      if (debug_.Traces(IcDebugState::kTarvek))
        CLogger::Print(" %s CIC_INPUT_AE Tarvek: %08x %08x\n", Name(), words[0], words[1]);
      if (words[1] == 0 && record_ && record_->tarvekSignal) {
        ProjectorTarvekSignal(value, 0, 0);
        projector_.radar.lastSignal = record_->tarvekSignal;
      } else {
        projector_.radar.pendingSignal = value;
      }
      break;
  }
}

// Bits 16-23 of `word` say that an object is too close to the projector, and bits 0-15 in which mode that was found.
// `time` is the time code of the detection.
void CImageCaptureTq6::PDESafetyUpdate(std::uint32_t word, std::uint32_t number, std::uint64_t time) {
  ProjectorSupervision& supervision = projector_.supervision;
  const auto tooClose = static_cast<std::uint8_t>(word >> 16);
  const auto mode = static_cast<std::uint16_t>(word);
  const bool isWatched = !supervision.Has(IcProjectorState::kDepthSupervisionOff);
  if (!isWatched || !tooClose) {
    if (isWatched && supervision.HazardGet().tooClose && LogsErrors())
      FFW_ERROR("%s: Object too close (no depth) cleared. md %x\n", Name(), mode);
    return supervision.DepthReport(0, mode, 0);
  }

  const std::uint64_t detectedUs = IspMicrosecondsGet() - IcMicroseconds(IspTimeCodeGet() - time);
  supervision.DepthReport(tooClose, mode, detectedUs);
  if (debug_.Traces(IcDebugState::kDepthSafety))
    CLogger::Print("PDESafe: %u, %llu %llu\n", number, IcPrintable(detectedUs),
                   IcPrintable(supervision.HazardGet().times.earliest));
  if (LogsErrors()) FFW_ERROR("%s: Object too close (no depth) detected #%d\n", Name(), number);
}

void CImageCaptureTq6::SignalFlashAFDone(std::uint8_t done) {
  flash_.afDone |= done;
  flashFsm_.PostIfActive(eFlashEvent::AFResult);
}

void CImageCaptureTq6::PendingControlFlush() {
  AFDelayedListFlush();
  focus_.framesUntilValid = 0;
  AEUpdatesFlush(false);
}
