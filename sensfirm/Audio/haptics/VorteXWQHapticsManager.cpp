#include "sensfirm/Audio/haptics/VorteXWQHapticsManager.h"

#include "sensfirm/Audio/graph/VorteXWQAudioIOHandler.h"
#include "sensfirm/Audio/haptics/VorteXWQAudioButtonHaptics.h"

namespace {

constexpr AudioLog kLog("VorteXWQHapticsManager");
constexpr char kQueuesSuccess[] = "mCallbackQueue.Enqueue(inRequest, kQuarnReturnSuccess)";
constexpr char kQueuesBusy[] = "mCallbackQueue.Enqueue(inRequest, kQuarnReturnBusy)";

const char* clientName(std::uint32_t client) { return client == kClientTypeXWQ ? "xwq" : "ap"; }

}  // namespace

VorteXWQHapticsManager::VorteXWQHapticsManager(std::uint32_t identifier, VorteXWQAudioPropertyTable& table,
                                               const NodeSet& nodes)
    : VorteXWQAudioChain(identifier, table, nodes) {
  table.defineData(kEngineRequest, &mCurrentEngineRequest);
  table.defineData(kPreWarmRequest, &mCurrentPreWarmRequest);
  table.defineData(kPlayRequest, &mCurrentPlayRequest);
}

CallbackBytes VorteXWQHapticsManager::callbackBytes(std::uint32_t key) const {
  if (key == kPlayRequest) return kPlayRequestCallback;
  return key == kPreWarmRequest ? kPreWarmRequestCallback : CallbackBytes{};
}

// Past the chain, which would take kPlayRequest for a power request.
VnxStatus VorteXWQHapticsManager::_setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  return VorteXWQAudioNodeBase::_setProperty(key, data, size);
}

template <typename Request>
VnxStatus VorteXWQHapticsManager::serve(VnxStatus (VorteXWQHapticsManager::*operation)(const Request&),
                                        const Request* request, AudioLog::Place place) {
  if (!request) return kLog.null("inRequest", VNX_ST_BAD_ARGUMENT, place);
  const VnxStatus status = locked([&] { return (this->*operation)(*request); });
  mCallbackQueue.Drain();
  return status;
}

VnxStatus VorteXWQHapticsManager::EnableHaptics(const HapticsEngineRequest* request) {
  return serve(&VorteXWQHapticsManager::_enableHaptics, request);
}

VnxStatus VorteXWQHapticsManager::PreWarmEnable(const HapticsPreWarmRequest* request) {
  return serve(&VorteXWQHapticsManager::_preWarmEnable, request);
}

VnxStatus VorteXWQHapticsManager::PlayAsset(const HapticsPlayRequest* request) {
  return serve(&VorteXWQHapticsManager::_playAsset, request);
}

VnxStatus VorteXWQHapticsManager::_enableHaptics(const HapticsEngineRequest& request) {
  if (request.client != kClientTypeXWQ) return VNX_ST_OK;
  enableNodes(request.enable);
  return _setProperty(kEngineRequest, &request, sizeof request);
}

VnxStatus VorteXWQHapticsManager::_preWarmEnable(const HapticsPreWarmRequest& request) {
  if (request.client == kClientTypeAP) {
    kLog.expect(mCallbackQueue.Enqueue(&request, VNX_ST_OK), kQueuesSuccess);
    return VNX_ST_OK;
  }
  const VnxStatus status = changePower(request);
  if (status == VNX_ST_OK) return status;
  AUDIO_LOG("HapticsMgr::_preWarmEnable(client: %s, enable: %d) failed, forcing reset", clientName(request.client),
            request.enable);
  _forceReset();
  return status;
}

VnxStatus VorteXWQHapticsManager::changePower(const HapticsPreWarmRequest& request) {
  const AudioLog::Place place("_preWarmEnable");
  if (!canChangePower(request.enable)) {
    kLog.expect(mCallbackQueue.Enqueue(&request, VNX_ST_BUSY), kQueuesBusy, place);
    return VNX_ST_BUSY;
  }
  kLog.expect(mCallbackQueue.finish(&mCurrentPreWarmRequest, VNX_ST_ABORTED),
              "mCallbackQueue.Enqueue(&mCurrentPreWarmRequest, kQuarnReturnAborted)", place);
  const VnxStatus stored = _setProperty(kPreWarmRequest, &request, sizeof request);
  bool pending = false;
  AUDIO_PASS(kLog.call("_powerEnable(inRequest->enable, fPending)", _powerEnable(request.enable, &pending), place));
  if (!pending)
    kLog.expect(mCallbackQueue.finish(&mCurrentPreWarmRequest, stored),
                "mCallbackQueue.Enqueue(&mCurrentPreWarmRequest, ret)", place);
  return stored;
}

