#include "sensfirm/Audio/amplifiers/CS35L27Trenvik.h"

#include <algorithm>
#include <utility>

#include "sensfirm/Vnx/board/XWQ_target_smc_request.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"

namespace {

constexpr AudioLog kLog("CS35L27Trenvik");
using Key = AmpProperties;

// In microseconds.
constexpr std::uint64_t kAtOnce = 0;
constexpr std::uint64_t kRemoteGPIORetryInterval = 50'000;
constexpr std::uint64_t kSupplySettlingTime = 2'000;
constexpr std::uint64_t kHardwareInitRetryInterval = 500'000;
constexpr std::uint64_t kNextLoadStateInterval = 1;
constexpr std::uint64_t kBulkStepInterval = 100;

constexpr std::uint32_t kRetryLimit = 5;  // of the count before a retry, so there are six

// Pins of the system management controller that switch the actuator's supply on.
constexpr struct {
  std::uint32_t selector;
  std::uint32_t level;
} kSupplySequence[] = {{0, 1}, {1, 1}, {0, 0x101}};

void arm(DelayedRunLoopEventSource& timer, std::uint64_t interval) {
  timer.interval = interval;
  timer.arm();
}

}  // namespace

CS35L27Trenvik::CS35L27Trenvik(std::uint32_t identifier, VorteXWQAudioPropertyTable& table, Wiring wiring,
                               Waveform waveform)
    : CS35L27Amp(identifier, table, wiring),
      mResourceManager(waveform.manager),
      mMemoryPlaybackPCMResourceID(waveform.resource) {}

VnxStatus CS35L27Trenvik::init(VorteXWQAudioController* provider, RunLoop* runLoop) {
  using Self = CS35L27Trenvik;
  AUDIO_TRY("super::init(inProvider, inRunLoop)", CS35L27Amp::init(provider, runLoop));
  const auto add = [&](RunLoopEventSource& timer, RunLoopEventSource::Action action) {
    timer.init(action, this);
    runLoop->addEventSource(&timer);
  };
  if (isActuator()) add(mRemoteGPIOTimer, methodAction<&Self::requestRemoteGPIO>);
  if (mResourceManager) add(mLoadTimer, methodAction<&Self::_handleLoadMemoryPlaybackResourceTimeout>);
  add(mLoadStartTimer, methodAction<&Self::beginLoad>);
  add(mHardwareInitTimer, methodAction<&Self::_handleHarwareInitTimeout>);
  return VNX_ST_OK;
}

VnxStatus CS35L27Trenvik::_handleReadyInternal() {
  if (isActuator()) {
    mSupplyStep = 0;
    value(Key::kBringUpStatus) = kSupplyRising;
  }
  arm(isActuator() ? mRemoteGPIOTimer : mHardwareInitTimer, kAtOnce);
  return VNX_ST_OK;
}

void CS35L27Trenvik::requestRemoteGPIO() {
  const MVK_lock_guard guard(&mLock);
  const auto completion = [](void* self, VnxStatus status, const void*, std::uint32_t) {
    static_cast<CS35L27Trenvik*>(self)->notifyRemoteGPIOCallback(status);
  };
  XWQ_target_smc_request(kSupplySequence[mSupplyStep].selector, kSupplySequence[mSupplyStep].level, completion, this);
}

void CS35L27Trenvik::notifyRemoteGPIOCallback(VnxStatus status) {
  const MVK_lock_guard guard(&mLock);
  if (status != VNX_ST_OK) {
    if (mRemoteGPIORetries++ <= kRetryLimit) return arm(mRemoteGPIOTimer, kRemoteGPIORetryInterval);
    AUDIO_LOG("%s::%s(remoteGPIO=%d, State=0x%x) failed. Aborting [errorCode: 0x%x, retry=%u/%u]", name(), __func__,
              kSupplySequence[mSupplyStep].selector, kSupplySequence[mSupplyStep].level, status, mRemoteGPIORetries - 1,
              kRetryLimit);
    value(Key::kBringUpStatus) = kSupplyFailed;
    return;
  }

  mRemoteGPIORetries = 0;
  if (mSupplyStep + 1 < std::size(kSupplySequence)) {
    ++mSupplyStep;
    return arm(mRemoteGPIOTimer, kAtOnce);
  }
  value(Key::kBringUpStatus) = kPowered;
  arm(mHardwareInitTimer, kSupplySettlingTime);
}

void CS35L27Trenvik::_handleHarwareInitTimeout() {
  const MVK_lock_guard guard(&mLock);
  if (!mDeviceIsReady) {
    if (const VnxStatus status = CS35L27Amp::_handleReadyInternal()) {
      if (mHardwareInitRetries++ <= kRetryLimit) return arm(mHardwareInitTimer, kHardwareInitRetryInterval);
      AUDIO_LOG("%s::%s() miscHardwareInit failed. Aborting [errorCode: 0x%x, retry=%u/%u", name(), __func__, status,
                mHardwareInitRetries - 1, kRetryLimit);
      return;
    }
    requestLoad();
  }
  if (mHardwareInitRetries)
    AUDIO_LOG("%s::%s() miscHardwareInit succeeded after %u attempts. [errorCode: 0x%x]", name(), __func__,
              mHardwareInitRetries, VNX_ST_OK);
}

