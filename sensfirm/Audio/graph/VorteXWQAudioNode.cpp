#include "sensfirm/Audio/graph/VorteXWQAudioNode.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr AudioLog kLog("VorteXWQAudioNode");
using Key = AudioNodeProperties;
using State = AudioNodeStates;

constexpr char kIsInitialised[] = "AudioNodeStates::kInit == mPropertyTable[AudioNodeProperties::kState].value";

VnxStatus readIdentifiers(const VorteXWQAudioNode::Neighbours& nodes, void* out, std::uint32_t* size) {
  std::uint32_t length = 0;
  for (VorteXWQAudioNode* node : nodes) {
    const std::uint32_t identifier = node->getIdentifier();
    if (*size - length < sizeof identifier) return kLog.refusal(VNX_ST_BAD_ARGUMENT, "getProperty");
    std::memcpy(static_cast<std::uint8_t*>(out) + length, &identifier, sizeof identifier);
    length += sizeof identifier;
  }
  *size = length;
  return VNX_ST_OK;
}

}  // namespace

std::span<const std::uint8_t> FrameBlock::bytes(std::uint64_t frameBytes) const {
  const std::uint64_t room = buffer.size();
  return buffer.first(std::min(std::min(frameBytes, room) * frames, room));
}

VorteXWQAudioNode::VorteXWQAudioNode(std::uint32_t identifier, std::uint32_t type, VorteXWQAudioPropertyTable& table,
                                     Attachable attachable, VorteXWQAudioChain* chain, Links links)
    : VorteXWQAudioNodeBase(identifier, type, table, attachable), mChain(chain) {
  table.define(Key::kState, State::kError);
  table.define(Key::kLifecycleState, State::kError);
  table.define(Key::kDeviceDownstreamDeviceCount, links.downstream);
  table.define(Key::kDeviceUpstreamDeviceCount, links.upstream);
  table.define(Key::kDownstreamDevices).access = PropertyDescriptor::kReadOnly;
  table.define(Key::kUpstreamDevices).access = PropertyDescriptor::kReadOnly;
  table.defineData(Key::kStreamFormat0, &mStreamFormat0);
  table.defineData(Key::kStreamFormat1, &mStreamFormat1);
  for (const std::uint32_t key :
       {Key::kIOCycleCount, Key::kBytesRead, Key::kBytesWritten, Key::kPreWarmed, Key::kIORunning, Key::kDroppedBytes})
    table.define(key);
}

void VorteXWQAudioNode::feed(VorteXWQAudioNode* downstream) {
  audioRequire(mDownstream.AddNode(downstream) && downstream->mUpstream.AddNode(this), "too many neighbours");
}

void VorteXWQAudioNode::setLifecycleState(std::uint32_t lifecycleState) {
  value(Key::kLifecycleState) = lifecycleState;
  state() = lifecycleState;
}

