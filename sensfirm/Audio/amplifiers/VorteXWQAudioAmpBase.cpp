#include "sensfirm/Audio/amplifiers/VorteXWQAudioAmpBase.h"

#include <algorithm>

#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/kernel/MVK_printf.h"

namespace {
constexpr AudioLog kLog("VorteXWQAudioAmpBase");
using Key = AmpProperties;
}  // namespace

VorteXWQAudioAmpBase::VorteXWQAudioAmpBase(std::uint32_t identifier, VorteXWQAudioPropertyTable& table)
    : VorteXWQAudioNode(identifier, MVK_tag("amp "), table, kNotAttachable, nullptr, {}) {
  MVK_snprintf(mName, sizeof mName, "amp_%c%c%c%c", FOUR_CHARS(identifier));
  table.define(Key::kDeviceIsReady);
  table.define(Key::kHighestAmpState);
  table.defineData(Key::kBusStatistics, &mBusStatistics, PropertyDescriptor::kReadOnly);
  table.define(Key::kRegisterDump).access = PropertyDescriptor::kReadOnly;
}

VnxStatus VorteXWQAudioAmpBase::start() {
  const VnxStatus status = VorteXWQAudioNode::start();
  if (status != VNX_ST_OK) AUDIO_LOG("%s::%s() failed to start [errorCode: 0x%x]", name(), __func__, status);
  return status;
}

VnxStatus VorteXWQAudioAmpBase::ready(RunLoop* runLoop) {
  const MVK_lock_guard guard(&mLock);
  VorteXWQAudioNode::ready(runLoop);
  if (const VnxStatus status = _handleReadyInternal())
    AUDIO_LOG("%s::%s() _handleReadyInternal() failed [errorCode: 0x%x]", name(), __func__, status);
  value(Key::kDeviceIsReady) = mDeviceIsReady;
  mPropertyTable[Key::kDeviceIsReady].access = PropertyDescriptor::kReadOnly;
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioAmpBase::_handleReadyInternal() {
  const VnxStatus status = enableHardware();
  mDeviceIsReady = status == VNX_ST_OK;
  value(Key::kDeviceIsReady) = mDeviceIsReady;
  return status;
}

VnxStatus VorteXWQAudioAmpBase::getProperty(std::uint32_t key, void* out, std::uint32_t* size) {
  AUDIO_PASS(checkReadArguments(out, size));
  if (key == AudioNodeProperties::kState && !mDeviceIsReady)
    return Vnx_answer(out, size, std::uint32_t{AudioNodeStates::kInit});
  if (key == Key::kBusStatistics && *size <= sizeof mBusStatistics) return VNX_ST_OK;
  if (key != Key::kRegisterDump) return VorteXWQAudioNode::getProperty(key, out, size);

  if (*size <= _getRegisterDumpSize()) return VNX_ST_OK;
  *size = _getRegisterDumpSize();
  return locked([&] { return _getRegisterDump(out, size); });
}

VnxStatus VorteXWQAudioAmpBase::_getRegisterDump(void* out, std::uint32_t* size) {
  return Vnx_answer(out, size, RegisterDumpHeader{});
}

std::uint16_t VorteXWQAudioAmpBase::highestAmpState() {
  return locked([&] { return std::ranges::max(mRequestedStates); });
}

VnxStatus VorteXWQAudioAmpBase::applyAmpState(std::uint16_t state) {
  if (!mDeviceIsReady) return VNX_ST_NOT_READY;
  return locked([&] { return _setAmpStateInternal(state); });
}

VnxStatus VorteXWQAudioAmpBase::setAmpState(std::uint16_t state, std::uint16_t client) {
  if (!mDeviceIsReady) return VNX_ST_NOT_READY;
  const MVK_lock_guard guard(&mLock);
  if (client < std::size(mRequestedStates)) mRequestedStates[client] = state;
  const std::uint16_t highest = highestAmpState();
  AUDIO_TRY("_setAmpStateInternal(highestAmpState)", applyAmpState(highest));
  mAmpState.state = highest;
  value(Key::kHighestAmpState) = highest;
  return VNX_ST_OK;
}