VnxStatus VorteXWQHapticsManager::_playAsset(const HapticsPlayRequest& request) {
  if (request.client == kClientTypeAP) {
    kLog.expect(mCallbackQueue.Enqueue(&request, VNX_ST_OK), kQueuesSuccess);
    return VNX_ST_OK;
  }
  const VnxStatus status = startPlaying(request);
  if (status == VNX_ST_OK) return status;
  AUDIO_LOG("HapticsMgr::_playAsset(client: %s, asset: %d) failed, forcing reset", clientName(request.client),
            request.asset);
  _forceReset();
  return status;
}

VnxStatus VorteXWQHapticsManager::startPlaying(const HapticsPlayRequest& request) {
  using AssetKey = VorteXWQButtonHapticsProperties;
  const AudioLog::Place place("_playAsset");
  if (!canStartIO()) {
    kLog.expect(!request.cb || mCallbackQueue.Enqueue(&request, VNX_ST_BUSY), kQueuesBusy, place);
    return kLog.refusal(VNX_ST_BUSY, place);
  }
  const VnxStatus stored = _setProperty(kPlayRequest, &request, sizeof request);

  VorteXWQAudioNode* const assetNode = findNode(VorteXWQAudioButtonHaptics::kIdentifier);
  if (!assetNode) return kLog.null("assetNode", VNX_ST_INTERNAL, place);
  AUDIO_PASS(kLog.call("assetNode->setProperty(VorteXWQButtonHapticsProperties::kCurrentAsset, inRequest->asset)",
                       assetNode->setProperty(AssetKey::kCurrentAsset, request.asset), place));
  AUDIO_PASS(
      kLog.call("assetNode->setProperty(VorteXWQButtonHapticsProperties::kCurrentGain, "
                "static_cast<uint32_t>(inRequest->audioGain))",
                assetNode->setProperty(AssetKey::kCurrentGain, request.audioGain), place));

  bool pending = false;
  AUDIO_PASS(
      kLog.call("_ioEnable(true, kQuarnDirectionOut, fPending)", _ioEnable(true, kQuarnDirectionOut, &pending), place));
  kLog.expect(!pending, "!(fPending)", place);
  VorteXWQAudioNode* const ioNode = findNodeOfType(VorteXWQAudioIOHandler::kType);
  if (!ioNode) return kLog.null("ioNode", VNX_ST_INTERNAL, place);
  AUDIO_PASS(kLog.call("ioNode->processData()", ioNode->processData(), place));
  return stored;
}

void VorteXWQHapticsManager::handleCompletionEvent(CompletionEvent type, VnxStatus status) {
  VorteXWQAudioNodeBase::handleCompletionEvent(type, status);
  mCallbackQueue.Drain();
}

void VorteXWQHapticsManager::_handleCompletionEvent(CompletionEvent type, VnxStatus status) {
  if (type != CompletionEvent::kIO) return completePowerChange(type == CompletionEvent::kPowerEnable, status);
  bool pending = false;
  if (kLog.call("_ioEnable(false, kQuarnDirectionOut, fPending)", _ioEnable(false, kQuarnDirectionOut, &pending)))
    return;
  kLog.expect(mCallbackQueue.finish(&mCurrentPlayRequest, status),
              "mCallbackQueue.Enqueue(&mCurrentPlayRequest, status)");
}

// The request is complete only when the last node is.
void VorteXWQHapticsManager::completePowerChange(bool enable, VnxStatus status) {
  const AudioLog::Place place("_handleCompletionEvent");
  if (status != VNX_ST_OK) {
    AUDIO_LOG(enable ? "HapticsMgr::_handleCompletionEvent(powerEnableComplete) unexpected error: 0x%x"
                     : "HapticsMgr::_handleCompletionEvent(powerDisableComplete) unexpected error: 0x%x",
              status);
  } else {
    bool pending = false;
    const char* const call = enable ? "_powerEnable(true, fPending)" : "_powerEnable(false, fPending)";
    if (kLog.call(call, _powerEnable(enable, &pending), place) || pending || !mCurrentPreWarmRequest.cb) return;
    kLog.expect(mCurrentPreWarmRequest.enable == enable,
                enable ? "mCurrentPreWarmRequest.enable" : "!(mCurrentPreWarmRequest.enable)", place);
  }
  kLog.expect(mCallbackQueue.finish(&mCurrentPreWarmRequest, status),
              "mCallbackQueue.Enqueue(&mCurrentPreWarmRequest, status)", place);
  if (status != VNX_ST_OK) _forceReset();
}
