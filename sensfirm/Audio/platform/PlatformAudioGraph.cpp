#include "sensfirm/Audio/platform/PlatformAudioGraph.h"

#include "sensfirm/Audio/ports/MCARegisters.h"
#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/board/TargetConfig.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"

namespace {

constexpr std::uint32_t kThreadPriority = 17;
constexpr std::uint32_t kInputHandler = MVK_tag("in0 ");
constexpr StreamFormat kListenerFormat{MVK_tag("PCML"), 16000, 1, 2};

constexpr MVK_device window(std::uint64_t base) { return {nullptr, base, mca::kWindowBytes, 0}; }

struct PortWindows {
  constexpr explicit PortWindows(const mca::Windows& at)
      : port(window(at.port)), fifos{window(at.fifos[0]), window(at.fifos[1])} {}

  MVK_device port;
  MVK_device fifos[2];
};
constinit PortWindows ports[] = {PortWindows(mca::kWindows[0]), PortWindows(mca::kWindows[1])};
constinit MVK_device clocks = window(mca::kClockBase);

VorteXWQAudioMCA2Device::Wiring portWiring(std::uint32_t instance, MVK_shim_channel* receives,
                                           MVK_shim_channel* transmits) {
  constexpr std::uint32_t kLines[] = {18, 20};
  constexpr std::uint32_t kClockOffsets[] = {8, 12};
  return {.instance = instance,
          .interrupt = MVK_peripheral_interrupt(kLines[instance]),
          .port = &ports[instance].port,
          .clocks = &clocks,
          .clockOffset = kClockOffsets[instance],
          .shims = &_mvk_shim,
          .fifos = {&ports[instance].fifos[0], &ports[instance].fifos[1]},
          .rxShims = {receives},
          .txShims = {transmits}};
}

// Both amplifiers take 16-bit PCM on their first channel, and send back the voltage and the current of their load.
constexpr CS35L27AmpConfig kActuatorConfig{
    .mAmplifier = CS35L27Amp::kActuator,
    .mDefaultAudioInputSource = 0,
    .mDefaultPcmGain = 15,
    .mPcm = {},
    .mPdmGain = 0,
    .mPdm = {0, 0, 0, 1},
    .mMDSyncRxTxEnables = 0,
    .mRxBitWidth = 16,
    .mTxBitWidth = 16,
    .mRxChannelLocation = {0xa0},
    .mTxChannelConfig = {{kVoltageMonitorSource, 0x20}, {kCurrentMonitorSource, 0x30}},
    .mErrorVolumeSelection = 0};
constexpr CS35L27AmpConfig kBottomSpeakerConfig{
    .mAmplifier = CS35L27Amp::kBottomSpeaker,
    .mDefaultAudioInputSource = 0,
    .mDefaultPcmGain = 15,
    .mPcm = {0x7fd, 0, 0, 1},
    .mPdmGain = 0,
    .mPdm = {0, 0, 0, 1},
    .mMDSyncRxTxEnables = 0x19,
    .mRxBitWidth = 16,
    .mTxBitWidth = 16,
    .mRxChannelLocation = {},
    .mTxChannelConfig = {{kVoltageMonitorSource, 0x50}, {kCurrentMonitorSource, 0x60}},
    .mErrorVolumeSelection = 1};
constexpr CS35L27AmpVpbrConfig kActuatorBrownOut{CS35L27Amp::kActuator, {9, 8, 7}, {4, 7, 10, 15, 1, 7}};

constexpr CS35L27AmpClassGConfig classG(std::uint32_t amplifier) { return {amplifier, {10, 9, 0, 7}}; }

template <typename Record>
void configure(CS35L27Amp& amplifier, CS35L27ConfigId id, const Record& record) {
  amplifier.setAmpConfig(id, {reinterpret_cast<const std::uint8_t*>(&record), sizeof record});
}

}  // namespace

