// From a packet of the microphone to a report for the host.

#include <algorithm>

#include "sensfirm/Audio/VoiceTrigger/VorteXWQVoiceTriggerController.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

using Controller = VorteXWQVoiceTriggerController;
constexpr const AudioLog& kLog = Controller::kLog;

// By the kind of event, from kTriggerTimeout on.
constexpr struct {
  Controller::Report code;
  Controller::Property counter;
  const char* fetch;
} kReports[] = {
    {Controller::kTimeoutReport, Controller::kPropertyTimeoutCount,
     "VorteXWQVoiceTriggerEngine::Get().GetEvent(kTriggerTimeout,inTimeStamp,inSampleCount,inTriggerLenFrames,event, "
     "eventSize)"},
    {},
    {Controller::kEarlyReport, Controller::kPropertyEarlyTriggerCount,
     "VorteXWQVoiceTriggerEngine::Get().GetEvent(kTriggerEarly,inTimeStamp,inSampleCount,inTriggerLenFrames,event, "
     "eventSize)"},
    {Controller::kFinalReport, Controller::kPropertyTriggerCount,
     "VorteXWQVoiceTriggerEngine::Get().GetEvent(kTriggerFinal,inTimeStamp,inSampleCount,inTriggerLenFrames,event, "
     "eventSize)"},
    {Controller::kFinalV2Report, Controller::kPropertyTriggerCount,
     "VorteXWQVoiceTriggerEngine::Get().GetEvent(kTriggerFinalV2,inTimeStamp,inSampleCount,inTriggerLenFrames,event, "
     "eventSize)"},
};

// The format takes the count, the sample time, the event's time, the present and the delay.
void logEvent(const char* format, std::uint32_t count, const VoiceTriggerSpan& keyword) {
  const auto now = static_cast<long long>(Vnx_get_current_timestamp());
  AUDIO_LOG(format, count, static_cast<long long>(keyword.sampleTime), static_cast<long long>(keyword.timestamp), now,
            now - keyword.timestamp);
}

std::uint32_t sampleBytes(std::uint64_t packetLength) {
  return packetLength - std::min(packetLength, sizeof(SubPacket));
}

}  // namespace

VnxStatus VorteXWQVoiceTriggerController::enqueue(const VoiceTriggerMessage& message) {
  const VorteXWQVoiceTriggerLock locked;
  const VnxStatus status = mQueue->send(message);
  if (status != VNX_ST_OK) {
    countDropped(message);
  } else if (state() == kRunning) {
    mProperties[kPropertyPendingBytes] += sampleBytes(message.length);
  }
  return status;
}

void VorteXWQVoiceTriggerController::_processMsg(const VoiceTriggerMessage& message) {
  const VnxStatus status = message.packet ? processPacket(message) : kLog.null("inMsg", VNX_ST_BAD_ARGUMENT);
  if (status != VNX_ST_OK)
    AUDIO_LOG("VTCntl::_processMsg(%p, %lu, %lld, %lld) {pck ty: 0x%x} -> 0x%x", message.packet, message.length,
              static_cast<long long>(message.timestamp), static_cast<long long>(message.sampleTime),
              message.packet ? message.packet->type : 0, status);
}

VnxStatus VorteXWQVoiceTriggerController::processPacket(const VoiceTriggerMessage& message) {
  const VorteXWQVoiceTriggerLock locked;
  const std::uint32_t type = message.packet->type;
  if (type != SubPacket::kAudioData && type != SubPacket::kRestart) {
    AUDIO_LOG("unsupported msg type: 0x%x", type);
    return VNX_ST_OK;
  }
  if (state() != kRunning) return VNX_ST_OK;
  if (type == SubPacket::kRestart) {
    AUDIO_PASS(_reset());
    return _start();
  }
  // The queue holds more messages than the audio path has packets, so a late one may find newer sound in its packet.
  if (message.packet->time == static_cast<std::uint64_t>(message.timestamp)) return _process(message);
  countDropped(message);
  countDone(sampleBytes(message.length));
  return VNX_ST_OK;
}

VnxStatus VorteXWQVoiceTriggerController::_process(const VoiceTriggerMessage& message) {
  const std::uint32_t bytes = sampleBytes(message.packet->totalLength);
  if (!bytes) return VNX_ST_BAD_ARGUMENT;
  ++mProperties[kPropertyPacketCount];
  mProperties[kPropertyByteCount] += bytes;
  mProperties[kPropertyBytesSinceEarlyTrigger] += bytes;

  const std::span samples(reinterpret_cast<const std::int16_t*>(message.packet->payload()),
                          bytes / (mProperties[kPropertyBytesPerSample] * mProperties[kPropertyChannelCount]));
  VoiceTriggerSpan span{message.timestamp, message.sampleTime, 0};
  VorteXWQVoiceTriggerEngine::Result result;
  AUDIO_TRY(
      "VorteXWQVoiceTriggerEngine::Get().Process(buffer, samplesIn, timeStamp, sampleTime, triggerFrameLen, "
      "fTriggerEvent, score)",
      VorteXWQVoiceTriggerEngine::Get().Process(samples, &span, &result));
  mProperties[kPropertyLastScore] = result.score;
  AUDIO_TRY("_handleEvents(fTriggerEvent,timeStamp, sampleTime, triggerFrameLen)", _handleEvents(result.event, span));
  countDone(bytes);
  return VNX_ST_OK;
}