VnxStatus CS35L27Trenvik::propertyChangeNotification(std::uint32_t, std::uint32_t key, const void* data,
                                                     std::uint32_t size) {
  if (key != PCMResourceManager::kUpload) return VNX_ST_OK;
  if (!data) return kLog.null("internalDataPacket", VNX_ST_BAD_ARGUMENT);
  const auto descriptor = AssetUploadHeader::unpack(data, size);
  if (!descriptor) return VNX_ST_OK;

  VorteXWQAudioPCMResource resource;
  AUDIO_TRY("pcmResource.updateWithResource(internalDataPacket->mDataSize, internalDataPacket->mData)",
            resource.updateWithResource(*descriptor));
  if (resource.index() == mMemoryPlaybackPCMResourceID) requestLoad();
  return VNX_ST_OK;
}

void CS35L27Trenvik::requestLoad() {
  const MVK_lock_guard guard(&mLoadLock);
  arm(mLoadStartTimer, kAtOnce);
}

void CS35L27Trenvik::beginLoad() {
  const MVK_lock_guard guard(&mLock);
  if (!mDeviceIsReady) return;
  value(Key::kMemoryPlaybackState) = kLockResource;
  if (mResourceManager) arm(mLoadTimer, kAtOnce);
}

void CS35L27Trenvik::_handleLoadMemoryPlaybackResourceTimeout() {
  const MVK_lock_guard guard(&mLock);
  std::uint32_t& state = value(Key::kMemoryPlaybackState);
  if (advanceLoad(state) != VNX_ST_OK) {
    AUDIO_LOG("Failed to load MPB (State=%d)", state);
    return endLoad();
  }
  if (state == kLoaded) return endLoad();
  if ((state == kWriteSamples || state == kWriteSilence) && mBulkWrite.wordsLeft)
    return arm(mLoadTimer, kBulkStepInterval);
  ++state;
  arm(mLoadTimer, kNextLoadStateInterval);
}

VnxStatus CS35L27Trenvik::advanceLoad(std::uint32_t state) {
  const AudioLog::Place place("_handleLoadMemoryPlaybackResourceTimeout");
  const VorteXWQAudioPCMResource* const resource = mResourceManager->getAsset(mMemoryPlaybackPCMResourceID);
  if (!resource) return kLog.null("pcmResource", VNX_ST_NO_SERVICE, place);
  switch (state) {
    case kLockResource:
      return lockResource(resource);
    case kConfigurePlayback:
      return kLog.call("_configureGPIMemoryPlayback(pcmResource, true)",
                       _configureGPIMemoryPlayback(resource, kDeferSamples), place);
    case kBeginSamples:
      mBulkWrite = {waveformAddress(), resource->getData().data(),
                    static_cast<std::uint32_t>(resource->getBufferSize() / kRegisterSizeInBytes)};
      return VNX_ST_OK;
    case kWriteSamples:
      AUDIO_PASS(_processBulkRegisterAccess());
      return mBulkWrite.wordsLeft ? VNX_ST_OK : writeLastSampleBytes(resource->getData(), &mBulkWrite.address);
    case kBeginSilence:
      mBulkWrite = {mBulkWrite.address, nullptr, silenceWords(*resource)};
      return VNX_ST_OK;
    case kWriteSilence:
      return _processBulkRegisterAccess();
    case kLoaded:
      return kLog.call("_enableGPIMemoryPlayback(true)", _enableGPIMemoryPlayback(), place);
    default:
      return kLog.refusal(VNX_ST_INTERNAL, place);
  }
}

// A load that starts again while it is under way holds the resource already.
VnxStatus CS35L27Trenvik::lockResource(const VorteXWQAudioPCMResource* resource) {
  const AudioLog::Place place("_handleLoadMemoryPlaybackResourceTimeout");
  if (!mHoldsResource)
    AUDIO_PASS(kLog.call("mResourceManager->lockResourceForID(mMemoryPlaybackPCMResourceID, true)",
                         mResourceManager->lockWriteAccess(mMemoryPlaybackPCMResourceID, true), place));
  mHoldsResource = true;
  if (mResourceManager->getAsset(mMemoryPlaybackPCMResourceID) != resource)
    return kLog.condition("mResourceManager->getResourceForID(mMemoryPlaybackPCMResourceID) == pcmResource",
                          VNX_ST_ERROR, place);
  return resource->getBufferSize() ? VNX_ST_OK
                                   : kLog.condition("pcmResource->getBufferSize() > 0", VNX_ST_EMPTY, place);
}

VnxStatus CS35L27Trenvik::_processBulkRegisterAccess() {
  static constexpr std::uint32_t kSilence[20] = {};  // as long as a step
  const auto words = std::min<std::uint32_t>(mBulkWrite.wordsLeft, std::size(kSilence));
  if (!words) return VNX_ST_OK;
  const void* const data = mBulkWrite.data ? static_cast<const void*>(mBulkWrite.data) : kSilence;
  AUDIO_TRY(
      "_writeMultipleRegisters(registerAddress, dataBuffer, static_cast<uint32_t>(dataToProcessInWords), "
      "kVerifyI2CWrite)",
      _writeMultipleRegisters(mBulkWrite.address, data, words, kVerifyI2CWrite));
  mBulkWrite.address += kRegisterSizeInBytes * words;
  if (mBulkWrite.data) mBulkWrite.data += kRegisterSizeInBytes * words;
  mBulkWrite.wordsLeft -= words;
  return VNX_ST_OK;
}

void CS35L27Trenvik::endLoad() {
  mLoadTimer.cancel();
  if (std::exchange(mHoldsResource, false)) mResourceManager->lockWriteAccess(mMemoryPlaybackPCMResourceID, false);
}