PlatformAudioGraph::PlatformAudioGraph()
    : runLoop_(RunLoop::create("audio", stack_, sizeof stack_, kThreadPriority)),
      sInputController(tables_.inputController, sInputControlNodeSet),
      history_(historyChannels_, {historyStorage_, kHistoryElementBytes, kHistoryElements}),
      mbx0(MVK_tag("mbx0"), tables_.mbx0, kMicrophoneFormat, kInputHandler, &history_),
      kest(MVK_tag("kest"), tables_.kest, kMicrophoneFormat, kListenerFormat, &listenerChannels_),
      rms(tables_.rms, kMicrophoneFormat),
      io0({.identifier = kInputHandler,
           .table = tables_.io0,
           .chain = &sInputController,
           .downstreamCount = 3,
           .buffer = inputBuffer_,
           .channelControl = &sInputController.channelControl,
           .mode = 1},
          kMicrophoneFormat, {.periodMs = 20, .mostCycles = 1}),
      mca0(MVK_tag("mca0"), tables_.mca0, &sInputController, {.downstream = 1, .upstream = 0},
           portWiring(0, &_mvk_shim_audio_rx, nullptr)),
      sPCMAssetManager(tables_.pcmAssetManager, sPCMAssetMemoryManager),
      actuatorAmp(CS35L27Amp::kActuator, tables_.actuatorAmp, {TargetConfig::kAmplifier, std::nullopt},
                  {.manager = &sPCMAssetManager, .resource = 0}),
      bottomSpeakerAmp(
          CS35L27Amp::kBottomSpeaker, tables_.bottomSpeakerAmp,
          {TargetConfig::kSecondAmplifier, TargetConfig::shared()->getSetting(TargetConfig::kSpeakerResetPin)}, {}),
      ampManager(tables_.ampManager, &actuatorAmp, &bottomSpeakerAmp),
      sHapticController(tables_.hapticController, sHapticControllerNodeSet),
      bhap(tables_.bhap, &sHapticController),
      io1(tables_.io1, &sHapticController, hapticBuffer_, &bhap),
      mca1(MVK_tag("mca1"), tables_.mca1, &sHapticController, {.downstream = 0, .upstream = 1},
           portWiring(1, nullptr, &_mvk_shim_audio_tx)) {
  const auto pick = [](ChannelMap& map, std::uint32_t channels) {
    map.configure(kMicrophoneFormat.frameBytes(), kListenerFormat.frameBytes(), channels,
                  kMicrophoneFormat.sampleBytes);
  };
  pick(historyChannels_, sInputController.channelControl.historyChannels);
  pick(listenerChannels_, sInputController.channelControl.listenerChannels);
}

AudioGraph::Parts PlatformAudioGraph::complete() {
  fillLists();
  mca0.feed(&io0);
  io0.feed(&kest);
  io0.feed(&rms);
  io0.feed(&mbx0);
  bhap.feed(&io1);
  io1.feed(&mca1);
  sHapticController.setButtonOutputNode(&io1);

  audioRequire(sPCMAssetMemoryManager.init(sAudioAssetMemoryBuffer) == VNX_ST_OK,
               "!(sPCMAssetMemoryManager.init(sAudioAssetMemoryBuffer, kAudioAssetMemoryBufferSize) == (0))");
  sPCMAssetManager.registerPropertyChangeNotificationFor(CS35L27Amp::kActuator, PCMResourceManager::kUpload);
  configureAmplifiers();
  return {&sGlobalNodeList, &sGlobalChains, runLoop_, &kest};
}

// The host addresses nodes by their place in the first list, and a chain powers its nodes in the order of its own.
void PlatformAudioGraph::fillLists() {
#define ADD(list, node) audioRequire(list.AddNode(&node), "!(" #list ".AddNode(&" #node "))")
  ADD(sGlobalNodeList, mca0);
  ADD(sGlobalNodeList, io0);
  ADD(sGlobalNodeList, mbx0);
  ADD(sGlobalNodeList, kest);
  ADD(sGlobalNodeList, rms);
  ADD(sGlobalNodeList, sInputController);
  ADD(sGlobalNodeList, bhap);
  ADD(sGlobalNodeList, io1);
  ADD(sGlobalNodeList, mca1);
  ADD(sGlobalNodeList, sHapticController);
  ADD(sGlobalNodeList, sPCMAssetManager);
  ADD(sGlobalNodeList, actuatorAmp);
  ADD(sGlobalNodeList, bottomSpeakerAmp);
  ADD(sGlobalNodeList, ampManager);

  ADD(sGlobalChains, sInputController);
  ADD(sGlobalChains, sHapticController);

  ADD(sInputControlNodeSet, io0);
  ADD(sInputControlNodeSet, mbx0);
  ADD(sInputControlNodeSet, rms);
  ADD(sInputControlNodeSet, kest);
  ADD(sInputControlNodeSet, mca0);

  ADD(sHapticControllerNodeSet, bhap);
  ADD(sHapticControllerNodeSet, io1);
  ADD(sHapticControllerNodeSet, mca1);
#undef ADD
}

void PlatformAudioGraph::configureAmplifiers() {
  configure(actuatorAmp, kAmpConfigId, kActuatorConfig);
  configure(actuatorAmp, kClassGConfigId, classG(CS35L27Amp::kActuator));
  configure(actuatorAmp, kVpbrConfigId, kActuatorBrownOut);
  configure(bottomSpeakerAmp, kAmpConfigId, kBottomSpeakerConfig);
  configure(bottomSpeakerAmp, kClassGConfigId, classG(CS35L27Amp::kBottomSpeaker));
}

PlatformAudioGraph& PlatformAudioGraph::shared() {
  static PlatformAudioGraph graph;
  return graph;
}

VnxService* Services::audio() {
  static VorteXWQAudioController controller(PlatformAudioGraph::shared());
  return &controller;
}
