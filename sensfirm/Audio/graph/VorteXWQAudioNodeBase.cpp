#include "sensfirm/Audio/graph/VorteXWQAudioNodeBase.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Audio/graph/VorteXWQAudioController.h"

namespace {

constexpr AudioLog kLog("VorteXWQAudioNodeBase");

template <typename Number>
Number littleEndian(const void* data, std::uint32_t size) {
  Number number = 0;
  std::memcpy(&number, data, std::min<std::size_t>(size, sizeof number));
  return number;
}

VnxStatus store(PropertyDescriptor& property, const void* data, std::uint32_t size) {
  const AudioLog::Place place("_setProperty");
  if (!data) return kLog.null("inPropertyData", VNX_ST_BAD_ARGUMENT, place);
  if (size < sizeof(std::uint32_t))
    return kLog.condition("!(inPropertyDataSize < sizeof(uint32_t))", VNX_ST_BAD_ARGUMENT, place);
  if (property.SetPropertyData(data, size) == PropertyDescriptor::kSuccess) return VNX_ST_OK;
  return kLog.condition("!(mPropertyTable[inProperty].SetPropertyData(inPropertyData, inPropertyDataSize) != kSuccess)",
                        VNX_ST_BAD_ARGUMENT, place);
}

}  // namespace

VorteXWQAudioNodeBase::VorteXWQAudioNodeBase(std::uint32_t identifier, std::uint32_t type,
                                             VorteXWQAudioPropertyTable& table, Attachable attachable)
    : mPropertyTable(table) {
  table.define(NodeProperties::kIdentifier, identifier);
  table.define(NodeProperties::kType, type);
  table.define(NodeProperties::kAttachable, attachable);
  table.define(NodeProperties::kAttachedClient, kNoClient);
}

VnxStatus VorteXWQAudioNodeBase::init(VorteXWQAudioController* provider, RunLoop* runLoop) {
  if (!provider) return kLog.null("inProvider", VNX_ST_BAD_ARGUMENT);
  if (!runLoop) return kLog.null("inRunLoop", VNX_ST_BAD_ARGUMENT);
  mProvider = provider;
  mRunLoop = runLoop;
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioNodeBase::checkReadArguments(const void* out, const std::uint32_t* size) {
  const AudioLog::Place place("getProperty");
  if (!out) return kLog.null("outPropertyData", VNX_ST_BAD_ARGUMENT, place);
  if (!size) return kLog.null("inoutPropertyDataSize", VNX_ST_BAD_ARGUMENT, place);
  if (*size >= sizeof(std::uint32_t)) return VNX_ST_OK;
  return kLog.condition("!(*inoutPropertyDataSize < sizeof(uint32_t))", VNX_ST_BAD_ARGUMENT, place);
}

std::uint32_t VorteXWQAudioNodeBase::firstWord(const void* data, std::uint32_t size) {
  return littleEndian<std::uint32_t>(data, size);
}

VnxStatus VorteXWQAudioNodeBase::getProperty(std::uint32_t key, void* out, std::uint32_t* size) {
  AUDIO_PASS(checkReadArguments(out, size));
  if (key >= NodeProperties::kDescriptorCount && key <= NodeProperties::kFreeDescriptors) {
    const auto table = mPropertyTable.statistics();
    const std::uint32_t figures[] = {table.descriptors, table.longestChain, table.freeInBlock};
    std::memcpy(out, &figures[key - NodeProperties::kDescriptorCount], sizeof figures[0]);
    return VNX_ST_OK;
  }
  if (mPropertyTable[key].GetPropertyData(out, size) == PropertyDescriptor::kSuccess) return VNX_ST_OK;
  return kLog.condition(
      "!(mPropertyTable[inProperty].GetPropertyData(outPropertyData, inoutPropertyDataSize) != kSuccess)",
      VNX_ST_BAD_ARGUMENT);
}

VnxStatus VorteXWQAudioNodeBase::getProperty(std::uint32_t key, std::uint32_t* out) {
  std::uint32_t size = sizeof *out;
  return getProperty(key, out, &size);
}

VnxStatus VorteXWQAudioNodeBase::setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  if (!data) return kLog.null("inPropertyData", VNX_ST_BAD_ARGUMENT);
  const MVK_lock_guard guard(&mLock);
  AUDIO_PASS(_setProperty(key, data, size));

  const PropertyDescriptor* const property = mPropertyTable.find(key);
  for (auto* subscriber = property ? property->subscribers : nullptr; subscriber; subscriber = subscriber->next)
    if (VorteXWQAudioNodeBase* node = findNode(subscriber->identifier))
      node->propertyChangeNotification(getIdentifier(), key, data, size);
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioNodeBase::_setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  const VnxStatus status = store(mPropertyTable[key], data, size);
  if (status != VNX_ST_OK)
    AUDIO_LOG("Node<%c%c%c%c>::_setProperty(%d, %p, %zu) status 0x%x", FOUR_CHARS(getIdentifier()), key, data,
              std::size_t{size}, status);
  return status;
}

VorteXWQAudioNodeBase* VorteXWQAudioNodeBase::findNode(std::uint32_t identifier) const {
  return mProvider ? mProvider->findNode(identifier) : nullptr;
}

VnxStatus VorteXWQAudioNodeBase::registerPropertyChangeNotificationFrom(std::uint32_t owner, std::uint32_t key) {
  VorteXWQAudioNodeBase* const node = findNode(owner);
  if (!node) return kLog.null("propertyOwnerNode", VNX_ST_BAD_ARGUMENT);
  return kLog.call("propertyOwnerNode->registerPropertyChangeNotificationFor(getIdentifier(), inProperty)",
                   node->registerPropertyChangeNotificationFor(getIdentifier(), key));
}

VnxStatus VorteXWQAudioNodeBase::registerPropertyChangeNotificationFor(std::uint32_t subscriber, std::uint32_t key) {
  return kLog.call("kQuarnReturnError", mPropertyTable.subscribe(key, subscriber) ? VNX_ST_OK : VNX_ST_ERROR);
}

VnxStatus VorteXWQAudioNodeBase::readRegister(std::uint32_t addressSize, const void* address, std::uint32_t size,
                                              void* out) {
  return locked([&] { return _readRegister(littleEndian<std::uint64_t>(address, addressSize), size, out); });
}

VnxStatus VorteXWQAudioNodeBase::writeRegister(std::uint32_t addressSize, const void* address, std::uint32_t size,
                                               const void* data) {
  return locked([&] { return _writeRegister(littleEndian<std::uint64_t>(address, addressSize), size, data); });
}

VnxStatus VorteXWQAudioNodeBase::attach(std::uint32_t client) {
  const MVK_lock_guard guard(&mLock);
  if (!value(NodeProperties::kAttachable))
    return kLog.condition("mPropertyTable[NodeProperties::kAttachable].value", VNX_ST_NOT_PERMITTED);
  if (!isDetached()) return kLog.condition("isDetached()", VNX_ST_NOT_PERMITTED);
  value(NodeProperties::kAttachedClient) = client;
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioNodeBase::detach(std::uint32_t client) {
  const MVK_lock_guard guard(&mLock);
  if (!isAttached()) return kLog.condition("isAttached()", VNX_ST_NOT_PERMITTED);
  if (value(NodeProperties::kAttachedClient) != client) return kLog.refusal(VNX_ST_NOT_PERMITTED);
  value(NodeProperties::kAttachedClient) = kNoClient;
  return VNX_ST_OK;
}

void VorteXWQAudioNodeBase::handleCompletionEvent(CompletionEvent type, VnxStatus status) {
  locked([&] { _handleCompletionEvent(type, status); });
}
