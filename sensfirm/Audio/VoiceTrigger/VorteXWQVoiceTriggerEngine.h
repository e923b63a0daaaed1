#pragma once

#include "sensfirm/Audio/graph/SubPacket.h"
#include "sensfirm/Audio/nde/nde.h"
#include "sensfirm/Vnx/service/Vnx_status.h"

enum VoiceTriggerEventKind : std::int32_t {
  kTriggerTimeout = -1,
  kTriggerNone = 0,
  kTriggerEarly = 1,
  kTriggerFinal = 2,  // the only one that this engine reports
  kTriggerFinalV2 = 3,
};

// Where in the stream something lies.
struct VoiceTriggerSpan {
  std::int64_t timestamp;   // microseconds, of its first sample
  std::int64_t sampleTime;  // samples before it
  std::uint64_t length;     // samples from there to the end of what was processed
};

// What the host gets.
struct [[gnu::packed]] VoiceTriggerEvent {
  VoiceTriggerSpan keyword;
  std::uint32_t stateSize;
  std::uint8_t state[128];  // the engine's
};
static_assert(sizeof(VoiceTriggerEvent) == 156);

// The keyword detector as the controller sees it. It keeps a copy of the model, and relies on the controller's lock.
class VorteXWQVoiceTriggerEngine {
 public:
  struct Result {
    VoiceTriggerEventKind event;
    std::uint32_t score;  // the best candidate's, in negated thousandths
  };

  static VorteXWQVoiceTriggerEngine& Get();

  void setConfigurationBuffer(std::span<std::uint8_t> buffer) { mConfigurationBuffer = buffer; }

  // The model may be the configuration buffer itself. After a failure there is no model, also not the one before.
  VnxStatus Initialize(std::span<const std::uint8_t> model);
  VnxStatus Reset();
  // `span` says where the samples begin, and after a detection where the keyword does.
  VnxStatus Process(std::span<const std::int16_t> samples, VoiceTriggerSpan* span, Result* result);
  VnxStatus GetState(void* out, std::uint32_t* size) const;
  VnxStatus GetEvent(VoiceTriggerEventKind kind, const VoiceTriggerSpan& keyword, const VoiceTriggerEvent** event);

  // This engine needs nothing of the stream, has nothing to tell, and makes no early detections that could time out.
  VnxStatus SetAudioInfo(const KestilInfo&) { return VNX_ST_UNSUPPORTED; }
  std::uint32_t GetInfo() const { return 0; }
  std::uint32_t GetAutoShutoffMs() const { return 0; }

 private:
  NdeInstance* mNDEHandle = nullptr;
  NdeState mState = {};
  std::span<std::uint8_t> mConfigurationBuffer;
  VoiceTriggerEvent mEvent = {};
};
