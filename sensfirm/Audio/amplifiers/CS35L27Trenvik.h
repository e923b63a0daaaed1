#pragma once

#include "sensfirm/Audio/amplifiers/CS35L27Amp.h"
#include "sensfirm/Audio/amplifiers/PCMResourceManager.h"
#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"

// An amplifier of this board. Timers of the audio run loop bring it up, and try again when that fails; the actuator's
// supply is switched on through the system management controller first. An amplifier with a resource manager loads its
// asset after the bring-up and after each upload, in small steps between which the run loop serves others.
class CS35L27Trenvik final : public CS35L27Amp {
 public:
  struct Waveform {
    PCMResourceManager* manager = nullptr;
    std::uint32_t resource = 0xffff;
  };

  CS35L27Trenvik(std::uint32_t identifier, VorteXWQAudioPropertyTable& table, Wiring wiring, Waveform waveform);

  VnxStatus init(VorteXWQAudioController* provider, RunLoop* runLoop) override;
  VnxStatus propertyChangeNotification(std::uint32_t owner, std::uint32_t key, const void* data,
                                       std::uint32_t size) override;

 private:
  // Words on their way into consecutive registers. Without data they are zeros.
  struct BulkWrite {
    std::uint32_t address;
    const std::uint8_t* data;
    std::uint32_t wordsLeft;
  };

  bool isActuator() { return getIdentifier() == kActuator; }
  VnxStatus _handleReadyInternal() override;

  void requestRemoteGPIO();
  void notifyRemoteGPIOCallback(VnxStatus status);
  void _handleHarwareInitTimeout();

  void requestLoad();
  void beginLoad();
  void _handleLoadMemoryPlaybackResourceTimeout();
  VnxStatus advanceLoad(std::uint32_t state);
  VnxStatus lockResource(const VorteXWQAudioPCMResource* resource);
  VnxStatus _processBulkRegisterAccess();
  void endLoad();

  DelayedRunLoopEventSource mRemoteGPIOTimer;
  DelayedRunLoopEventSource mHardwareInitTimer;
  DelayedRunLoopEventSource mLoadStartTimer;
  DelayedRunLoopEventSource mLoadTimer;
  MVK_lock
      mLoadLock;  // of mLoadStartTimer: uploads must not wait for the node's lock, whose holder may wait for theirs

  std::uint32_t mSupplyStep = 0;
  std::uint32_t mRemoteGPIORetries = 0;
  std::uint32_t mHardwareInitRetries = 0;

  PCMResourceManager* const mResourceManager;
  const std::uint32_t mMemoryPlaybackPCMResourceID;
  bool mHoldsResource = false;
  BulkWrite mBulkWrite = {};
};
