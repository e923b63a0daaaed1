#pragma once

#include "sensfirm/Audio/graph/VorteXWQAudioChain.h"

// A chain that takes the haptic requests of other services. It powers and starts its nodes itself, and resets all of
// them when a request fails. The outcome goes to the request's callback, at once or later. Requests of the host are
// completed without touching the hardware.
//
// The chain's keys show the current requests here, so the chain's own state has no property.
class VorteXWQHapticsManager : public VorteXWQAudioChain {
 public:
  enum Property : std::uint32_t { kEngineRequest = 200, kPreWarmRequest = 201, kPlayRequest = 202 };

  VorteXWQHapticsManager(std::uint32_t identifier, VorteXWQAudioPropertyTable& table, const NodeSet& nodes);

  virtual VnxStatus SignalDolvra(std::uint8_t /*enable*/) { return VNX_ST_UNSUPPORTED; }
  virtual VnxStatus EnableHaptics(const HapticsEngineRequest* request);
  virtual VnxStatus PreWarmEnable(const HapticsPreWarmRequest* request);
  virtual VnxStatus PlayAsset(const HapticsPlayRequest* request);

  CallbackBytes callbackBytes(std::uint32_t key) const override;
  void handleCompletionEvent(CompletionEvent type, VnxStatus status) override;

 protected:
  ~VorteXWQHapticsManager() = default;

 private:
  template <typename Request>
  VnxStatus serve(VnxStatus (VorteXWQHapticsManager::*operation)(const Request&), const Request* request,
                  AudioLog::Place place = {});

  VnxStatus _setProperty(std::uint32_t key, const void* data, std::uint32_t size) override;
  VnxStatus _enableHaptics(const HapticsEngineRequest& request);
  VnxStatus _preWarmEnable(const HapticsPreWarmRequest& request);
  VnxStatus changePower(const HapticsPreWarmRequest& request);
  VnxStatus _playAsset(const HapticsPlayRequest& request);
  VnxStatus startPlaying(const HapticsPlayRequest& request);
  void _handleCompletionEvent(CompletionEvent type, VnxStatus status) override;
  void completePowerChange(bool enable, VnxStatus status);

  CallbackQueue mCallbackQueue;
  HapticsEngineRequest mCurrentEngineRequest = {};
  HapticsPreWarmRequest mCurrentPreWarmRequest = {};
  HapticsPlayRequest mCurrentPlayRequest = {};
};
