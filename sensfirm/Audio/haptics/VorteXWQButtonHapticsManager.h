#pragma once

#include "sensfirm/Audio/haptics/VorteXWQHapticsManager.h"

// The manager of a path with a button output, to which it leaves power, playing and completion. It takes no lock of its
// own.
class VorteXWQButtonHapticsManager : public VorteXWQHapticsManager {
 public:
  using VorteXWQHapticsManager::VorteXWQHapticsManager;

  void setButtonOutputNode(VorteXWQAudioNode* node) { mButtonOutputNode = node; }

  VnxStatus SignalDolvra(std::uint8_t enable) override;
  VnxStatus EnableHaptics(const HapticsEngineRequest* request) override;
  VnxStatus PreWarmEnable(const HapticsPreWarmRequest* request) override;
  VnxStatus PlayAsset(const HapticsPlayRequest* request) override;

 protected:
  ~VorteXWQButtonHapticsManager() = default;

  virtual bool allowsApClientRequests() const = 0;  // otherwise the host's requests succeed at once, and do nothing

 private:
  VnxStatus check(const void* request, AudioLog::Place place = {}) const;
  template <typename Request>
  VnxStatus submit(const Request& request, std::uint32_t requestKey, std::uint32_t triggerKey, std::uint32_t trigger);

  VorteXWQAudioNode* mButtonOutputNode = nullptr;
};
