#pragma once

#include "sensfirm/Audio/haptics/VorteXWQButtonHapticsManager.h"

// This board's haptic chain. Completion events go straight to its nodes, and their event sources run in the button's
// service if there is one, so that a click need not change threads.
class PlatformHapticController final : public VorteXWQButtonHapticsManager {
 public:
  PlatformHapticController(VorteXWQAudioPropertyTable& table, const NodeSet& nodes)
      : VorteXWQButtonHapticsManager(MVK_tag("hptc"), table, nodes) {}

  void handleCompletionEvent(CompletionEvent type, VnxStatus status) override;
  bool canChangePower(bool enable) override;
  bool hasAltEventSources() const override { return true; }
  VnxStatus enableAltEventSources() override;
  bool hasAltOutputChannels() const override { return true; }
  VnxStatus getAltOutputChIndex(std::uint32_t channel, std::uint32_t* index) const override;

 private:
  bool allowsApClientRequests() const override { return false; }
};
