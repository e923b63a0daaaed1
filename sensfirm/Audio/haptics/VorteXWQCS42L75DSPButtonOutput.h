#pragma once

#include "sensfirm/Audio/graph/VorteXWQAudioIOHandler.h"
#include "sensfirm/Audio/haptics/GpioPin.h"
#include "sensfirm/Vnx/runloop/GpioRunLoopEventSource.h"
#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"

struct ButtonOutputProperties {
  enum : std::uint32_t {
    kHapticEngine = 202,  // a short form of kEngineRequest; reads as the level of the engine's line
    kLastPlayedTag = 300,
    kSignalFlag = 301,       // for the host only
    kUnfinishedPumps = 303,  // a write clears it
    kPowerUpTimeout = 304,   // microseconds, as the next
    kPowerDownTimeout = 305,
    kPowerUpTimeouts = 306,
    kOtherTimeouts = 307,
    kEngineUsers = 308,
    kPlayRequest = 309,     // then kIORunning plays it
    kPreWarmRequest = 310,  // then kPreWarmed carries it out
    kEngineRequest = 311,
  };
};

// The middle of the haptic path: it pumps an asset to the serial port, behind which the codec's haptic DSP sits. Three
// lines make the hand-shake with the codec. The first enables its haptic engine; the second asks it to get ready, which
// is what powering this node means; on the third it answers. A power change is pending until that answer has come, and
// a time-out resets the whole chain.
//
// Each request's callback is called once, after the lock is released: with success, or as busy, aborted or timed out.
// Only a power-up that fails outright calls it under the lock.
class VorteXWQCS42L75DSPButtonOutput final : public VorteXWQAudioIOHandler {
 public:
  VorteXWQCS42L75DSPButtonOutput(VorteXWQAudioPropertyTable& table, VorteXWQAudioChain* chain,
                                 std::span<std::uint8_t> buffer, VorteXWQAudioNode* assetNode);

  VnxStatus init(VorteXWQAudioController* provider, RunLoop* runLoop) override;
  VnxStatus start() override;
  VnxStatus stop() override;
  VnxStatus ready(RunLoop* runLoop) override;

  using VorteXWQAudioIOHandler::setProperty;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t size) override;
  CallbackBytes callbackBytes(std::uint32_t key) const override;

  void handleIOCompletion(VnxStatus status) override;
  void handlePowerEnableCompletion() override;
  void handlePowerDisableCompletion() override;
  void forceReset() override;

 private:
  static constexpr std::uint32_t kDefaultPowerUpTimeout = 10'000;  // microseconds
  static constexpr std::uint32_t kDefaultPowerDownTimeout = 100'000;

  // How the profiler is told that the codec has answered.
  enum Answer : std::uint32_t { kRoseLater = 1, kFellLater = 2, kRoseAtOnce = 3, kFellAtOnce = 4 };

  VnxStatus _setProperty(std::uint32_t key, const void* data, std::uint32_t size) override;
  VnxStatus store(std::uint32_t key, const void* data, std::uint32_t size);
  VnxStatus takeEngineRequest(std::uint32_t key, const void* data, std::uint32_t size);
  VnxStatus _processHapticEngineEnableRequest();
  VnxStatus takePreWarmRequest(const void* data, std::uint32_t size);
  VnxStatus takePlayRequest(const void* data, std::uint32_t size);
  VnxStatus changePower(const void* data, std::uint32_t size);
  VnxStatus changeIO(const void* data, std::uint32_t size);
  VnxStatus changeWholePath(std::uint32_t key, const void* data, std::uint32_t size);
  bool wantsAltOutputMode();

  bool _canPowerEnable() override;
  bool _canPowerDisable() override;
  bool _canStartIO() override;
  VnxStatus _powerUp(bool* pending) override;
  VnxStatus askCodecToWake(bool* pending);
  VnxStatus _powerDown(bool* pending) override;
  VnxStatus _startAudio(bool* pending) override;
  VnxStatus _stopAudio(bool* pending) override;
  VnxStatus checkPlayClient(AudioLog::Place place = {});
  bool awaitActiveLine();
  VnxStatus _processData();

  void _handleIOCompletion(VnxStatus status) override;
  void _handlePowerEnableCompletion() override;
  void _handlePowerDisableCompletion() override;
  void completePowerChange(std::uint32_t newState, AudioLog::Place place = {});
  void _forceReset() override;

  void watchActiveLine(std::uint32_t timeoutKey);
  void stopWatching();
  void drivePlayLine(bool high);
  void acknowledge(Answer answer);
  void tellChain(CompletionEvent event);
  void XWQHapticsActiveAction();
  void followActiveLine();
  void XWQHapticsActiveTimeout();

  HapticsEngineRequest mCurrentHapticsEngineRequest = {};
  HapticsPreWarmRequest mCurrentPreWarmAssetRequest = {};
  HapticsPlayRequest mCurrentPlayAssetRequest = {};
  CallbackQueue mCallbackQueue;
  VorteXWQAudioNode* const mAssetNode;

  const GpioPin sCLPEn;
  const GpioPin sXWQPlayHaptics{45};
  const GpioPin sXWQHapticsActive{46};
  GpioRunLoopEventSource mXWQHapticsActiveES;
  TimerRunLoopEventSource mXWQHapticsActiveTimeoutES;
  VnxServiceRow* mActuatorService = nullptr;  // on boards that have one
};
