#pragma once

#include "sensfirm/Audio/graph/VorteXWQAudioEventIO.h"
#include "sensfirm/Vnx/systick/SystickClient.h"

// Pumps at a fixed period for as long as it runs.
class VorteXWQAudioTimerEventIO final : public VorteXWQAudioEventIO {
 public:
  struct Pace {
    std::uint32_t periodMs;
    std::uint32_t mostCycles;  // buffers that one event may move
  };
  VorteXWQAudioTimerEventIO(const Setup& setup, const StreamFormat& format, Pace pace);

  VnxStatus init(VorteXWQAudioController* provider, RunLoop* runLoop) override;

 private:
  RunLoopEventSource* getEventSource() override { return &mTick; }
  VnxStatus _startAudio(bool* pending) override;
  VnxStatus _stopAudio(bool* pending) override;

  void eventEntry();
  bool transfer(bool* isEnd);

  const Pace mPace;
  std::uint32_t mWarningCountdown = 0;
  SystickClient mTick;
};
