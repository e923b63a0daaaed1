#pragma once

#include <array>

#include "sensfirm/Audio/VoiceTrigger/VorteXWQVoiceTriggerEngine.h"
#include "sensfirm/Audio/VoiceTrigger/VorteXWQVoiceTriggerMVKQueue.h"
#include "sensfirm/Audio/VoiceTrigger/VorteXWQVoiceTriggerTestHarness.h"
#include "sensfirm/Audio/graph/AudioLog.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_tag.h"

// Held by every entry into the controller for its whole run, so that a long detection delays commands and the audio
// thread.
class VorteXWQVoiceTriggerLock : MVK_lock_guard {
 public:
  VorteXWQVoiceTriggerLock() : MVK_lock_guard(&lock) {}

 private:
  static constinit inline MVK_lock lock;
};

// Listens for the keyword. The host loads a model and starts it; from then on the microphone's packets go through a
// queue to the engine, and each detection becomes a report. A reset stops it again and keeps the model.
class VorteXWQVoiceTriggerController {
 public:
  static constexpr AudioLog kLog{"Source/lib/VorteXWQVoiceTriggerController", AudioLog::kVoiceTrigger};

  enum Command : std::uint32_t { kPing = 0x20, kHello, kConfigure, kStart, kReset, kTest };

  enum State : std::uint32_t {
    kConstructed = MVK_tag("null"),
    kInitialised = MVK_tag("init"),
    kReady = MVK_tag("redy"),
    kConfigured = MVK_tag("cnfg"),
    kRunning = MVK_tag("runn"),
  };

  // All are words, and read-only.
  enum Property : std::uint32_t {
    kPropertyIdentifier,
    kPropertyState,
    kPropertyConfigBufferSize,
    kPropertyBytesPerSample,
    kPropertyChannelCount,
    kPropertySampleRate,
    kPropertyEarlyTriggerCount,
    kPropertyTriggerCount,
    kPropertyLastScore,
    kPropertyPacketCount,
    kPropertyByteCount,
    kPropertyThreadPriority,
    kPropertyThreadStackSize,
    kPropertyQueueDepth,
    kPropertyPendingBytes,
    kPropertyConfigBufferAddress,  // a model that is put there is loaded by an empty kConfigure
    kPropertyEngineInfo,
    kPropertyBytesSinceEarlyTrigger,
    kPropertyDroppedPackets,
    kPropertyDroppedBytes,
    kPropertyTimeoutCount,
    kProperties,
  };

  enum Report : std::uint16_t { kFinalReport = 197, kFinalV2Report = 198, kEarlyReport = 199, kTimeoutReport = 200 };
  using SendTrigger = VnxStatus (*)(void* context, Report code, const void* event, std::uint32_t size,
                                    std::uint32_t counter);

  VorteXWQVoiceTriggerController();

  void init() { mProperties[kPropertyState] = kInitialised; }
  VnxStatus start(SendTrigger sendTrigger, void* context);
  void systemReady(RunLoop* runLoop);
  VnxStatus setAudioInfo(const KestilInfo& info) { return VorteXWQVoiceTriggerEngine::Get().SetAudioInfo(info); }

  // These answer VNX_ST_UNSUPPORTED for what is not theirs.
  VnxStatus processCommand(std::uint32_t code, std::span<const std::uint8_t> input, void* out, std::uint32_t* length);
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* size);
  VnxStatus setProperty(std::uint32_t key);

  VnxStatus enqueue(const VoiceTriggerMessage& message);  // after start

 private:
  friend class VorteXWQVoiceTriggerTestHarness;

  std::uint32_t& state() { return mProperties[kPropertyState]; }
  VnxStatus _configure(std::span<const std::uint8_t> model);
  VnxStatus _start();
  VnxStatus _reset();

  void _processMsg(const VoiceTriggerMessage& message);
  VnxStatus processPacket(const VoiceTriggerMessage& message);
  VnxStatus _process(const VoiceTriggerMessage& message);
  void countDropped(const VoiceTriggerMessage& message);
  void countDone(std::uint32_t bytes);
  VnxStatus _handleEvents(VoiceTriggerEventKind kind, const VoiceTriggerSpan& keyword);
  VnxStatus _sendTriggerEvent(const VoiceTriggerSpan& keyword);
  VnxStatus _sendTriggerEventV2(const VoiceTriggerSpan& keyword);
  VnxStatus _sendEarlyTriggerEvent(const VoiceTriggerSpan& keyword);
  VnxStatus _sendTimeoutEvent(const VoiceTriggerSpan& keyword);
  VnxStatus _invokeTimeoutCB(const VoiceTriggerSpan& keyword);
  VnxStatus send(VoiceTriggerEventKind kind, const VoiceTriggerSpan& keyword, AudioLog::Place place = {});
  void shutOff();

  TimerRunLoopEventSource mAutoShutoffTimer;  // ends an early trigger that no final one follows
  std::array<std::uint32_t, kProperties> mProperties = {};
  SendTrigger mSendTrigger = nullptr;
  void* mSendContext = nullptr;
  VorteXWQVoiceTriggerMVKQueue* mQueue = nullptr;
  VorteXWQVoiceTriggerTestHarness mTestHarness{this};
};
