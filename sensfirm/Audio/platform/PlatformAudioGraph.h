#pragma once

#include "sensfirm/Audio/amplifiers/CS35L27Trenvik.h"
#include "sensfirm/Audio/amplifiers/VorteXWQAudioAmpManager.h"
#include "sensfirm/Audio/graph/VorteXWQAudioController.h"
#include "sensfirm/Audio/graph/VorteXWQAudioMailbox.h"
#include "sensfirm/Audio/graph/VorteXWQAudioRMSDevice.h"
#include "sensfirm/Audio/graph/VorteXWQAudioTimerEventIO.h"
#include "sensfirm/Audio/graph/VorteXWQDataCallback.h"
#include "sensfirm/Audio/haptics/VorteXWQAudioButtonHaptics.h"
#include "sensfirm/Audio/haptics/VorteXWQCS42L75DSPButtonOutput.h"
#include "sensfirm/Audio/platform/InputChain.h"
#include "sensfirm/Audio/platform/PlatformHapticController.h"
#include "sensfirm/Audio/ports/VorteXWQAudioMCA2Device.h"

// The audio nodes of this board, with all their memory.
//
//   input chain 'chn0':    microphone port 'mca0' -> 'in0 ' -> listener 'kest', level meter 'rms ', mailbox 'mbx0'
//   haptic chain 'hptc':   assets 'bhap' -> button output 'buo ' -> codec port 'mca1'
//   beside them:           sounds 'pcmM' for the actuator's amplifier 'arc ', the speaker's 'btm ', their manager
//   'AmpM'
class PlatformAudioGraph final : public AudioGraph {
 public:
  static PlatformAudioGraph& shared();

  const char* name() const override { return "trenvik"; }
  Parts complete() override;
  VnxStatus SignalDolvra(std::uint8_t enable) override { return sHapticController.SignalDolvra(enable); }

  VorteXWQHapticsManager& haptics() { return sHapticController; }  // for the services that ask for clicks

 private:
  static constexpr std::size_t kAudioAssetMemoryBufferSize = 1024;
  static constexpr std::uint32_t kHistoryElementBytes = 128;
  static constexpr std::uint32_t kHistoryElements = 512;

  PlatformAudioGraph();
  void fillLists();
  void configureAmplifiers();

  alignas(16) std::uint8_t stack_[4096];
  RunLoop* const runLoop_;

  // Each is as large as its node needs.
  struct Tables {
    PropertySubscriberPool subscribers;
    SizedPropertyTable<48> mca0;
    SizedPropertyTable<27> io0;
    SizedPropertyTable<25> mbx0;
    SizedPropertyTable<26> kest;
    SizedPropertyTable<28> rms;
    SizedPropertyTable<7> inputController;
    SizedPropertyTable<44> bhap;
    SizedPropertyTable<39> io1;
    SizedPropertyTable<48> mca1;
    SizedPropertyTable<23> hapticController;
    SizedPropertyTable<11> pcmAssetManager{&subscribers};
    SizedPropertyTable<37> actuatorAmp;
    SizedPropertyTable<37> bottomSpeakerAmp;
    SizedPropertyTable<9> ampManager;
  } tables_;

  VorteXWQAudioChain::NodeSet sInputControlNodeSet;
  InputChain sInputController;
  ChannelMap historyChannels_;
  ChannelMap listenerChannels_;
  std::uint8_t historyStorage_[kHistoryElementBytes * kHistoryElements];
  VorteXWQAudioLocalCircularBuffer history_;
  VorteXWQAudioMailbox mbx0;
  VorteXWQDataCallback kest;
  VorteXWQAudioRMSDevice rms;
  alignas(std::uint32_t) std::uint8_t inputBuffer_[2304];
  VorteXWQAudioTimerEventIO io0;
  VorteXWQAudioMCA2Device mca0;

  std::uint8_t sAudioAssetMemoryBuffer[kAudioAssetMemoryBufferSize];
  PCMMemoryManager sPCMAssetMemoryManager;
  PCMResourceManager sPCMAssetManager;
  CS35L27Trenvik actuatorAmp;
  CS35L27Trenvik bottomSpeakerAmp;
  VorteXWQAudioAmpManager ampManager;

  VorteXWQAudioChain::NodeSet sHapticControllerNodeSet;
  PlatformHapticController sHapticController;
  VorteXWQAudioButtonHaptics bhap;
  alignas(std::uint32_t) std::uint8_t hapticBuffer_[2048];
  VorteXWQCS42L75DSPButtonOutput io1;
  VorteXWQAudioMCA2Device mca1;

  Nodes sGlobalNodeList;
  Chains sGlobalChains;
};
