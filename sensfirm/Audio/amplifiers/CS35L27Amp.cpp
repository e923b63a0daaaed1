// The amplifier's register access, properties and output switch.

#include "sensfirm/Audio/amplifiers/CS35L27Amp.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/board/TargetConfig.h"
#include "sensfirm/Vnx/bus/QuarnSMBDevice.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr AudioLog kLog("CS35L27Amp");
using Key = AmpProperties;

constexpr std::uint32_t kRetries = 10;
constexpr std::int64_t kRetryPauseMs = 1;
constexpr std::uint32_t kWordsPerRead = 15;  // a sequence's results must fit into its ring
constexpr std::uint32_t kPlayCountBits = 0x3ff;

// The bus has the most significant byte first, of addresses and of data.
constexpr std::uint32_t swapped(std::uint32_t word) { return __builtin_bswap32(word); }

struct RegisterRange {
  std::uint32_t address;
  std::uint32_t count;
};
constexpr RegisterRange kDumpedRanges[] = {
    {0x0000, 5}, {0x0020, 1}, {0x0c00, 1}, {0x0c08, 1}, {0x1c08, 1}, {0x2000, 15}, {0x2050, 1}, {0x2404, 1},
    {0x2810, 4}, {0x2850, 4}, {0x3000, 3}, {0x3010, 1}, {0x3020, 3}, {0x3800, 5},  {0x3820, 6}, {0x3840, 4},
    {0x4000, 1}, {0x4010, 8}, {0x4400, 2}, {0x4800, 1}, {0x5000, 1}, {0x5400, 1},  {0x5800, 1}, {0x5c00, 3},
    {0x5c10, 3}, {0x5c20, 1}, {0x6004, 5}, {0x6800, 4}, {0x6c00, 5}, {0x7000, 1},  {0x7010, 1}, {0x7020, 6},
    {0x7040, 3}, {0x7060, 3}, {0x7200, 7}, {0x7230, 1}, {0x7250, 1}, {0x7258, 1},  {0x7400, 5}, {0x7858, 1},
    {0x7c00, 2}, {0x7c10, 4}, {0x7c40, 1}};

template <typename Record>
VnxStatus keep(std::optional<Record>* kept, std::span<const std::uint8_t> data, const char* sizeCondition) {
  if (data.size() != sizeof(Record)) return kLog.condition(sizeCondition, VNX_ST_BAD_ARGUMENT, "setAmpConfig");
  std::memcpy(&kept->emplace(), data.data(), data.size());
  return VNX_ST_OK;
}

constexpr std::uint32_t bitOf(CS35L27AmpBlock block) { return 1u << static_cast<std::uint32_t>(block); }

}  // namespace

CS35L27Amp::CS35L27Amp(std::uint32_t identifier, VorteXWQAudioPropertyTable& table, Wiring wiring)
    : VorteXWQAudioAmpBase(identifier, table), mWiring(wiring) {
  for (const std::uint32_t key : {Key::kMemoryPlaybackBytes, Key::kMemoryPlaybackState, Key::kPacProgramBytes})
    table.define(key).access = PropertyDescriptor::kReadOnly;
  table.define(Key::kBringUpStatus, kInReset).access = PropertyDescriptor::kReadOnly;
  for (std::uint32_t key = Key::kSdoutDriveStrength; key <= Key::kBoostCurrentLimit; ++key) table.define(key);
}

VnxStatus CS35L27Amp::init(VorteXWQAudioController* provider, RunLoop* runLoop) {
  constexpr std::uint32_t kDefaultDriveStrength = 4;
  mSpeakerInputSource = kNoSource;
  value(Key::kSdoutDriveStrength) = kDefaultDriveStrength;
  return VorteXWQAudioAmpBase::init(provider, runLoop);
}

VnxStatus CS35L27Amp::start() {
  const VnxStatus status = VorteXWQAudioAmpBase::start();
  TargetConfig* const board = TargetConfig::shared();
  if (!board) return kLog.null("XWQ_get_target()", VNX_ST_NO_DEVICE);
  mIODevice = board->itemSequencerDevice(mWiring.busDevice);
  if (!mIODevice) return kLog.null("mIODevice", VNX_ST_NO_DEVICE);
  mIODevice->configureSequence(QuarnSMBDevice::kCommands, nullptr);
  return status;
}