void VorteXWQVoiceTriggerController::countDropped(const VoiceTriggerMessage& message) {
  ++mProperties[kPropertyDroppedPackets];
  mProperties[kPropertyDroppedBytes] += message.length;
}

// A packet that was queued before the start was never counted as pending.
void VorteXWQVoiceTriggerController::countDone(std::uint32_t bytes) {
  mProperties[kPropertyPendingBytes] -= std::min(bytes, mProperties[kPropertyPendingBytes]);
}

VnxStatus VorteXWQVoiceTriggerController::_handleEvents(VoiceTriggerEventKind kind, const VoiceTriggerSpan& keyword) {
  switch (kind) {
    case kTriggerNone:
      return VNX_ST_OK;
    case kTriggerFinal:
      return kLog.call("_sendTriggerEvent(inTimeStamp,inSampleCount,inTriggerLenFrames)", _sendTriggerEvent(keyword));
    case kTriggerFinalV2:
      AUDIO_TRY("_sendTriggerEventV2(inTimeStamp,inSampleCount,inTriggerLenFrames)", _sendTriggerEventV2(keyword));
      mAutoShutoffTimer.cancel();
      return VNX_ST_OK;
    case kTriggerEarly:
      AUDIO_TRY("_sendEarlyTriggerEvent(inTimeStamp,inSampleCount,inTriggerLenFrames)",
                _sendEarlyTriggerEvent(keyword));
      mProperties[kPropertyBytesSinceEarlyTrigger] = 0;
      mAutoShutoffTimer.arm();
      return VNX_ST_OK;
    case kTriggerTimeout:
      AUDIO_TRY("_sendTimeoutEvent(inTimeStamp,inSampleCount,inTriggerLenFrames)", _sendTimeoutEvent(keyword));
      mAutoShutoffTimer.cancel();
      return VNX_ST_OK;
  }
  return kLog.refusal(VNX_ST_BAD_ARGUMENT);
}

// The counters count attempts.
VnxStatus VorteXWQVoiceTriggerController::_sendTriggerEvent(const VoiceTriggerSpan& keyword) {
  logEvent(" VoiceTrig 'Hey Navro' event #%d st %lld, ts %lld, cur ts %lld, ts delta %lld",
           ++mProperties[kPropertyTriggerCount], keyword);
  return send(kTriggerFinal, keyword);
}

VnxStatus VorteXWQVoiceTriggerController::_sendTriggerEventV2(const VoiceTriggerSpan& keyword) {
  logEvent("VT 'Hey Navro' e: #%d st %lld, ts %lld, cur ts %lld, Δ %lld", ++mProperties[kPropertyTriggerCount],
           keyword);
  return send(kTriggerFinalV2, keyword);
}

VnxStatus VorteXWQVoiceTriggerController::_sendEarlyTriggerEvent(const VoiceTriggerSpan& keyword) {
  logEvent("VT early e: #%d st %lld, ts %lld, cur %lld, Δ %lld", ++mProperties[kPropertyEarlyTriggerCount], keyword);
  AUDIO_LOG("VT early: bytes: %u, since last: %u, dropped: %u ", mProperties[kPropertyByteCount],
            mProperties[kPropertyBytesSinceEarlyTrigger], mProperties[kPropertyDroppedBytes]);
  return send(kTriggerEarly, keyword);
}

VnxStatus VorteXWQVoiceTriggerController::_sendTimeoutEvent(const VoiceTriggerSpan& keyword) {
  logEvent("VT timeout e: #%d st %lld, ts %lld, cur %lld, Δ %lld", mProperties[kPropertyTimeoutCount], keyword);
  return kLog.call("_invokeTimeoutCB(inTimeStamp, inSampleCount, inTriggerLenFrames)", _invokeTimeoutCB(keyword));
}

VnxStatus VorteXWQVoiceTriggerController::_invokeTimeoutCB(const VoiceTriggerSpan& keyword) {
  ++mProperties[kPropertyTimeoutCount];
  return send(kTriggerTimeout, keyword);
}

VnxStatus VorteXWQVoiceTriggerController::send(VoiceTriggerEventKind kind, const VoiceTriggerSpan& keyword,
                                               AudioLog::Place place) {
  if (!mSendTrigger) return kLog.null("mSendTrigger", VNX_ST_NO_RESOURCE, place);
  const auto& report = kReports[kind - kTriggerTimeout];
  const VoiceTriggerEvent* event = nullptr;
  AUDIO_PASS(kLog.call(report.fetch, VorteXWQVoiceTriggerEngine::Get().GetEvent(kind, keyword, &event), place));
  return mSendTrigger(mSendContext, report.code, event, sizeof *event, mProperties[report.counter]);
}

void VorteXWQVoiceTriggerController::shutOff() {
  const VorteXWQVoiceTriggerLock locked;
  if (!mSendTrigger) return;
  AUDIO_LOG("VTCntl auto shutoff, timer expired @ %lld ", static_cast<long long>(Vnx_get_current_timestamp()));
  _invokeTimeoutCB({});
}
