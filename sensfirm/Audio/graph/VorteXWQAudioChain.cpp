#include "sensfirm/Audio/graph/VorteXWQAudioChain.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace {

constexpr AudioLog kLog("VorteXWQAudioChain");
using State = AudioNodeStates;

constexpr std::uint32_t kLadder[] = {State::kError,      State::kInit,    State::kReady,  State::kPowerStep0,
                                     State::kPowerStep1, State::kPowered, State::kRunning};

// -1 for a code that is not on the ladder.
int ordinal(std::uint32_t state) {
  const auto* const found = std::ranges::find(kLadder, state);
  return found == std::end(kLadder) ? -1 : static_cast<int>(found - kLadder);
}

std::uint32_t nextState(std::uint32_t current, std::uint32_t target) {
  const int from = ordinal(current);
  const int to = ordinal(target);
  if (from == to) return current;
  const int next = to < from ? from - 1 : from + 1;
  return next < 0 ? State::kError : kLadder[next];
}

}  // namespace

VorteXWQAudioChain::VorteXWQAudioChain(std::uint32_t identifier, VorteXWQAudioPropertyTable& table,
                                       const NodeSet& nodes)
    : VorteXWQAudioNodeBase(identifier, MVK_tag("chAn"), table, kAttachable), mNodes(nodes) {
  table.defineData(ChainProperties::kState, &mState);
  table.defineData(ChainProperties::kRequestedState, &mRequestedState);
  table.defineData(ChainProperties::kClientPowerRequest, &mRequest);
}

std::uint32_t VorteXWQAudioChain::getState() {
  const PropertyDescriptor* const nodeState = mPropertyTable.find(AudioNodeProperties::kState);
  return nodeState && nodeState->value == State::kZombie ? State::kZombie : mState;
}

VnxStatus VorteXWQAudioChain::getProperty(std::uint32_t key, void* out, std::uint32_t* size) {
  if (key != ChainProperties::kNodes) return VorteXWQAudioNodeBase::getProperty(key, out, size);
  return kLog.call("mNodes.toSelector32Vec(outPropertyData, sz)", mNodes.toSelector32Vec(out, size ? *size : 0));
}

VnxStatus VorteXWQAudioChain::setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  const VnxStatus status = VorteXWQAudioNodeBase::setProperty(key, data, size);
  mCallbackQueue.Drain();
  return status;
}

CallbackBytes VorteXWQAudioChain::callbackBytes(std::uint32_t key) const {
  return key == ChainProperties::kClientPowerRequest ? kPowerRequestCallback : CallbackBytes{};
}

void VorteXWQAudioChain::handleCompletionEvent(CompletionEvent type, VnxStatus status) {
  VorteXWQAudioNodeBase::handleCompletionEvent(type, status);
  mCallbackQueue.Drain();
}

VnxStatus VorteXWQAudioChain::_setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  if (key != ChainProperties::kClientPowerRequest)
    return kLog.call("super::_setProperty(inProperty, inPropertyData, inPropertyDataSize)",
                     VorteXWQAudioNodeBase::_setProperty(key, data, size));
  ClientPowerRequest request;
  if (size == sizeof request) std::memcpy(&request, data, size);
  return kLog.call(
      "_processStateChangeRequest(ClientPowerRequestInst::FromPropertyData(inPropertyData, inPropertyDataSize, ret))",
      size == sizeof request ? _processStateChangeRequest(request) : VNX_ST_BAD_ARGUMENT);
}