VnxStatus CS35L27Amp::setAmpConfig(std::uint32_t id, std::span<const std::uint8_t> data) {
  if (!data.data()) return kLog.null("inConfigData", VNX_ST_BAD_ARGUMENT);
  if (data.empty()) return kLog.condition("!(inConfigDataSize == 0)", VNX_ST_BAD_ARGUMENT);
  const MVK_lock_guard guard(&mLock);
  switch (id) {
    case kAmpConfigId:
      AUDIO_PASS(keep(&mAmpConfig, data, "inConfigDataSize == sizeof(CS35L27AmpConfig)"));
      value(Key::kAmpGainPcm) = mAmpConfig->mDefaultPcmGain;
      value(Key::kAmpVolPcm) = mAmpConfig->mPcm.volume;
      return VNX_ST_OK;
    case kClassGConfigId:
      return keep(&mClassGConfig, data, "inConfigDataSize == sizeof(CS35L27AmpClassGConfig)");
    case kVpbrConfigId:
      return keep(&mVpbrConfig, data, "inConfigDataSize == sizeof(CS35L27AmpVpbrConfig)");
    case kPCMAssetConfigId:
      return loadAsset(data);
    default:
      return kLog.call("super::setAmpConfig(inConfigId, inConfigDataSize, inConfigData)",
                       VorteXWQAudioAmpBase::setAmpConfig(id, data));
  }
}

// The state can always be written, so that the controller can make a zombie of the node before its bring-up.
VnxStatus CS35L27Amp::setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  const bool isBeforeInit = !getProvider() && key == AudioNodeProperties::kState;
  return mDeviceIsReady || isBeforeInit ? VorteXWQAudioAmpBase::setProperty(key, data, size) : VNX_ST_NOT_READY;
}

VnxStatus CS35L27Amp::_setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  constexpr std::uint32_t kBoostLimitBits = 0x3f;
  const std::uint32_t word = firstWord(data, size);
  if (key == Key::kMemoryPlaybackTrigger) {
    if (word) AUDIO_PASS(_maskWrite32Reg({CS35L27_MPB_MPB_COUNT, kPlayCountBits, word - 1}));
    return kLog.call("_trigerMemoryPlayback()", _trigerMemoryPlayback());
  }

  AUDIO_TRY("super::_setProperty(inProperty, inPropertyData, inPropertySize)",
            VorteXWQAudioAmpBase::_setProperty(key, data, size));
  switch (key) {
    case Key::kSdoutDriveStrength:
      return mDeviceIsReady ? applySdoutDriveStrength() : VNX_ST_OK;
    case Key::kAmpGainPcm:
    case Key::kAmpVolPcm:
      return mDeviceIsReady ? kLog.call("_configurePcmAndPdmControls()", _configurePcmAndPdmControls()) : VNX_ST_OK;
    case Key::kVpbrPacThld:
      mVpbrThresholdIsSet = true;
      return mCurrentFW != kUnknownFirmware ? kLog.call("_configPACFirmware()", _configPACFirmware()) : VNX_ST_OK;
    case Key::kBoostCurrentLimit:
      AUDIO_PASS(_maskWrite32Reg({CS35L27_BST_CLG_SPWR_BOOST_CURRENT_LIMIT, kBoostLimitBits, word}));
      requestPowerBlock(CS35L27AmpBlock::BoostCurrentLimit);
      return VNX_ST_OK;
    default:
      return VNX_ST_OK;
  }
}

VnxStatus CS35L27Amp::_readRegister(std::uint64_t address, std::uint32_t size, void* out) {
  return _readMultipleRegisters(static_cast<std::uint32_t>(address), out, size / kRegisterSizeInBytes);
}

VnxStatus CS35L27Amp::_writeRegister(std::uint64_t address, std::uint32_t size, const void* data) {
  return _writeMultipleRegisters(static_cast<std::uint32_t>(address), data, size / kRegisterSizeInBytes,
                                 kDontVerifyI2CWrite);
}

