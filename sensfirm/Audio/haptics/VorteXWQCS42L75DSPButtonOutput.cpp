// The button output's start-up, its requests and its pump.

#include "sensfirm/Audio/haptics/VorteXWQCS42L75DSPButtonOutput.h"

#include <algorithm>

#include "sensfirm/Audio/graph/VorteXWQAudioController.h"
#include "sensfirm/Audio/haptics/VorteXWQAudioButtonHaptics.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {
constexpr AudioLog kLog("VorteXWQCS42L75DSPButtonOutput");
using Key = ButtonOutputProperties;
using NodeKey = AudioNodeProperties;
}  // namespace

VorteXWQCS42L75DSPButtonOutput::VorteXWQCS42L75DSPButtonOutput(VorteXWQAudioPropertyTable& table,
                                                               VorteXWQAudioChain* chain,
                                                               std::span<std::uint8_t> buffer,
                                                               VorteXWQAudioNode* assetNode)
    : VorteXWQAudioIOHandler({.identifier = MVK_tag("buo "),
                              .type = MVK_tag("buto"),
                              .table = table,
                              .chain = chain,
                              .downstreamCount = 1,
                              .buffer = buffer,
                              .mode = 0}),
      mAssetNode(assetNode),
      sCLPEn{.pin = 28, .useCount = &table.define(Key::kEngineUsers).value, .settleMs = 1} {
  for (const std::uint32_t key :
       {Key::kLastPlayedTag, Key::kSignalFlag, Key::kUnfinishedPumps, Key::kPowerUpTimeouts, Key::kOtherTimeouts})
    table.define(key);
  table.define(Key::kPowerUpTimeout, kDefaultPowerUpTimeout);
  table.define(Key::kPowerDownTimeout, kDefaultPowerDownTimeout);
  table.defineData(Key::kPlayRequest, &mCurrentPlayAssetRequest);
  table.defineData(Key::kPreWarmRequest, &mCurrentPreWarmAssetRequest);
  table.defineData(Key::kEngineRequest, &mCurrentHapticsEngineRequest);
  mXWQHapticsActiveES.setPin(sXWQHapticsActive.pin);
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::init(VorteXWQAudioController* provider, RunLoop* runLoop) {
  if (!runLoop) return kLog.null("inRunLoop", VNX_ST_NO_RESOURCE);
  if (value(NodeKey::kDeviceDownstreamDeviceCount) != 1)
    return kLog.condition("1 == mPropertyTable[AudioNodeProperties::kDeviceDownstreamDeviceCount].value",
                          VNX_ST_UNSUPPORTED);
  AUDIO_PASS(checkAudioBuffer(kLog));
  if (!mAssetNode) return kLog.null("mAssetNode", VNX_ST_NO_RESOURCE);

  mXWQHapticsActiveES.init(methodAction<&VorteXWQCS42L75DSPButtonOutput::XWQHapticsActiveAction>, this);
  mXWQHapticsActiveTimeoutES.init(methodAction<&VorteXWQCS42L75DSPButtonOutput::XWQHapticsActiveTimeout>, this);
  value(NodeProperties::kAttachable) = 1;
  return kLog.call("super::init(inProvider, inRunLoop)", VorteXWQAudioIOHandler::init(provider, runLoop));
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::start() {
  return kLog.call("super::start()", VorteXWQAudioIOHandler::start());
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::stop() {
  stopWatching();
  return VNX_ST_OK;
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::ready(RunLoop* runLoop) {
  if (!getProvider()) return kLog.null("provider", VNX_ST_INTERNAL);
  if (!Vnx_service_find_by_name("arc", &mActuatorService))
    AUDIO_LOG("Vnx_service_find_by_name for 'arc' service failed");
  Vnx_service_broadcast(VNX_EVENT_HAPTICS_READY, 1, {}, {}, getProvider()->record());

  AUDIO_TRY(
      "Vnx_service_command(serviceRef, eventSource, (uintptr_t)&mXWQHapticsActiveES, sizeof(uintptr_t), "
      "(uintptr_t)NULL, 0)",
      placeEventSource(&mXWQHapticsActiveES, runLoop));
  AUDIO_TRY(
      "Vnx_service_command(serviceRef, eventSource, (uintptr_t)&mXWQHapticsActiveTimeoutES, sizeof(uintptr_t), "
      "(uintptr_t)NULL, 0)",
      placeEventSource(&mXWQHapticsActiveTimeoutES, runLoop));
  mXWQHapticsActiveES.triggerMode = MVK_GPIO_KEEP_PULL | MVK_GPIO_BOTH_EDGES;
  mXWQHapticsActiveES.tag = 1;
  return VorteXWQAudioIOHandler::ready(runLoop);
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  const VnxStatus status = VorteXWQAudioIOHandler::setProperty(key, data, size);
  mCallbackQueue.Drain();
  return status;
}

CallbackBytes VorteXWQCS42L75DSPButtonOutput::callbackBytes(std::uint32_t key) const {
  if (key == Key::kPlayRequest) return kPlayRequestCallback;
  return key == Key::kPreWarmRequest ? kPreWarmRequestCallback : CallbackBytes{};
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::_setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  switch (key) {
    case Key::kHapticEngine:
    case Key::kEngineRequest:
      return takeEngineRequest(key, data, size);
    case Key::kPreWarmRequest:
      return takePreWarmRequest(data, size);
    case Key::kPlayRequest:
      return takePlayRequest(data, size);
    case NodeKey::kPreWarmed:
      return changePower(data, size);
    case NodeKey::kIORunning:
      return changeIO(data, size);
    case Key::kUnfinishedPumps:
      value(key) = 0;
      return VNX_ST_OK;
    default:
      return VorteXWQAudioIOHandler::_setProperty(key, data, size);
  }
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::store(std::uint32_t key, const void* data, std::uint32_t size) {
  return kLog.call("super::_setProperty(inProperty, inPropertyData, inPropertySize)",
                   VorteXWQAudioIOHandler::_setProperty(key, data, size), "_setProperty");
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::takeEngineRequest(std::uint32_t key, const void* data, std::uint32_t size) {
  const AudioLog::Place place("_setProperty");
  if (key == Key::kEngineRequest) {
    if (size < sizeof mCurrentHapticsEngineRequest)
      return kLog.condition("sizeof(mCurrentHapticsEngineRequest) <= inPropertySize", VNX_ST_BAD_ARGUMENT, place);
    AUDIO_PASS(store(key, data, size));
  } else {
    if (size < sizeof(std::uint32_t))
      return kLog.condition("sizeof(uint32_t) <= inPropertySize", VNX_ST_BAD_ARGUMENT, place);
    mCurrentHapticsEngineRequest = {0, kClientTypeXWQ, firstWord(data, size) != 0, {}};
  }
  return kLog.call("_processHapticEngineEnableRequest()", _processHapticEngineEnableRequest(), place);
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::_processHapticEngineEnableRequest() {
  const HapticsEngineRequest& request = mCurrentHapticsEngineRequest;
  if (request.client != kClientTypeXWQ) return VNX_ST_OK;
  if (request.enable == 1)
    sCLPEn.set();
  else
    sCLPEn.clear();
  recordAudioEvent(AudioEvent::kHapticEngine, request.enable, 0, 0, state());
  value(Key::kHapticEngine) = sCLPEn.data();
  return VNX_ST_OK;
}

// A request replaces one that still waits for the codec.
VnxStatus VorteXWQCS42L75DSPButtonOutput::takePreWarmRequest(const void* data, std::uint32_t size) {
  const AudioLog::Place place("_setProperty");
  HapticsPreWarmRequest request;
  if (!Vnx_read(data, size, &request))
    return kLog.condition("sizeof(HapticsPreWarmRequest) <= inPropertySize", VNX_ST_BAD_ARGUMENT, place);
  if (!getChainControl()) return kLog.null("chainControl", VNX_ST_NO_RESOURCE, place);
  if (!getChainControl()->canChangePower(request.enable)) {
    kLog.expect(mCallbackQueue.Enqueue(&request, VNX_ST_BUSY), "mCallbackQueue.Enqueue(req, kQuarnReturnBusy)", place);
    return VNX_ST_BUSY;
  }
  if (mCurrentPreWarmAssetRequest.cb) stopWatching();
  kLog.expect(mCallbackQueue.finish(&mCurrentPreWarmAssetRequest, VNX_ST_ABORTED),
              "mCallbackQueue.Enqueue(&mCurrentPreWarmAssetRequest, kQuarnReturnAborted)", place);
  return store(Key::kPreWarmRequest, data, size);
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::takePlayRequest(const void* data, std::uint32_t size) {
  using AssetKey = VorteXWQButtonHapticsProperties;
  const AudioLog::Place place("_setProperty");
  if (!mAssetNode) return kLog.null("mAssetNode", VNX_ST_NO_RESOURCE, place);
  if (!getChainControl()) return kLog.null("chainControl", VNX_ST_NO_RESOURCE, place);
  if (!getChainControl()->canStartIO()) {
    HapticsPlayRequest refused = {};
    Vnx_read(data, size, &refused);
    kLog.expect(mCallbackQueue.finish(&refused, VNX_ST_BUSY), "mCallbackQueue.Enqueue(req, kQuarnReturnBusy)", place);
    return VNX_ST_BUSY;
  }
  // One is left only if it failed to start.
  kLog.expect(mCallbackQueue.finish(&mCurrentPlayAssetRequest, VNX_ST_ABORTED),
              "mCallbackQueue.Enqueue(&mCurrentPlayAssetRequest, kQuarnReturnAborted)", place);
  AUDIO_PASS(store(Key::kPlayRequest, data, size));
  AUDIO_PASS(kLog.call(
      "mAssetNode->setProperty(VorteXWQButtonHapticsProperties::kCurrentAsset, mCurrentPlayAssetRequest.asset)",
      mAssetNode->setProperty(AssetKey::kCurrentAsset, mCurrentPlayAssetRequest.asset), place));
  return kLog.call(
      "mAssetNode->setProperty(VorteXWQButtonHapticsProperties::kCurrentGain, "
      "static_cast<uint32_t>(mCurrentPlayAssetRequest.audioGain))",
      mAssetNode->setProperty(AssetKey::kCurrentGain, mCurrentPlayAssetRequest.audioGain), place);
}

// The neighbours change first.
VnxStatus VorteXWQCS42L75DSPButtonOutput::changeWholePath(std::uint32_t key, const void* data, std::uint32_t size) {
  AUDIO_PASS(propagate(key, data, size));
  return VorteXWQAudioIOHandler::_setProperty(key, data, size);
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::changePower(const void* data, std::uint32_t size) {
  const AudioLog::Place place("_setProperty");
  if (mCurrentPreWarmAssetRequest.client != kClientTypeXWQ)
    return kLog.condition("kClientTypeXWQ == mCurrentPreWarmAssetRequest.client", VNX_ST_INTERNAL, place);
  AUDIO_PASS(changeWholePath(NodeKey::kPreWarmed, data, size));
  if (!isPowerUpPending() && !isPowerDownPending())
    kLog.expect(mCallbackQueue.finish(&mCurrentPreWarmAssetRequest, VNX_ST_OK),
                "mCallbackQueue.Enqueue(&mCurrentPreWarmAssetRequest, ret)", place);
  return VNX_ST_OK;
}

VnxStatus VorteXWQCS42L75DSPButtonOutput::changeIO(const void* data, std::uint32_t size) {
  const AudioLog::Place place("_setProperty");
  if (mCurrentPlayAssetRequest.client != kClientTypeXWQ)
    return kLog.condition("kClientTypeXWQ == mCurrentPlayAssetRequest.client", VNX_ST_INTERNAL, place);
  if (size < sizeof(std::uint32_t))
    return kLog.condition("sizeof(uint32_t) <= inPropertySize", VNX_ST_BAD_ARGUMENT, place);
  if (const VnxStatus status = changeWholePath(NodeKey::kIORunning, data, size)) {
    // Neighbours that kept running would have the chain refuse every later request as busy.
    const std::uint32_t off = 0;
    propagate(NodeKey::kIORunning, &off, sizeof off);
    return status;
  }
  if (!firstWord(data, size)) return VNX_ST_OK;

  const bool isAlternate = wantsAltOutputMode();
  if (!getChainControl()) return kLog.null("chainControl", VNX_ST_NO_RESOURCE, place);
  getChainControl()->setAltOutputMode(isAlternate);
  kLog.call("_processData()", _processData(), place);
  return VNX_ST_OK;
}

bool VorteXWQCS42L75DSPButtonOutput::wantsAltOutputMode() {
  constexpr std::uint32_t kActuatorStates = 208;
  constexpr std::uint32_t kLowestActiveState = 2;
  constexpr std::uint32_t kUnknown = 0xffffffff;
  std::uint32_t states[4] = {kUnknown, kUnknown};
  if (mActuatorService) {
    std::uint32_t size = sizeof states;
    if (Vnx_service_get_property(mActuatorService, kActuatorStates, states, &size) != VNX_ST_OK) return false;
  }
  if (states[0] < kLowestActiveState || states[1] < kLowestActiveState) return false;
  recordAudioEvent(AudioEvent::kAltOutputMode, states[1], states[0]);
  return true;
}

// Moves the whole asset before it returns. It gives up when the port has had no room five times in a row.
VnxStatus VorteXWQCS42L75DSPButtonOutput::_processData() {
  constexpr std::uint32_t kFrameBytes = 4;
  constexpr std::uint32_t kMostIdlePasses = 5;
  constexpr std::int64_t kIdleMicroseconds = 125;
  VorteXWQAudioNode* const source = mUpstream.at(0);
  FrameBlock block{mAudioBuffer, 0, {}, false};

  for (std::uint32_t idlePasses = 0; source && !block.isEnd && idlePasses < kMostIdlePasses;) {
    ++value(NodeKey::kIOCycleCount);
    std::ranges::fill(mAudioBuffer, 0);
    block.frames = limitToDownstream(
        std::min<std::uint32_t>(source->getInputFramesAvailable(&block.isEnd), mAudioBuffer.size() / kFrameBytes));
    source->readInputFrames(mAudioBuffer, block.frames, &block.when);
    value(NodeKey::kBytesRead) += kFrameBytes * block.frames;
    for (VorteXWQAudioNode* sink : mDownstream) {
      sink->writeOutputFramesLocked(block);
      value(NodeKey::kBytesWritten) += kFrameBytes * block.frames;
    }
    idlePasses = block.frames ? 0 : idlePasses + 1;
    if (idlePasses) Vnx_sleep_us(kIdleMicroseconds);
  }
  if (block.isEnd) return VNX_ST_OK;

  ++value(Key::kUnfinishedPumps);
  const FrameBlock end{mAudioBuffer, 0, {Vnx_get_current_timestamp(), block.when.counter}, true};
  for (VorteXWQAudioNode* sink : mDownstream) sink->writeOutputFramesLocked(end);
  return VNX_ST_OK;
}