VnxStatus VorteXWQAudioNode::init(VorteXWQAudioController* provider, RunLoop* runLoop) {
  AUDIO_TRY("super::init(inProvider, inRunLoop)", VorteXWQAudioNodeBase::init(provider, runLoop));
  if (state() != State::kError)
    return kLog.condition("AudioNodeStates::kError == mPropertyTable[AudioNodeProperties::kState].value",
                          VNX_ST_NOT_PERMITTED);
  setLifecycleState(State::kInit);
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioNode::free() {
  kLog.expect(state() == State::kInit, kIsInitialised);
  setLifecycleState(State::kError);
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioNode::start() {
  if (state() != State::kInit) return kLog.condition(kIsInitialised, VNX_ST_NOT_PERMITTED);
  setLifecycleState(State::kReady);
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioNode::stop() {
  if (state() != State::kReady)
    return kLog.condition("AudioNodeStates::kReady == mPropertyTable[AudioNodeProperties::kState].value",
                          VNX_ST_NOT_PERMITTED);
  state() = State::kInit;
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioNode::ready(RunLoop*) {
  setLifecycleState(State::kReady);
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioNode::getProperty(std::uint32_t key, void* out, std::uint32_t* size) {
  AUDIO_PASS(checkReadArguments(out, size));
  if (key == Key::kDownstreamDevices) return readIdentifiers(mDownstream, out, size);
  if (key == Key::kUpstreamDevices) return readIdentifiers(mUpstream, out, size);
  return VorteXWQAudioNodeBase::getProperty(key, out, size);
}

VnxStatus VorteXWQAudioNode::_setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  if (!data) return kLog.null("inPropertyData", VNX_ST_BAD_ARGUMENT);
  const std::uint32_t word = firstWord(data, size);
  switch (key) {
    case Key::kPreWarmed:
      return setWish(key, word, word ? State::kPowered : State::kReady);
    case Key::kIORunning:
      return setWish(key, word, word ? State::kRunning : State::kPowered);
    case Key::kEnable: {
      if (!size) return kLog.condition("sizeof(bool) <= inPropertySize", VNX_ST_BAD_ARGUMENT);
      const auto flag = static_cast<std::uint8_t>(word);
      AUDIO_TRY("_enable(enable)", _enable(flag));
      value(key) = flag;
      return VNX_ST_OK;
    }
    default:
      if (VorteXWQAudioNodeBase::_setProperty(key, data, size) == VNX_ST_OK) return VNX_ST_OK;
      return kLog.condition("super::_setProperty(inProperty, inPropertyData, inPropertySize) == kSuccess",
                            VNX_ST_BAD_ARGUMENT);
  }
}

VnxStatus VorteXWQAudioNode::setOutputEventSource(std::uint32_t kind, VnxServiceRow* service) {
  const MVK_lock_guard guard(&mLock);
  mOutputEventKind = kind;
  mOutputEventService = service;
  return VNX_ST_OK;
}

bool VorteXWQAudioNode::hasOutputEventSource() {
  return locked([&] { return mOutputEventService != nullptr; });
}

VnxStatus VorteXWQAudioNode::getOutputEventSource(std::uint32_t* kind, VnxServiceRow** service) {
  const MVK_lock_guard guard(&mLock);
  if (!mOutputEventService) return kLog.null("serviceRef", VNX_ST_INTERNAL);
  *kind = mOutputEventKind;
  *service = mOutputEventService;
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioNode::placeEventSource(RunLoopEventSource* source, RunLoop* runLoop) {
  if (!hasOutputEventSource()) {
    runLoop->addEventSource(source);
    return VNX_ST_OK;
  }
  std::uint32_t kind = 0;
  VnxServiceRow* service = nullptr;
  AUDIO_PASS(getOutputEventSource(&kind, &service));
  return Vnx_service_command(service, kind, &source, sizeof source);
}

VnxStatus VorteXWQAudioNode::propagatePropertyChangeUpstream(std::uint32_t key, const void* data, std::uint32_t size) {
  if (!data) return kLog.null("inPropertyData", VNX_ST_BAD_ARGUMENT);
  return locked([&] { return _propagatePropertyChangeUpstream(key, data, size); });
}

VnxStatus VorteXWQAudioNode::propagatePropertyChangeDownstream(std::uint32_t key, const void* data,
                                                               std::uint32_t size) {
  if (!data) return kLog.null("inPropertyData", VNX_ST_BAD_ARGUMENT);
  return locked([&] { return _propagatePropertyChangeDownstream(key, data, size); });
}

VnxStatus VorteXWQAudioNode::_propagatePropertyChangeUpstream(std::uint32_t key, const void* data, std::uint32_t size) {
  return mUpstream.forEach([&](VorteXWQAudioNode* node) {
    AUDIO_PASS(node->setProperty(key, data, size));
    return node->propagatePropertyChangeUpstream(key, data, size);
  });
}

VnxStatus VorteXWQAudioNode::_propagatePropertyChangeDownstream(std::uint32_t key, const void* data,
                                                                std::uint32_t size) {
  return mDownstream.forEach([&](VorteXWQAudioNode* node) {
    AUDIO_PASS(node->setProperty(key, data, size));
    return node->propagatePropertyChangeDownstream(key, data, size);
  });
}

std::uint32_t VorteXWQAudioNode::getInputFramesAvailable(bool* isEnd) {
  return locked([&] { return _getInputFramesAvailable(isEnd); });
}

std::uint32_t VorteXWQAudioNode::getOutputFramesAvailable() {
  return locked([&] { return _getOutputFramesAvailable(); });
}

VnxStatus VorteXWQAudioNode::readInputFrames(std::span<std::uint8_t> buffer, std::uint32_t frames, FrameTime* when) {
  return locked([&] { return _readInputFrames(buffer, frames, when); });
}

VnxStatus VorteXWQAudioNode::writeOutputFrames(const FrameBlock& block) {
  if (getState() == State::kRunning) return writeOutputFramesLocked(block);
  return setProperty(Key::kDroppedBytes, static_cast<std::uint32_t>(block.frames * mStreamFormat1.frameBytes()));
}

VnxStatus VorteXWQAudioNode::writeOutputFramesLocked(const FrameBlock& block) {
  return locked([&] { return _writeOutputFrames(block); });
}

std::uint32_t VorteXWQAudioNode::limitToDownstream(std::uint32_t frames) {
  for (VorteXWQAudioNode* node : mDownstream) frames = std::min(frames, node->getOutputFramesAvailable());
  return frames;
}

FrameTime VorteXWQAudioNode::_updateFrameCounter(std::uint32_t frames) {
  mFrameCounter += frames;
  return {Vnx_get_current_timestamp(), mFrameCounter};
}

VnxStatus VorteXWQAudioNode::maskWriteRegisterImage(std::span<std::uint32_t> image, std::uint32_t byteOffset,
                                                    std::uint32_t mask, std::uint32_t bits) {
  std::uint32_t& word = image[byteOffset / sizeof(std::uint32_t)];
  word = (bits & mask) | (word & ~mask);
  return VNX_ST_OK;
}