VnxStatus CS35L27Amp::_readMultipleRegisters(std::uint32_t address, void* out, std::uint32_t count) {
  if (!mIODevice) return kLog.null("mIODevice", VNX_ST_NO_DEVICE);
  if (!out) return kLog.null("outBuffer", VNX_ST_BAD_ARGUMENT);
  if (!count) return kLog.condition("!(inNumberOfWords == 0)", VNX_ST_BAD_ARGUMENT);

  for (std::uint32_t done = 0; done < count; done += kWordsPerRead) {
    std::uint32_t buffer[kWordsPerRead];
    const std::span words(buffer, std::min(count - done, kWordsPerRead));
    const std::uint32_t offset = kRegisterSizeInBytes * done;
    if (const VnxStatus status = readWithRetries(address + offset, words)) {
      AUDIO_LOG("%s::_readMRegs(inAddress=0x%x, outBuffer=%p, inNumWords=%u) failed [errorCode: 0x%x]", name(), address,
                out, count, status);
      return status;
    }
    std::ranges::transform(words, words.begin(), swapped);
    std::memcpy(static_cast<std::uint8_t*>(out) + offset, buffer, words.size_bytes());
  }
  return VNX_ST_OK;
}

VnxStatus CS35L27Amp::readWithRetries(std::uint32_t address, std::span<std::uint32_t> words) {
  VnxStatus status = VNX_ST_OK;
  for (std::uint32_t attempt = 0; attempt <= kRetries; ++attempt) {
    status = mIODevice->readRegister(swapped(address), words.data(), words.size_bytes());
    if (status == VNX_ST_OK) return status;
    ++mBusStatistics.readErrors;
    ++mBusStatistics.readRetries;
    Vnx_sleep_ms(kRetryPauseMs);
  }
  ++mBusStatistics.readsGivenUp;
  return status;
}

VnxStatus CS35L27Amp::_writeMultipleRegisters(std::uint32_t address, const void* words, std::uint32_t count,
                                              Verification verification) {
  if (!mIODevice) return kLog.null("mIODevice", VNX_ST_NO_DEVICE);
  if (!words) return kLog.null("inBuffer", VNX_ST_BAD_ARGUMENT);
  if (!count) return kLog.condition("!(inNumberOfWords == 0)", VNX_ST_BAD_ARGUMENT);

  std::uint32_t retries = 0;
  for (std::uint32_t done = 0; done < count;) {
    const std::uint32_t offset = kRegisterSizeInBytes * done;
    const std::uint32_t word = firstWord(static_cast<const std::uint8_t*>(words) + offset, kRegisterSizeInBytes);
    const VnxStatus status = tryWrite(address + offset, word, verification);
    if (status == VNX_ST_OK) {
      ++done;
    } else if (retries++ < kRetries) {
      ++mBusStatistics.writeRetries;
      Vnx_sleep_ms(kRetryPauseMs);
    } else {
      kLog.condition("canAttemptRetry", status);
      ++mBusStatistics.writesGivenUp;
      AUDIO_LOG("%s::_writeMRegs(inAddress=0x%x, inBuffer=%p, inNumWords=%u) failed [errorCode: 0x%x]", name(), address,
                words, count, status);
      return status;
    }
  }
  return VNX_ST_OK;
}

VnxStatus CS35L27Amp::tryWrite(std::uint32_t address, std::uint32_t word, Verification verification) {
  const std::uint32_t sent = swapped(word);
  std::uint32_t kept = sent;
  VnxStatus status = mIODevice->writeRegister(swapped(address), &sent, sizeof sent);
  if (status == VNX_ST_OK && verification == kVerifyI2CWrite)
    status = mIODevice->readRegister(swapped(address), &kept, sizeof kept);
  if (status != VNX_ST_OK) {
    ++mBusStatistics.writeErrors;
    return status;
  }
  if (!(sent & ~kept)) return VNX_ST_OK;
  ++mBusStatistics.writeMismatches;
  return VNX_ST_MISMATCH;
}

VnxStatus CS35L27Amp::_read32Reg(CS35L27Register reg, std::uint32_t* word, AudioLog::Place place) {
  return kLog.call(reg.name, _readMultipleRegisters(reg.address, word, 1), place);
}

VnxStatus CS35L27Amp::_write32Reg(CS35L27Register reg, std::uint32_t word, Verification verification,
                                  AudioLog::Place place) {
  return kLog.call(reg.name, _writeMultipleRegisters(reg.address, &word, 1, verification), place);
}

VnxStatus CS35L27Amp::_maskWrite32Reg(const CS35L27Field& field, Verification verification, AudioLog::Place place) {
  std::uint32_t word = 0;
  if (field.mask != kWholeRegister) AUDIO_PASS(_read32Reg(field.reg, &word, place));
  return _write32Reg(field.reg, (field.value & field.mask) | (word & ~field.mask), verification, place);
}