VnxStatus VorteXWQAudioChain::_processStateChangeRequest(const ClientPowerRequest& request) {
  const std::uint32_t from = mState;
  std::uint32_t requested = mRequestedState;
  recordAudioEvent(AudioEvent::kPowerRequest, getIdentifier(), request.requester, from, request.state);
  mRequest = request;

  VnxStatus status = VNX_ST_OK;
  if (from != requested) {
    AUDIO_LOG("Chain cannot perform power change when busy");
    status = VNX_ST_BUSY;
  }
  while (status == VNX_ST_OK && mState != request.state) {
    requested = request.state;
    status = _processSingleStepStateChange(nextState(mState, request.state));
  }
  if (status != VNX_ST_OK)
    AUDIO_LOG("Client req to change state '%c%c%c%c'->'%c%c%c%c' failed with 0x%x, cur req state '%c%c%c%c'",
              FOUR_CHARS(from), FOUR_CHARS(request.state), status, FOUR_CHARS(requested));

  if (mRequest.target) mCallbackQueue.Enqueue(mRequest, status);
  mRequest = {};
  return status;
}

VnxStatus VorteXWQAudioChain::_processSingleStepStateChange(std::uint32_t next) {
  if (std::abs(ordinal(mState) - ordinal(next)) > 1)
    return kLog.condition("abs(curSt.ord() - reqSt.ord()) <= 1", VNX_ST_NOT_PERMITTED);
  AUDIO_PASS(_checkIfReadyForStateChange(next));
  mRequestedState = next;
  bool pending = false;
  return _performStateChange(next, &pending);
}

VnxStatus VorteXWQAudioChain::_checkIfReadyForStateChange(std::uint32_t) { return kLog.refusal(VNX_ST_UNSUPPORTED); }

VnxStatus VorteXWQAudioChain::_performStateChange(std::uint32_t, bool* pending) {
  *pending = false;
  return kLog.refusal(VNX_ST_UNSUPPORTED);
}

bool VorteXWQAudioChain::canStartIO() { return std::ranges::all_of(mNodes, &VorteXWQAudioNode::canStartIO); }

bool VorteXWQAudioChain::canChangePower(bool enable) {
  return std::ranges::all_of(mNodes, enable ? &VorteXWQAudioNode::canPowerEnable : &VorteXWQAudioNode::canPowerDisable);
}

void VorteXWQAudioChain::setAltOutputMode(std::uint64_t mode) {
  for (VorteXWQAudioNode* node : mNodes) node->setAltOutputMode(mode);
}

VnxStatus VorteXWQAudioChain::enableNodes(std::uint8_t enable) {
  for (VorteXWQAudioNode* node : mNodes) node->setProperty(AudioNodeProperties::kEnable, &enable, sizeof enable);
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioChain::_powerEnable(bool enable, bool* pending) {
  *pending = false;
  for (VorteXWQAudioNode* node : mNodes) {
    bool nodePending = false;
    AUDIO_TRY(enable ? "an->powerEnable(pending)" : "an->powerDisable(pending)",
              enable ? node->powerEnable(&nodePending) : node->powerDisable(&nodePending));
    *pending |= nodePending;
  }
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioChain::_ioEnable(bool start, QuarnDirection, bool* pending) {
  *pending = false;
  for (VorteXWQAudioNode* node : mNodes) {
    bool nodePending = false;
    AUDIO_TRY(start ? "an->startIO(pending)" : "an->stopIO(pending)",
              start ? node->startIO(&nodePending) : node->stopIO(&nodePending));
    *pending |= nodePending;
  }
  return VNX_ST_OK;
}

void VorteXWQAudioChain::_forceReset() {
  for (VorteXWQAudioNode* node : mNodes) node->forceReset();
}

VorteXWQAudioNode* VorteXWQAudioChain::findNode(std::uint32_t identifier) {
  if (VorteXWQAudioNode* node = mNodes.findNode(identifier)) return node;
  AUDIO_LOG("Failed to find node '%c%c%c%c' in set '%c%c%c%c'", FOUR_CHARS(identifier), FOUR_CHARS(getIdentifier()));
  return nullptr;
}

VorteXWQAudioNode* VorteXWQAudioChain::findNodeOfType(std::uint32_t type) {
  for (VorteXWQAudioNode* node : mNodes)
    if (node->getType() == type) return node;
  AUDIO_LOG("Failed to find node type '%c%c%c%c' in set '%c%c%c%c'", FOUR_CHARS(type), FOUR_CHARS(getIdentifier()));
  return nullptr;
}
