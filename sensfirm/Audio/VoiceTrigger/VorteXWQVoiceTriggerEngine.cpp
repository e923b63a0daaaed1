#include "sensfirm/Audio/VoiceTrigger/VorteXWQVoiceTriggerEngine.h"

#include <algorithm>

#include "sensfirm/Audio/graph/AudioLog.h"
#include "sensfirm/Audio/nde/NdeMemory.h"
#include "sensfirm/Vnx/util/VnxData.h"

namespace {
constexpr AudioLog kLog("Source/interface/VorteXWQVoiceTriggerEngineZulmet", AudioLog::kVoiceTrigger);
constinit VorteXWQVoiceTriggerEngine engine;
}  // namespace

VorteXWQVoiceTriggerEngine& VorteXWQVoiceTriggerEngine::Get() { return engine; }

VnxStatus VorteXWQVoiceTriggerEngine::Initialize(std::span<const std::uint8_t> model) {
  if (!model.data()) return kLog.null("inBuffer", VNX_ST_BAD_ARGUMENT);
  if (model.empty()) return kLog.condition("!(0 == inBufferSize)", VNX_ST_BAD_ARGUMENT);
  if (model.size() > mConfigurationBuffer.size())
    return kLog.condition("!(inBufferSize > mConfigurationBufferSize)", VNX_ST_NO_RESOURCE);

  if (mNDEHandle) nde_destroy(mNDEHandle);
  if (model.data() != mConfigurationBuffer.data()) std::ranges::copy(model, mConfigurationBuffer.begin());
  std::ranges::fill(mConfigurationBuffer.subspan(model.size()), 0);
  mNDEHandle = nde_create(mConfigurationBuffer, model.size());
  return mNDEHandle ? VNX_ST_OK : kLog.null("mNDEHandle", VNX_ST_NO_RESOURCE);
}

VnxStatus VorteXWQVoiceTriggerEngine::Reset() {
  return nde_reset(mNDEHandle) == -1 ? kLog.condition("!(-1 == nde_reset(mNDEHandle))", VNX_ST_INTERNAL) : VNX_ST_OK;
}

VnxStatus VorteXWQVoiceTriggerEngine::Process(std::span<const std::int16_t> samples, VoiceTriggerSpan* span,
                                              Result* result) {
  constexpr std::uint64_t kSampleRate = 16000;  // Hz, of the microphone
  constexpr std::uint64_t kMicrosecondsPerSecond = 1'000'000;
  result->event = kTriggerNone;
  bool triggered = false;
  if (nde_process(mNDEHandle, samples.data(), static_cast<int>(samples.size()), &triggered, &mState) == -1)
    return kLog.condition(
        "!(-1 == nde_process(mNDEHandle, inData, static_cast<int>(inNSamples), &outTriggered, "
        "static_cast<void*>(&mState)))",
        VNX_ST_INTERNAL);
  result->score = nde_to_unsigned(mState.score * -1000);
  if (!triggered) return VNX_ST_OK;

  result->event = kTriggerFinal;
  span->length = mState.position - mState.start;
  span->sampleTime -= static_cast<std::int64_t>(span->length);
  span->timestamp -= static_cast<std::int64_t>(span->length * kMicrosecondsPerSecond / kSampleRate);
  return VNX_ST_OK;
}

VnxStatus VorteXWQVoiceTriggerEngine::GetState(void* out, std::uint32_t* size) const {
  if (Vnx_answer(out, size, mState) == VNX_ST_OK) return VNX_ST_OK;
  return kLog.condition("!(sizeof(mState) > inoutStateBufferSize)", VNX_ST_BAD_ARGUMENT);
}

VnxStatus VorteXWQVoiceTriggerEngine::GetEvent(VoiceTriggerEventKind kind, const VoiceTriggerSpan& keyword,
                                               const VoiceTriggerEvent** event) {
  if (kind != kTriggerFinal) return kLog.condition("inEventType == kTriggerFinal", VNX_ST_BAD_ARGUMENT);
  std::uint32_t size = sizeof mEvent.state;
  AUDIO_PASS(GetState(mEvent.state, &size));
  mEvent.keyword = keyword;
  mEvent.stateSize = size;
  *event = &mEvent;
  return VNX_ST_OK;
}