VnxStatus CS35L27Amp::writeFields(std::initializer_list<CS35L27Field> fields, AudioLog::Place place) {
  for (const CS35L27Field& field : fields) AUDIO_PASS(_maskWrite32Reg(field, kVerifyI2CWrite, place));
  return VNX_ST_OK;
}

std::uint32_t CS35L27Amp::_getRegisterDumpSize() const {
  std::uint32_t size = sizeof(RegisterDumpHeader);
  for (const RegisterRange& range : kDumpedRanges) size += sizeof range + kRegisterSizeInBytes * range.count;
  return size;
}

// A range that cannot be read is left out.
VnxStatus CS35L27Amp::_getRegisterDump(void* out, std::uint32_t* size) {
  if (!mDeviceIsReady) return kLog.condition("mDeviceIsReady", VNX_ST_NO_DEVICE);
  if (!out) return kLog.null("ioPropertyData", VNX_ST_BAD_ARGUMENT);
  if (!size) return kLog.null("ioPropertyDataSize", VNX_ST_BAD_ARGUMENT);

  RegisterDumpHeader header;
  for (const RegisterRange& range : kDumpedRanges) {
    std::uint8_t* const entry = static_cast<std::uint8_t*>(out) + sizeof header + header.payloadLength;
    if (_readMultipleRegisters(range.address, entry + sizeof range, range.count) != VNX_ST_OK) continue;
    std::memcpy(entry, &range, sizeof range);
    header.payloadLength += sizeof range + header.valueBytes * range.count;
  }
  std::memcpy(out, &header, sizeof header);
  return VNX_ST_OK;
}

void CS35L27Amp::requestPowerBlock(CS35L27AmpBlock block) { mPendingPowerBlockEnables |= bitOf(block); }

VnxStatus CS35L27Amp::_enablePowerBlock(CS35L27AmpBlock block, bool enable) {
  const std::uint32_t before = mPendingPowerBlockEnables;
  mPendingPowerBlockEnables = enable ? before | bitOf(block) : before & ~bitOf(block);
  return mPendingPowerBlockEnables == before ? VNX_ST_OK : _applyPowerBlockEnables(mPendingPowerBlockEnables);
}

VnxStatus CS35L27Amp::_applyPowerBlockEnables(std::uint32_t enables) {
  if (enables == mPowerBlockEnables) return VNX_ST_OK;
  AUDIO_PASS(_write32Reg(CS35L27_GLOBAL_BLOCK_ENABLES, enables));
  mPowerBlockEnables = enables;
  return VNX_ST_OK;
}

VnxStatus CS35L27Amp::_updateSpeakerAmpState(std::uint32_t state) {
  if (state == mSpeakerAmpState) return VNX_ST_OK;
  AUDIO_TRY("_updateSpeakerAmpStateForDevice(inNewState)", _updateSpeakerAmpStateForDevice(state));
  mSpeakerAmpState = state;
  return VNX_ST_OK;
}

VnxStatus CS35L27Amp::_updateSpeakerAmpStateForDevice(std::uint32_t state) {
  const bool enable = state == 2 || state == 3;
  if (enable != mSpeakerIsEnabled) AUDIO_TRY("_enableDevice(enable)", _enableDevice(enable));
  mSpeakerIsEnabled = enable;
  return VNX_ST_OK;
}

VnxStatus CS35L27Amp::_enableDevice(bool enable) {
  constexpr std::uint32_t kRevisionThatSensesFaults = 3;
  constexpr std::uint32_t kVSenseFault = 1;
  if (enable)
    AUDIO_TRY("_applyPowerBlockEnables(mPendingPowerBlockEnables)", _applyPowerBlockEnables(mPendingPowerBlockEnables));
  AUDIO_PASS(_maskWrite32Reg({CS35L27_GLOBAL_GLOBAL_ENABLE, 1, enable}));
  if (enable || mCurrentFW >> 24 != kRevisionThatSensesFaults) return VNX_ST_OK;

  std::uint32_t faults = 0;
  AUDIO_PASS(_read32Reg(kCS35L27VSenseFaultStatusReg, &faults));
  if (faults & kVSenseFault) AUDIO_LOG("%s::%s(...) VSNS detected error, amplifier is disabled", name(), __func__);
  return VNX_ST_OK;
}
