// From reset to an amplifier that is configured and silent.

#include <cstring>
#include <utility>

#include "sensfirm/Audio/amplifiers/CS35L27Amp.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"

namespace {

constexpr AudioLog kLog("CS35L27Amp");
using Key = AmpProperties;
using namespace CS35L27Helper;

constexpr std::uint32_t kRouterSourceBits = 0x7f;
constexpr std::uint32_t kPdmModeBit = 1;

CS35L27Field pathControl(CS35L27Register reg, const CS35L27PathControl& path, std::uint32_t volume) {
  return {reg, 0x11'77ff,
          (volume & 0x7ff) | (path.fieldA & 7) << 12 | (path.fieldB & 1) << 16 | (path.fieldC & 1) << 20};
}

template <std::size_t kFields>
std::uint32_t placeFields(const std::uint8_t (&fields)[kFields], const std::uint32_t (&shifts)[kFields]) {
  std::uint32_t word = 0;
  for (std::size_t i = 0; i < kFields; ++i) word |= std::uint32_t{fields[i]} << shifts[i];
  return word;
}

}  // namespace

VnxStatus CS35L27Amp::enableHardware() {
  constexpr std::int64_t kWakeUpMicroseconds = 1420;
  if (mWiring.resetPin) {
    MVK_dev_call(MVK_gpio, MVK_GPIO_CONFIGURE, *mWiring.resetPin, MVK_GPIO_OUTPUT | MVK_GPIO_HIGH, nullptr);
    value(Key::kBringUpStatus) = kPowered;
  }
  Vnx_sleep_us(kWakeUpMicroseconds);
  AUDIO_TRY("_ping()", _ping());
  return kLog.call("_configureAmp()", _configureAmp());
}

VnxStatus CS35L27Amp::_ping() {
  constexpr std::uint32_t kDeviceId = 0x35'a270;
  std::uint32_t id = 0;
  if (_read32Reg(CS35L27_DEVID_SFT_RESET_DEVICE_ID_REG, &id) != VNX_ST_OK) return VNX_ST_NO_DEVICE;
  if (id == kDeviceId) return VNX_ST_OK;
  AUDIO_LOG("%s::%s() deviceID mismatch. deviceIDRead(0x%x) != expectedDeviceID(0x%x)", name(), __func__, id,
            kDeviceId);
  return VNX_ST_NO_DEVICE;
}

VnxStatus CS35L27Amp::_configureAmp() {
  AUDIO_TRY("_applyPowerUpWorkArounds()", _applyPowerUpWorkArounds());
  AUDIO_TRY("_configureDefaultPowerBlockEnables()", _configureDefaultPowerBlockEnables());
  AUDIO_TRY("_configureBoostConverter()", _configureBoostConverter());
  AUDIO_TRY("_configureVPBrownOutPrevention()", _configureVPBrownOutPrevention());
  AUDIO_TRY("_configureNoiseGateControls()", _configureNoiseGateControls());
  AUDIO_TRY("_configureMDSyncControls()", _configureMDSyncControls());
  AUDIO_TRY("_updateSampleRate()", _updateSampleRate());
  AUDIO_TRY("_configurePcmAndPdmControls()", _configurePcmAndPdmControls());
  AUDIO_TRY("_configureASPBus()", _configureASPBus());
  return kLog.call("_configureInputRefClock(MCLK, k12MHz)", _configureInputRefClock());
}

VnxStatus CS35L27Amp::_applyPowerUpWorkArounds() {
  constexpr std::uint32_t kStandbyHighImpedance = 1u << 3;
  bool needsFirmware = false;
  AUDIO_TRY("_applyEarlySiliconWorkArounds(loadFirmware)", _applyEarlySiliconWorkArounds(&needsFirmware));
  if (needsFirmware) {
    AUDIO_TRY("_calibrateAndLoadFirmware()", _calibrateAndLoadFirmware());
    AUDIO_TRY("_enablePAC(true)", _enablePAC(true, /*reset=*/true));
  }
  if (getIdentifier() != kBottomSpeaker) return VNX_ST_OK;
  return _maskWrite32Reg({CS35L27_OTP_I2C_OTP_TRIM_OPTIONS, kStandbyHighImpedance, kStandbyHighImpedance});
}

VnxStatus CS35L27Amp::_applyEarlySiliconWorkArounds(bool* needsFirmware) {
  constexpr std::uint32_t kEarlySilicon = 0xa0;
  constexpr std::uint32_t kFirstOtpWithEco6 = 3;
  constexpr std::uint32_t kEnterTestMode[] = {0x55, 0xaa};
  constexpr std::uint32_t kLeaveTestMode[] = {0xcc, 0x33};
  std::uint32_t revision = 0;
  AUDIO_PASS(_read32Reg(CS35L27_DEVID_SFT_RESET_REVISION_ID_REG, &revision));
  *needsFirmware = revision != kEarlySilicon;
  if (*needsFirmware) return VNX_ST_OK;

  std::uint32_t otpRevision = 0;
  AUDIO_PASS(_read32Reg(CS35L27_DEVID_SFT_RESET_SOFTWARE_ID_REG, &otpRevision));
  for (const std::uint32_t key : kEnterTestMode) AUDIO_PASS(_write32Reg(CS35L27_TEST_MODE, key, kDontVerifyI2CWrite));
  AUDIO_PASS(writeFields({{CS35L27_A0_CAPACITIVE_BOOST_ROBUSTNESS_1, kWholeRegister, 0x0000'8000},
                          {CS35L27_A0_CAPACITIVE_BOOST_ROBUSTNESS_2, kWholeRegister, 0x0962'5896},
                          {CS35L27_A0_CAPACITIVE_STARTUP_ROBUSTNESS_1, kWholeRegister, 0x0002'5683},
                          {CS35L27_A0_CAPACITIVE_STARTUP_ROBUSTNESS_2, kWholeRegister, 0x4902'76a9},
                          {CS35L27_A0_ECO12_27_WORKAROUND, kWholeRegister, 0x0003'4000}}));
  if ((otpRevision & 0xf) >= kFirstOtpWithEco6) AUDIO_PASS(_write32Reg(CS35L27_A0_ECO6_WORKAROUND, 0x4a12'01c8));
  for (const std::uint32_t key : kLeaveTestMode) AUDIO_PASS(_write32Reg(CS35L27_TEST_MODE, key, kDontVerifyI2CWrite));
  return VNX_ST_OK;
}

// The protection firmware is loaded even when the calibration has failed.
VnxStatus CS35L27Amp::_calibrateAndLoadFirmware() {
  const VnxStatus calibration = kLog.call("_calibrateIMON()", _calibrateIMON());
  if (calibration != VNX_ST_OK)
    AUDIO_LOG("%s::%s() failed to do calibration after %d retries [errorCode: 0x%x]", name(), __func__, 1, calibration);
  AUDIO_TRY("_loadPACFirmware(firmware, sectionCount)",
            _loadPACFirmware(getIdentifier() == kActuator ? sActuatorProtectionFirmware : sSpeakerProtectionFirmware));
  AUDIO_TRY("_configPACFirmware()", _configPACFirmware());
  AUDIO_PASS(_read32Reg(CS35L27_PAC_REV_PAC_REV, &mCurrentFW));
  return calibration;
}

VnxStatus CS35L27Amp::_calibrateIMON() {
  constexpr std::int64_t kCalibrationMs = 40;
  constexpr std::uint32_t kComplete = 1u << 27;
  constexpr std::uint32_t kFailed = 1u << 28;
  AUDIO_TRY("_loadPACFirmware(sVemporIMONFirmware, 1)", _loadPACFirmware(sVemporIMONFirmware));
  AUDIO_TRY("_enablePAC(true, false)", _enablePAC(true, /*reset=*/false));
  Vnx_sleep_ms(kCalibrationMs);
  std::uint32_t outcome = 0;
  AUDIO_PASS(_read32Reg(CS35L27_VPBR_PAC_INT_INT_REGISTER_6, &outcome));
  if (!(outcome & kComplete)) return kLog.condition("calibrationComplete", VNX_ST_ERROR);
  if (outcome & kFailed) return kLog.condition("!(calibrationFailed)", VNX_ST_ERROR);
  return kLog.call("_enablePAC(false, false)", _enablePAC(false, /*reset=*/false));
}

VnxStatus CS35L27Amp::_loadPACFirmware(CS35L27Firmware sections) {
  if (!sections.data()) return kLog.null("inFirmwareSections", VNX_ST_BAD_ARGUMENT);
  if (sections.empty()) return kLog.refusal(VNX_ST_BAD_ARGUMENT);
  bool hasProgram = false;
  for (const CS35L27FirmwareSection& section : sections) {
    if (!std::strcmp(section.name, "PAC_PRAM") && !std::exchange(hasProgram, true)) {
      if (section.words.size() > CS35L27_4KB_SHARED_MEMORY_COUNT)
        return kLog.condition("fwSection->mSectionSizeWords <= CS35L27_4KB_SHARED_MEMORY_COUNT", VNX_ST_BAD_ARGUMENT);
      mPACProgramWords = section.words.size();
      value(Key::kPacProgramBytes) = section.words.size_bytes();
    }
    AUDIO_TRY(section.name, _writeMultipleRegisters(section.address, section.words.data(), section.words.size(),
                                                    kDontVerifyI2CWrite));
  }
  return VNX_ST_OK;
}

VnxStatus CS35L27Amp::_enablePAC(bool enable, bool reset) {
  constexpr std::uint32_t kEnable = 1u << 0;
  constexpr std::uint32_t kReset = 1u << 2;
  constexpr std::uint32_t kStall = 1u << 1;
  const std::uint32_t enabled = enable ? kEnable : 0;
  AUDIO_PASS(_maskWrite32Reg({CS35L27_PAC_CTRL_PAC_CTRL_1, kEnable | kReset, enabled}, kDontVerifyI2CWrite));
  if (reset)
    AUDIO_PASS(_maskWrite32Reg({CS35L27_PAC_CTRL_PAC_CTRL_1, kEnable | kReset, enabled | kReset}, kDontVerifyI2CWrite));
  return _maskWrite32Reg({CS35L27_PAC_CTRL_PAC_CTRL_3, kStall, enable ? 0 : kStall});
}

VnxStatus CS35L27Amp::_configPACFirmware() {
  if (!mVpbrThresholdIsSet) return VNX_ST_OK;
  return writeFields({{CS35L27_VPBR_PAC_GLOBAL_VPBR_PAC_UPDT_EN, 1, 0},
                      {CS35L27_VPBR_PAC_CTRL_VPBR_PAC_THLD, kWholeRegister, value(Key::kVpbrPacThld)},
                      {CS35L27_VPBR_PAC_GLOBAL_VPBR_PAC_UPDT_EN, 1, 1}});
}

VnxStatus CS35L27Amp::_configureDefaultPowerBlockEnables() {
  constexpr std::uint32_t kKept = 0xf38d'0bcd;
  constexpr std::uint32_t kAlwaysOn = 0x5300'090d;
  mPendingPowerBlockEnables = (mPendingPowerBlockEnables & kKept) | kAlwaysOn;
  return kLog.call("_applyPowerBlockEnables(mPendingPowerBlockEnables)",
                   _applyPowerBlockEnables(mPendingPowerBlockEnables));
}

VnxStatus CS35L27Amp::_configureBoostConverter() {
  AUDIO_TRY("_configureClassG()", _configureClassG());
  return _maskWrite32Reg({CS35L27_BST_CLG_SPWR_VBST_RATIO_CTL, 0x130, 0x110});
}

VnxStatus CS35L27Amp::_configureClassG() {
  if (!mClassGConfig) return kLog.null("ampClassGConfig", VNX_ST_NO_DEVICE);
  AUDIO_PASS(
      writeFields({{CS35L27_BST_CLG_SPWR_CLASSG_CONFIG, 0xff3f, placeFields(mClassGConfig->mFields, {12, 8, 4, 0})},
                   {CS35L27_BST_CLG_SPWR_CLASSG_HDRM_CONFIG, 0x3f3f'3f3f, 0x1107'0f0a}}));
  requestPowerBlock(CS35L27AmpBlock::ClassGCompanion);
  return kLog.call("_enablePowerBlock(CS35L27AmpBlock::ClassG, true)",
                   _enablePowerBlock(CS35L27AmpBlock::ClassG, true));
}

VnxStatus CS35L27Amp::_configureVPBrownOutPrevention() {
  if (!mVpbrConfig) return VNX_ST_OK;
  return writeFields(
      {{CS35L27_VPBR_CONFIG_1, 0x1f'1f1f, placeFields(mVpbrConfig->mFirstFields, {0, 8, 16})},
       {CS35L27_VPBR_CONFIG_2, 0x1f70'7fff, placeFields(mVpbrConfig->mSecondFields, {0, 4, 8, 24, 12, 20})}});
}

VnxStatus CS35L27Amp::_configureNoiseGateControls() {
  constexpr std::uint32_t kGatesAmplifier = 1u << 17;
  return _maskWrite32Reg({CS35L27_WKFET_NG_NG_CONFIG, kGatesAmplifier, kGatesAmplifier});
}

// The lines between the amplifiers are only ever enabled.
VnxStatus CS35L27Amp::_configureMDSyncControls() {
  constexpr std::uint32_t kLineBits[] = {17, 16, 9, 8};
  if (!mAmpConfig) return kLog.null("ampConfiguration", VNX_ST_NO_DEVICE);
  const std::uint32_t enables = mAmpConfig->mMDSyncRxTxEnables;
  std::uint32_t lines = 0;
  for (std::uint32_t i = 0; i < std::size(kLineBits); ++i) lines |= (enables >> (i + 1) & 1) << kLineBits[i];
  AUDIO_PASS(writeFields({{CS35L27_SYNC_SYNC_TX_RX_ENABLES, lines, lines},
                          {CS35L27_VPBR_TEMP_WARN_AMP_ERROR_VOL_SEL, 1, mAmpConfig->mErrorVolumeSelection != 0}}));
  return kLog.call("_enablePowerBlock(CS35L27AmpBlock::MDSync, enable)",
                   _enablePowerBlock(CS35L27AmpBlock::MDSync, enables & 1));
}

VnxStatus CS35L27Amp::_updateSampleRate() {
  constexpr std::uint32_t k48kHz = 3;
  return _maskWrite32Reg({CS35L27_CLOCKING_GLOBAL_SAMPLE_RATE, 0x1f, k48kHz});
}

VnxStatus CS35L27Amp::_configurePcmAndPdmControls() {
  if (!mAmpConfig) return kLog.null("ampConfiguration", VNX_ST_NO_DEVICE);
  const CS35L27AmpConfig& config = *mAmpConfig;
  return writeFields(
      {{CS35L27_AMP_NFS_WD_AMP_PDM_PCM_CFG, kPdmModeBit, config.mDefaultAudioInputSource},
       pathControl(CS35L27_AMP_PCM_AMP_PCM_CONTROL, config.mPcm, value(Key::kAmpVolPcm)),
       pathControl(CS35L27_AMP_PDM_AMP_PDM_CONTROL, config.mPdm, config.mPdm.volume),
       {CS35L27_AMP_GAIN_DRE_AMP_GAIN, 0x1f1f, config.mPdmGain | (value(Key::kAmpGainPcm) & 0xff) << 8}});
}

VnxStatus CS35L27Amp::_configureASPBus() {
  constexpr std::uint32_t kHighImpedance = 3;
  AUDIO_PASS(
      writeFields({{CS35L27_AMP_NFS_WD_AMP_PDM_PCM_CFG, kPdmModeBit, 0}, {CS35L27_ASP_ASP_CLK_CTRL, 0x751, 0x440}}));
  AUDIO_PASS(configureChannelWidths(kOutput, kCS35L27NumberOfTxChannels, mAmpConfig->mTxBitWidth));
  AUDIO_PASS(configureChannelWidths(kInput, kCS35L27NumberOfRxChannels, mAmpConfig->mRxBitWidth));
  AUDIO_TRY("_selectSpeakerInputSource(ASP_RX1)", _selectSpeakerInputSource(ASP_RX1));
  AUDIO_TRY("_enableAmpInputMonitoring(true)", _enableAmpInputMonitoring());
  AUDIO_PASS(applySdoutDriveStrength());
  return _maskWrite32Reg({CS35L27_ASP_ASP_SDOUT_CTRL, kHighImpedance, kHighImpedance});
}

VnxStatus CS35L27Amp::configureChannelWidths(Direction direction, std::uint32_t channels, std::uint32_t width) {
  CS35L27Field widths = {};
  for (std::uint32_t channel = 0; channel < channels; ++channel)
    AUDIO_PASS(updateASPChannelWidthRegValue(direction, channel, width, &widths));
  return _maskWrite32Reg(widths);
}

VnxStatus CS35L27Amp::applySdoutDriveStrength() {
  return _maskWrite32Reg({CS35L27_DIG_IO_SDOUT_PAD_CONTROL, 0x6, value(Key::kSdoutDriveStrength)});
}

VnxStatus CS35L27Amp::_selectSpeakerInputSource(CS35L27Source source) {
  AUDIO_TRY("_enableSpeakerInputSource(inSource, true)", _enableSpeakerInputSource(source, true));
  AUDIO_PASS(_maskWrite32Reg({CS35L27_PCM_ROUTER_AMP_PCM_RX_SEL_REG, kRouterSourceBits, source}));
  return kLog.call("_enableSpeakerInputSource(previousSource, false)",
                   _enableSpeakerInputSource(std::exchange(mSpeakerInputSource, source), false));
}

// A receive channel is never disabled, so that selecting the current source again keeps it working.
VnxStatus CS35L27Amp::_enableSpeakerInputSource(CS35L27Source source, bool enable) {
  if (source == kNoSource) return VNX_ST_OK;
  if (source != ASP_RX1 && source != ASP_RX2) return kLog.refusal(VNX_ST_UNSUPPORTED);
  if (!mAmpConfig) return kLog.null("ampConfiguration", VNX_ST_NO_DEVICE);
  const std::uint32_t channel = source - ASP_RX1;
  CS35L27Field field;
  if (enable) {
    AUDIO_PASS(updateASPChannelLocationRegValue(kInput, channel, mAmpConfig->mRxChannelLocation[channel], &field));
    AUDIO_PASS(_maskWrite32Reg(field));
  }
  AUDIO_PASS(updateASPChannelEnableRegValue(kInput, channel, true, &field));
  return _maskWrite32Reg(field);
}

VnxStatus CS35L27Amp::_enableAmpInputMonitoring() {
  for (std::uint32_t channel = 0; channel < kCS35L27NumberOfTxChannels; ++channel) {
    const CS35L27AmpConfig::TxChannel setting = mAmpConfig->mTxChannelConfig[channel];
    const bool isUsed = setting.mTxChannelSource != kNoSource;
    if (isUsed) AUDIO_PASS(routeMonitor(channel, setting));
    CS35L27Field enable;
    AUDIO_PASS(updateASPChannelEnableRegValue(kOutput, channel, isUsed, &enable));
    AUDIO_PASS(_maskWrite32Reg(enable));
  }
  return VNX_ST_OK;
}

VnxStatus CS35L27Amp::routeMonitor(std::uint32_t channel, CS35L27AmpConfig::TxChannel setting) {
  CS35L27Field router{CS35L27_PCM_ROUTER_ASP_TX_CH1_SEL_REG, kRouterSourceBits, setting.mTxChannelSource};
  router.reg.address += kRegisterSizeInBytes * channel;
  CS35L27Field location;
  AUDIO_PASS(updateASPChannelLocationRegValue(kOutput, channel, setting.mTxChannelLocation, &location));
  AUDIO_PASS(writeFields({router, location}, "_enableAmpInputMonitoring"));

  if (setting.mTxChannelSource == kVoltageMonitorSource) requestPowerBlock(CS35L27AmpBlock::VoltageMonitor);
  if (setting.mTxChannelSource == kCurrentMonitorSource) requestPowerBlock(CS35L27AmpBlock::CurrentMonitor);
  if (setting.mTxChannelSource == kSupplyMonitorSource) requestPowerBlock(CS35L27AmpBlock::SupplyMonitor);
  return VNX_ST_OK;
}

VnxStatus CS35L27Amp::_configureInputRefClock() {
  constexpr std::uint32_t kOpenLoopFrom12MHzMclk = 0xe45;
  AUDIO_PASS(_maskWrite32Reg({CS35L27_CLOCKING_REFCLK_PLL_CONFIG, 0xfe7, kOpenLoopFrom12MHzMclk}));
  return kLog.call("_enableClosedLoopPLL(true)", _enableClosedLoopPLL());
}

VnxStatus CS35L27Amp::_enableClosedLoopPLL() {
  constexpr std::uint32_t kOpenLoop = 1u << 11;
  return _maskWrite32Reg({CS35L27_CLOCKING_REFCLK_PLL_CONFIG, kOpenLoop, 0});
}
